import { createMcpControlController, startMcpControlServer } from '#main/control';
import type { InvokeInternal } from '#main/core';

/** The control server of an application in which every request is answered by `answer`. */
export const startTestControlServer = (
  dataDir: string,
  answer: (...request: unknown[]) => unknown,
  log: (...entry: unknown[]) => void = () => {},
  port = 0,
) =>
  startMcpControlServer({
    dataDir,
    version: '1.2.3',
    port,
    logger: { app: log },
    desktopControl: createMcpControlController({
      invokeInternal: (async (...request: unknown[]) => answer(...request)) as InvokeInternal,
      collaboration: { invoke: async () => undefined },
      tellWindow() {},
    }),
  });
