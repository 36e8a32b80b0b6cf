/*
 * Keeps the plugins' theme pages in state, reading them at mount and again at each plugin change;
 * a failed read gives an empty list.
 */
import { useEffect, useState } from 'react';
import { api } from '#renderer/foundation';
import type { ScenicThemeDestination } from '#shared/ipc';

/** The pages of pictures that plugins add to the settings, as the plugins are now. */
export function useScenicThemes(): readonly ScenicThemeDestination[] {
  const [destinations, setDestinations] = useState<readonly ScenicThemeDestination[]>([]);
  useEffect(() => {
    let latest = 0;
    const read = async () => {
      latest += 1;
      const own = latest;
      const found = await api.listPluginScenicThemesDestinations().catch(() => []);
      // Reads may end out of order, so only the newest one counts.
      if (own === latest) setDestinations(found);
    };
    void read();
    const endChanges = api.onPluginChanged(() => void read());
    return () => {
      // Reads count from 1, so none still under way matches.
      latest = -1;
      endChanges();
    };
  }, []);
  return destinations;
}
