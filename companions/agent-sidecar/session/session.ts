import { CodedError, ErrorCodes } from '#shared/errors';
import type { AgentPromptParams, SidecarParams } from '#shared/sidecar';
import { Conversation } from '../context/conversation.ts';
import { entriesFromTranscript } from '../context/transcript.ts';
import { Turn, type TurnServices } from './turn.ts';

/** What the sidecar keeps of one session: its model context and the turn that runs. */
export class AgentSession {
  turn?: Turn;
  private conversation?: Conversation;

  constructor(private readonly services: TurnServices) {}

  async prompt(params: AgentPromptParams): Promise<void> {
    const { content, attachments, userMessageId, permissionMode } = params;
    await this.start({
      params,
      permissionMode,
      prompt: { role: 'user', id: userMessageId, text: content, images: attachments },
      conversation: () => this.load(params, userMessageId),
    });
  }

  private async start(request: ConstructorParameters<typeof Turn>[0]): Promise<void> {
    if (this.turn && !this.turn.takesSteering) await this.turn.finished;
    if (this.turn) throw new CodedError(ErrorCodes.AGENT_BUSY, 'The session already runs a turn');
    const turn = new Turn(request, this.services);
    this.turn = turn;
    void turn.finished.then(() => {
      if (this.turn === turn) this.turn = undefined;
    });
  }

  /** The context as it is known here, or as the stored transcript gives it. */
  private async load(
    { sessionId, attachmentsDir, provider }: SidecarParams,
    before?: string,
  ): Promise<Conversation> {
    if (this.conversation) return this.conversation;
    const { session } = await this.services.host('session.get', { id: sessionId });
    const { entries, summary } = await entriesFromTranscript(
      session?.messages ?? [],
      session?.compaction,
      { attachmentsDir: provider.supportsVision ? attachmentsDir : undefined, before },
    );
    this.conversation ??= new Conversation(entries, summary);
    return this.conversation;
  }
}
