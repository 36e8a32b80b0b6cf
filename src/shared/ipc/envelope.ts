import { type AppError, messageOf } from '#shared/errors';
import { record } from '#shared/values';

/** The only form in which a request channel ever answers. */
export type IpcResult<Data = unknown> = { ok: true; data?: Data } | { ok: false; error: AppError };

export function ok<Data>(data: Data): IpcResult<Data> {
  return data === undefined ? { ok: true } : { ok: true, data };
}

export function err(
  code: string,
  message: string,
  extra: Omit<AppError, 'code' | 'message'> = {},
): IpcResult<never> {
  return { ok: false, error: { code, message, ...extra } };
}

const codeText = (value: unknown) =>
  typeof value === 'string' && value !== '' ? value : undefined;

/** Runs a request handler and turns whatever comes of it into the envelope. Never fails. */
export async function wrap<Data>(
  handler: () => Data | Promise<Data>,
): Promise<IpcResult<Awaited<Data>>> {
  try {
    return ok(await handler());
  } catch (error) {
    const fields = record(error);
    const data = record(fields?.data);
    return err(
      codeText(data?.errorCode) ?? codeText(fields?.errorCode) ?? 'INTERNAL',
      messageOf(error),
      {
        retriable: data?.retriable === true,
        ...(fields?.data === undefined ? {} : { details: fields.data }),
      },
    );
  }
}
