/*
 * Draws the basic controls side by side, so that their looks can be compared at a glance. The
 * tables at the top hold the samples and `Basics` maps over them; a new row in a table is a new
 * sample on the sheet. The controls that can be tried out keep their state in `SettingSamples`,
 * while everything in `Basics` itself is fixed.
 */
import { useState } from 'react';
import {
  Button,
  Field,
  FieldError,
  Input,
  PlusIcon,
  SearchIcon,
  SegmentedControl,
  SettingsMenuSelect,
  SettingsRow,
  SettingsToggle,
  type Status,
  StatusMark,
  ThinkingSlider,
  TooltipButton,
} from '#renderer/kit';

/**
 * The first entry completes the name of a CSS variable: "display" is drawn with
 * `var(--type-display)`. A role whose variable isn't defined doesn't fail, but is drawn in the
 * inherited font. It is the React key too, so each role may appear once.
 */
const TYPE = [
  ['display', 'What can we build?'],
  ['title', 'Model configuration'],
  ['heading', 'Allow Bash to run?'],
  ['prose', 'Each departure carries its zone.'],
  ['label', 'harbor-times'],
  ['ui', 'Cache the tide tables'],
  ['small', 'Auto-denies in 87s if you don’t respond'],
  ['caption', 'Previous 7 days'],
  ['code', 'harbour.today() !== 0'],
] as const;

/**
 * The status is also the React key, so a second row with the same status would clash with the
 * first.
 */
const MARKS: [Status, string][] = [
  ['running', 'Working'],
  ['permission', 'Permission required'],
  ['completed', 'Done'],
  ['failed', 'Needs attention'],
  ['stopped', 'Stopped'],
  ['unread', 'Unread'],
  ['selected', 'Selected'],
];

/**
 * The kind completes `--ds-code-`, as "keyword" gives `var(--ds-code-keyword)`, so it has to match
 * a variable of the style sheet to get its colour.
 */
const CODE = [
  ['keyword', 'export const'],
  ['function', 'parseTime'],
  ['type', 'Harbour'],
  ['string', "'06:40'"],
  ['number', '41'],
  ['name', 'zone'],
  ['escape', '\\n'],
  ['text', 'text();'],
  ['comment', '// why'],
] as const;

/**
 * Value and label are the same word, so the initial state in `SettingSamples` has to be spelled
 * exactly like an entry here, or no option matches it.
 */
const DETAILS = ['Detailed', 'Compact'].map((value) => ({ value, label: value }));
const THEMES = ['System', 'Light', 'Dark'].map((value) => ({ value, label: value }));
/**
 * Handed to the slider in this order. Its level stays "medium", the fourth of the six, and its
 * `commit` resolves without storing anything.
 */
const LEVELS = ['omit', 'off', 'low', 'medium', 'high', 'max'];
/**
 * For a control that is only looked at: "Smooth streaming" is passed `checked={false}` at every
 * drawing, so it shows the off state whatever is clicked.
 */
const nothing = () => {};

/** The basic controls on one sheet. */
export function Basics() {
  return (
    <main className="basics">
      <div>
        <h2>Type</h2>
        {TYPE.map(([role, sample]) => (
          <p key={role} className="basics-type">
            <span style={{ font: `var(--type-${role})` }}>{sample}</span>
            <small>{role}</small>
          </p>
        ))}
        <h2>Marks</h2>
        <div className="basics-marks">
          {MARKS.map(([status, label]) => (
            <StatusMark key={status} status={status} label={label} showsLabel />
          ))}
        </div>
      </div>
      <div>
        <h2>Paper</h2>
        {['sunken', 'tint', 'raised', 'floating'].map((paper) => (
          <p key={paper} className={`basics-paper ${paper}`}>
            {paper}
          </p>
        ))}
        <h2>Code</h2>
        <div className="basics-code">
          {CODE.map(([kind, sample]) => (
            <p key={kind}>
              <code style={{ color: `var(--ds-code-${kind})` }}>{sample}</code>
              <small>{kind}</small>
            </p>
          ))}
        </div>
        <h2>Buttons</h2>
        <div className="samples">
          <Button variant="primary">Allow once</Button>
          <Button>Allow for this chat</Button>
          <Button variant="ghost">Deny</Button>
          <Button variant="danger">Delete</Button>
          <Button variant="primary" disabled>
            Save
          </Button>
          <TooltipButton className="icon-btn" tooltip="Add files">
            <PlusIcon />
          </TooltipButton>
          <TooltipButton className="icon-btn" tooltip="Search" aria-pressed>
            <SearchIcon />
          </TooltipButton>
        </div>
      </div>
      <div>
        <h2>Settings</h2>
        <SettingSamples />
        <h2>Fields</h2>
        <div className="stacked">
          <Input aria-label="Empty" placeholder="https://models.example.com" />
          <Field label="Repository URL" aside="17/80">
            <Input defaultValue="ftp://example.org" aria-invalid="true" />
            <FieldError id="basics-error">Enter a valid http:// or https:// URL.</FieldError>
          </Field>
        </div>
        <h2>Floating</h2>
        <div className="basics-paper floating">
          <ThinkingSlider
            label="Reasoning level"
            levels={LEVELS}
            level="medium"
            commit={async () => {}}
          />
        </div>
      </div>
    </main>
  );
}

/**
 * A component of its own, so that a click draws these rows again and not the whole sheet.
 */
function SettingSamples() {
  // Starts switched on, so that the sheet shows a toggle in both states.
  const [isOn, setOn] = useState(true);
  const [detail, setDetail] = useState('Detailed');
  const [theme, setTheme] = useState('System');
  return (
    <>
      <SettingsRow title="Enter to send" description="Shift and Enter begin a new line.">
        <SettingsToggle label="Enter to send" checked={isOn} onChange={() => setOn(!isOn)} />
      </SettingsRow>
      <SettingsRow title="Smooth streaming">
        <SettingsToggle label="Smooth streaming" checked={false} onChange={nothing} />
      </SettingsRow>
      <SettingsRow title="Thinking display mode">
        <SegmentedControl
          label="Thinking display mode"
          value={detail}
          options={DETAILS}
          onChange={setDetail}
        />
      </SettingsRow>
      <SettingsRow title="Theme">
        <SettingsMenuSelect label="Theme" value={theme} options={THEMES} onChange={setTheme} />
      </SettingsRow>
    </>
  );
}
