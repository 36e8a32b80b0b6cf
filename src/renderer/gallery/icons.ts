import {
  Archive,
  ArrowDownUp,
  ArrowUp,
  Bell,
  Bot,
  Check,
  ChevronDown,
  ChevronRight,
  Copy,
  File,
  FileText,
  Folder,
  GitBranch,
  ListChecks,
  ListEnd,
  Minus,
  PanelLeftClose,
  PanelRight,
  Pencil,
  Pin,
  Plug,
  Plus,
  Search,
  Settings,
  Shield,
  Smartphone,
  Sparkles,
  Square,
  Terminal,
  Timer,
  Trash2,
  X,
} from 'lucide-react';
import { scaledIcon } from '#renderer/kit';

export const AddIcon = scaledIcon(Plus);
export const AgentIcon = scaledIcon(Bot);
export const ArchiveIcon = scaledIcon(Archive);
export const BellIcon = scaledIcon(Bell);
export const BranchIcon = scaledIcon(GitBranch);
export const CheckIcon = scaledIcon(Check);
export const ChevronDownIcon = scaledIcon(ChevronDown);
export const ChevronIcon = scaledIcon(ChevronRight);
export const CloseIcon = scaledIcon(X);
export const CollapseIcon = scaledIcon(PanelLeftClose);
export const CopyIcon = scaledIcon(Copy);
export const DeleteIcon = scaledIcon(Trash2);
export const EditIcon = scaledIcon(Pencil);
export const EnhanceIcon = scaledIcon(Sparkles);
export const FileIcon = scaledIcon(File);
export const FolderIcon = scaledIcon(Folder);
export const MaximizeIcon = scaledIcon(Square);
export const MinimizeIcon = scaledIcon(Minus);
export const PanelIcon = scaledIcon(PanelRight);
export const PhoneIcon = scaledIcon(Smartphone);
export const PinIcon = scaledIcon(Pin);
export const PlanIcon = scaledIcon(ListChecks);
export const PluginsIcon = scaledIcon(Plug);
export const QueueIcon = scaledIcon(ListEnd);
export const ReadIcon = scaledIcon(FileText);
export const RunIcon = scaledIcon(Terminal);
export const ScheduledIcon = scaledIcon(Timer);
export const SearchIcon = scaledIcon(Search);
export const SendIcon = scaledIcon(ArrowUp);
export const SettingsIcon = scaledIcon(Settings);
export const ShieldIcon = scaledIcon(Shield);
export const SortIcon = scaledIcon(ArrowDownUp);
