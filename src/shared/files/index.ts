/** Together a second and a half: virus scanners and search indexes look into a new file for less. */
const PAUSES_MS = [50, 100, 200, 400, 800];

/** Whether a file could not be replaced since another program, on Windows, has it open. */
export function isInUse(error: unknown): boolean {
  const { code } = error as { code?: unknown };
  return code === 'EPERM' || code === 'EACCES' || code === 'EBUSY';
}

/** Does the work, and again for a moment as long as another program has its file open. */
export async function onceReleased<Result>(work: () => Promise<Result>): Promise<Result> {
  for (const pause of PAUSES_MS) {
    try {
      return await work();
    } catch (error) {
      if (!isInUse(error)) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
  return work();
}

/** Whether Windows takes a name for a device, whatever its extension. */
export const isDeviceName = (name: string): boolean =>
  /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(name);
