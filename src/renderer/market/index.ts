export { EVERYTHING, type MarketEntry } from './entries.ts';
export { MarketPage } from './market-page.tsx';
export { MarketSheet, SheetFacts, SheetSection } from './market-sheet.tsx';
export { marketTextsOf } from './market-texts.ts';
export { type MarketRow, type MarketTexts, MarketView, nameGlyph } from './market-view.tsx';
export { useAnswer } from './use-answer.ts';
export { type Market, type MarketAnswer, useMarket } from './use-market.ts';
