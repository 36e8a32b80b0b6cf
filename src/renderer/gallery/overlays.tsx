/*
 * Shows the floating parts of the kit on one page, with triggers that carry ids. Open and closed
 * states live in React state here, and the callbacks of dialogs and menus change them. The notice
 * actions get an object that reads its text from the address and counts on the body element.
 * Nothing is stored beyond the page, so a reload brings back the starting values.
 */
import { useState } from 'react';
import {
  ArchiveIcon,
  Button,
  ContextMenu,
  CopyIcon,
  DeleteIcon,
  Dialog,
  DialogActions,
  EditIcon,
  Field,
  Input,
  ListboxPopup,
  Menu,
  MenuItem,
  MenuSeparator,
  PinIcon,
  PlusIcon,
  SettingsMenuSelect,
  type Toast,
  ToastViewport,
  Tooltip,
  TooltipButton,
  useContextMenu,
} from '#renderer/kit';
import { PlatformChromeActions, type PlatformNotices } from '#renderer/notice';
import { SampleDialog, type SampleKind } from './dialogs.tsx';

/**
 * Value and label are the same text, so the project state below must hold one of these names to
 * match an option.
 */
const PROJECTS = ['harbor-times', 'field-notes', 'atlas'].map((value) => ({ value, label: value }));

/** Counts on the page how often the announcement was seen. */
const NOTICES: PlatformNotices = {
  // The address decides the outcome: ?notice=fails rejects the promise, ?notice=Hello answers
  // "Hello", and without the parameter the default text is used. An empty ?notice= answers an
  // empty string, because ?? replaces only null and undefined.
  read: async () => {
    const answer = new URLSearchParams(location.search).get('notice') ?? 'Version 0.26 is here.';
    if (answer === 'fails') throw new Error('no answer');
    return { content: answer };
  },
  presented: async () => {
    // Data attributes hold strings, so the count is turned into a number and back. With no
    // attribute yet, 0 + 1 writes "1"; the next call reads "1" and writes "2". It lives on the
    // body, outside React, so a new render does not reset it.
    const { dataset } = document.body;
    dataset.presented = String(Number(dataset.presented ?? 0) + 1);
  },
};

/**
 * The ids must differ, because dismissing a toast removes the entries with its id.
 */
const TOASTS: Toast[] = [
  { id: 1, variant: 'success', message: "You're on the latest version.", duration: 0 },
  { id: 2, variant: 'error', message: 'The folder is gone: ~/work/tidepool', duration: 0 },
];

const WINDOWS = ['128K', '256K'].map((value) => ({ value, label: value }));

/** A popover: a popup that is read, not chosen from. What it opens belongs to it. */
function ContextUsage() {
  // Three independent states: whether the popup is open, which window size is picked, and whether
  // the question about compacting is shown. Closing the popup changes just the first, so the
  // picked size survives.
  const [isOpen, setOpen] = useState(false);
  const [size, setSize] = useState('128K');
  const [isAsking, setAsking] = useState(false);
  // The popup hands its trigger a ref, which has to reach the button. The dialog is rendered as a
  // child of the popup, and the select sits inside it too, so this is the place to see how nested
  // layers behave. Both ways of leaving the dialog clear isAsking and leave the popup's own state
  // alone.
  return (
    <ListboxPopup
      open={isOpen}
      onClose={() => setOpen(false)}
      role="dialog"
      label="Context"
      initialFocus="none"
      trigger={(ref) => (
        <Button ref={ref} id="popover-trigger" variant="ghost" onClick={() => setOpen(!isOpen)}>
          38% of the context
        </Button>
      )}
    >
      <dl className="usage tabular">
        <dt>Conversation</dt>
        <dd>41.2k</dd>
        <dt>Tools</dt>
        <dd>8.9k</dd>
        <dt>Left</dt>
        <dd>78k</dd>
        <dt>Window</dt>
        <dd>
          <SettingsMenuSelect label="Window" value={size} options={WINDOWS} onChange={setSize} />
        </dd>
      </dl>
      <Button id="compact" variant="ghost" size="sm" onClick={() => setAsking(true)}>
        Compact…
      </Button>
      {isAsking && (
        <Dialog title="Compact conversation" onClose={() => setAsking(false)}>
          <Field label="Keep" note="The rest becomes a summary.">
            <Input defaultValue="What was decided" />
          </Field>
          <DialogActions>
            <Button variant="primary" onClick={() => setAsking(false)}>
              Compact
            </Button>
          </DialogActions>
        </Dialog>
      )}
    </ListboxPopup>
  );
}

/** Everything that floats: tooltips, menus, dialogs, toasts. */
export function Overlays() {
  // The rename dialog is mounted only while this is true. Cancel and Save both just set it to
  // false, so neither changes a name.
  const [isNaming, setNaming] = useState(false);
  // Starts from the constant list; dismissing filters into a new array, so the constant keeps both
  // toasts for the next mount.
  const [toasts, setToasts] = useState(TOASTS);
  // Kept out here rather than in the dialog, so a project picked there is still picked when the
  // dialog opens again. The name field has only a default value and starts anew with each mount.
  const [project, setProject] = useState('harbor-times');
  // Receives what the context menu passes to onSelect and is printed in the output element, which
  // makes the choice visible on the page.
  const [chosen, setChosen] = useState('');
  // Holds one kind at a time, so at most one sample dialog is shown; undefined means none. The
  // buttons build their ids from the same kinds, so "form" gives "form-trigger".
  const [shown, setShown] = useState<SampleKind>();
  // The three belong together: the paragraph's right click fills the state through
  // openContextMenu, ContextMenu draws from that state, and closeContextMenu is its way to close.
  const { contextMenu, openContextMenu, closeContextMenu } = useContextMenu();
  return (
    <>
      <main className="sheet">
        <section>
          <h2>Open them</h2>
          <div className="samples">
            <Menu
              label="Session actions"
              trigger={(props) => (
                <Button {...props} id="menu-trigger">
                  Session actions
                </Button>
              )}
            >
              {(close) => (
                <>
                  <MenuItem icon={PinIcon} onClick={close}>
                    Pin
                  </MenuItem>
                  <MenuItem icon={EditIcon} onClick={close}>
                    Rename task
                  </MenuItem>
                  <MenuItem icon={ArchiveIcon} onClick={close} disabled>
                    Archive
                  </MenuItem>
                  <MenuSeparator />
                  <MenuItem icon={DeleteIcon} onClick={close} danger>
                    Delete
                  </MenuItem>
                </>
              )}
            </Menu>
            <Button onClick={() => setNaming(true)} id="dialog-trigger">
              Rename task
            </Button>
            <TooltipButton className="icon-btn" tooltip="Add files" id="tooltip-trigger">
              <PlusIcon />
            </TooltipButton>
            <ContextUsage />
            <PlatformChromeActions notices={NOTICES} />
            <Tooltip label="Counted from the first token">
              <span>42 s</span>
            </Tooltip>
            <p
              id="context-target"
              onContextMenu={(event) =>
                openContextMenu(event, {
                  label: 'Message actions',
                  items: [
                    { id: 'copy', label: 'Copy', icon: <CopyIcon />, onSelect: setChosen },
                    { id: 'edit', label: 'Edit', disabled: true, onSelect: setChosen },
                    {
                      id: 'delete',
                      label: 'Delete',
                      icon: <DeleteIcon />,
                      danger: true,
                      separatorBefore: true,
                      onSelect: setChosen,
                    },
                  ],
                })
              }
            >
              Press the right button here. <output>{chosen}</output>
            </p>
            <ContextMenu state={contextMenu} onClose={closeContextMenu} />
          </div>
        </section>
        <section>
          <h2>Dialogs</h2>
          <div className="samples">
            {(['large', 'form', 'bare', 'delete'] as const).map((kind) => (
              <Button
                key={kind}
                variant="ghost"
                id={`${kind}-trigger`}
                onClick={() => setShown(kind)}
              >
                {kind}
              </Button>
            ))}
            {shown && <SampleDialog kind={shown} onClose={() => setShown(undefined)} />}
          </div>
        </section>
      </main>
      {isNaming && (
        <Dialog
          id="rename"
          title="Rename task"
          description="Choose a name you'll recognise next week."
          onClose={() => setNaming(false)}
        >
          <Field label="Name">
            <Input defaultValue="Keep the outbox in order" />
          </Field>
          <SettingsMenuSelect
            label="Project"
            value={project}
            options={PROJECTS}
            onChange={setProject}
          />
          <DialogActions>
            <Button variant="ghost" onClick={() => setNaming(false)}>
              Cancel
            </Button>
            <Button variant="primary" onClick={() => setNaming(false)}>
              Save
            </Button>
          </DialogActions>
        </Dialog>
      )}
      <ToastViewport
        toasts={toasts}
        onDismiss={(id) => setToasts(toasts.filter((toast) => toast.id !== id))}
      />
    </>
  );
}
