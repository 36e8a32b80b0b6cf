/*
 * Binds the glyphs of lucide-react to the names that the rest of the kit draws them by, so that a
 * glyph can be changed here without touching its users. Each one goes through `scaledIcon` once,
 * when the module loads, and every render then gets the same component. Made within a render, a
 * new component type would have React mount the icon again each time. The imported `File` and
 * `Image` hide the browser's globals of those names throughout this module.
 */
import {
  Archive,
  ArchiveRestore,
  ArrowDown,
  ArrowDownUp,
  ArrowUp,
  ArrowUpToLine,
  Bot,
  Brain,
  Check,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  CircleAlert,
  CircleCheck,
  CircleHelp,
  Clipboard,
  Code,
  Copy,
  CornerDownRight,
  Cpu,
  Download,
  Ellipsis,
  ExternalLink,
  Eye,
  EyeOff,
  File,
  FileText,
  Folder,
  FolderOpen,
  GitBranch,
  Globe,
  Image,
  Info,
  ListChecks,
  ListTree,
  Maximize2,
  Minus,
  PanelLeftClose,
  PanelLeftOpen,
  PanelRight,
  Pencil,
  Pin,
  PinOff,
  Plus,
  Puzzle,
  RefreshCw,
  Scissors,
  Search,
  Shield,
  Square,
  SquarePen,
  Terminal,
  TextSelect,
  Trash2,
  TriangleAlert,
  Undo2,
  WandSparkles,
  Workflow,
  Wrench,
  X,
  ZoomIn,
  ZoomOut,
} from 'lucide-react';
import { scaledIcon } from './icons.tsx';

export const PlusIcon = scaledIcon(Plus);
export const AgentIcon = scaledIcon(Bot);
/**
 * A circled exclamation mark; `WarningIcon` is the triangle, so the two are told apart by shape,
 * too.
 */
export const AlertIcon = scaledIcon(CircleAlert);
export const ArchiveIcon = scaledIcon(Archive);
export const BranchIcon = scaledIcon(GitBranch);
/**
 * The bare tick, with which `MenuItem` marks a checked entry: in the margin, or at the right edge
 * when the entry has an icon of its own. `SuccessIcon` is the tick in a circle.
 */
export const CheckIcon = scaledIcon(Check);
export const ChevronDownIcon = scaledIcon(ChevronDown);
/**
 * Points to the right, which the name leaves open, unlike its siblings for down and left.
 */
export const ChevronIcon = scaledIcon(ChevronRight);
export const ChevronLeftIcon = scaledIcon(ChevronLeft);
export const CloseIcon = scaledIcon(X);
export const CodeIcon = scaledIcon(Code);
/**
 * The counterpart of this one is `ExpandSidebarIcon`, not `ExpandIcon`, which draws two arrows
 * going apart.
 */
export const CollapseIcon = scaledIcon(PanelLeftClose);
export const CopyIcon = scaledIcon(Copy);
export const CutIcon = scaledIcon(Scissors);
export const DeleteIcon = scaledIcon(Trash2);
export const DiagramIcon = scaledIcon(Workflow);
export const DownIcon = scaledIcon(ArrowDown);
export const DownloadIcon = scaledIcon(Download);
export const EditIcon = scaledIcon(Pencil);
export const EnhanceIcon = scaledIcon(WandSparkles);
export const ExpandIcon = scaledIcon(Maximize2);
export const ExpandSidebarIcon = scaledIcon(PanelLeftOpen);
export const ExternalIcon = scaledIcon(ExternalLink);
export const FetchIcon = scaledIcon(Globe);
export const FileIcon = scaledIcon(File);
export const FolderIcon = scaledIcon(Folder);
export const HelpMarkIcon = scaledIcon(CircleHelp);
export const HideIcon = scaledIcon(EyeOff);
export const ImageIcon = scaledIcon(Image);
export const InfoIcon = scaledIcon(Info);
/**
 * A plain square, to go with the single line of `MinimizeIcon`; lucide's own `Maximize2` is taken
 * by `ExpandIcon`.
 */
export const MaximizeIcon = scaledIcon(Square);
export const MinimizeIcon = scaledIcon(Minus);
export const ModelIcon = scaledIcon(Cpu);
export const MoreIcon = scaledIcon(Ellipsis);
export const NewTaskIcon = scaledIcon(SquarePen);
export const OpenFolderIcon = scaledIcon(FolderOpen);
export const PanelIcon = scaledIcon(PanelRight);
export const PasteIcon = scaledIcon(Clipboard);
export const PinIcon = scaledIcon(Pin);
export const PlanIcon = scaledIcon(ListChecks);
export const PluginIcon = scaledIcon(Puzzle);
export const QueuedIcon = scaledIcon(CornerDownRight);
export const QueuedNextIcon = scaledIcon(ArrowUpToLine);
export const ReadIcon = scaledIcon(FileText);
export const RefreshIcon = scaledIcon(RefreshCw);
export const RestoreIcon = scaledIcon(ArchiveRestore);
export const RunIcon = scaledIcon(Terminal);
export const SearchIcon = scaledIcon(Search);
export const SelectAllIcon = scaledIcon(TextSelect);
/**
 * The same glyph as `UpIcon`, under a second name: a new glyph for sending leaves the buttons that
 * move a name up as they are.
 */
export const SendIcon = scaledIcon(ArrowUp);
export const ShieldIcon = scaledIcon(Shield);
export const ShowIcon = scaledIcon(Eye);
export const SortIcon = scaledIcon(ArrowDownUp);
export const StepsIcon = scaledIcon(ListTree);
export const SuccessIcon = scaledIcon(CircleCheck);
export const ThinkingIcon = scaledIcon(Brain);
export const ToolIcon = scaledIcon(Wrench);
export const UndoIcon = scaledIcon(Undo2);
export const UnpinIcon = scaledIcon(PinOff);
export const UpIcon = scaledIcon(ArrowUp);
export const WarningIcon = scaledIcon(TriangleAlert);
export const ZoomInIcon = scaledIcon(ZoomIn);
export const ZoomOutIcon = scaledIcon(ZoomOut);
