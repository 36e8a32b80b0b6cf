/*
 * Offers a small chat over the desktop bridge: name a folder, send a prompt, follow the transcript
 * and answer permission questions. Requests go out through `desktop.invoke`; `answer` unwraps
 * their results and `attempt` keeps their failures for display. What the agent does comes back
 * separately as pushed events, which `reduce` folds into `chat`. Sending a prompt therefore adds
 * no row by itself; rows come from events.
 */
import { type FormEvent, useEffect, useReducer, useState } from 'react';
import {
  type AgentEventEnvelope,
  applyMessageUpdate,
  type ToolPermissionRequest,
  type TranscriptMessage,
} from '#shared/chat';
import type { IpcResult } from '#shared/ipc';
import { desktop, pushes, requests } from './bridge.ts';

interface Chat {
  rows: TranscriptMessage[];
  /**
   * Holds one question: a newer request replaces it, and the `tool_end` of the same tool call
   * clears it.
   */
  question?: ToolPermissionRequest;
  running: boolean;
  error?: string;
}

/**
 * Replaces the row with the same id where it stands, or appends a new one. A `message_start` and
 * its `message_end` thus make a single row that keeps its place.
 */
const put = (rows: TranscriptMessage[], row: TranscriptMessage) =>
  rows.some(({ id }) => id === row.id)
    ? rows.map((other) => (other.id === row.id ? row : other))
    : [...rows, row];

function reduce(chat: Chat, { event, ts }: AgentEventEnvelope): Chat {
  switch (event.type) {
    case 'agent_start':
      return { ...chat, running: true, error: undefined };
    case 'message_start':
    case 'message_end':
      return { ...chat, rows: put(chat.rows, event.message) };
    case 'message_update': {
      // Is undefined when no row has this id yet; the updated message is then appended as a new
      // row.
      const previous = chat.rows.find(({ id }) => id === event.message.id);
      return { ...chat, rows: put(chat.rows, applyMessageUpdate(previous, event)) };
    }
    case 'tool_start': {
      // The row takes the id of the tool call, by which `tool_end` finds it again to set success
      // or error.
      const row: TranscriptMessage = {
        id: event.toolCallId,
        role: 'tool',
        content: JSON.stringify(event.args),
        createdAt: new Date(ts).toISOString(),
        status: 'complete',
        toolName: event.toolName,
        toolStatus: 'running',
      };
      return { ...chat, rows: put(chat.rows, row) };
    }
    case 'tool_end':
      return {
        ...chat,
        question: chat.question?.toolCallId === event.toolCallId ? undefined : chat.question,
        rows: chat.rows.map((row) =>
          row.id === event.toolCallId
            ? { ...row, toolStatus: event.isError ? 'error' : 'success' }
            : row,
        ),
      };
    case 'tool_permission_request':
      return { ...chat, question: event.request };
    case 'agent_end':
      return { ...chat, running: false };
    case 'error':
      // An error also ends the run, which enables the send button again. Its message stays until
      // the next `agent_start`.
      return { ...chat, running: false, error: event.error.message };
    default:
      return chat;
  }
}

/**
 * Turns a result that reports a failure into a rejection, so that callers handle a refused request
 * like a broken one.
 */
async function answer<Data>(call: Promise<IpcResult<Data>>): Promise<Data> {
  const result = await call;
  if (!result.ok) throw new Error(result.error.message);
  return result.data as Data;
}

/** A folder, a prompt, and what the agent makes of it. */
export function PlainChat() {
  const [chat, dispatch] = useReducer(reduce, { rows: [], running: false });
  const [folder, setFolder] = useState('');
  const [prompt, setPrompt] = useState('');
  const [sessionId, setSessionId] = useState<string>();
  // The failure of a request made from this page. It is shown in preference to `chat.error`, which
  // comes from the agent's events.
  const [failure, setFailure] = useState<string>();

  // What `on` returns becomes the cleanup of the effect. `dispatch` keeps its identity, so one
  // subscription lasts as long as the component.
  useEffect(() => desktop.on(pushes.agentMessage, dispatch), []);

  // A success clears the failure shown before. Rejections end here, so the handlers below can
  // leave the promise alone.
  const attempt = (work: Promise<unknown>) =>
    work.then(
      () => setFailure(undefined),
      (error: Error) => setFailure(error.message),
    );

  const send = async () => {
    // The local copy is needed because `setSessionId` doesn't change `sessionId` within this call.
    let id = sessionId;
    if (!id) {
      const created = await answer(
        desktop.invoke(requests.sessionCreate, { projectPath: folder, permissionMode: 'ask' }),
      );
      id = created.session.id;
      // Stored before the prompt is sent: if the prompt fails, the next try uses this session and
      // doesn't create another.
      setSessionId(id);
    }
    await answer(desktop.invoke(requests.agentPrompt, { sessionId: id, content: prompt }));
    // Reached only after success, so a failed prompt stays in the field.
    setPrompt('');
  };

  const decide = (requestId: string, decision: 'allow-once' | 'deny') =>
    attempt(answer(desktop.invoke(requests.toolResolvePermission, { requestId, decision })));

  return (
    <main>
      <label>
        Folder
        <input
          id="folder"
          value={folder}
          disabled={sessionId !== undefined}
          onChange={(event) => setFolder(event.target.value)}
        />
      </label>
      <ol id="transcript">
        {chat.rows.map((row) => (
          <li key={row.id} className={row.role}>
            {row.role === 'tool' && <strong>{`${row.toolName} · ${row.toolStatus}`}</strong>}
            <pre>{row.content}</pre>
          </li>
        ))}
      </ol>
      {chat.question && (
        <fieldset id="permission">
          <legend>{`${chat.question.toolName}: ${chat.question.reason}`}</legend>
          <button
            type="button"
            onClick={() => decide(chat.question?.requestId ?? '', 'allow-once')}
          >
            Allow
          </button>
          <button type="button" onClick={() => decide(chat.question?.requestId ?? '', 'deny')}>
            Deny
          </button>
        </fieldset>
      )}
      {(failure ?? chat.error) && <p role="alert">{failure ?? chat.error}</p>}
      <form
        onSubmit={(event: FormEvent) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault();
          attempt(send());
        }}
      >
        <textarea
          id="prompt"
          value={prompt}
          placeholder="What should the agent do?"
          onChange={(event) => setPrompt(event.target.value)}
        />
        <button type="submit" disabled={chat.running || !prompt.trim()}>
          Send
        </button>
        {chat.running && sessionId && (
          <button
            type="button"
            onClick={() => attempt(answer(desktop.invoke(requests.agentAbort, { sessionId })))}
          >
            Stop
          </button>
        )}
      </form>
    </main>
  );
}
