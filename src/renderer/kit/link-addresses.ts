/** No address: the browser has nothing to show for it, and the link stays one. */
const NONE = '//';

/**
 * Keeps the browser from showing the address of the link that has the pointer or the keyboard, which it
 * does in a box over the lower left corner of the window. Whatever is done with the link finds its address.
 */
export function installLinkAddresses(): void {
  let hidden: { link: Element; address: string } | undefined;

  const giveBack = () => {
    // A text that is still being written may have another one for it by now.
    if (hidden?.link.getAttribute('href') === NONE) {
      hidden.link.setAttribute('href', hidden.address);
    }
    hidden = undefined;
  };
  const hide = (state: string) => {
    const link = document.querySelector(`a:${state}:not(:active)`);
    const address = link?.getAttribute('href');
    if (!link || !address || address === NONE) return;
    giveBack();
    hidden = { link, address };
    link.setAttribute('href', NONE);
  };
  const lend = (event: Event) => {
    // A right press opens the link's menu, which knows the address by itself.
    if (event instanceof PointerEvent && event.button === 2) return;
    giveBack();
    setTimeout(hide, 0, 'hover');
  };
  const listen = (types: string[], listener: (event: Event) => void) => {
    for (const type of types) document.addEventListener(type, listener, true);
  };
  listen(['pointerover', 'pointermove'], () => hide('hover'));
  listen(['focusin'], () => hide('focus-visible'));
  listen(['pointerout'], giveBack);
  listen(['pointerdown', 'click', 'auxclick', 'copy'], lend);
}
