import type { MainWindowState } from '#main/core';
import { isOpen } from '#main/shell';

type Attention = Pick<MainWindowState, 'mainWindow' | 'notificationViewingSessionId'>;

const hasWindowInFront = ({ mainWindow }: Attention) =>
  isOpen(mainWindow) && mainWindow.isVisible && mainWindow.isFocused;

const looksAt = (state: Attention, sessionId: string) =>
  hasWindowInFront(state) && state.notificationViewingSessionId === sessionId;

/** Whether the end of a task is news. It is none while the user looks at its session. */
export function shouldCreateTaskNotification(state: Attention, sessionId: string): boolean {
  return !looksAt(state, sessionId);
}

/**
 * Whether the system has to tell the user. In the window the page itself shows that a task has
 * ended, but not that another session waits for an answer.
 */
export function shouldShowNativeNotification(
  state: Attention,
  { kind, sessionId }: { kind: 'task' | 'interactive'; sessionId: string },
): boolean {
  return kind === 'task' ? !hasWindowInFront(state) : !looksAt(state, sessionId);
}
