import { keepingRow } from '#renderer/kit';

const menuButtons = () => [
  ...document.querySelectorAll<HTMLElement>('.sidebar-body .thread-item-more'),
];

const rowOf = (button: HTMLElement) => {
  const row = button.closest<HTMLElement>(
    '[data-sidebar-session-row], [data-sidebar-project-group]',
  );
  return row?.dataset.sidebarSessionRow ?? row?.dataset.sidebarProjectGroup;
};

/** Runs an entry of a row's menu. After a choice by keyboard, focus stays with the row. */
export async function keepingFocus(row: string, change: () => unknown): Promise<void> {
  const isByKeyboard = document.activeElement?.matches(':focus-visible');
  if (isByKeyboard) await keepingRow(menuButtons, (button) => rowOf(button) === row, change);
  else await change();
}
