import x11, { type XDisplay, type XEvent } from 'x11';

const ANSWER_TIMEOUT_MS = 2000;
/** In units of four bytes; enough for any text at once. */
const ALL = 0x1fffffff;
const REPLACE = 0;
const APPEND = 2;
/** One request holds no more than a quarter of a megabyte. */
const PIECE_BYTES = 200_000;

/** The clipboard, which under X11 is a conversation between the program that copied and the reader. */
export interface Selection {
  read(): Promise<string>;
  /** Settles once other programs find the text. */
  write(text: string): Promise<void>;
  clear(): Promise<void>;
}

const ATOMS = [
  'CLIPBOARD',
  'TARGETS',
  'INCR',
  'ATOM',
  'STRING',
  'UTF8_STRING',
  'TEXT',
  'text/plain;charset=utf-8',
  'TESSARY_TEXT',
] as const;
type Atoms = Record<(typeof ATOMS)[number], number>;

async function internAtoms({ client }: XDisplay): Promise<Atoms> {
  const atoms: Partial<Atoms> = {};
  for (const name of ATOMS) {
    atoms[name] = await new Promise<number>((resolve, reject) => {
      client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom)));
    });
  }
  return atoms as Atoms;
}

export async function createSelection(display: XDisplay): Promise<Selection> {
  const { client } = display;
  const atom = await internAtoms(display);
  const root = display.screen[0]?.root ?? 0;
  const window = client.AllocID();
  client.CreateWindow(window, root, 0, 0, 1, 1, 0, 0, 0, 0, {
    eventMask: x11.eventMask.PropertyChange,
  });
  const waiting = new Set<(event: XEvent) => void>();
  let own: string | undefined;
  let reading: Promise<string> | undefined;

  /** The next event that fits; nothing when none comes in time. */
  const next = (fits: (event: XEvent) => boolean) =>
    new Promise<XEvent | undefined>((resolve) => {
      const done = (event?: XEvent) => {
        clearTimeout(timer);
        waiting.delete(hear);
        resolve(event);
      };
      const hear = (event: XEvent) => {
        if (fits(event)) done(event);
      };
      const timer = setTimeout(done, ANSWER_TIMEOUT_MS);
      waiting.add(hear);
    });
  const takeProperty = () =>
    new Promise<{ type: number; data: Buffer }>((resolve) => {
      client.GetProperty(1, window, atom.TESSARY_TEXT, 0, 0, ALL, (error, found) =>
        resolve(error ? { type: 0, data: Buffer.alloc(0) } : found),
      );
    });

  const textForms = [atom.TEXT, atom['text/plain;charset=utf-8'], atom.UTF8_STRING];
  const layText = (requestor: number, property: number, type: number) => {
    const text = Buffer.from(own ?? '', 'utf8');
    client.ChangeProperty(REPLACE, requestor, property, type, 8, text.subarray(0, PIECE_BYTES));
    for (let at = PIECE_BYTES; at < text.length; at += PIECE_BYTES) {
      const piece = text.subarray(at, at + PIECE_BYTES);
      client.ChangeProperty(APPEND, requestor, property, type, 8, piece);
    }
  };
  /** Lays the text down in the form that is asked for; false for a form that we have not. */
  const lay = (requestor: number, property: number, target: number): boolean => {
    if (own === undefined) return false;
    if (target === atom.TARGETS) {
      const targets = [atom.TARGETS, ...textForms];
      const list = Buffer.from(Uint32Array.from(targets).buffer);
      client.ChangeProperty(REPLACE, requestor, property, atom.ATOM, 32, list);
    } else if (textForms.includes(target)) {
      layText(requestor, property, target === atom.TEXT ? atom.UTF8_STRING : target);
    } else return false;
    return true;
  };

  const answer = ({ requestor, selection, target, property: place, time }: XEvent) => {
    // Old readers name no place and mean the target's name.
    const asked = place || target;
    const property = lay(requestor, asked, target) ? asked : 0;
    const event = { name: 'SelectionNotify', time, requestor, selection, target, property };
    client.SendEvent(requestor, 0, 0, event);
  };

  client.on('event', (event) => {
    if (event.name === 'SelectionRequest') answer(event);
    else if (event.name === 'SelectionClear' && event.selection === atom.CLIPBOARD) own = undefined;
    for (const hear of [...waiting]) hear(event);
  });

  const nextPiece = () =>
    next(
      (event) =>
        event.name === 'PropertyNotify' && event.atom === atom.TESSARY_TEXT && event.state === 0,
    );

  const convert = async (target: number) => {
    const notified = next((event) => event.name === 'SelectionNotify' && event.target === target);
    client.ConvertSelection(window, atom.CLIPBOARD, target, atom.TESSARY_TEXT, 0);
    if (!(await notified)?.property) return undefined;
    // A long text comes in pieces. Taking one away asks for the next, so listen before that.
    let following = nextPiece();
    const { type, data } = await takeProperty();
    if (type !== atom.INCR) return data;
    const pieces: Buffer[] = [];
    while (await following) {
      following = nextPiece();
      const piece = await takeProperty();
      if (piece.data.length === 0) break;
      pieces.push(piece.data);
    }
    return Buffer.concat(pieces);
  };

  const readOther = async () => {
    const text = await convert(atom.UTF8_STRING);
    if (text) return text.toString('utf8');
    return (await convert(atom.STRING))?.toString('latin1') ?? '';
  };

  /**
   * Asks for the clipboard's owner. All earlier events of the server have arrived with the answer.
   */
  const owner = () =>
    new Promise<number>((resolve) => {
      client.GetSelectionOwner(atom.CLIPBOARD, (error, found) => resolve(error ? 0 : found));
    });

  return {
    async read() {
      if (own !== undefined && (await owner()) === window) return own;
      // There is one place for the answer: who asks meanwhile gets the same one.
      reading ??= readOther().finally(() => {
        reading = undefined;
      });
      return reading;
    },
    async write(text) {
      own = text;
      client.SetSelectionOwner(window, atom.CLIPBOARD);
      await owner();
    },
    async clear() {
      own = undefined;
      client.SetSelectionOwner(0, atom.CLIPBOARD);
      await owner();
    },
  };
}
