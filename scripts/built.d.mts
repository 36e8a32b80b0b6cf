/**
 * Runs `build` and writes its files; each `path` must already begin with `folder`.
 */
export function save(
  sources: string,
  build: () => Promise<readonly { path: string; contents: string }[]>,
  folder: string,
): Promise<void>;
