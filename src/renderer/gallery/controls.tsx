/*
 * Draws one sheet that shows the kit's controls in their various states, grouped under headings.
 * `Controls` lays out the sections and leaves the larger groups to `Fields`, `Choices`, `Labels`
 * and `Panels`, which take no props and share no state with each other. A sample that should
 * respond keeps its value in `useState` inside the part that draws it. The others get fixed
 * values, often with a callback that does nothing, so they stay in the state they are there to
 * show.
 */
import { type ReactNode, useState } from 'react';
import { COMMAND_KIND_ORDER, CommandKindIcon, ModeIcon } from '#renderer/composer';
import {
  AgentIcon,
  Badge,
  BranchIcon,
  Button,
  Checkbox,
  Chip,
  DeleteIcon,
  Disclosure,
  EmptyState,
  Field,
  FieldError,
  FileIcon,
  FolderIcon,
  HelpIcon,
  Input,
  KeyCaps,
  ListRow,
  Notice,
  PanelCard,
  PasswordInput,
  PlanIcon,
  PlusIcon,
  ProgressBar,
  RoutePending,
  RunIcon,
  SearchIcon,
  SegmentedControl,
  Select,
  SettingsMenuSelect,
  SettingsToggle,
  ShieldIcon,
  Skeleton,
  Spinner,
  StopIcon,
  TabBar,
  Textarea,
  TitleBarNav,
  TooltipButton,
} from '#renderer/kit';
import { THEME_IDS } from '#shared/settings';

/**
 * Stands in where a control is handed a callback but the sheet has nothing to do in response.
 * Together with a fixed `value` or `checked` it pins the sample: a click changes no state here, so
 * the next render passes the same value again.
 */
const nothing = () => {};

/**
 * Covers the plain case of a heading above a `samples` container. `Fields` and `Panels` write the
 * same markup out themselves because they add the class `in-columns`, for which there is no prop
 * here. A change to this structure therefore has to be repeated in those two.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2>{title}</h2>
      <div className="samples">{children}</div>
    </section>
  );
}

/**
 * `as const` keeps the four literal types; without it each entry would widen to `string` and no
 * longer tell the compiler which variant it is. The order counts too: the busy samples take
 * `slice(0, 2)`, which is primary and secondary, so reordering the list changes which variants are
 * shown busy.
 */
const VARIANTS = ['primary', 'secondary', 'ghost', 'danger'] as const;

/** Every control in every state. */
export function Controls() {
  // Several maps in one section use the same variant as key. That is allowed, because React
  // compares keys within one array and each `map` call is an array of its own.
  return (
    <main className="sheet">
      <Section title="Buttons">
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant}>
            Save changes
          </Button>
        ))}
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant} disabled>
            Disabled
          </Button>
        ))}
      </Section>
      <Section title="Small, busy, icon">
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant} size="sm">
            Save changes
          </Button>
        ))}
        {VARIANTS.slice(0, 2).map((variant) => (
          <Button key={variant} variant={variant} busy>
            Saving…
          </Button>
        ))}
        <Button>
          <PlusIcon />
          New task
        </Button>
      </Section>
      <Section title="Icon buttons">
        <TooltipButton className="icon-btn" tooltip="Add files">
          <PlusIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip="Search" aria-pressed>
          <SearchIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip="Stop generating">
          <StopIcon />
        </TooltipButton>
        <TooltipButton className="icon-btn" tooltip="Delete" disabled>
          <DeleteIcon />
        </TooltipButton>
        <HelpIcon label="Projects keep their folders, their chats and what the agent remembers." />
        <TitleBarNav onNewTask={nothing} onToggleSidebar={nothing} sidebarToggleShortcut="Ctrl+B" />
      </Section>
      <Section title="Modes and commands">
        {(['agent', 'plan', 'goal'] as const).map((mode) => (
          <ModeIcon key={mode} mode={mode} aria-label={mode} />
        ))}
        {COMMAND_KIND_ORDER.map((kind) => (
          <CommandKindIcon key={kind} kind={kind} aria-label={kind} />
        ))}
      </Section>
      <Fields />
      <Choices />
      <Labels />
      <Panels />
    </main>
  );
}

/**
 * Kept outside the component, so every render passes the same array. The first value is also the
 * initial state in `Fields`; rename it in both places, or the control starts with a value that
 * matches no option.
 */
const SOURCES = [
  { value: 'here', label: 'This computer' },
  { value: 'git', label: 'Git repository' },
];

/**
 * Source is the one field with state here. The text inputs get `defaultValue`, so typing in them
 * needs no handler and does not render this part again. In the invalid sample the string
 * `gallery-url-error` appears twice, as `aria-describedby` on the input and as `id` on the error.
 * The two must stay equal for a screen reader to connect them, and the id may occur only once in
 * the page.
 */
function Fields() {
  const [source, setSource] = useState('here');
  return (
    <section>
      <h2>Fields</h2>
      <div className="samples in-columns">
        <Field label="Project name" hint="Shown in the sidebar.">
          <Input placeholder="tidepool" />
        </Field>
        <Field label="Repository URL">
          <Input
            defaultValue="git@example.org"
            aria-invalid="true"
            aria-describedby="gallery-url-error"
          />
          <FieldError id="gallery-url-error">
            Paste a repository URL, then pick a folder.
          </FieldError>
        </Field>
        <Field label="Branch">
          <Input defaultValue="main" disabled />
        </Field>
        <Field label="API key">
          <PasswordInput defaultValue="not-a-key" showLabel="Show key" hideLabel="Hide key" />
        </Field>
        <Field label="Shell">
          <Select>
            <option>Bash</option>
            <option>Zsh</option>
          </Select>
        </Field>
        <Field label="Source">
          <SegmentedControl label="Source" value={source} options={SOURCES} onChange={setSource} />
        </Field>
        <Field label="Range of ports" aside="2 of 8">
          <Input defaultValue="8000" />
          <Input defaultValue="8010" />
        </Field>
        <Field label="Instructions" note="Read at the beginning of every task.">
          <Textarea defaultValue="Run the unit tests before you call a change finished." />
        </Field>
      </div>
    </section>
  );
}

/**
 * `as const` makes each `value` a literal instead of a `string`, which lets the options agree with
 * the mode union in `Choices`, so that `setMode` can be passed directly as `onChange`. Goal
 * carries `disabled` to show a single unavailable entry inside a menu that otherwise works.
 */
const MODES = [
  { value: 'agent', label: 'Agent', icon: AgentIcon, hint: 'Edits files and runs commands' },
  { value: 'plan', label: 'Plan', icon: PlanIcon, hint: 'Reads, then proposes' },
  {
    value: 'goal',
    label: 'Goal',
    icon: ShieldIcon,
    hint: 'Needs an agreed contract',
    disabled: true,
  },
] as const;

function Choices() {
  // Drives the first toggle alone. The other three have a fixed `checked`, so they keep showing
  // off, busy and disabled however often they are clicked.
  const [isOn, setOn] = useState(true);
  // Local to the sample: choosing a theme here moves the selected segment and does not restyle the
  // page.
  const [scheme, setScheme] = useState('light');
  // The union is written out because `useState('agent')` would infer `string`, which is wider than
  // the literal values in `MODES`.
  const [mode, setMode] = useState<'agent' | 'plan' | 'goal'>('agent');
  const [tab, setTab] = useState('review');
  // Each theme id serves as both value and label. Both theme controls share the array: the first
  // follows `scheme`, the disabled one is held at `dark`.
  const schemes = THEME_IDS.map((value) => ({ value, label: value }));
  return (
    <>
      <Section title="Choices">
        <SettingsToggle label="Smooth" checked={isOn} onChange={() => setOn(!isOn)} />
        <SettingsToggle label="Off" checked={false} onChange={nothing} />
        <SettingsToggle label="Busy" checked busy onChange={nothing} />
        <SettingsToggle label="Disabled" checked={false} disabled onChange={nothing} />
        <Checkbox label="Keep awake" defaultChecked />
        <Checkbox label="Send on Enter" />
        <Checkbox label="Disabled" disabled defaultChecked />
        <SegmentedControl label="Theme" value={scheme} options={schemes} onChange={setScheme} />
        <SegmentedControl
          label="Disabled theme"
          value="dark"
          options={schemes}
          onChange={nothing}
          disabled
        />
      </Section>
      <Section title="Select, tabs">
        <SettingsMenuSelect label="Mode" value={mode} options={MODES} onChange={setMode} />
        <SettingsMenuSelect
          label="Locked"
          value="plan"
          options={MODES}
          onChange={nothing}
          disabled
        />
        <TabBar
          label="Panel"
          active={tab}
          onSelect={setTab}
          onClose={nothing}
          closeLabel="Close"
          tabs={[
            { id: 'review', label: 'Review', icon: BranchIcon },
            { id: 'file', label: 'outbox.ts', icon: FileIcon },
            { id: 'terminal', label: 'Terminal', icon: RunIcon },
          ]}
        />
      </Section>
    </>
  );
}

/**
 * Has no state, so every sample here is fixed, and the removable chip stays when its button is
 * pressed. The progress bar sits in a span 160 pixels wide. CSS ignores `width` on a plain inline
 * span, so that number counts on the `samples` container laying out its children as flex or grid
 * items.
 */
function Labels() {
  return (
    <Section title="Labels">
      <Badge>Draft</Badge>
      <Badge tone="success">Done</Badge>
      <Badge tone="warning">Medium risk</Badge>
      <Badge tone="error">Failed</Badge>
      <Chip icon={FileIcon}>src/outbox/append.ts</Chip>
      <Chip icon={FolderIcon} onRemove={nothing} removeLabel="Remove fixtures">
        fixtures
      </Chip>
      <KeyCaps keys={['Ctrl', 'Shift', 'P']} />
      <Spinner label="Working…" />
      <span style={{ width: 160 }}>
        <ProgressBar label="Downloading" value={0.62} />
      </span>
    </Section>
  );
}

function Panels() {
  // The disclosure starts open and is controlled from here. `setOpen` is passed as `onToggle`
  // without a wrapper, so whatever `onToggle` hands over becomes the new state: it has to be the
  // next open value, not an event. The box around `RoutePending` has a height of 80 pixels, which
  // gives that sample a definite space to fill.
  const [isOpen, setOpen] = useState(true);
  return (
    <section>
      <h2>Panels</h2>
      <div className="samples in-columns">
        <PanelCard>
          <ListRow icon={FileIcon} title="append.ts" trailing="+48 −12" selected />
          <ListRow icon={FileIcon} title="append.test.ts" trailing="+31" />
          <ListRow
            icon={FolderIcon}
            title="tidepool"
            detail="~/work/tidepool"
            trailing="12 chats"
          />
          <ListRow icon={FolderIcon} title="atlas" trailing="moved away" disabled />
        </PanelCard>
        <PanelCard>
          <Skeleton lines={4} />
        </PanelCard>
        <PanelCard>
          <EmptyState title="No projects yet" action={<Button size="sm">Open folder</Button>}>
            Open a folder to let the agent work in it.
          </EmptyState>
        </PanelCard>
        <div>
          <Disclosure summary="3 files changed" open={isOpen} onToggle={setOpen}>
            append.ts, append.test.ts, index.ts
          </Disclosure>
        </div>
        <div style={{ height: 80 }}>
          <RoutePending />
        </div>
      </div>
      <h2>Notices</h2>
      <div className="samples in-columns">
        <Notice
          tone="error"
          title="The model did not answer"
          actions={<Button size="sm">Retry</Button>}
        >
          Your message is kept.
        </Notice>
        <Notice tone="warning" title="Plain HTTP to your own network">
          Others on it can read along.
        </Notice>
        <Notice
          title="Version 0.26 is ready to install"
          actions={<Button size="sm">Restart</Button>}
        />
      </div>
    </section>
  );
}
