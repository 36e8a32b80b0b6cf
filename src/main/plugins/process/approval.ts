import { PLUGIN_FS_MODES, type PluginFsPolicy, resolveFsAccess } from '#shared/plugins';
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

/** Where the rules for files go beyond those of the last review, as its message names them. */
export function widenedFsScope(approved: PluginFsPolicy, next: PluginFsPolicy): string[] {
  return PLUGIN_FS_MODES.flatMap((mode) => {
    const rule = next[mode];
    const former = approved[mode];
    if (!rule) return [];
    if (!former) return [`fs.${mode}`];
    return [
      ...(rule.root === former.root ? [] : [`fs.${mode}.root=${rule.root}`]),
      ...(rule.own && !former.own ? [`fs.${mode}.own`] : []),
      ...rule.scope
        .filter((pattern) => !former.scope.includes(pattern))
        .map((pattern) => `fs.${mode}.scope=${pattern}`),
    ];
  });
}
