/** The colours and measures of the application, for the few things that panels show. */
export const STYLE = `
:root {
  color-scheme: light dark;
  --paper: light-dark(oklch(0.975 0.008 75), oklch(0.235 0.008 60));
  --raised: light-dark(oklch(0.995 0.004 75), oklch(0.275 0.009 60));
  --ink: light-dark(oklch(0.27 0.015 55), oklch(0.93 0.01 75));
  --soft: light-dark(oklch(0.48 0.015 55), oklch(0.74 0.012 70));
  --line: light-dark(oklch(0.89 0.012 70), oklch(0.36 0.01 60));
  --accent: light-dark(oklch(0.55 0.14 38), oklch(0.72 0.12 42));
  --accent-ink: light-dark(oklch(0.99 0.005 75), oklch(0.2 0.03 40));
  --chosen: light-dark(oklch(0.92 0.03 45), oklch(0.35 0.04 42));
  --warning: light-dark(oklch(0.55 0.12 75), oklch(0.8 0.12 80));
  --danger: light-dark(oklch(0.52 0.17 27), oklch(0.72 0.14 25));
}
* { box-sizing: border-box; }
html, body { height: 100%; margin: 0; overflow: hidden; }
body {
  background: var(--paper); color: var(--ink); cursor: default; user-select: none;
  font: 13px/1.5 system-ui, sans-serif;
}
button, input, select { font: inherit; color: inherit; }
button {
  height: 32px; padding: 0 14px; border: 1px solid var(--line); border-radius: 6px;
  background: var(--raised); white-space: nowrap;
}
button:hover { border-color: var(--soft); }
button.main { border-color: var(--accent); background: var(--accent); color: var(--accent-ink); }
button:disabled { opacity: 0.5; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
.icon { display: inline-flex; flex: none; color: var(--soft); }
.icon svg {
  width: 16px; height: 16px; fill: none; stroke: currentColor; stroke-width: 1.5;
  stroke-linecap: round; stroke-linejoin: round;
}
.row { display: flex; align-items: center; gap: 8px; }
.end { justify-content: flex-end; }

.dialog { display: grid; gap: 20px; padding: 24px; }
.dialog .text { display: grid; grid-template-columns: auto 1fr; gap: 4px 14px; }
.dialog .icon { grid-row: span 2; padding-top: 1px; }
.dialog .icon svg { width: 24px; height: 24px; stroke-width: 1.1; }
.dialog .icon.warning { color: var(--warning); }
.dialog .icon.error { color: var(--danger); }
.dialog .icon.question { color: var(--accent); }
.dialog h1, .dialog p {
  margin: 0; overflow-wrap: anywhere; white-space: pre-wrap; user-select: text; cursor: text;
}
.dialog h1 { font-size: 15px; font-weight: 600; }
.dialog p { grid-column: 2; color: var(--soft); max-height: 320px; overflow-y: auto; }
.dialog .row { flex-wrap: wrap; }

.files { display: grid; grid-template-rows: auto 1fr auto; gap: 12px; height: 100%; padding: 16px; }
.files input, .files select {
  height: 32px; padding: 0 10px; border: 1px solid var(--line); border-radius: 6px;
  background: var(--raised); min-width: 0;
}
.files input:focus-visible, .files [role=listbox]:focus-visible {
  outline-width: 1px; outline-offset: -1px;
}
.files .wide { flex: 1; }
.files .square { width: 32px; padding: 0; display: grid; place-items: center; }
.files [role=listbox] {
  overflow-y: auto; padding: 4px; border: 1px solid var(--line); border-radius: 10px;
  background: var(--raised);
}
.files [role=option] {
  display: flex; align-items: center; gap: 8px; height: 28px; padding: 0 8px; border-radius: 6px;
}
.files [role=option] .name { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.files [role=option][aria-selected=true] { background: var(--chosen); }
.files [role=option].current { box-shadow: inset 0 0 0 1px var(--accent); }
.files .folder { color: var(--accent); }
.files .empty { padding: 24px; color: var(--soft); text-align: center; }
.files footer { display: grid; gap: 12px; }
.files .notice { color: var(--danger); min-height: 0; margin-right: auto; }

.menu {
  display: inline-block; min-width: 180px; padding: 4px; border: 1px solid var(--line);
  background: var(--raised);
}
.menu [role^=menuitem] {
  display: flex; align-items: center; gap: 8px; height: 28px; padding: 0 12px 0 6px;
  border-radius: 6px; white-space: nowrap; outline: none;
}
.menu [role^=menuitem]:focus { background: var(--chosen); }
.menu [aria-disabled=true] { color: var(--soft); }
.menu .mark { width: 16px; }
.menu .more { margin-left: auto; }
.menu hr { margin: 4px 8px; border: 0; border-top: 1px solid var(--line); }
`;
