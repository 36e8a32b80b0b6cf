export { BrandLogo, HomeMascot } from './brand.tsx';
export {
  ActionButton,
  type ActionButtonProps,
  Button,
  type ButtonProps,
  HelpIcon,
  hasVisibleLabel,
  TooltipButton,
  type TooltipButtonProps,
} from './button.tsx';
export {
  Checkbox,
  type CheckboxProps,
  type Segment,
  SegmentedControl,
  type SegmentedControlProps,
  SettingsToggle,
  type SettingsToggleProps,
} from './choices.tsx';
export {
  CodeBlock,
  type CodeBlockProps,
  CodeSheet,
  type CodeSheetProps,
  DiffSheet,
  type DiffSheetProps,
  HighlightedCode,
  languageForPath,
  resolveHighlightLanguage,
} from './code/index.ts';
export { useColorScheme } from './color-scheme.ts';
export {
  ConfirmMenuItem,
  type ConfirmMenuItemProps,
  useArmedConfirm,
} from './confirm-menu-item.tsx';
export {
  ContextMenu,
  type ContextMenuItem,
  type ContextMenuState,
  selectedTextIn,
  useContextMenu,
} from './context-menu.tsx';
export { useCopyFeedback } from './copy-feedback.ts';
export { CopyIconButton, type CopyIconButtonProps } from './copy-icon-button.tsx';
export { installTexCopy } from './copy-tex.ts';
export { CrashBoundary } from './crash-boundary.tsx';
export { Dialog, DialogActions, DialogBody, type DialogProps } from './dialog.tsx';
export { assignRef, joinClassNames } from './elements.ts';
export {
  Field,
  FieldError,
  type FieldProps,
  Input,
  PasswordInput,
  type PasswordInputProps,
  Select,
  Textarea,
} from './fields.tsx';
export { type Box, useFloating, watchFloating } from './floating.ts';
export { GrowingList, type GrowingListProps } from './growing-list.tsx';
export {
  HoverCard,
  type HoverCardProps,
  type HoverRequest,
  placeHoverCard,
  useHoverCard,
} from './hover-card.tsx';
export { type Icon, type IconProps, StopIcon, scaledIcon } from './icons.tsx';
export {
  ImagePreviewHost,
  type ImagePreviewOptions,
  ImageStrip,
  openImagePreview,
  type PreviewImage,
} from './image-preview/index.ts';
export { keepingRow } from './keep-row.ts';
export { useKeptFocus } from './kept-focus.ts';
export { useKeptValue } from './kept-value.ts';
export {
  KeybindingDisplay,
  type KeybindingDisplayProps,
  KeyRecorder,
  type KeyRecorderProps,
} from './key-recorder.tsx';
export {
  type KeyValuePair,
  KeyValueRows,
  type KeyValueRowsProps,
  pairsToRecord,
  recordToPairs,
} from './key-value-rows.tsx';
export { Badge, type BadgeProps, Chip, type ChipProps, KeyCaps } from './labels.tsx';
export { type LazyPart, lazyPart } from './lazy-part.ts';
export { moveFocusByKey } from './list-keys.ts';
export { ListPage, type ListPageProps } from './list-page.tsx';
export { ProgressBar, RoutePending, Skeleton, Spinner } from './loading.tsx';
export {
  Menu,
  MenuHeading,
  MenuItem,
  type MenuItemProps,
  MenuSeparator,
  MoreMenu,
  type MoreMenuProps,
} from './menu.tsx';
export { prefersReducedMotion, travelDown } from './motion.ts';
export * from './named-icons.ts';
export { useNearWindow } from './near-window.ts';
export { OrderedNames, type OrderedNamesProps } from './ordered-names.tsx';
export {
  OverlayVisibilityProvider,
  portalToBody,
  portalToOverlayRoot,
  useAnyModalOpen,
  useAnyOverlayOpen,
  useEscape,
  useModalPresence,
  useOverlayPresence,
} from './overlays.tsx';
export {
  Disclosure,
  type DisclosureProps,
  EmptyState,
  ListRow,
  type ListRowProps,
  Notice,
  type NoticeTone,
  PanelCard,
} from './panels.tsx';
export {
  type PickItem,
  PickList,
  type PickListOptions,
  type PickListProps,
  usePickList,
} from './pick-list.tsx';
export { PointMenu, type PointMenuProps } from './point-menu.tsx';
export { ListboxPopup, type ListboxPopupProps } from './popup.tsx';
export {
  clampPopupPosition,
  POPUP_ANCHOR_GAP,
  POPUP_VIEWPORT_MARGIN,
} from './popup-position.ts';
export { usePressGuard } from './press-guard.ts';
export { RequestCard, type RequestCardProps } from './request-card.tsx';
export { ResizeHandle, type ResizeHandleProps } from './resize-handle.tsx';
export { saveFile } from './save-file.ts';
export { ScopeControl, type ScopeControlProps } from './scope-control.tsx';
export { installScrollMarker } from './scroll-marker.ts';
export { SearchField, type SearchFieldProps } from './search-field.tsx';
export { SearchMenu, type SearchMenuItem, type SearchMenuProps } from './search-menu.tsx';
export { SearchSelect, type SearchSelectProps } from './search-select.tsx';
export { SelectButton, type SelectButtonProps } from './select-button.tsx';
export {
  type SelectOption,
  SettingsMenuSelect,
  type SettingsMenuSelectProps,
} from './settings-menu-select.tsx';
export {
  SettingsCard,
  type SettingsCardProps,
  SettingsRow,
  type SettingsRowProps,
} from './settings-row.tsx';
export { SideSheet, type SideSheetProps } from './side-sheet.tsx';
export { Slider, type SliderProps, ThinkingSlider, type ThinkingSliderProps } from './slider.tsx';
export {
  type ListMove,
  moveInList,
  neighbourTarget,
  type SortableOptions,
  useRowSelection,
  useSortable,
} from './sortable/index.ts';
export { type Status, StatusMark, type StatusMarkProps } from './status-mark.tsx';
export { Swatches, type SwatchesProps } from './swatches.tsx';
export { type Tab, TabBar, type TabBarProps } from './tab-bar.tsx';
export { Table, type TableColumn, type TableProps } from './table.tsx';
export { TitleBarNav, type TitleBarNavProps } from './title-bar-nav.tsx';
export { type Toast, ToastItem, ToastViewport } from './toast.tsx';
export { Tooltip, TooltipBubble, useTooltip } from './tooltip.tsx';
export { Tree, type TreeItem, type TreeProps } from './tree.tsx';
export { installUndoGuard } from './undo-guard.ts';
