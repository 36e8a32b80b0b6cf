import { prefersReducedMotion } from './motion.ts';

const FADE_MS = 80;

/**
 * Lets what is about to leave the page fade where it stands. The page is done with it at once: what
 * fades is a picture, which nothing can press or find.
 */
export function fadeAway(element: HTMLElement): void {
  if (prefersReducedMotion()) return;
  const picture = element.cloneNode(true) as HTMLElement;
  for (const name of ['id', 'role', 'aria-label']) picture.removeAttribute(name);
  picture.inert = true;
  picture.ariaHidden = 'true';
  picture.style.animation = 'none';
  element.after(picture);
  picture.scrollTop = element.scrollTop;
  const fading = picture.animate({ opacity: 0 }, { duration: FADE_MS, fill: 'forwards' });
  fading.onfinish = () => picture.remove();
}
