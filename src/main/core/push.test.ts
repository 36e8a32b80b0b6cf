import { expect, it, vi } from 'vitest';
import { createMainEvents, tellPage } from './index.ts';

it('tells the page what happens, but not what it is answered anyway', () => {
  const events = createMainEvents();
  const send = vi.fn();
  tellPage(events, send);
  events.sessions.emit({ reason: 'rename', isAnswered: true });
  events.notifications.emit({});
  expect(send).not.toHaveBeenCalled();
  events.sessions.emit({ reason: 'session.collaboration' });
  expect(send.mock.calls).toEqual([['sessionsChanged', { reason: 'session.collaboration' }]]);
});
