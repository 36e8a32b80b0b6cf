import type { ToolPicture } from '#shared/host';
import { MAX_INLINE_IMAGE_BYTES, pictureType } from '#shared/media';
import { cutText, type JsonRecord, record, recordsOf, stringOf } from '#shared/values';
import type { ToolOutput } from './tool.ts';

/** The row that shows it has no room for more. */
const MAX_SUBJECT = 200;

/** Indentation makes a deep value a thousand times as long. */
const MAX_INDENTED = 10_000;

function pretty(value: unknown): string {
  const plain = JSON.stringify(value) ?? '';
  return plain.length > MAX_INDENTED ? plain : (JSON.stringify(value, null, 2) ?? '');
}

/** The picture that a part holds; a text that says why the model does not get it. */
function pictureOf(data: unknown, supportsVision: boolean): ToolPicture | string {
  const bytes = Buffer.from(typeof data === 'string' ? data : '', 'base64');
  const mimeType = pictureType(bytes);
  if (!mimeType) return "(A picture that can't be shown.)";
  if (bytes.length > MAX_INLINE_IMAGE_BYTES) return '(A picture that is too large to be shown.)';
  if (!supportsVision) return "(A picture. You can't see pictures.)";
  return { mimeType, data: bytes.toString('base64') };
}

/** The kinds of parts that a result of the protocol for servers has. */
const PARTS: ReadonlySet<unknown> = new Set([
  'text',
  'image',
  'audio',
  'resource',
  'resource_link',
]);

/** Reads a part of a result. A sentence replaces one that the model can't be given. */
function readPart(part: JsonRecord, supportsVision: boolean): ToolPicture | string {
  const { type, text, data, mimeType, uri } = part;
  if (type === 'text') return stringOf(text);
  if (type === 'image') return pictureOf(data, supportsVision);
  if (type === 'audio') {
    return `(A sound of the type ${stringOf(mimeType)}, which can't be passed on.)`;
  }
  if (type === 'resource_link') return stringOf(uri);
  const resource = record(part.resource) ?? {};
  if (typeof resource.text === 'string') return resource.text;
  const isPicture = stringOf(resource.mimeType).startsWith('image/');
  if (isPicture) return pictureOf(resource.blob, supportsVision);
  return `(The file ${stringOf(resource.uri)}, which can't be passed on.)`;
}

/** Reads the result of a tool of a plugin or server, whichever form it has, for the model. */
export function readContributedResult(content: unknown, supportsVision = false): ToolOutput {
  if (typeof content === 'string') return { content };
  const { error, content: parts, structuredContent, subject } = record(content) ?? {};
  if (typeof error === 'string') return { content: error };
  const known = recordsOf(parts);
  const isWhole = Array.isArray(parts) && known.length === parts.length;
  if (!isWhole || !known.every(({ type }) => PARTS.has(type))) return { content: pretty(content) };

  const read = known.map((part) => readPart(part, supportsVision));
  const pictures = read.filter((part) => typeof part !== 'string');
  const texts = read.filter((part) => typeof part === 'string');
  if (texts.length === 0 && structuredContent !== undefined) texts.push(pretty(structuredContent));
  if (texts.length === 0) texts.push(pictures.length > 0 ? '(You see the result.)' : '(Done.)');
  return {
    content: texts.join('\n'),
    ...(pictures.length > 0 && { pictures }),
    ...(typeof subject === 'string' && { details: { subject: cutText(subject, MAX_SUBJECT) } }),
  };
}
