/**
 * The browser has one history of edits for the whole page: in a search field, an undo would go on
 * with the prompt that is being written. It ends there. Short fields are let through, as they would
 * bar the way to what was edited before them.
 */
export function installUndoGuard(): void {
  document.addEventListener('beforeinput', (event) => {
    const { inputType, target } = event;
    const isUndo = inputType === 'historyUndo' || inputType === 'historyRedo';
    const isLong = target instanceof Node && !(target instanceof HTMLInputElement);
    if (isUndo && isLong && !document.activeElement?.contains(target)) event.preventDefault();
  });
}
