import type { ApiStyle } from '#shared/models';

/**
 * Imports from other coding tools on this machine. Their files are only read. Only results of the
 * latest scan can be imported, and things that the desktop has already stay as they are.
 */
export interface ImportRequests {
  /** Their chats, newest change first. */
  sessionImportScan(): {
    sessions: ImportSessionSummary[];
    /** Tools with more chats than are looked at, each with that limit. */
    truncated?: Partial<Record<ImportSource, number>>;
  };
  sessionImportRun(selections: ImportSelection[]): ImportCounts;

  /** Their settings, as far as they use the service. Keys never leave the main process. */
  modelConfigImportScan(): { providers: ModelConfigImportCandidate[] };
  modelConfigImportRun(selections: ImportSelection[]): ImportCounts;

  /** With a project, also looks at what lies in that. */
  skillImportScan(request?: { projectPath?: string }): {
    skills: SkillImportCandidate[];
    problems: ImportProblem[];
  };
  /** A link follows what somebody changes in the other tool; "copy" when absent. */
  skillImportRun(request: { selections: ImportSelection[]; mode?: 'copy' | 'link' }): ImportCounts;

  /** The values of variables and headers never leave the main process. */
  mcpImportScan(request?: { projectPath?: string }): {
    servers: McpImportCandidate[];
    problems: ImportProblem[];
  };
  mcpImportRun(selections: ImportSelection[]): ImportCounts;
}

/** The tools whose chats can be imported. */
export type ImportSource = 'claude-code' | 'opencode' | 'codex' | 'wexa';

/** Something that was found, by which it can be chosen. */
export interface ImportSelection {
  source: string;
  /** Its name in the other tool. */
  externalId: string;
}

interface Found<Source extends string> extends ImportSelection {
  source: Source;
  /** The desktop has it already. */
  isKnown?: true;
}

export interface ImportSessionSummary extends Found<ImportSource> {
  title: string;
  projectPath: string | null;
  model: string | null;
  createdAt: string;
  updatedAt: string;
  /** null when the file is too large to be counted. */
  messageCount: number | null;
}

export interface ModelConfigImportCandidate extends Found<ImportSource | 'cc-switch'> {
  name: string;
  baseUrl: string | null;
  apiStyle: ApiStyle;
  modelIds: string[];
  hasSecret: boolean;
}

export interface SkillImportCandidate extends Found<'claude-user' | 'claude-project'> {
  name: string;
  description: string;
  /** Its document. */
  path: string;
  /** A document alone, or a folder with other files beside it. */
  shape: 'file' | 'dir';
}

export interface McpImportCandidate
  extends Found<
    'claude-desktop' | 'claude-code' | 'cursor-global' | 'cursor-project' | 'opencode' | 'codex'
  > {
  label: string;
  description?: string;
  transport: 'stdio' | 'http';
  /** The program or address; empty for a server that names neither, and can't be imported. */
  target: string;
  /** The address is none of HTTP, so it can't be imported either. */
  isForeign?: true;
  /** The file that it stands in. */
  path: string;
}

/** Why a file or folder of another tool could not be read. */
export interface ImportProblem {
  path: string;
  error: string;
}

/** How an import ended. What the desktop has already counts as skipped. */
export interface ImportCounts {
  imported: number;
  skipped: number;
  failed: number;
  /** Why the first of them failed. */
  failures?: { name: string; error: string }[];
}
