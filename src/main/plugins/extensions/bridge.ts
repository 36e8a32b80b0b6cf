/*
 * Keeps, for each session, what its agent extensions last published, and carries their UI requests
 * to the renderer. Publishing replaces parts of a session's state and emits a plugins event, while
 * the command list and a plugin's status are worked out from that state whenever they are asked
 * for. Notices and status texts go straight to the renderer and are answered at once; questions go
 * through the prompts object and stay open until they are answered, withdrawn or timed out.
 * Deleting a session dismisses its questions and drops its state.
 */
import type { Contributions } from '#main/contributions';
import type { MainEvents, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import { CodedError } from '#shared/errors';
import type { ExtensionPluginStatus } from '#shared/ipc';
import type {
  ExtensionCommand,
  ExtensionDiagnostic,
  ExtensionLoadReport,
  ExtensionUiRequest,
  ExtensionUiResponse,
} from '#shared/sidecar';
import { type JsonRecord, record, valueAsText } from '#shared/values';
import { createPrompts } from './prompts.ts';

/**
 * The commands that plugins' agent extensions publish in sessions, and their questions to the user.
 */
export interface AgentExtensionBridge {
  /** Takes the place of the session's former commands. */
  publishCommands(sessionId: string, commands: ExtensionCommand[]): void;
  /** The same for diagnostics; reports stay until there are new ones. */
  publishDiagnostics(
    sessionId: string,
    diagnostics: ExtensionDiagnostic[],
    reports: ExtensionLoadReport[],
  ): void;
  /**
   * The envelope carries the request under `request`, beside the ids and label of the extension
   * that asks. Rejects with INVALID_ARGUMENT when there is no request, and with UNSUPPORTED for a
   * question without a window.
   */
  requestUi(request: JsonRecord): Promise<ExtensionUiResponse>;
  /** False when the question is gone already. */
  respond(promptId: string, value: unknown): boolean;
  /** Answers what the session's extensions still ask as dismissed. */
  cancelPrompts(sessionId: string): void;
  /** Shows open questions to a page that has just been loaded. */
  showPrompts(): void;
  /** Of all sessions, the first of each name, as long as its plugin runs. */
  allCommands(): ExtensionCommand[];
  /** By the ids of the plugin's extensions. The session that came last decides. */
  statusForPlugin(extensionIds: readonly string[]): ExtensionPluginStatus;
}

export interface AgentExtensionBridgeOptions {
  contributions: Pick<Contributions, 'find'>;
  events: Pick<MainEvents, 'plugins' | 'sessions'>;
  logger: Pick<Logger, 'app'>;
  sendToRenderer: SendToRenderer;
  /** Without a window, nobody can be asked. */
  hasRenderer(): boolean;
  /**
   * Five minutes, or 300,000 ms, when left out.
   */
  promptTimeoutMs?: number;
}

interface ExtensionSessionState {
  commands: ExtensionCommand[];
  diagnostics: ExtensionDiagnostic[];
  reports: ExtensionLoadReport[];
}

const TRUSTED_EXTENSION_PROMPT_TIMEOUT_MS = 5 * 60 * 1000;

export function createAgentExtensionBridge(
  options: AgentExtensionBridgeOptions,
): AgentExtensionBridge {
  const { contributions, events, logger, sendToRenderer, hasRenderer } = options;
  const sessions = new Map<string, ExtensionSessionState>();
  const prompts = createPrompts({
    timeoutMs: options.promptTimeoutMs ?? TRUSTED_EXTENSION_PROMPT_TIMEOUT_MS,
    // Runs when a question opens, when it is shown again, and once more with `cancelled` set when
    // it is over, even if the user answered it.
    show(prompt) {
      const { promptId, sessionId, extensionId, request, cancelled } = prompt;
      // The log gets the ids and the kind, but not the wording of the question.
      const data = { promptId, kind: request.kind, extensionId, ...(cancelled && { cancelled }) };
      logger.app('plugin', 'info', 'extension prompt', { sessionId, data });
      sendToRenderer('extensionsUiPrompt', prompt);
    },
  });

  function publish(sessionId: string, changes: Partial<ExtensionSessionState>): void {
    // A session's first publication starts from empty lists, so commands and diagnostics may come
    // in either order. Setting a key that a Map already has keeps its place, so later updates do
    // not make a session the last one for statusForPlugin.
    const known = sessions.get(sessionId) ?? { commands: [], diagnostics: [], reports: [] };
    sessions.set(sessionId, { ...known, ...changes });
    events.plugins.emit({ reason: 'agentExtensions' });
  }

  events.sessions.event(({ reason, sessionId }) => {
    if (reason !== 'delete' || !sessionId) return;
    // Questions are kept apart from the published state, so they are dismissed even for a session
    // that never published anything. The event is emitted only if there was state to drop.
    prompts.cancelPrompts(sessionId);
    if (sessions.delete(sessionId)) events.plugins.emit({ reason: 'agentExtensions' });
  });

  return {
    publishCommands: (sessionId, commands) => publish(sessionId, { commands }),
    publishDiagnostics: (sessionId, diagnostics, reports) =>
      publish(sessionId, { diagnostics, ...(reports.length > 0 && { reports }) }),

    async requestUi(envelope) {
      const request = record(envelope.request) as ExtensionUiRequest | undefined;
      if (!request) throw new CodedError('INVALID_ARGUMENT', 'extension UI request is missing');
      // This id names the question being asked. A 'cancel' request has a `requestId` of its own,
      // which names the earlier question to withdraw.
      const { requestId } = envelope;
      const asker = {
        sessionId: valueAsText(envelope.sessionId),
        extensionId: valueAsText(envelope.extensionId),
        extensionLabel: valueAsText(envelope.extensionLabel),
      };
      const { sessionId, extensionId, extensionLabel } = asker;
      const { kind } = request;
      switch (kind) {
        case 'cancel':
          // Questions are looked up by session, extension and id, so an extension can only
          // withdraw its own. An unknown id changes nothing and gets the same answer.
          prompts.withdraw(asker, request.requestId);
          return { kind };
        case 'notify':
          sendToRenderer('toast', { message: `${extensionLabel}: ${request.message}` });
          return { kind };
        case 'setStatus':
        case 'setWorkingMessage': {
          const key = kind === 'setStatus' ? request.key : 'working';
          sendToRenderer('extensionsStatus', { sessionId, extensionId, key, text: request.text });
          return { kind };
        }
      }
      // Comes after the switch so that notices, status texts and withdrawals work without a
      // window. A question let through here would wait for its timeout with nobody to see it.
      if (!hasRenderer()) {
        const message = 'interactive extension prompts need the desktop window';
        throw new CodedError('UNSUPPORTED', message);
      }
      return prompts.ask(asker, request, typeof requestId === 'string' ? requestId : undefined);
    },
    respond: prompts.respond,
    cancelPrompts: prompts.cancelPrompts,
    showPrompts: prompts.showAgain,

    allCommands() {
      const all = [...sessions.values()].flatMap(({ commands }) => commands);
      // Has to come before the choice by name: if x and y both publish "ship" and x has stopped,
      // y's command must not be hidden by x's.
      const running = all.filter(({ extensionId }) =>
        contributions.find('agentExtensions', extensionId),
      );
      const names = new Map<string, ExtensionCommand>();
      for (const command of running) {
        if (!names.has(command.name)) names.set(command.name, command);
      }
      return [...names.values()];
    },

    statusForPlugin(extensionIds) {
      const isOwn = ({ extensionId }: { extensionId: string }) =>
        extensionIds.includes(extensionId);
      // Sessions without a report on these extensions are passed over, so a newer session that
      // never loaded them does not hide an older one that did.
      const found = [...sessions.values()].findLast(({ reports }) => reports.some(isOwn));
      const reports = found?.reports.filter(isOwn) ?? [];
      // One failed report is enough for 'error'. This counts only if a session was found;
      // otherwise the state is 'enabled' and the lists are empty.
      const state = reports.some((report) => report.state === 'error') ? 'error' : 'loaded';
      return {
        state: found ? state : 'enabled',
        toolNames: reports.flatMap(({ toolNames }) => toolNames),
        commandNames: reports.flatMap(({ commandNames }) => commandNames),
        agentNames: reports.flatMap(({ agentNames }) => agentNames),
        diagnostics: found?.diagnostics.filter(isOwn) ?? [],
      };
    },
  };
}
