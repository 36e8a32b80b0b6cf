/*
 * Gives every fault of a package the same error code.
 */
import { CodedError } from '#shared/errors';

export const invalidPackage = (why: string) => new CodedError('PLUGIN_INVALID', why);
