/** How panels are laid out. Colours, measures and typefaces are those of the application's theme. */
export const STYLE = `
html, body { height: 100%; margin: 0; overflow: hidden; }
body {
  background: var(--ds-paper-floating); color: var(--ds-ink); font: var(--type-ui);
  cursor: default; user-select: none;
}
main { border: 1px solid var(--ds-edge); }
button {
  display: inline-flex; align-items: center; justify-content: center; flex: none;
  height: var(--ds-control); padding: 0 var(--ds-space-3); border: 1px solid transparent;
  border-radius: var(--ds-radius-control); font: var(--type-label); white-space: nowrap;
}
button:disabled { opacity: 0.45; }
button.main { color: var(--ds-accent-ink); background: var(--ds-accent); }
button.main:hover:not(:disabled) {
  background: oklch(from var(--ds-accent) calc(l + var(--ds-brighten)) c h);
}
button.outlined { border-color: var(--ds-outline); }
button.quiet, button.square { color: var(--ds-ink-soft); }
button:is(.outlined, .quiet, .square):hover:not(:disabled) {
  color: var(--ds-ink); background: var(--ds-hover);
}
button.danger { color: var(--ds-danger); border-color: oklch(from var(--ds-danger) l c h / 0.4); }
button.danger:hover { background: var(--ds-danger-wash); }
button.square { width: var(--ds-row); height: var(--ds-row); padding: 0; }
:focus-visible { outline: 2px solid var(--ds-accent); outline-offset: 1px; }
.icon { display: inline-grid; place-items: center; flex: none; color: var(--ds-ink-soft); }
.icon svg {
  width: 16px; height: 16px; fill: none; stroke: currentColor; stroke-width: 1.3;
  stroke-linecap: round; stroke-linejoin: round;
}
.row { display: flex; align-items: center; gap: var(--ds-space-2); }
.end { justify-content: flex-end; flex-wrap: wrap; }

header {
  display: flex; align-items: center; gap: var(--ds-space-2); min-height: calc(51px * var(--font-scale));
  padding: var(--ds-space-2) 9px var(--ds-space-2) calc(var(--margin-text) - 1px);
  -webkit-app-region: drag;
}
header button { -webkit-app-region: no-drag; }
header h1 { flex: 1; min-width: 0; font: var(--type-heading); overflow-wrap: anywhere; }
/* The system's own frame has a title and a button to close. */
[data-frame=system] .files header, [data-frame=system] header button { display: none; }

.dialog { position: relative; padding-bottom: 15px; }
.dialog > .icon { position: absolute; left: calc(var(--margin-mark) - 9px); top: calc(18px * var(--font-scale)); }
.dialog .warning { color: var(--ds-accent); }
.dialog .error { color: var(--ds-danger); }
.dialog p {
  max-height: 320px; margin: 0 15px 0 calc(var(--margin-text) - 1px); overflow-y: auto;
  color: var(--ds-ink-soft); overflow-wrap: anywhere; white-space: pre-wrap;
  user-select: text; cursor: text;
}
.dialog .row { padding: 18px 15px 0 calc(var(--margin-text) - 1px); }

.files { display: grid; grid-template-rows: auto auto 1fr auto; height: 100%; }
.files input, .files select {
  height: var(--ds-control); min-width: 0; padding: 0 10px; border: 1px solid var(--ds-outline);
  border-radius: var(--ds-radius-control); background: var(--ds-paper-raised); user-select: text;
}
.files input::-webkit-calendar-picker-indicator { display: none !important; }
.files input:focus { border-color: var(--ds-accent); outline: 1px solid var(--ds-accent); outline-offset: 0; }
.files .wide { flex: 1; }
/* Boxes begin on the rule, so that what is typed in them begins with all other words. */
.files .place {
  display: flex; align-items: center; gap: calc(var(--margin-rule) - var(--margin-mark) - 13px);
  padding: 0 15px 12px calc(var(--margin-mark) - 15px);
}
.files [role=listbox] {
  padding: var(--ds-space-1) 7px; overflow-y: auto; border: solid var(--ds-hairline); border-width: 1px 0;
  outline: none;
}
.files [role=option], .files [role=listbox] > .row {
  display: flex; align-items: center; gap: 20px; height: calc(32px * var(--font-scale));
  padding: 0 8px 0 4px; border-radius: var(--ds-radius-control);
}
.files [role=listbox] > .row { gap: 9px; }
.files [role=option] .name { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.files [role=option]:hover { background: var(--ds-hover); }
.files [role=option][aria-selected=true] { background: var(--ds-chosen); }
.files [role=listbox]:focus-visible [aria-selected=true],
.files [role=option].current { box-shadow: inset 0 0 0 2px var(--ds-accent); }
.files .empty { padding: 8px 40px; color: var(--ds-ink-soft); }
.files footer { display: grid; gap: 12px; padding: 12px 15px 15px calc(var(--margin-rule)); }
/* Its words stand on the text line. */
.files footer .quiet:first-child { margin-left: -2px; }
.files .notice { flex: 1; min-width: 0; color: var(--ds-danger); font: var(--type-small); }

.menu {
  display: inline-block; min-width: 180px; padding: 4px; border: 1px solid var(--ds-edge);
}
.menu [role^=menuitem] {
  display: flex; align-items: center; gap: 8px; height: var(--ds-row); padding: 0 12px 0 8px;
  border-radius: var(--ds-radius-control); white-space: nowrap; outline: none;
}
.menu [role^=menuitem]:focus { background: var(--ds-hover); }
.menu [aria-disabled=true] { opacity: 0.45; }
.menu .mark { width: 16px; }
.menu .more { margin-left: auto; }
.menu hr { margin: 4px 8px; border-top: 1px solid var(--ds-hairline); }
`;
