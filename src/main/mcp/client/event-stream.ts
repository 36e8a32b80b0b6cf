function parsed(data: string): unknown {
  try {
    return JSON.parse(data);
  } catch {
    return undefined;
  }
}

/** The JSON values of an event stream, each as soon as its event is whole. Other events are skipped. */
export async function* parseSseMessages(pieces: AsyncIterable<string>): AsyncGenerator<unknown> {
  let rest = '';
  let data = '';
  for await (const piece of pieces) {
    const lines = piece.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop() ?? '';
    for (const line of lines) {
      if (line.startsWith('data:')) data += line.slice('data:'.length).trim();
      if (line !== '' && line !== '\r') continue;
      const value = parsed(data);
      data = '';
      if (value !== undefined) yield value;
    }
  }
  // The stream may end right behind its last event.
  const last = parsed(rest.startsWith('data:') ? data + rest.slice('data:'.length).trim() : data);
  if (last !== undefined) yield last;
}
