/*
 * Shows the arguments of a tool call in one of three forms. A run tool with a command shows just
 * that command; an edit whose ops give hunks shows a diff below its other fields; all else becomes
 * a list of names and values.
 */
import './call-input.css';
import { useMemo } from 'react';
import { DiffSheet, languageOfFile } from '#renderer/kit';
import { record, valueAsText } from '#shared/values';
import { editHunks } from './edit-hunks.ts';
import { toolKind } from './projection/tool-names.ts';
import { toolSummaryArgValue } from './projection/tool-summaries.ts';

/**
 * The limit is inclusive: 80 characters on one line stay inline, while 81, or any line break, move
 * the value into a block of its own.
 */
const isShort = (text: string) => text.length <= 80 && !text.includes('\n');

export interface CallInputProps {
  toolName: string | undefined;
  args: unknown;
}

/** All that a tool is given, so that one can judge a call before it runs. */
export function CallInput({ toolName, args }: CallInputProps) {
  const { ops, ...others } = record(args) ?? {};
  const isEdit = toolKind(toolName) === 'edit';
  // Must stay above the early return for commands, since hooks have to run in the same order on
  // each render.
  const hunks = useMemo(() => (isEdit ? editHunks(ops) : undefined), [isEdit, ops]);
  const command = toolKind(toolName) === 'run' && toolSummaryArgValue(toolName, args);
  if (command) return <pre className="tool-row-content">{command}</pre>;
  // The ops are left out when the diff shows them or when there are none. An edit without hunks,
  // or another tool with an argument of that name, lists them as a plain field.
  const fields = (
    <dl className="call-fields">
      {Object.entries(hunks || ops === undefined ? others : { ...others, ops }).map(
        ([name, value]) => {
          const text = valueAsText(value);
          return (
            <div key={name} className={isShort(text) ? undefined : 'is-long'}>
              <dt>{name}</dt>
              <dd>{isShort(text) ? text : <pre className="tool-row-content">{text}</pre>}</dd>
            </div>
          );
        },
      )}
    </dl>
  );
  if (!hunks) return fields;
  return (
    <div>
      {fields}
      <DiffSheet hunks={hunks} language={languageOfFile(valueAsText(others.path))} />
    </div>
  );
}
