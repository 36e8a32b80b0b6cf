import type { SessionMode, SessionThinkingLevel } from '#shared/chat';
import type { SpeechRole } from '#shared/speech';
import { record, textOf } from '#shared/values';
import type { PluginManifest } from './manifest.ts';

/*
 * The messages between the main process and a plugin's process: requests both ways, each answered
 * by one result with its id, and news that nobody answers.
 */

interface Done {
  ok: true;
}

/** Requests of the main process to a plugin's process. */
export interface PluginHostCalls {
  /** Runs one of the plugin's commands to its end. */
  'command.run': { payload: { id: string }; answer: Done };
  /** The only call that can be cancelled, by its `invocationId`. */
  'tool.execute': {
    payload: {
      /** As the plugin has registered it. */
      name: string;
      args: unknown;
      sessionId?: string;
      turnId?: string;
      mode?: SessionMode;
      /** "provider/model". */
      modelKey?: string;
      thinkingLevel?: SessionThinkingLevel;
    };
    answer: unknown;
  };
  /** A call of the plugin's own page. */
  'panel.invoke': {
    payload: { channel: string; payload: Record<string, unknown> };
    answer: unknown;
  };
  'speech.handle': {
    payload: { protocol: string; role: SpeechRole; [field: string]: unknown };
    answer: unknown;
  };
  'service.start': { payload: { id: string }; answer: Done & { alreadyRunning?: true } };
  /** Succeeds as well when there is nothing to stop. */
  'service.stop': { payload: { id: string }; answer: Done };
  /** The plugin's last chance to tidy up. */
  'lifecycle.unload': { payload: Record<string, never>; answer: Done };
}
export type PluginHostMethod = keyof PluginHostCalls;

export const PLUGIN_LOAD_TIMEOUT_MS = 15_000;
const PLUGIN_COMMAND_TIMEOUT_MS = 30_000;
const PLUGIN_TOOL_TIMEOUT_MS = 110_000;
const PLUGIN_PANEL_TIMEOUT_MS = 30_000;
const SPEECH_TIMEOUT_MS = 60_000;
export const PLUGIN_HOOK_TIMEOUT_MS = 5_000;
/** For "lifecycle.unload" while the application ends. */
export const PLUGIN_SHUTDOWN_HOOK_TIMEOUT_MS = 1_500;

/** How long the main process waits for each answer. */
export const PLUGIN_CALL_TIMEOUTS_MS: Readonly<Record<PluginHostMethod, number>> = {
  'command.run': PLUGIN_COMMAND_TIMEOUT_MS,
  'tool.execute': PLUGIN_TOOL_TIMEOUT_MS,
  'panel.invoke': PLUGIN_PANEL_TIMEOUT_MS,
  'speech.handle': SPEECH_TIMEOUT_MS,
  'service.start': PLUGIN_HOOK_TIMEOUT_MS,
  'service.stop': PLUGIN_HOOK_TIMEOUT_MS,
  'lifecycle.unload': PLUGIN_HOOK_TIMEOUT_MS,
};

/** All that is left of an error on its way to the other process. */
export interface PluginFailure {
  code: string;
  message: string;
}

export type PluginHostResult =
  | { t: 'res'; id: string; ok: true; value: unknown }
  | { t: 'res'; id: string; ok: false; error: PluginFailure };

/** Loads the plugin. The answer comes when its load hook is done. */
export interface PluginHostInit {
  t: 'init';
  id: string;
  pluginId: string;
  pluginPath: string;
  main: string;
  manifest: PluginManifest;
}

export type PluginHostCall = {
  [Method in PluginHostMethod]: {
    t: 'call';
    id: string;
    method: Method;
    payload: PluginHostCalls[Method]['payload'];
    /** On "tool.execute" alone: what the plugin does for this tool carries it back. */
    invocationId?: string;
  };
}[PluginHostMethod];

/** The events that a plugin can listen to. */
export type PluginEvent =
  | 'workspace:changed'
  | 'appearance:changed'
  | 'session:modelChanged'
  | 'session:turnEnded'
  | 'plugin:settingsChanged'
  | `net:websocket:${'open' | 'message' | 'close' | 'error'}`;

export interface BusMessage {
  topic: string;
  /** The plugin that published it. */
  from: string;
  payload: unknown;
  /** As ISO 8601. */
  at: string;
}

export type PluginHostEvent =
  | { t: 'event'; event: PluginEvent; args: unknown[] }
  | { t: 'event'; event: 'bus.message'; subscriptionId: string; message: BusMessage };

export interface PluginHostCancel {
  t: 'cancel';
  invocationId: string;
  reason: string;
}

export type MessageToPlugin =
  PluginHostInit | PluginHostCall | PluginHostResult | PluginHostEvent | PluginHostCancel;

/** A call of the plugin's code. Its name is any text: the plugin's process is not trusted. */
export interface HostApiCall {
  t: 'call';
  id: string;
  api: string;
  args: unknown[];
  /** The tool for which the plugin makes the call. */
  invocationId?: unknown;
}

/**
 * The plugin's process holds back further calls while those without an answer weigh more: all of them
 * lie in the memory of the main process.
 */
export const MAX_UNANSWERED_WEIGHT = 128 * 1024 * 1024;

export interface PluginHostLog {
  t: 'log';
  level: 'info' | 'warn' | 'error';
  message: string;
}

export type MessageFromPlugin = HostApiCall | PluginHostResult | PluginHostLog;

/** Reads what a plugin's process sends; nothing for what is no message. */
export function readPluginMessage(value: unknown): MessageFromPlugin | undefined {
  const message = record(value);
  if (message?.t === 'log') {
    const level = message.level === 'warn' || message.level === 'error' ? message.level : 'info';
    return { t: 'log', level, message: textOf(message.message) };
  }
  const id = message?.id;
  if (typeof id !== 'string') return undefined;
  if (message?.t === 'call') {
    const args: unknown[] = Array.isArray(message.args) ? message.args : [];
    const { invocationId } = message;
    return {
      t: 'call',
      id,
      api: textOf(message.api),
      args,
      ...(invocationId !== undefined && { invocationId }),
    };
  }
  if (message?.t !== 'res') return undefined;
  if (message.ok === true) return { t: 'res', id, ok: true, value: message.value ?? null };
  const error = record(message.error);
  return {
    t: 'res',
    id,
    ok: false,
    error: {
      code: textOf(error?.code, 'UNKNOWN'),
      message: textOf(error?.message, 'plugin call failed'),
    },
  };
}

function wordsOf(error: unknown): string {
  try {
    return textOf(record(error)?.message) || String(error);
  } catch {
    return 'an error that can not be put into words';
  }
}

/**
 * The form in which an error reaches the other process. Coded errors keep their code and message.
 */
export function pluginFailure(error: unknown, otherwise: string): PluginFailure {
  const fields = record(error);
  const codes = [record(fields?.data)?.errorCode, fields?.errorCode, fields?.code];
  const code = codes.find((found) => typeof found === 'string' && found !== '');
  return { code: textOf(code, otherwise), message: wordsOf(error) };
}
