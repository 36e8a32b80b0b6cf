/*
 * Wraps each lucide icon with `scaledIcon` and exports most of them under the name of their use,
 * such as `Trash2` as `DeleteIcon`.
 */
import {
  Archive,
  Bot,
  Copy,
  File,
  Folder,
  GitBranch,
  ListChecks,
  Pencil,
  Pin,
  Plus,
  Search,
  Shield,
  Terminal,
  Trash2,
} from 'lucide-react';
import { scaledIcon } from '#renderer/kit';

/**
 * Created once, at module level: a component made during a render would be a new type each time,
 * and React would mount it again.
 */
export const AddIcon = scaledIcon(Plus);
export const AgentIcon = scaledIcon(Bot);
export const ArchiveIcon = scaledIcon(Archive);
export const BranchIcon = scaledIcon(GitBranch);
export const CopyIcon = scaledIcon(Copy);
export const DeleteIcon = scaledIcon(Trash2);
export const EditIcon = scaledIcon(Pencil);
export const FileIcon = scaledIcon(File);
export const FolderIcon = scaledIcon(Folder);
export const PinIcon = scaledIcon(Pin);
export const PlanIcon = scaledIcon(ListChecks);
export const RunIcon = scaledIcon(Terminal);
export const SearchIcon = scaledIcon(Search);
export const ShieldIcon = scaledIcon(Shield);
