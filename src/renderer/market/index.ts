export { EVERYTHING, type MarketEntry } from './entries.ts';
export { MarketHead } from './market-head.tsx';
export { MarketSheet, SheetFacts, SheetSection } from './market-sheet.tsx';
export { marketTextsOf } from './market-texts.ts';
export { letterOf, type MarketRow, type MarketTexts, MarketView } from './market-view.tsx';
export { SourcesDialog } from './sources-dialog.tsx';
export { useAnswer } from './use-answer.ts';
export { type Market, type MarketAnswer, useMarket } from './use-market.ts';
