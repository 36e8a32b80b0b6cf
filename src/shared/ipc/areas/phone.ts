/** The link to the user's phone. Only the main window may ask for it. */
export interface PhoneRequests {
  phoneConnectionStatus(): PhoneSnapshot;
  /** Offers a code for a phone that may then work in the project. */
  phoneConnectionPair(projectPath: string): PhoneConnectionStatus;
  phoneConnectionDisconnect(): PhoneConnectionStatus;
  /** Disconnects unless a phone is connected already. */
  phoneConnectionCancelPairing(): PhoneConnectionStatus;
}

export interface PhoneSnapshot {
  status: PhoneConnectionStatus;
  projects: PhoneProject[];
}

/** A project that a phone can work in. */
export interface PhoneProject {
  path: string;
  name: string;
}

export type PhonePhase = 'disconnected' | 'pairing' | 'scanned' | 'connecting' | 'online' | 'error';

export type PhoneFailure = 'account' | 'project' | 'unavailable' | 'connection' | 'reply' | 'task';

export interface PhoneConnectionStatus {
  phase: PhonePhase;
  projectPath?: string;
  /** The code to scan, as the data URL of a PNG. */
  qrDataUrl?: string;
  /** The conversation of the phone, once there is one. */
  sessionId?: string;
  /** A task of the phone runs. */
  busy: boolean;
  /** The task waits for an answer at the desktop. */
  approvalRequired: boolean;
  /** Why there is no connection, or what the last task came to. */
  error?: PhoneFailure;
}
