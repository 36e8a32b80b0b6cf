/** The oldest version with which the tests of `test/platform` were seen to pass. */
export const OLDEST_BROWSER: number;

/** Whether the browser is packed so that it reaches only a few of the user's folders. */
export function isConfined(path: string): boolean;

/** The browser named by `TESSARY_BROWSER`, one on PATH, or one in its usual place. */
export function findBrowser(): string | undefined;
