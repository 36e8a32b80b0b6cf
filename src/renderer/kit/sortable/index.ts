export { type ListMove, moveInList, neighbourTarget } from './move-in-list.ts';
export { useRowSelection } from './row-selection.ts';
export { type SortableOptions, useSortable } from './use-sortable.tsx';
