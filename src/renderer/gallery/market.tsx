/*
 * Runs the market page on entries built in memory. A fixed handful of skills is passed as built
 * in, and a longer list derived from them arrives through an asynchronous search in two steps. The
 * market hook gets the chosen category, the entries and the search, and the view turns its entries
 * into rows with a callback. A row's button stores its skill, which opens the sheet and asks for
 * that skill's document.
 */
import { Code, Pencil, Workflow } from 'lucide-react';
import { useState } from 'react';
import { Button, type Icon, scaledIcon } from '#renderer/kit';
import {
  EVERYTHING,
  type MarketEntry,
  MarketPage,
  type MarketRow,
  MarketSheet,
  MarketView,
  marketTextsOf,
  SheetFacts,
  SheetSection,
  useAnswer,
  useMarket,
} from '#renderer/market';

interface Skill extends MarketEntry {
  author: string;
  description: string;
}

/**
 * The keys serve as category names too: a skill's category is looked up here to find its mark, so
 * a new category needs its icon in this map.
 */
const ICONS: Record<string, Icon> = {
  coding: scaledIcon(Code),
  writing: scaledIcon(Pencil),
  workflow: scaledIcon(Workflow),
};
const CATEGORIES = Object.keys(ICONS);

/**
 * The name doubles as the id, so two skills must not share one. The defaults in the destructuring
 * satisfy the type checker, as the inner arrays are typed as plain string lists.
 */
const SKILLS: Skill[] = [
  ['Interview a codebase', 'Asks the questions that a new colleague would.', 'coding'],
  ['Plain words', 'Texts that people read in a hurry: labels, errors, release notes.', 'writing'],
  ['Weekly log', 'Collects what was decided, what waits and who knows more.', 'workflow'],
].map(([name = '', description = '', category = '']) => ({
  id: name,
  name,
  description,
  author: 'fairway',
  categories: [category],
}));

/** As many as a source may have, so that there are pages. */
const FOUND = Array.from({ length: 150 }, (_, index): Skill => {
  // The remainder walks round the three skills: index 4 gives 4 % 3 = 1, so "Plain words" with id
  // "4" and the name "Plain words 5". The spread makes a new object, which matters for the
  // identity check in rowOf.
  const skill = SKILLS[index % SKILLS.length] as Skill;
  return { ...skill, id: `${index}`, name: `${skill.name} ${index + 1}` };
});

const TEXTS = marketTextsOf('settings.sklm');
const SOURCE = { id: 'shelf', name: 'Harbour shelf', url: 'https://example.com/skills.json' };

const textsOf = ({ name, description, author }: Skill) => [name, description, author];
/** One source is slower than the others. */
const search = async () => ({
  entries: FOUND.slice(0, 60),
  // Answers after half a second with the full list of 150, including the 60 already given, not
  // just the remaining 90.
  async rest() {
    await new Promise((resolve) => setTimeout(resolve, 500));
    return { entries: FOUND };
  },
});
const readDocument = async (id: string) => `The document of ${id}`;

/** A market on made-up entries, as the pages of skills and servers have theirs. */
export function MarketSample() {
  const [choice, onChoose] = useState(EVERYTHING);
  const market = useMarket({ choice, onChoose, builtIn: SKILLS, textsOf, search });
  const [open, setOpen] = useState<Skill>();
  // The id is undefined while no skill is open, so the document follows the sheet's state.
  const document = useAnswer(open?.id, readDocument);

  const rowOf = (skill: Skill): MarketRow => {
    // A skill without categories falls back to an empty string, which has no icon, so the mark
    // stays undefined.
    const [category = ''] = skill.categories ?? [];
    const Mark = ICONS[category];
    return {
      mark: Mark && <Mark size={15} />,
      isVerified: SKILLS.includes(skill),
      object: skill.author,
      facts: [category],
      description: skill.description,
      action: (
        <Button size="sm" onClick={() => setOpen(skill)}>
          Install
        </Button>
      ),
    };
  };
  return (
    <div className="market-sample">
      <MarketPage
        texts={TEXTS}
        sources={[{ ...SOURCE, isBuiltIn: true }]}
        kinds={[
          { value: 'registry', label: 'Registry API' },
          { value: 'catalog', label: 'Catalog JSON' },
        ]}
        onAdd={() => 'The gallery has no main process'}
        onRemove={() => {}}
        onBack={() => {}}
      >
        <MarketView market={market} texts={TEXTS.view} categories={CATEGORIES} rowOf={rowOf} />
        <MarketSheet
          open={open !== undefined}
          name={open?.name ?? ''}
          facts={[open?.author]}
          loadingLabel={document.isLoading && 'Loading'}
          onClose={() => setOpen(undefined)}
          footer={<Button variant="primary">Install</Button>}
        >
          <SheetSection title="Will be saved as">
            <SheetFacts facts={[['Address', open?.id]]} />
          </SheetSection>
          <SheetSection title="Preview">{document.value}</SheetSection>
        </MarketSheet>
      </MarketPage>
    </div>
  );
}
