/*
 * Serves pictures and films over HTTP and keeps account of what they cost. A POST checks its
 * input, has the wish noted and the order charged under one id, and only then lets a studio make
 * the result. The picture route holds its answer until the picture is there, while the film route
 * answers at once with a state that the caller polls. Because note, order and result all go by
 * that id, a caller who lost an answer can ask again without paying twice.
 */
import { randomUUID } from 'node:crypto';
import process from 'node:process';
import { trimmed } from '#shared/values';
import { type Exchange, type Route, readBody, readJson, ServiceError, sendJson } from '../http.ts';
import type { OrderList } from '../orders.ts';
import { type Commission, createStudio, type Studio } from './studio.ts';

export interface MediaOptions {
  orders: OrderList;
  folder: string;
  /** How long a picture takes; a film takes twice as long. */
  seconds: number;
}

/**
 * In units of quota, like the cost of an order. A film of 4 seconds comes to 4 * 25,000 = 100,000.
 */
const PICTURE_COST = 20_000;
const FILM_COST_PER_SECOND = 25_000;
const MAX_SIDE = 1024;
/** A film is drawn small: what matters is that there is one. */
const FILM_HEIGHTS: Record<string, number> = { '768P': 360, '2K': 480 };
/**
 * The id becomes part of file names in the studio's folder and of the paths of the GET routes, so
 * it has no slash or dot. It is 1 to 160 characters long.
 */
const ID = /^[A-Za-z0-9][\w-]{0,159}$/;
/** Said in a prompt, it has the service die as soon as the order is written down. */
const DEADLY = '(the service dies)';

const wrong = (param: string, message: string) => new ServiceError(400, message, { param });

/** The caller may name its order, and can ask for it by that name, whatever becomes of the answer. */
function orderIdOf({ request }: Exchange): string {
  // Without the header, each request is a new order under a random id, and a repetition is charged
  // again.
  const id = request.headers['idempotency-key'] ?? randomUUID();
  if (typeof id === 'string' && ID.test(id)) return id;
  throw wrong('Idempotency-Key', 'That is no name for an order.');
}

function promptOf(given: unknown): string {
  const prompt = trimmed(given);
  if (prompt) return prompt;
  throw wrong('prompt', 'There must be a prompt.');
}

/** Width and height of a shape such as "16:9", whose longest side is given. Films need even ones. */
function sizeOf(ratio: unknown, longest: number) {
  // Whatever is not of the form "16:9", a missing ratio included, counts as 1:1 and gives a
  // square.
  const [, wide = 1, high = 1] = /^(\d+):(\d+)$/.exec(String(ratio ?? '')) ?? [];
  const scale = longest / Math.max(Number(wide), Number(high));
  // Halving, rounding and doubling gives an even number. With "16:9" and 540 the scale is 33.75,
  // so the height of 303.75 becomes 2 * round(151.875) = 304.
  const even = (side: string | number) => 2 * Math.round((Number(side) * scale) / 2);
  return { width: even(wide), height: even(high) };
}

/** Writes a commission down and charges for it, unless that has been done under the same name. */
async function take({ orders }: MediaOptions, studio: Studio, id: string, wish: Commission) {
  // An order that is already listed stays as it is: the new wish is dropped, even if it differs
  // from the first.
  if (await orders.find(id)) return;
  // The note has to come before the charge. If the process ends between the two, there is a note
  // that nobody paid for; the other way round there would be a paid order from which nothing can
  // be made.
  await studio.note(id, wish);
  const { kind, prompt, seconds = 0 } = wish;
  const cost = kind === 'film' ? seconds * FILM_COST_PER_SECOND : PICTURE_COST;
  await orders.take({ id, kind, prompt, cost });
  // Note and order are both on disk by now, so the result can still be made after a restart. A
  // retry under the same id returns at the top and does not end the process again.
  if (prompt.includes(DEADLY)) process.exit(1);
}

/**
 * The time is that of this answer, so asking again for the same picture gives a later one.
 */
const pictureAnswer = (id: string, picture: Buffer) => ({
  id,
  created: Math.floor(Date.now() / 1000),
  data: [{ b64_json: picture.toString('base64') }],
});

/** Pictures that came as "data:" addresses. Others would have to be fetched, and are left out. */
const picturesIn = (addresses: unknown) =>
  (Array.isArray(addresses) ? addresses : []).flatMap((address) => {
    // The s flag lets the encoded part run over several lines. An address with nothing after the
    // comma is left out too.
    const encoded = /^data:image\/[\w.+-]+;base64,(.*)$/s.exec(String(address))?.[1];
    return encoded ? [new Uint8Array(Buffer.from(encoded, 'base64'))] : [];
  });

/** A form brings pictures to go by; what has only words is JSON. */
async function readPictureOrder(exchange: Exchange, isEdit: boolean) {
  if (!isEdit) {
    const fields = await readJson(exchange.request);
    return { fields, images: picturesIn(fields.images) };
  }
  const body = await readBody(exchange.request);
  const headers = { 'content-type': exchange.request.headers['content-type'] ?? '' };
  // Response does the parsing of the form. It needs the original content type, because the
  // boundary between the fields stands in there.
  const form = await new Response(body, { headers }).formData().catch(() => {
    throw new ServiceError(400, 'The body must be a form.');
  });
  const files = [...form.getAll('image'), ...form.getAll('image[]')];
  const images = await Promise.all(
    files.map(async (file) => {
      if (file instanceof File) return new Uint8Array(await file.arrayBuffer());
      throw wrong('image', 'Pictures must be files.');
    }),
  );
  if (images.length === 0) throw wrong('image', 'There must be a picture to edit.');
  // Of fields with the same name the last one counts here; the pictures were collected above, so
  // none of them is lost.
  return { fields: Object.fromEntries(form), images };
}

/** Pictures, films, and what was paid for them. */
export function mediaRoutes(options: MediaOptions): Route[] {
  const { orders, folder, seconds } = options;
  const pictures = createStudio(folder, seconds);
  // Each studio has its own table of running work and its own duration, but both write to one
  // folder and share the order list. An id therefore stands for one order, be it a picture or a
  // film.
  const films = createStudio(folder, 2 * seconds);

  async function order(id: string) {
    const found = await orders.find(id);
    if (found) return found;
    throw new ServiceError(404, 'No such order has arrived.', { code: 'order_not_found' });
  }

  // Asking for the state also keeps the work going: after a restart, the next poll begins the film
  // again from its note. Pictures to go by are not part of the note, so a film begun by a poll is
  // drawn without them.
  async function filmState(id: string, images: readonly Uint8Array[] = []) {
    const { cost } = await order(id);
    const isReady = await films.ready(id);
    if (!isReady) {
      // Not awaited, so that the answer goes out at once. The catch is needed because a rejection
      // that nobody handles would end the process.
      films.finished(id, images).catch((error) => console.error(error));
    }
    return { id, object: 'video', status: isReady ? 'completed' : 'in_progress', cost };
  }

  return [
    {
      method: 'POST',
      path: /^\/v1\/images\/(?<action>generations|edits)$/,
      async handle(exchange) {
        const id = orderIdOf(exchange);
        const { fields, images } = await readPictureOrder(
          exchange,
          exchange.params.action === 'edits',
        );
        const size = sizeOf(fields.ratio, MAX_SIDE);
        // The prompt is checked while the arguments are put together, so a refused one leaves
        // neither a note nor a charge.
        await take(options, pictures, id, {
          kind: 'picture',
          prompt: promptOf(fields.prompt),
          ...size,
        });
        sendJson(exchange.response, 200, pictureAnswer(id, await pictures.finished(id, images)));
      },
    },
    {
      method: 'GET',
      path: /^\/v1\/images\/(?<id>[\w-]+)$/,
      async handle({ response, params: { id = '' } }) {
        // Turns away unknown ids first, since the studio would give an empty picture for an id
        // without a note. A picture still in work is waited for.
        await order(id);
        sendJson(response, 200, pictureAnswer(id, await pictures.finished(id)));
      },
    },
    {
      method: 'POST',
      path: /^\/v1\/videos$/,
      async handle(exchange) {
        const id = orderIdOf(exchange);
        const fields = await readJson(exchange.request);
        const length = Number(fields.seconds);
        // Written as a negation so that NaN, from a missing or unreadable number, is refused as
        // well.
        if (!(length >= 4 && length <= 15)) throw wrong('seconds', 'A film has 4 to 15 seconds.');
        const height = FILM_HEIGHTS[String(fields.resolution)];
        if (!height) throw wrong('resolution', 'The resolution must be 768P or 2K.');
        // The longest side is one and a half times the height from the table: 768P gives 540, and
        // so 540 by 304 at "16:9".
        await take(options, films, id, {
          kind: 'film',
          prompt: promptOf(fields.prompt),
          seconds: length,
          ...sizeOf(fields.ratio === 'adaptive' ? '16:9' : fields.ratio, height * 1.5),
        });
        sendJson(exchange.response, 200, await filmState(id, picturesIn(fields.images)));
      },
    },
    {
      method: 'GET',
      path: /^\/v1\/videos\/(?<id>[\w-]+)$/,
      handle: async ({ response, params: { id = '' } }) =>
        sendJson(response, 200, await filmState(id)),
    },
    {
      method: 'GET',
      path: /^\/v1\/videos\/(?<id>[\w-]+)\/content$/,
      async handle({ response, params: { id = '' } }) {
        await order(id);
        // Only looks for the finished file. Work is begun by the order itself or by asking for the
        // film's state.
        const film = await films.ready(id);
        if (!film) throw new ServiceError(409, 'The film is not ready yet.');
        response.writeHead(200, { 'content-type': 'video/mp4', 'content-length': film.length });
        response.end(film);
      },
    },
    {
      method: 'GET',
      path: /^\/v1\/orders\/(?<id>[\w-]+)$/,
      async handle({ response, params: { id = '' } }) {
        const { prompt: _, ...rest } = await order(id);
        sendJson(response, 200, rest);
      },
    },
  ];
}
