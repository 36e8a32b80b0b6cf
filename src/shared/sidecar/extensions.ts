/** A slash command that an extension of the agent offers in a session. */
export interface ExtensionCommand {
  /** Without the slash. */
  name: string;
  description?: string;
  extensionLabel: string;
  extensionId: string;
}

/** A problem that an extension ran into. */
export interface ExtensionDiagnostic {
  extensionId: string;
  kind:
    | 'load_error'
    | 'factory_error'
    | 'unsupported_api'
    | 'stub_symbol'
    | 'rejected_registration'
    | 'handler_error'
    | 'handler_timeout';
  /** The member of the interface, the tool or the command that it is about. */
  member?: string;
  message: string;
  stack?: string;
  /** How often it happened. */
  count: number;
}

/** The outcome of loading an extension in a session. */
export interface ExtensionLoadReport {
  extensionId: string;
  state: 'loaded' | 'error';
  toolNames: string[];
  commandNames: string[];
  agentNames: string[];
}

/** A message or question of an extension for the user. */
export type ExtensionUiRequest =
  | { kind: 'notify'; message: string; level: string }
  | { kind: 'setStatus'; key: string; text: string }
  | { kind: 'setWorkingMessage'; text: string }
  | { kind: 'confirm'; title: string; message: string }
  | { kind: 'select'; title: string; options: string[] }
  | { kind: 'input'; title: string; placeholder?: string }
  /** Withdraws an earlier request of the same extension. */
  | { kind: 'cancel'; requestId: string };

export interface ExtensionUiResponse {
  kind: string;
  /** A flag for "confirm", else the text that the user chose or typed. */
  value?: string | boolean;
  cancelled?: true;
}
