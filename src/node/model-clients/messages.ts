// The part of the package that speaks "messages": the rest is as large as all else here.
import { BaseAnthropic } from '@anthropic-ai/sdk/client';
import { withError } from './refusal.ts';

export { Messages } from '@anthropic-ai/sdk/resources/messages';

export class MessagesClient extends BaseAnthropic {
  protected override makeStatusError(
    ...[status, answer, ...more]: Parameters<BaseAnthropic['makeStatusError']>
  ) {
    return super.makeStatusError(status, withError(answer), ...more);
  }
}
