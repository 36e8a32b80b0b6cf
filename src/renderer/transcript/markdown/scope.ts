import { createContext, type MouseEvent } from 'react';
import type { ContextMenuItem } from '#renderer/kit';

/** What the elements of a text share. It stays the same object while the text grows. */
export interface MarkdownScope {
  workspaceRoot: string | undefined;
  /** The folder that "./" and "../" start from, within the project. */
  baseDir: string | undefined;
  renderDiagrams: boolean;
  /** The text as it was written, between two places. */
  readSource(start: number, end: number): string;
  openMenu(event: MouseEvent, menu: { items: readonly ContextMenuItem[] }): void;
}

export const MarkdownScopeContext = createContext<MarkdownScope>({
  workspaceRoot: undefined,
  baseDir: undefined,
  renderDiagrams: true,
  readSource: () => '',
  openMenu: () => {},
});
