/*
 * Checks that a stored window color outlives the object that wrote it, and that a stored text
 * which is no color is ignored.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createWindowPaper } from './window-paper.ts';

it('knows after a restart what stood behind the page, and believes no other text', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tessary-paper-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  createWindowPaper(folder).keep('#f7fbfd');
  // A second object stands for the restart, since the file is read once, on creation.
  expect(createWindowPaper(folder).last()).toBe('#f7fbfd');
  writeFileSync(join(folder, 'window-paper.json'), '"url(x)"');
  expect(createWindowPaper(folder).last()).toBeUndefined();
});
