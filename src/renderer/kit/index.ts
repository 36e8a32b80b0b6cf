export { BrandLogo, HomeMascot } from './brand.tsx';
export {
  ActionButton,
  Button,
  HelpIcon,
  TooltipButton,
  type TooltipButtonProps,
} from './button.tsx';
export { Checkbox, type Segment, SegmentedControl, SettingsToggle } from './choices.tsx';
export { CodeBlock, CodeSheet, DiffSheet, HighlightedCode, languageForPath } from './code/index.ts';
export { ConfirmMenuItem } from './confirm-menu-item.tsx';
export { ContextMenu, type ContextMenuItem, useContextMenu } from './context-menu.tsx';
export { useCopyFeedback } from './copy-feedback.ts';
export { CopyIconButton } from './copy-icon-button.tsx';
export { installTexCopy } from './copy-tex.ts';
export { CrashBoundary } from './crash-boundary.tsx';
export { Dialog, DialogActions, DialogBody, type DialogProps } from './dialog.tsx';
export { installDoubleClickGuard } from './double-click-guard.ts';
export { joinClassNames } from './elements.ts';
export {
  Field,
  FieldError,
  Input,
  PasswordInput,
  type PasswordInputProps,
  Select,
  Textarea,
  useSavedWhenLeft,
} from './fields.tsx';
export { type Box, useFloating, watchFloating } from './floating.ts';
export { GrowingList } from './growing-list.tsx';
export { installHeldEnterGuard } from './held-enter-guard.ts';
export { HoverCard, type HoverRequest, useHoverCard } from './hover-card.tsx';
export { type Icon, type IconProps, StopIcon, scaledIcon } from './icons.tsx';
export {
  ImagePreviewHost,
  ImageStrip,
  openImagePreview,
  type PreviewImage,
} from './image-preview/index.ts';
export { keepingRow } from './keep-row.ts';
export { useKeptFocus } from './kept-focus.ts';
export { useKeptValue } from './kept-value.ts';
export { KeyRecorder } from './key-recorder.tsx';
export {
  type KeyValuePair,
  KeyValueRows,
  pairsToRecord,
  recordToPairs,
} from './key-value-rows.tsx';
export { Badge, type BadgeProps, Chip, KeyCaps } from './labels.tsx';
export { type LazyPart, lazyPart } from './lazy-part.ts';
export { installLinkAddresses } from './link-addresses.ts';
export { moveFocusByKey } from './list-keys.ts';
export { ListPage } from './list-page.tsx';
export { ProgressBar, RoutePending, Skeleton, Spinner } from './loading.tsx';
export { Menu, MenuHeading, MenuItem, MenuSeparator, MoreMenu } from './menu.tsx';
export { prefersReducedMotion, travelDown } from './motion.ts';
export * from './named-icons.ts';
export { useNearWindow } from './near-window.ts';
export { OrderedNames } from './ordered-names.tsx';
export {
  OverlayVisibilityProvider,
  portalToOverlayRoot,
  useAnyModalOpen,
  useAnyOverlayOpen,
  useEscape,
} from './overlays.tsx';
export { pageSelection } from './page-selection.ts';
export { Disclosure, EmptyState, ListRow, Notice, PanelCard } from './panels.tsx';
export { type PickItem, PickList, usePickList } from './pick-list.tsx';
export { PointMenu } from './point-menu.tsx';
export { ListboxPopup } from './popup.tsx';
export { usePressGuard } from './press-guard.ts';
export { RequestCard } from './request-card.tsx';
export { ResizeHandle } from './resize-handle.tsx';
export { saveFile } from './save-file.ts';
export { ScopeControl } from './scope-control.tsx';
export { installScrollMarker } from './scroll-marker.ts';
export { SearchField } from './search-field.tsx';
export { SearchMenu, type SearchMenuItem, type SearchMenuProps } from './search-menu.tsx';
export { SearchSelect } from './search-select.tsx';
export { SelectButton } from './select-button.tsx';
export { SettingsMenuSelect } from './settings-menu-select.tsx';
export { SettingsCard, SettingsRow } from './settings-row.tsx';
export { SideSheet, type SideSheetProps } from './side-sheet.tsx';
export { Slider, ThinkingSlider } from './slider.tsx';
export { type ListMove, moveInList, useRowSelection, useSortable } from './sortable/index.ts';
export { type Status, StatusMark } from './status-mark.tsx';
export { Swatches } from './swatches.tsx';
export { TabBar } from './tab-bar.tsx';
export { Table } from './table.tsx';
export { TitleBarNav } from './title-bar-nav.tsx';
export { type Toast, ToastViewport } from './toast.tsx';
export { Tooltip, TooltipBubble, useTooltip } from './tooltip.tsx';
export { Tree, type TreeItem } from './tree.tsx';
export { writeOn } from './typed-name.ts';
export { installUndoGuard } from './undo-guard.ts';
