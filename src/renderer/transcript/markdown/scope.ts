import { createContext, type MouseEvent } from 'react';
import type { ContextMenuItem } from '#renderer/kit';

/** Facts that the elements of a text share. The object stays the same while the text grows. */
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
