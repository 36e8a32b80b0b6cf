/*
 * Reshapes the body of a refusal before the package makes its error from it, so that the service's
 * words are found.
 */
import { OpenAI } from 'openai';
import { withError } from './refusal.ts';

export class OpenAIClient extends OpenAI {
  protected override makeStatusError(
    ...[status, answer, ...more]: Parameters<OpenAI['makeStatusError']>
  ) {
    return super.makeStatusError(status, withError(answer), ...more);
  }
}
