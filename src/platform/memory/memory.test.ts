/*
 * Runs the shared desktop contract against the memory shell, passing on the suite's `endProcess`.
 */
import { describeDesktop } from '#test/desktop-contract';
import { createMemoryShell } from './index.ts';

describeDesktop('the desktop of the unit tests', ({ endProcess }) =>
  createMemoryShell({ endProcess }),
);
