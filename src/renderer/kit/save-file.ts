/** Has the browser save what lies at an address of the page's own, in the folder for downloads. */
export function saveFile(address: string, name: string): void {
  const link = document.createElement('a');
  Object.assign(link, { href: address, download: name });
  link.click();
}
