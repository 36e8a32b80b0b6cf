/*
 * Offers four sample dialogs, picked by name through `SampleDialog`. None of them knows whether it
 * is open: the caller mounts one to show it and takes it away when `onClose` is called. Buttons
 * that would save or delete call `onClose` and do nothing else. Tabs, query and choices live in
 * the dialog's own state, so they start afresh with each mount.
 */
import { useState } from 'react';
import {
  Button,
  Checkbox,
  Dialog,
  DialogActions,
  DialogBody,
  Field,
  Input,
  PickList,
  SearchField,
  SegmentedControl,
  SettingsMenuSelect,
  StatusMark,
  TabBar,
  usePickList,
} from '#renderer/kit';

/**
 * The text is value and label at once, so the initial state in `FormDialog` must be spelled
 * exactly like an entry here.
 */
const FORMATS = ['Chat Completions', 'Responses'].map((value) => ({ value, label: value }));
const SOURCES = ['This computer', 'Git repository'].map((value) => ({ value, label: value }));
/**
 * The title doubles as the key, so two chats may not share one.
 */
const CHATS = ['Times are an hour off since Sunday', 'Cache the tide tables'].map((title) => ({
  key: title,
  title,
}));

/** A size of its own, tabs, and a part that scrolls. */
function LargeDialog({ onClose }: { onClose(): void }) {
  // Moves the selected tab only; the body is the same for both. Its 24 paragraphs of 52 pixels
  // come to 1248 pixels before margins, which makes the body scroll in any dialog shorter than
  // that.
  const [tab, setTab] = useState('plans');
  return (
    <Dialog
      title="Account & subscriptions"
      size="large"
      headerActions={<Button variant="ghost">Refresh status</Button>}
      onClose={onClose}
    >
      <TabBar
        label="Account"
        active={tab}
        onSelect={setTab}
        tabs={[
          { id: 'plans', label: 'My subscriptions' },
          { id: 'keys', label: 'Account API Keys' },
        ]}
      />
      <DialogBody hasRule>
        {Array.from({ length: 24 }, (_, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines are all the same
          <p key={index} style={{ height: 52 }}>
            Subscriptions activate after payment confirmation.
          </p>
        ))}
      </DialogBody>
    </Dialog>
  );
}

function FormDialog({ onClose }: { onClose(): void }) {
  const [format, setFormat] = useState('Responses');
  return (
    <Dialog
      title="Add AI provider"
      size="form"
      headerActions={
        <>
          <Button variant="ghost" onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" onClick={onClose}>
            Save provider
          </Button>
        </>
      }
      onClose={onClose}
    >
      <Field label="API key" aside={<StatusMark status="completed" label="Connected" showsLabel />}>
        <Input defaultValue="not-a-key" />
      </Field>
      <Field label="API format">
        <SettingsMenuSelect
          label="API format"
          value={format}
          options={FORMATS}
          onChange={setFormat}
        />
      </Field>
      <DialogBody>Models from this service</DialogBody>
    </Dialog>
  );
}

/** A dialog that consists of its content alone. */
function BareDialog({ onClose }: { onClose(): void }) {
  const [query, setQuery] = useState('');
  // Ignores case on both sides: `TIDE` leaves only `Cache the tide tables`. With an empty query
  // both chats stay.
  const items = CHATS.filter(({ title }) => title.toLowerCase().includes(query.toLowerCase()));
  // Picking a chat just closes the dialog. `fieldProps` and `listProps` must come from the same
  // call, since that call is what links the field to the list below it.
  const list = usePickList({ items, onPick: onClose, id: 'gallery-chats' });
  return (
    <Dialog title="Search" bare onClose={onClose}>
      <SearchField
        {...list.fieldProps}
        value={query}
        placeholder="Search chats"
        onChange={setQuery}
      />
      <PickList {...list.listProps} label="Chats">
        {({ title }) => title}
      </PickList>
    </Dialog>
  );
}

function DeleteDialog({ onClose }: { onClose(): void }) {
  const [source, setSource] = useState('This computer');
  return (
    <Dialog title="Delete project" initialFocus="dialog" onClose={onClose}>
      <p>
        This permanently removes <strong>harbor-times</strong> and cannot be undone.
      </p>
      <Field label="Source">
        <SegmentedControl label="Source" value={source} options={SOURCES} onChange={setSource} />
      </Field>
      <Checkbox label="Keep the folder on disk" defaultChecked />
      <Checkbox label="Keep its chats" />
      <DialogActions aside="23 saved sessions">
        <Button variant="ghost" onClick={onClose}>
          Cancel
        </Button>
        <Button variant="danger" onClick={onClose}>
          Stop tasks and delete
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/**
 * `SampleKind` is derived from these keys, so a new entry is at once a valid kind. Its component
 * may require no prop besides `onClose`.
 */
const KINDS = { large: LargeDialog, form: FormDialog, bare: BareDialog, delete: DeleteDialog };
export type SampleKind = keyof typeof KINDS;

export function SampleDialog({ kind, onClose }: { kind: SampleKind; onClose(): void }) {
  // The capital letter matters: JSX would read a lower-case name as an HTML tag.
  const Kind = KINDS[kind];
  return <Kind onClose={onClose} />;
}
