/*
 * Serves the agent's calls for pictures: settles which model, key and folder to use, looks for
 * earlier orders still open, and only then places new ones. Each check ends the call with an error
 * result before anything is sent. Earlier orders come first because they may be paid for: if there
 * is one to report, the call tells of it and orders nothing. The order book is shared by all calls
 * of one tool, which lets a later call pick up what a stopped one left behind.
 */
import { randomUUID } from 'node:crypto';
import type { LocalToolHandler, LocalToolResult } from '#main/children';
import { type Backends, openScratch, withTimeLimit } from '#main/core';
import type { HostClient } from '#shared/host';
import { imageGenerationItems } from '#shared/media';
import {
  assertTessaryProvider,
  type ImageGenerationBinding,
  PLATFORM_IMAGE_MODELS,
  parseImageGenerationBinding,
  platformMediaModelBindings,
} from '#shared/models';
import {
  generateImageBatch,
  IMAGE_GENERATION_TIMEOUT_MS,
  type ImageBatchItemResult,
} from './batch.ts';
import { imageInputLoader } from './inputs.ts';
import { createOrderBook, type UnreportedOrder } from './order-book.ts';
import { fetchOrderedPicture, hasNoPicture } from './order-picture.ts';
import type { ImageGenerationDiagnostic } from './progress.ts';

export interface ImageToolOptions {
  dataDir: string;
  backends: Pick<Backends, 'getHost'>;
  /** Told how each picture came about, or why not. */
  onDiagnostic(diagnostic: ImageDiagnosticRecord): void;
}

/**
 * Calls number their pictures independently, so `requestId` is what keeps two calls of one session
 * apart.
 */
export interface ImageDiagnosticRecord extends ImageGenerationDiagnostic {
  sessionId: string;
  requestId: string;
}

/** The page and the phone read it from the transcript. */
interface GeneratedImagesContent extends ImageGenerationBinding {
  kind: 'generated-images';
  results: ImageBatchItemResult[];
  /** What the agent has to know of payment. */
  message?: string;
}

/** The page leads to the settings for some of these codes. */
const imageGenerationFailure = (errorCode: string, message: string): LocalToolResult => ({
  ok: false,
  isError: true,
  errorCode,
  content: { kind: 'image-generation-error', errorCode, message },
});

const GONE = imageGenerationFailure('SESSION_NOT_FOUND', 'The image session no longer exists.');
const NOT_CONFIGURED = imageGenerationFailure(
  'IMAGE_NOT_CONFIGURED',
  'Configure a Tessary API key in Settings > Models and select its service for this conversation. ' +
    'Image and video models are included automatically.',
);
const UNAVAILABLE = imageGenerationFailure(
  'IMAGE_MODEL_UNAVAILABLE',
  'The configured image model is unavailable. Update Settings > Models > Image generation model.',
);

/** A picture that is missing must not keep every later one waiting. */
const LOOK_MS = 60_000;

/**
 * Sent along as soon as one result may be paid for, even when others succeeded.
 */
const MAY_BE_PAID =
  'Some orders were sent and not answered: those pictures may have been made and paid for. ' +
  'Do not order them again unless the user agrees. The next call gets those that are there by then, ' +
  'before it orders anything.';

/**
 * Has the agent repeat its request, since the call that brings this news has not carried it out.
 */
const UNREPORTED =
  'Nothing was ordered now. These pictures were ordered by an earlier call that was cut short, and ' +
  'are paid for or may be. If they are not what is wanted, send this request again.';

/** The page shows the pictures that have arrived. */
function lateNews(orders: UnreportedOrder[], binding: ImageGenerationBinding): LocalToolResult {
  // Stands for the call as a whole and for each order without a picture.
  const errorCode = 'IMAGE_ORDER_UNREPORTED';
  // The index counts the late orders, and has nothing to do with the items of the present call.
  const results = orders.map(
    ({ path }, index): ImageBatchItemResult =>
      path
        ? { index, status: 'succeeded', path }
        : { index, status: 'failed', errorCode, mayBePaid: true },
  );
  const content: GeneratedImagesContent = {
    kind: 'generated-images',
    ...binding,
    results,
    message: UNREPORTED,
  };
  // Not ok even if every picture has arrived: what was asked for now has not been made.
  return { ok: false, isError: true, errorCode, content };
}

/** The model of the settings, or the usual one of the service that the session works with. */
async function findBinding(
  host: HostClient,
  id: string,
): Promise<ImageGenerationBinding | LocalToolResult> {
  const { imageGeneration, defaultProviderId } = await host.call('settings.get');
  const chosen = parseImageGenerationBinding(imageGeneration);
  // A model chosen in the settings wins, and the session is then not looked at here.
  if (chosen) return chosen;
  const { session } = await host.call('session.get', { id, messageLimit: 1 });
  if (!session) return GONE;
  // The session's own provider goes before the default one.
  const providerId = session.providerId ?? defaultProviderId;
  return providerId ? { providerId, modelId: PLATFORM_IMAGE_MODELS[0] } : NOT_CONFIGURED;
}

/** Makes pictures for the agent, and keeps them in the session's folder. */
export function createImageGenerationTool(options: ImageToolOptions): LocalToolHandler {
  const { dataDir, backends, onDiagnostic } = options;
  // Made once for the tool, not for each call, so that a call can find requests that an earlier
  // one left running.
  const book = createOrderBook();
  return async ({ sessionId, args, signal }) => {
    const items = imageGenerationItems(args);
    const host = backends.getHost();
    if (!host) return imageGenerationFailure('HOST_UNAVAILABLE', 'Host unavailable.');
    const binding = await findBinding(host, sessionId);
    // Only a tool result has `ok`; a binding has none.
    if ('ok' in binding) return binding;

    const { providerId, modelId } = binding;
    const { provider } = await host.call('providers.get', { id: providerId });
    // Checked anew at each call, because a model named in the settings may not be among those
    // offered.
    const isOffered = platformMediaModelBindings(provider?.models).some(({ id }) => id === modelId);
    if (!provider?.enabled || !provider.baseUrl || !isOffered) return UNAVAILABLE;
    assertTessaryProvider(provider);
    const { value: apiKey } = await host.call('providers.getSecret', { id: providerId });
    if (!apiKey?.trim()) {
      return imageGenerationFailure('IMAGE_AUTH_FAILED', 'The image provider needs an API key.');
    }

    const { path } = await host.call('session.getScratchPath', { sessionId });
    const scratchPath = await openScratch(dataDir, sessionId, path);
    if (!scratchPath) {
      return imageGenerationFailure('INVALID_ARGUMENT', 'Invalid image output directory.');
    }
    // Many awaits lie behind this point; a call stopped in the meantime goes no further.
    signal.throwIfAborted();
    // Gives the project's path, and catches a session that is gone when findBinding returned early
    // with the model of the settings.
    const { session } = await host.call('session.get', { id: sessionId, messageLimit: 1 });
    if (!session) return GONE;
    const { projectPath } = session;
    const { paths: inheritedPaths } = await host.call('session.getInheritedPaths', { sessionId });

    const { baseUrl, headers } = provider;
    const endpoint = { baseUrl, modelId, apiKey, ...(headers && { headers }) };
    // Both limits are made once, outside the callback, so all lookups of this call share them and
    // do not each get the full time.
    const limited = withTimeLimit(signal, IMAGE_GENERATION_TIMEOUT_MS);
    const brief = withTimeLimit(signal, LOOK_MS);
    // An order that the agent knows of gets the brief limit, so that it does not hold up new ones
    // for long. One that nobody has told of gets the long limit.
    const unreported = await book.takeUnreported(scratchPath, providerId, (name, isTold) =>
      fetchOrderedPicture(endpoint, name, isTold ? brief : limited).catch((error) => {
        // The next call asks again.
        signal.throwIfAborted();
        // A 404 gives 'none'. A 429, a 402 or a lost line gives 'unclear', since the picture may
        // still be there.
        return hasNoPicture(error) ? 'none' : 'unclear';
      }),
    );
    // Must come before `begin`: the agent may not want a second picture once it has seen the
    // first.
    if (unreported.length > 0) return lateNews(unreported, { providerId, modelId });

    const requestId = randomUUID();
    const orders = book.begin(scratchPath, providerId);
    const results = await generateImageBatch({
      items,
      endpoint,
      signal,
      loadImages: imageInputLoader({ dataDir, scratchPath, projectPath, inheritedPaths }),
      orders,
      // The batch knows neither session nor request, so both are added here.
      onDiagnostic: (diagnostic) => onDiagnostic({ ...diagnostic, sessionId, requestId }),
    });
    // Nobody reads the answer to a stopped call.
    await orders.close(!signal.aborted);
    // One picture is enough for success; the failures stand in the results beside it.
    const ok = results.some(({ status }) => status === 'succeeded');
    const content: GeneratedImagesContent = {
      kind: 'generated-images',
      providerId,
      modelId,
      results,
      ...(results.some(({ mayBePaid }) => mayBePaid) && { message: MAY_BE_PAID }),
    };
    return { ok, isError: !ok, content };
  };
}
