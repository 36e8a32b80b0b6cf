import type { TranscriptMessage } from '#shared/chat';
import type { TextKey } from '#shared/texts';
import type { ToolName } from '#shared/tools';
import { filledText, listOf, record, trimmed } from '#shared/values';
import { toolResultRecord } from './tool-result.ts';

export interface GeneratedImage {
  path: string;
  /** The picture's place among all that were asked for, from 0. */
  index: number;
  mimeType?: string;
}

/** A picture that could not be made, by its place among all that were asked for. */
export interface FailedImage {
  index: number;
  errorCode?: string;
}

type MediaCall = Pick<TranscriptMessage, 'toolName' | 'toolResult'> & Partial<TranscriptMessage>;

const MEDIA_TOOLS: readonly unknown[] = ['GenerateImages', 'PlatformMedia'] satisfies ToolName[];

/** Whether a call makes pictures or films. */
export const isMediaCall = ({ role, toolName }: MediaCall): boolean =>
  role === 'tool' && MEDIA_TOOLS.includes(toolName);

function resultsOf(message: MediaCall) {
  const { kind, results, result } = isMediaCall(message) ? toolResultRecord(message) : {};
  if (kind === 'generated-images') return listOf(results).map(record);
  if (kind !== 'platform-media') return [];
  const { images, failures } = record(result) ?? {};
  return [
    ...listOf(images).map((image) => ({ status: 'succeeded', path: record(image)?.file })),
    ...listOf(failures).map(() => ({ status: 'failed' })),
  ].map(record);
}

/** The file of the film that a call has fetched. */
export function filmOf(message: MediaCall): string | undefined {
  const { kind, result } = isMediaCall(message) ? toolResultRecord(message) : {};
  return kind === 'platform-media' ? trimmed(record(result)?.file) : undefined;
}

/** The pictures that a call has made. */
export function generatedImagesOf(message: MediaCall): GeneratedImage[] {
  return resultsOf(message).flatMap((result, index) => {
    const path = result?.status === 'succeeded' && trimmed(result.path);
    const mimeType = filledText(result?.mimeType);
    return path ? [{ path, index, ...(mimeType && { mimeType }) }] : [];
  });
}

export function failedImagesOf(message: MediaCall): FailedImage[] {
  return resultsOf(message).flatMap((result, index) => {
    if (!result || (result.status === 'succeeded' && trimmed(result.path))) return [];
    const errorCode = filledText(result.errorCode);
    return [{ index, ...(errorCode && { errorCode }) }];
  });
}

/** What the user reads of a picture that could not be made, by the beginning of its code. */
const FAILURE_TEXTS: Record<string, TextKey> = {
  IMAGE_ORDER_UNREPORTED: 'errors.IMAGE_ORDER_UNREPORTED',
  IMAGE_CANCELLED: 'errors.TURN_ABORTED',
  IMAGE_TIMEOUT: 'errors.TIMEOUT',
  IMAGE_AUTH_FAILED: 'errors.PROVIDER_UNAUTHORIZED',
  IMAGE_REQUEST_FAILED: 'errors.NETWORK_ERROR',
  IMAGE_SAVE_FAILED: 'errors.IMAGE_SAVE_FAILED',
  IMAGE_UNSAFE_URL: 'errors.NETWORK_POLICY_BLOCKED',
  IMAGE_INPUT: 'errors.imageInput',
  IMAGE: 'errors.PROVIDER_ERROR',
};

export const imageFailureText = (errorCode = ''): TextKey | undefined =>
  Object.entries(FAILURE_TEXTS).find(([start]) => errorCode.startsWith(start))?.[1];

const SETUP_CODES: unknown[] = [
  'IMAGE_NOT_CONFIGURED',
  'IMAGE_MODEL_UNAVAILABLE',
  'IMAGE_AUTH_FAILED',
  'IMAGE_AUTH_UNSUPPORTED',
];

/** Whether the settings have to be changed before there can be pictures. */
export function needsImageSetup(message: MediaCall): boolean {
  const { kind, errorCode } = isMediaCall(message) ? toolResultRecord(message) : {};
  return kind === 'image-generation-error' && SETUP_CODES.includes(errorCode);
}

const EXTENSIONS: Record<string, string> = { png: 'png', jpeg: 'jpg', webp: 'webp' };

/** The file name of a picture; nothing for a kind that is not made here. */
export function generatedImageFileName(dataUrl: string, index: number): string | undefined {
  const extension = EXTENSIONS[/^data:image\/(\w+);base64,/.exec(dataUrl)?.[1] ?? ''];
  return extension && `generated-image-${index + 1}.${extension}`;
}
