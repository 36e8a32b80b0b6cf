/*
 * Turns a media request into the arguments of the image or the video script. References are
 * prepared first, whatever the operation; then the path splits. A new picture or film is built
 * from the fields of the request itself, while an operation on an existing order goes through
 * `findOrder`, which yields either a task ID or the copy of an image receipt. Which of the two
 * comes back decides the script.
 */
import { join } from 'node:path';
import { type ImageGenerationBinding, PLATFORM_IMAGE_MODELS } from '#shared/models';
import { copyImageReceipt, type ReceiptOwner, readOwnedMediaReceipt } from './receipts.ts';
import { prepareMediaReferences, type ReferenceOptions } from './references.ts';
import { invalid, isTaskId, mediaError, type PlatformMediaRequest } from './request.ts';
import type { MediaCliRequest } from './run-script.ts';

/** The order that a later call is about: the receipt of pictures, or the name of a film. */
async function findOrder(
  { operation, receipt, taskId }: PlatformMediaRequest,
  owner: ReceiptOwner,
  directory: string,
) {
  // Without a receipt the `taskId` of the request is passed on as it is, even when undefined;
  // `scriptRequest` refuses that further on.
  if (!receipt) return { taskId };
  const found = await readOwnedMediaReceipt(receipt, owner);
  if (found.fields.kind === 'video') {
    const id = found.fields.task_id;
    // A `taskId` given beside the receipt must agree with it: a receipt for task A with `taskId` B
    // is refused, while a missing `taskId` is filled in from the receipt.
    if (isTaskId(id) && (!taskId || taskId === id)) return { taskId: id };
    const message =
      'The receipt has no usable task ID or does not match taskId. Check the platform record; do not resubmit automatically.';
    throw mediaError('INVALID_RECEIPT', message);
  }
  if (taskId || operation.startsWith('video-')) {
    throw mediaError('INVALID_RECEIPT', 'This operation requires a video receipt.');
  }
  return { pictures: await copyImageReceipt(found, owner, directory) };
}

interface ScriptRequestOptions extends ReferenceOptions, ReceiptOwner {
  imageGeneration?: ImageGenerationBinding | null | undefined;
}

/** The same request in the words of the script. */
export async function scriptRequest(
  request: PlatformMediaRequest,
  options: ScriptRequestOptions,
): Promise<MediaCliRequest> {
  const { directory, providerId, imageGeneration } = options;
  const { operation, prompt, ratio } = request;
  const film = join(directory, 'video.mp4');
  const { images, videos, audios } = await prepareMediaReferences(request, options);

  if (operation === 'image') {
    // The bound model counts only for the provider it was bound to. `request.model` goes before
    // it, and the first platform model is used when neither is there.
    const chosen = imageGeneration?.providerId === providerId && imageGeneration.modelId;
    const model = request.model ?? (chosen || PLATFORM_IMAGE_MODELS[0]);
    const args = ['generate', '--out', join(directory, 'image.png'), '--n'];
    args.push(String(request.count ?? 1), `--model=${model}`);
    if (ratio) args.push(`--ratio=${ratio}`);
    return { script: 'image', prompt, args: [...args, ...images.map((path) => `--ref=${path}`)] };
  }
  if (operation === 'video-create') {
    const { seconds = 4, resolution = '768P' } = request;
    const args = ['generate', '--out', film, '--seconds', String(seconds)];
    args.push('--resolution', resolution, '--ratio', ratio ?? '16:9');
    args.push(...images.map((path) => `--image=${path}`));
    args.push(...videos.map((path) => `--video=${path}`));
    args.push(...audios.map((path) => `--audio=${path}`));
    return { script: 'video', prompt, args };
  }

  const { taskId, pictures } = await findOrder(request, options, directory);
  if (operation === 'image-download') {
    if (!pictures) throw mediaError('INVALID_RECEIPT', 'An image receipt is required.');
    return { script: 'image', args: ['download', pictures] };
  }
  // Only `billing` gets here with pictures, because `findOrder` refuses an image receipt for the
  // video operations.
  if (pictures) return { script: 'image', args: ['billing', pictures] };
  if (!taskId) throw invalid('A taskId or video receipt is required.');
  const args = {
    'video-status': ['status', taskId],
    'video-download': ['wait', taskId, '--out', film],
    billing: ['billing', taskId],
  }[operation];
  return { script: 'video', args };
}
