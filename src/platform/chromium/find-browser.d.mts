/** The browser named by `TESSARY_BROWSER`, one on PATH, or one in its usual place. */
export function findBrowser(): string | undefined;
