import type { PhoneProject } from '#shared/ipc';
import type { Texts } from '#shared/texts';
import type { CompactSession } from '../commands/compact.ts';
import type { PhoneModelPort } from '../commands/models.ts';
import type { PhoneTransport, PhoneTransportOptions } from '../connector/transport.ts';
import type { PhoneMediaItem } from '../files/outgoing.ts';
import type { PhoneMediaFile } from '../files/types.ts';

/** Fails once what it stands for has changed. */
export type Guard = () => void;

export interface PhonePrompt {
  sessionId: string;
  projectPath: string;
  content: string;
  files: readonly PhoneMediaFile[];
  assertWanted: Guard;
}

/** The parts of the application that the phone link uses. */
export interface PhoneConnectionPorts {
  /** Fails when the account may not chat. Answers a test that fails once it is another one. */
  authorize(): Promise<Guard>;
  projects(): Promise<PhoneProject[]>;
  /** Fails where no connector is there. */
  connect(on: Pick<PhoneTransportOptions, 'onEvent' | 'onExit'>): Promise<PhoneTransport>;
  /** Answers the id of a new session. */
  createSession(projectPath: string): Promise<string>;
  /** Answers the id of the turn. "NOT_FOUND" when the session is no longer there. */
  prompt(prompt: PhonePrompt): Promise<string>;
  abort(sessionId: string, turnId: string): Promise<void>;
  transcribeVoice(voice: PhoneMediaFile, signal: AbortSignal): Promise<string>;
  readMedia(sessionId: string, media: PhoneMediaItem): Promise<PhoneMediaFile>;
  models: PhoneModelPort;
  compact: CompactSession;
  /** In the language of the moment. */
  text: Texts['text'];
}
