/*
 * Checks that a prompt which arrives again is dropped by its id and the order of arrival stays.
 */
import { expect, it } from 'vitest';
import type { ExtensionUiPrompt } from '#shared/ipc';
import { receivePrompt, useExtensionNews } from './extensions.ts';

const ask = (promptId: string): ExtensionUiPrompt => ({
  promptId,
  sessionId: 's',
  extensionId: 'e',
  extensionLabel: 'E',
  request: { kind: 'input', title: promptId },
});

it('keeps the question that the user is answering when its event comes again', () => {
  // Relies on the module's store still being in its empty initial state.
  for (const id of ['first', 'second', 'first']) receivePrompt(ask(id));
  expect(useExtensionNews.getState().prompts.map(({ promptId }) => promptId)).toEqual([
    'first',
    'second',
  ]);
});
