/**
 * What the user has selected on the page, if anything. To ask the selection itself whether it is
 * collapsed would have the browser lay out the whole page first.
 */
export function pageSelection(): Selection | undefined {
  const selection = document.getSelection();
  if (!selection || selection.rangeCount === 0) return undefined;
  return selection.getRangeAt(0).collapsed ? undefined : selection;
}
