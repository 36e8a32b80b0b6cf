import { type PluginFsPolicy, resolveFsAccess } from '#shared/plugins';
import { record } from '#shared/values';
import { readRawManifest } from './folders.ts';

/** What a manifest asks for, without a look at the rest of it. */
export function readDeclaredAccess(folder: string): {
  permissions: string[];
  fs: PluginFsPolicy;
} {
  const raw = record(readRawManifest(folder)) ?? {};
  const { permissions, policy } = resolveFsAccess(raw);
  return { permissions, fs: policy };
}
