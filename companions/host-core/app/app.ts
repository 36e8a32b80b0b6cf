/*
 * Answers what a client asks about the program as a whole: whether both speak the same protocol
 * version, whether it responds, which versions it has and how far the first setup has come. Setup
 * progress is derived anew on request from the enabled providers, the settings and two tables, so
 * a step can become undone again.
 */
import * as z from 'zod';
import { APP_VERSION, PROTOCOL_VERSION } from '#shared/app';
import { CodedError } from '#shared/errors';
import type { Onboarding } from '#shared/host';
import type { Core } from '../core.ts';
import type { ProviderStore } from '../providers/providers.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import type { SettingsStore } from '../settings/settings.ts';

export function createAppHandlers(
  { database }: Core,
  {
    providers,
    settings,
  }: { providers: Pick<ProviderStore, 'all'>; settings: Pick<SettingsStore, 'read'> },
): StoreHandlers<'app.handshake' | 'app.health' | 'app.getVersion' | 'app.getOnboarding'> {
  // Asks whether the table has a row without counting; get() answers undefined for an empty one.
  // Both are prepared as the handlers are created, so the tables must exist by then.
  const anyProject = database.prepare('SELECT 1 FROM projects LIMIT 1');
  const anyTurn = database.prepare('SELECT 1 FROM turns LIMIT 1');

  function onboarding(): Onboarding {
    // A disabled provider counts for neither of the first two steps, even when its key is saved.
    const usable = providers.all().filter(({ enabled }) => enabled);
    const steps = [
      {
        id: 'provider',
        title: 'Add a provider',
        done: usable.length > 0,
        action: 'settings.providers',
      },
      {
        id: 'secret',
        title: 'Save its key',
        done: usable.some(({ hasSecret, authKind }) => hasSecret || authKind === 'none'),
        action: 'settings.providers',
      },
      {
        id: 'project',
        title: 'Open a project',
        done: anyProject.get() !== undefined,
        action: 'project.open',
      },
      {
        id: 'prompt',
        title: 'Send a first prompt',
        done: anyTurn.get() !== undefined,
        action: 'chat.focus',
      },
    ];
    const dismissed = settings.read().onboardingDismissed === true;
    // Steps are sent even when the list is hidden. Three of four done gives true, unless
    // dismissed; four done gives false.
    return { showChecklist: !dismissed && steps.some(({ done }) => !done), steps };
  }

  return {
    'app.handshake': accept(z.object({ protocolVersion: z.number() }), ({ protocolVersion }) => {
      if (protocolVersion !== PROTOCOL_VERSION) {
        throw new CodedError(
          'PROTOCOL_MISMATCH',
          `protocol version ${protocolVersion} was asked for, this is ${PROTOCOL_VERSION}`,
        );
      }
      return { ok: true, protocolVersion: PROTOCOL_VERSION };
    }),
    'app.health': () => ({ ok: true }),
    'app.getVersion': () => ({ version: APP_VERSION, protocolVersion: PROTOCOL_VERSION }),
    'app.getOnboarding': onboarding,
  };
}
