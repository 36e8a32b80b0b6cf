import { createDesktopControl, startControlServer } from '#main/control';
import type { InvokeInternal } from '#main/core';

/** The control server of an application in which every request is answered by `answer`. */
export const startTestControlServer = (
  dataDir: string,
  answer: () => unknown,
  log: (...entry: unknown[]) => void = () => {},
) =>
  startControlServer({
    dataDir,
    version: '1.2.3',
    port: 0,
    logger: { app: log },
    control: createDesktopControl({
      invokeInternal: (async () => answer()) as unknown as InvokeInternal,
      collaboration: { invoke: async () => undefined },
      tellWindow() {},
    }),
  });
