import type { AccountRequests } from './areas/account.ts';
import type { AppPushes, AppRequests } from './areas/app.ts';
import type { BrowserPushes, BrowserRequests } from './areas/browser.ts';
import type { ChatPushes, ChatRequests } from './areas/chat.ts';
import type { FileRequests } from './areas/files.ts';
import type { ImportRequests } from './areas/imports.ts';
import type { McpPushes, McpRequests } from './areas/mcp.ts';
import type { NotificationPushes, NotificationRequests } from './areas/notifications.ts';
import type { PhoneRequests } from './areas/phone.ts';
import type { PluginPushes, PluginRequests } from './areas/plugins.ts';
import type { ProviderPushes, ProviderRequests } from './areas/providers.ts';
import type { RemoteHostRequests } from './areas/remote-hosts.ts';
import type { ScheduledRequests } from './areas/scheduled.ts';
import type { SessionPushes, SessionRequests } from './areas/sessions.ts';
import type { SettingsPushes, SettingsRequests } from './areas/settings.ts';
import type { SkillRequests, SubagentRequests } from './areas/skills.ts';
import type { SpeechRequests } from './areas/speech.ts';
import type { UpdatePushes, UpdateRequests } from './areas/updates.ts';
import type { VoicePushes, VoiceRequests } from './areas/voice.ts';
import type { WindowPushes, WindowRequests } from './areas/window.ts';
import type { WorkspacePushes, WorkspaceRequests } from './areas/workspace.ts';
import type { IPC, PushKey, RequestKey } from './channels.ts';
import type { IpcResult } from './envelope.ts';

/**
 * Arguments and answer of each request, by its key in the channel table. Each area has a file of
 * its own under `areas/`.
 */
export interface RequestContract
  extends AccountRequests,
    AppRequests,
    BrowserRequests,
    ChatRequests,
    FileRequests,
    ImportRequests,
    McpRequests,
    NotificationRequests,
    PhoneRequests,
    PluginRequests,
    ProviderRequests,
    RemoteHostRequests,
    ScheduledRequests,
    SessionRequests,
    SettingsRequests,
    SkillRequests,
    SpeechRequests,
    SubagentRequests,
    UpdateRequests,
    VoiceRequests,
    WindowRequests,
    WorkspaceRequests {}

/** The one payload of each push. */
export interface PushContract
  extends AppPushes,
    BrowserPushes,
    ChatPushes,
    McpPushes,
    NotificationPushes,
    PluginPushes,
    ProviderPushes,
    SessionPushes,
    SettingsPushes,
    UpdatePushes,
    VoicePushes,
    WindowPushes,
    WorkspacePushes {}

/** The contract itself. When a channel is missing there, the type checker names it here. */
type Complete<Key extends string, Contract extends Record<Key, unknown>> = Contract;

type Requests = {
  [Key in RequestKey as (typeof IPC.invoke)[Key]]: Complete<RequestKey, RequestContract>[Key];
};
type Pushes = {
  [Key in PushKey as (typeof IPC.event)[Key]]: Complete<PushKey, PushContract>[Key];
};

export type RequestArgs<Key extends RequestKey> = Parameters<RequestContract[Key]>;
export type RequestAnswer<Key extends RequestKey> = ReturnType<RequestContract[Key]>;

/** The object `wexaDesktop` that the window bridge gives the page. */
export interface WexaDesktop {
  readonly channels: typeof IPC;
  /** "darwin", "win32" or "linux". */
  readonly platform: string;
  /** The application's language; nothing when the window was not told. */
  readonly locale: string | undefined;
  /** Never rejects for a failed request, only for a channel outside the table. */
  invoke<Channel extends keyof Requests>(
    channel: Channel,
    ...args: Parameters<Requests[Channel]>
  ): Promise<IpcResult<ReturnType<Requests[Channel]>>>;
  /** Calls `listener` with every payload until the returned function is called. */
  on<Channel extends keyof Pushes>(
    channel: Channel,
    listener: (payload: Pushes[Channel]) => void,
  ): () => void;
  /** The path of a file that was dropped or pasted; null when none lies behind it. */
  getDroppedFilePath(file: unknown): string | null;
}
