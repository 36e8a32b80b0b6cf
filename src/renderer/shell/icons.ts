/*
 * Wraps lucide icons in the kit's scaledIcon under names that tell their use, so that a picture
 * can change without touching the code that draws it.
 */
import {
  ArrowRight,
  Bell,
  CalendarClock,
  CheckCheck,
  CircleUserRound,
  ListX,
  Settings,
} from 'lucide-react';
import { scaledIcon } from '#renderer/kit';

export const AccountIcon = scaledIcon(CircleUserRound);
export const ClearListIcon = scaledIcon(ListX);
export const ForwardIcon = scaledIcon(ArrowRight);
export const NotificationIcon = scaledIcon(Bell);
export const ReadAllIcon = scaledIcon(CheckCheck);
export const ScheduledIcon = scaledIcon(CalendarClock);
export const SettingsIcon = scaledIcon(Settings);
