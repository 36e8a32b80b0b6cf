/*
 * Shows the kit's settings controls at work on values that live in React state, so nothing is
 * stored beyond the page. A control reports a change through its callback, the callback sets the
 * state, and the next render hands the value back; the sheet's name field is an exception, as it
 * gets just a default value. Settings lays out the page and holds its own values, while Scopes and
 * ServerSheet hold theirs apart. Saving is imitated by a short wait, after which one toggle's save
 * succeeds and the other's fails.
 */
import { useState } from 'react';
import {
  Button,
  Field,
  Input,
  KeyRecorder,
  KeyValueRows,
  recordToPairs,
  ScopeControl,
  SettingsCard,
  SettingsRow,
  SettingsToggle,
  SideSheet,
  Slider,
  Swatches,
  ThinkingSlider,
  useKeptValue,
} from '#renderer/kit';
import { keybindingFromKeyboardEvent } from '#shared/keys';
import type { ActivationScope } from '#shared/projects';
import { PALETTE_IDS } from '#shared/settings';

/**
 * The slider gets the levels in this order. The level that Settings starts with, 'medium', has to
 * be among them; it has index 3.
 */
const LEVELS = ['omit', 'off', 'low', 'medium', 'high', 'max'];
/**
 * Derived from the shared list, so an id added there is accepted and offered here without another
 * edit.
 */
type Palette = (typeof PALETTE_IDS)[number];
/**
 * Built once when the module loads, so the array stays the same from render to render. The id
 * serves as the label too.
 */
const PALETTES = PALETTE_IDS.map((value: Palette) => ({ value, label: value }));

/**
 * Resolves after 600 ms and never rejects, which leaves time to see a control while it is busy. A
 * caller that wants a failure throws after awaiting it.
 */
const later = () => new Promise((resolve) => setTimeout(resolve, 600));

/** A form at the side. */
function ServerSheet() {
  const [isOpen, setOpen] = useState(false);
  // The function form runs the conversion on the first render only. The pairs are kept here and
  // not inside the sheet, so closing it does not reset them.
  const [pairs, setPairs] = useState(() =>
    recordToPairs({ LOGBOOK_TOKEN: 'not-a-token', LOGBOOK_SINCE: '2026-01-01' }),
  );
  // Cancel, Save and the sheet's own onClose share this way out, which changes nothing but the
  // open flag.
  const close = () => setOpen(false);
  return (
    <>
      <Button id="sheet-trigger" onClick={() => setOpen(true)}>
        Edit MCP server
      </Button>
      <SideSheet
        open={isOpen}
        title="Edit MCP server"
        description="Run a local command or call an HTTP endpoint."
        onClose={close}
        footer={
          <>
            <Button variant="ghost">Test connection</Button>
            <Button variant="ghost" onClick={close}>
              Cancel
            </Button>
            <Button variant="primary" onClick={close}>
              Save
            </Button>
          </>
        }
      >
        <div className="stacked">
          <Field label="Name">
            <Input defaultValue="Logbook" />
          </Field>
          <div>
            <div className="field-label">Environment variables</div>
            <KeyValueRows
              pairs={pairs}
              onChange={setPairs}
              keyPlaceholder="Name"
              valuePlaceholder="Value"
              addLabel="Add variable"
              isSecret
            />
          </div>
        </div>
      </SideSheet>
    </>
  );
}

/** One item, whose scope is chosen in a row and in a list. */
function Scopes() {
  const [enabled, setEnabled] = useState(true);
  // The scope starts with a project that is neither the current one nor in the list below, so the
  // controls also have to show a path for which they were given no name.
  const [scope, setScope] = useState<ActivationScope>({ mode: 'projects', projects: ['/quay'] });
  // Both controls get this same object, so a change made in one shows in the other at once.
  const shared = {
    label: 'Logbook',
    target: { enabled, scope },
    currentProjectPath: '/work/harbor-times',
    projects: [
      { path: '/work/harbor-times', name: 'harbor-times' },
      { path: '/work/field-notes', name: 'field-notes' },
    ],
    onSetEnabled: setEnabled,
    onSetScope: setScope,
  };
  return (
    <div className="stacked">
      <ScopeControl {...shared} />
      <ScopeControl {...shared} compact />
    </div>
  );
}

/** Settings as they stand on their page, and a sheet beside it. */
export function Settings() {
  // A factor, not a percentage: 1 reads as 100%, and 1.125 gives 112.5, which is rounded to 113%.
  const [size, setSize] = useState(1);
  const [level, setLevel] = useState('medium');
  const [palette, setPalette] = useState<Palette>('ember');
  const [binding, setBinding] = useState<string | null>('Mod+Shift+P');
  // Held here and not in the recorder, because the press handler below decides when recording
  // ends.
  const [isRecording, setRecording] = useState(false);
  const [isAwake, setAwake] = useState(true);
  // isAwake plays the part of the stored setting: it takes the new value only once the wait is
  // over, and the hook is handed it again on the next render.
  const awake = useKeptValue(isAwake, async (value) => {
    await later();
    setAwake(value);
  });
  // The stored value is the constant false and the save rejects each time, so this row shows how a
  // failed change looks.
  const relaxed = useKeptValue(false, async () => {
    await later();
    // Thrown after the wait, so that the busy state is seen before the problem.
    throw new Error("Couldn't save the setting.");
  });
  return (
    <main className="sheet">
      <section>
        <h2>Settings</h2>
        <div className="settings-column">
          <SettingsCard title="Appearance">
            <SettingsRow title="Color theme" description="Accent and paper." detail={palette}>
              <Swatches
                label="Color theme"
                value={palette}
                options={PALETTES}
                onChange={setPalette}
              />
            </SettingsRow>
            <SettingsRow title="Font size">
              <Slider
                label="Text size scale"
                min={0.8}
                max={1.5}
                step={0.025}
                value={size}
                valueText={`${Math.round(size * 100)}%`}
                onChange={setSize}
              />
              <span className="tabular">{Math.round(size * 100)}%</span>
            </SettingsRow>
            <SettingsRow title="Command palette">
              <KeyRecorder
                label="Change shortcut for Command palette"
                platform="linux"
                binding={binding}
                isRecording={isRecording}
                onRecord={setRecording}
                onPress={(event) => {
                  // The platform must be the one given to the recorder above, or the binding would
                  // be read by other rules than it is shown by.
                  const next = keybindingFromKeyboardEvent(event, 'linux');
                  // A press that gives no binding leaves the old one in place and the recording
                  // on, so the user can press again.
                  if (!next) return;
                  setBinding(next);
                  setRecording(false);
                }}
              />
            </SettingsRow>
          </SettingsCard>
          <SettingsCard title="Kept, and not kept" description="The second one can't be saved.">
            <SettingsRow title="Keep computer awake" problem={awake.problem}>
              <SettingsToggle
                label="Keep computer awake"
                checked={awake.value}
                busy={awake.isSaving}
                onChange={() => void awake.change(!awake.value)}
              />
            </SettingsRow>
            <SettingsRow title="Relaxed network mode" problem={relaxed.problem}>
              <SettingsToggle
                label="Relaxed network mode"
                checked={relaxed.value}
                busy={relaxed.isSaving}
                onChange={() => void relaxed.change(!relaxed.value)}
              />
            </SettingsRow>
          </SettingsCard>
        </div>
      </section>
      <section>
        <h2>Steps with names</h2>
        <div style={{ width: 240 }}>
          <ThinkingSlider
            label="Reasoning level"
            levels={LEVELS}
            level={level}
            commit={async (next) => {
              // The level changes only after the wait, and the returned promise settles after
              // that, so the slider can tell when its commit is done.
              await later();
              setLevel(next);
            }}
          />
        </div>
      </section>
      <section>
        <h2>Where it applies</h2>
        <Scopes />
      </section>
      <section>
        <h2>Sheet</h2>
        <div>
          <ServerSheet />
        </div>
      </section>
    </main>
  );
}
