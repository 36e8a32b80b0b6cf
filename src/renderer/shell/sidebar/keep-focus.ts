const menuButtons = () => [
  ...document.querySelectorAll<HTMLElement>('.sidebar-body .thread-item-more'),
];

const rowOf = (button: HTMLElement) => {
  const row = button.closest<HTMLElement>(
    '[data-sidebar-session-row], [data-sidebar-project-group]',
  );
  return row?.dataset.sidebarSessionRow ?? row?.dataset.sidebarProjectGroup;
};

/**
 * Does what was chosen in the menu of a row. Where that moves the row or takes it away, whoever uses
 * the keyboard goes along, or on with the row that has its place now.
 */
export async function keepingFocus(row: string, change: () => unknown): Promise<void> {
  const isByKeyboard = document.activeElement?.matches(':focus-visible');
  const at = menuButtons().findIndex((button) => rowOf(button) === row);
  await change();
  requestAnimationFrame(() => {
    if (!isByKeyboard || at < 0 || document.activeElement !== document.body) return;
    const left = menuButtons();
    const target = left.find((button) => rowOf(button) === row) ?? left[at] ?? left.at(-1);
    target?.focus({ preventScroll: true });
  });
}
