/*
 * Builds the translation keys of a market from the settings area that holds them; the components
 * that get them do the translating. The view has `pager` and no `loadMore`, so `MarketView` turns
 * its list page by page.
 */
import type { MarketTexts } from './market-view.tsx';

/** The texts of a market in the settings, which has them under its own name. */
export const marketTextsOf = (area: 'settings.sklm' | 'settings.mcpMarket') => ({
  head: {
    back: `${area}.back`,
    title: `${area}.title`,
    hint: `${area}.subtitle`,
  } as const,
  view: {
    search: `${area}.searchPlaceholder`,
    categories: `${area}.title`,
    allCategories: `${area}.categoryAll`,
    loading: `${area}.remoteLoading`,
    empty: `${area}.empty`,
    verified: `${area}.verified`,
    pager: {
      pageInfo: `${area}.pageInfo`,
      pagePrev: `${area}.pagePrev`,
      pageNext: `${area}.pageNext`,
      pageJump: `${area}.pageJump`,
    },
  } satisfies MarketTexts,
  sources: {
    title: `${area}.manageSources`,
    hint: `${area}.sourcesHint`,
    name: `${area}.namePlaceholder`,
    url: `${area}.urlHint`,
    add: `${area}.addSource`,
    remove: 'extensions.mcp.remove',
  } as const,
});

/**
 * Derived from the function's result, so a key dropped there fails type checking where a page
 * still reads it.
 */
export type MarketPageTexts = Pick<ReturnType<typeof marketTextsOf>, 'head' | 'sources'>;
