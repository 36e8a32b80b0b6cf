/*
 * Shows what a tool call was given: the bare command for a tool of the `run` kind, otherwise one
 * labelled field for each argument.
 */
import { toolKind, toolSummaryArgValue, valueAsText } from '#renderer/store';
import { record } from '#shared/values';

/**
 * 80 characters on one line still count as short; a longer text or one with a line break goes into
 * a `pre`.
 */
const isShort = (text: string) => text.length <= 80 && !text.includes('\n');

export interface CallInputProps {
  toolName: string | undefined;
  args: unknown;
}

/** All that a tool is given, so that one can judge a call before it runs. */
export function CallInput({ toolName, args }: CallInputProps) {
  // A `run` tool without a summary value falls through to the fields below.
  const command = toolKind(toolName) === 'run' && toolSummaryArgValue(toolName, args);
  if (command) return <pre className="tool-row-content">{command}</pre>;
  return (
    <dl className="call-fields">
      {Object.entries(record(args) ?? {}).map(([name, value]) => {
        const text = valueAsText(value);
        return (
          <div key={name} className={isShort(text) ? undefined : 'is-long'}>
            <dt>{name}</dt>
            <dd>{isShort(text) ? text : <pre className="tool-row-content">{text}</pre>}</dd>
          </div>
        );
      })}
    </dl>
  );
}
