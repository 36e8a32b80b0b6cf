export { type ListMove, moveInList, neighbourTarget, type Placement } from './move-in-list.ts';
export { useRowSelection } from './row-selection.ts';
export { type SortableOptions, useSortable } from './use-sortable.tsx';
