import type { PluginInstallation, PluginUpdate } from './plugin-methods.ts';

/** A plugin among the results of a search. */
export interface MarketPluginSummary {
  id: string;
  name: string;
  author: string;
  description: string;
  latestVersion: string;
  updatedAt?: string;
  downloads?: number;
  categories: string[];
  /** The permissions that the latest version asks for. */
  permissionSummary: string[];
  /** For the installed one. */
  updateAvailable?: PluginUpdate;
  /** Whether the latest version has a package and was not withdrawn. */
  installable: boolean;
  verified: boolean;
}

export interface MarketPluginVersion {
  version: string;
  publishedAt?: string;
  sizeBytes?: number;
  /** SHA-256 of the package, in hexadecimal digits. Absent until the package is there. */
  shasum?: string;
  url?: string;
  /** The version was withdrawn, and can't be installed any more. */
  yanked?: boolean;
  yankedReason?: string;
  changelog?: string;
  permissions: string[];
  provenance?: { sourceRepository?: string; sourceCommit?: string; builder?: string };
}

export interface MarketPluginDetail extends MarketPluginSummary {
  readmeMarkdown?: string;
  /** Newest first. */
  versions: MarketPluginVersion[];
  homepage?: string;
  repository?: string;
  permissions: string[];
  safetyNotes?: string;
}

/** One place that a package was asked from. */
export interface InstallMirrorAttempt {
  source: string;
  url: string;
  /** Why it did not come from there. */
  error?: string;
}

export interface PluginInstallProgress {
  pluginId: string;
  phase: 'resolve' | 'download' | 'verify' | 'install' | 'enable';
  /** Which of `attempts` places is asked, from 1 on. */
  source?: string;
  attempt?: number;
  attempts?: number;
  receivedBytes?: number;
  /** Absent while nobody has said it. */
  totalBytes?: number;
  error?: string;
  tried?: InstallMirrorAttempt[];
}

export interface FileToFetch {
  fetchId: string;
  /** Written by somebody else, as a rule: only public, encrypted addresses are asked. */
  url: string;
  /** The path for the file's content. */
  path: string;
  maxBytes: number;
}

/** The market of plugins, and what is installed from it. */
export interface MarketMethods {
  /** Reads the catalogue anew; without `force`, only one that is some hours old. */
  'market.refresh': (params: { force?: boolean }) => { pluginCount: number };
  'market.search': (params: { query?: string; category?: string }) => {
    plugins: MarketPluginSummary[];
  };
  'market.getDetail': (params: { id: string }) => { plugin: MarketPluginDetail };
  /**
   * Installs a plugin, or another version of it. It gets no permission beyond the accepted ones,
   * whatever its manifest asks for. What was installed stays until all is well with the new one.
   */
  'market.install': (params: {
    id: string;
    /** The latest when absent. */
    version?: string;
    enable?: boolean;
    autoUpdate?: boolean;
    grantedPermissions?: string[];
  }) => { result: PluginInstallation };
  /** `cancelled` is false when there was nothing to stop any more. */
  'market.cancelInstall': (params: { id: string }) => { cancelled: boolean };
  'market.checkUpdates': (params: { refreshRemote?: boolean }) => {
    updates: (PluginUpdate & { id: string })[];
  };
  /** Updates all plugins, or those that are to update themselves. One that fails stops no other. */
  'market.applyUpdates': (params: { onlyAuto?: boolean }) => {
    results: PluginInstallation[];
    /** They ask for more than the user has granted. */
    waiting: (PluginUpdate & { id: string })[];
    failed: { id: string; error: string }[];
  };
  /** Reports the progress of a download, a few times a second. */
  'market.received': (params: { fetchId: string; receivedBytes: number; totalBytes?: number }) => {
    ok: boolean;
  };
  /** The file is there, or why it is not. */
  'market.fetched': (params: { fetchId: string; error?: string }) => { ok: boolean };
}
