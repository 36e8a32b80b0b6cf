// A phone connector for development: it serves a page on this machine that plays the phone. It is
// started by the application, and ends with its standard input.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { buffer, json } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { PNG } from 'pngjs';
import qrcode from 'qrcode-generator';
import { encode } from 'silk-wasm';
import { PHONE_FILE_TYPES, type PhoneConnectorCommand, type PhoneFileType } from '#shared/phone';
import { Desktop, type GivenFile } from './desktop.ts';
import page from './page.html';
import { PlayedPhone } from './phone.ts';

/** The page's recording rate. The encoder makes silence of some others. */
const VOICE_RATE = 24_000;
const MODULE_SIZE = 6;
const LOST_LINE_MS = 4000;
/** A connector that was told to end may still have the port. */
const LISTEN_TRIES = 30;

const { values } = parseArgs({ options: { address: { type: 'string' } } });
/** The path of the address is a secret: any page of the web could reach the port. */
const address = new URL(values.address ?? 'http://127.0.0.1:0/');
const desktop = new Desktop();
const phone = new PlayedPhone();
/**
 * The position of a file is the number in its address, so entries must stay where they are.
 */
const media: Buffer[] = [];

/**
 * Draws the text as a QR code in a PNG data address. Type 0 lets the library choose the smallest
 * size that fits. A code of 25 modules, with a margin of 2 on each side, comes to 29 times 6, or
 * 174 pixels a side.
 */
function drawCode(text: string): string {
  const code = qrcode(0, 'M');
  code.addData(text);
  code.make();
  const margin = 2;
  const size = (code.getModuleCount() + 2 * margin) * MODULE_SIZE;
  const picture = new PNG({ width: size, height: size, colorType: 0 });
  // `at` counts pixels row by row. At a width of 174, pixel 2100 lies at 12 across and 12 down,
  // which is module 0, 0 once the margin is taken off.
  for (let at = 0; at < size * size; at += 1) {
    const column = Math.floor((at % size) / MODULE_SIZE) - margin;
    const row = Math.floor(at / size / MODULE_SIZE) - margin;
    // `isDark` throws outside the code, so the margin has to be ruled out first.
    const isInside = Math.min(row, column) >= 0 && Math.max(row, column) < code.getModuleCount();
    const isDark = isInside && code.isDark(row, column);
    // The buffer has four bytes a pixel even though the file is written in grey: three of colour,
    // then opacity.
    picture.data.fill(isDark ? 0 : 255, at * 4, at * 4 + 3);
    picture.data[at * 4 + 3] = 255;
  }
  return `data:image/png;base64,${PNG.sync.write(picture).toString('base64')}`;
}

async function carryOut(command: Exclude<PhoneConnectorCommand, { type: 'release_incoming' }>) {
  if (command.type === 'pair') {
    phone.offer();
    desktop.tell({ type: 'qr', qr: drawCode(address.href) });
  } else if (command.type === 'reply') {
    phone.write({ from: 'desktop', text: command.text });
  } else {
    const { file, mime, transfer } = command;
    // `push` answers the new length, so the first file becomes `media/0`. The file is read before
    // that, so one that cannot be read takes no number.
    const path = `media/${media.push(await desktop.read(file)) - 1}`;
    phone.write({ from: 'desktop', media: { path, mime } });
    desktop.tell({ type: 'media_sent', transfer });
  }
}

/**
 * An own key is asked for, since `in` would also accept inherited names such as `toString`.
 */
const isFileType = (mime: string): mime is PhoneFileType => Object.hasOwn(PHONE_FILE_TYPES, mime);

interface WrittenMessage {
  text: string;
  files?: { mime: string; data: string }[];
}

function passOn({ text, files = [] }: WrittenMessage): void {
  phone.write({ from: 'phone', text: [text, ...files.map(({ mime }) => `[${mime}]`)].join(' ') });
  const given = files.flatMap<GivenFile>(({ mime, data }) =>
    isFileType(mime) ? { mime, bytes: Buffer.from(data, 'base64') } : [],
  );
  // One file of an unknown type holds back all of them: the text then goes alone, marked as
  // unsupported.
  if (given.length < files.length) desktop.say(text, [], true);
  else desktop.say(text, given);
}

/** The actions of the owner's page. Nobody else reaches these. */
const ACTIONS: Record<string, (request: IncomingMessage) => Promise<void> | void> = {
  async confirm() {
    desktop.tell({ type: 'connecting' });
    await pause(300);
    phone.phase = 'online';
    desktop.tell({ type: 'online', media: true });
  },
  message: async (request) => passOn((await json(request)) as WrittenMessage),
  async voice(request) {
    const { data } = await encode(await buffer(request), VOICE_RATE);
    phone.write({ from: 'phone', text: '[voice]' });
    desktop.say('', [{ mime: 'audio/silk', bytes: data }]);
  },
  // The request is answered only after the line is back, four seconds later, as `answer` awaits
  // the action.
  async 'lose-line'() {
    phone.phase = 'reconnecting';
    desktop.tell({ type: 'connecting' });
    await pause(LOST_LINE_MS);
    phone.phase = 'online';
    desktop.tell({ type: 'online', media: true });
  },
};

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { pathname } = new URL(request.url ?? '', address);
  const send = (status: number, body: unknown) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  // With an address path of `/abc` this is `/abc/`. The slash added to the request's path lets
  // `/abc` itself through, but not `/abcd`.
  const secret = address.pathname.replace(/\/?$/, '/');
  if (!`${pathname}/`.startsWith(secret)) return void send(404, {});
  const what = pathname.slice(secret.length);
  const { device } = request.headers;

  if (request.method === 'GET') {
    const picture = /^media\/(\d+)$/.exec(what)?.[1];
    if (picture) response.end(media[Number(picture)]);
    else if (what === 'state') send(200, phone.view(device));
    else response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(page);
    return;
  }
  if (what === 'scan') {
    const owner = phone.scan();
    if (owner) desktop.tell({ type: 'scanned' });
    return void send(owner ? 200 : 409, { device: owner });
  }
  const action = ACTIONS[what];
  if (!action || !phone.isOwner(device)) return void send(403, {});
  await action(request);
  send(200, {});
}

const server = createServer((request, response) => {
  answer(request, response).catch(() => response.destroy());
});

async function listen(): Promise<void> {
  // Thirty tries with 100 ms between them wait about 2.9 seconds for the port; then the last error
  // goes to the caller.
  for (let tries = 1; ; tries += 1) {
    try {
      await new Promise<void>((listening, failed) => {
        server.once('error', failed);
        server.listen(Number(address.port), address.hostname, listening);
      });
      return;
    } catch (error) {
      if (tries === LISTEN_TRIES) throw error;
      await pause(100);
    }
  }
}

const listening = listen();
desktop.listen((command) => {
  // Commands that come early wait for the server. When it could not listen, or a command fails,
  // the application is told `unavailable` instead.
  listening.then(() => carryOut(command)).catch(() => desktop.tell({ type: 'unavailable' }));
});
