import type { Event, Refusable, Unsubscribe } from './events.ts';
import type { ShellImage } from './images.ts';

export type FolderName =
  'home' | 'applicationData' | 'userData' | 'desktop' | 'temporary' | 'crashDumps';

/** The running application as the system sees it. */
export interface Application {
  /** The name that the system shows. Set it before anything else reads it. */
  setName(name: string): void;
  /** A build that was installed, not one that runs from its sources. */
  readonly isPackaged: boolean;
  /** Folder of the files that are shipped with the application. */
  readonly resourcesPath: string;
  readonly applicationPath: string;
  readonly executablePath: string;
  /** How a script is run by this application's own runtime, without a window. */
  readonly scriptRuntime: { command: string; args: string[]; env: Record<string, string> };
  /** The system's locale, as the system writes it. */
  readonly locale: string;

  folder(name: FolderName): string;
  /** Must be called before `whenReady` settles; the user-data folder also before the lock. */
  setFolder(name: 'userData' | 'crashDumps', path: string): void;
  /** Whether the command line holds the switch `--name`, or `--name=…`. */
  hasSwitch(name: string): boolean;
  /** Adds a switch for the pages' process. Before ready only. */
  appendSwitch(name: string, value?: string): void;
  /** Windows: the id under which the taskbar groups the windows. */
  setUserModelId(id: string): void;

  /**
   * Takes the lock of the user-data folder. False when another process of the application holds
   * it; that one then hears `onSecondStart`.
   */
  requestSingleInstanceLock(): boolean;
  /** Whether that other process has heard of this start. Settles within seconds also when it hangs. */
  readonly isOtherTold: Promise<boolean>;
  readonly onSecondStart: Event<{ argv: string[] }>;

  readonly isReady: boolean;
  /** Settles once the desktop answers. Windows can be opened from then on, and come when they can. */
  whenReady(): Promise<void>;
  /** The application was asked to come forward: its dock icon was clicked, say. */
  readonly onActivate: Event;
  /** macOS: the application became the active one. */
  readonly onBecomeActive: Event;
  /** The last window closed. The application goes on; quitting is up to the listener. */
  readonly onAllWindowsClosed: Event;

  /** The user's session on the desktop is over: whatever is asked now, nobody answers. */
  readonly onSessionEnd: Event;

  /** Asks to quit: every `onQuitRequested` listener may refuse. Returns at once. */
  quit(): void;
  readonly onQuitRequested: Event<Refusable>;
  /** Ends the process without asking; with `process.exitCode` when no code is given. */
  exit(code?: number): void;
  /** Starts a command line of the application, perhaps of a newer one, once this process has ended. */
  relaunch(argv: string[]): void;

  setAboutPanel(about: { name: string; version: string }): void;
  /** macOS and Linux. False when the system shows no count. */
  setBadgeCount(count: number): boolean;
  /** macOS only; absent where there is no dock. */
  readonly dock?: { setIcon(image: ShellImage): void };
}

/** Keeps the dumps of crashed processes in the folder "crashDumps". Nothing is sent. */
export interface CrashReporter {
  /** Before ready only. */
  start(options: { productName: string }): void;
}

/** Keeps the system or the display from going to sleep. */
export interface PowerBlockers {
  /**
   * Holds until the returned function is called. `lost` is told when the system refuses, or lets go
   * by itself.
   */
  start(
    kind: 'prevent-display-sleep' | 'prevent-app-suspension',
    lost: (reason: Error) => void,
  ): Unsubscribe;
}

/** Key combinations that work while another application is in front. */
export interface GlobalShortcuts {
  /** False when the system or another application keeps the combination. */
  register(accelerator: string, handler: () => void): boolean;
  unregister(accelerator: string): void;
  unregisterAll(): void;
}

/** Encrypts with a key that the system keeps for this user. */
export interface KeyStore {
  /** False where the system would store the key unprotected. */
  isAvailable(): boolean;
  encrypt(text: string): Buffer;
  /** Fails for bytes that another user or machine encrypted. */
  decrypt(bytes: Buffer): string;
}

/** The microphones of this machine. */
export interface MicrophoneAccess {
  /** macOS asks the user before an application may listen; elsewhere always granted. */
  status(): 'granted' | 'denied' | 'restricted' | 'not-determined' | 'unknown';
  ask(): Promise<boolean>;
  /** Names of the input devices, in the system's order. */
  devices(): Promise<string[]>;
  /** Opens a microphone, and fails when there is none. Nothing is recorded to the disk. */
  record(options: RecordingOptions): Promise<Recording>;
}

export interface RecordingOptions {
  /**
   * One of `devices`, by its place there. The order changes when a device is plugged in, so a name
   * counts more. The system's own choice when there is no such device.
   */
  device?: { index: number; name?: string | undefined } | undefined;
  /** Called with the sound of the last 32 ms: one channel of 16,000 samples a second. */
  onFrame(samples: Int16Array): void;
  /** The device was taken away, or gives no sound any more. It is closed then. */
  onLost(): void;
}

/** An open microphone. */
export interface Recording {
  /** Settles when the microphone is closed and its last frame was handed over. Never fails. */
  close(): Promise<void>;
}
