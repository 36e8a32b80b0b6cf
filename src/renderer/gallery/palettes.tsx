/*
 * Draws the same set of controls for each palette, once light and once dark, to compare them side
 * by side. The section's data attributes name the theme and palette, and the colours of the ink
 * names come from CSS variables.
 */
import { Badge, Button, Checkbox, Input, SettingsToggle } from '#renderer/kit';
import { PALETTE_IDS } from '#shared/settings';

/**
 * Each name is both the text shown and the end of a variable name: "ink-soft" is coloured with
 * var(--ds-ink-soft). A name without such a variable would not get a colour of its own.
 */
const INKS = ['ink', 'ink-soft', 'ink-faint', 'accent', 'success', 'warning', 'danger'];

/** Every palette in both schemes, each over its own paper. */
export function Palettes() {
  // Two nested loops, so three palettes would give six sections. The toggles have fixed values and
  // empty handlers.
  return (
    <div className="palettes">
      {PALETTE_IDS.map((palette) =>
        ['light', 'dark'].map((theme) => (
          <section key={palette + theme} data-theme={theme} data-palette={palette}>
            <aside>
              {INKS.map((ink) => (
                <span key={ink} style={{ color: `var(--ds-${ink})` }}>
                  {ink}
                </span>
              ))}
            </aside>
            <div>
              <h2>{palette}</h2>
              <p>
                The notes are in <a href="#notes">release.md</a>, two of them still open.
              </p>
              <div className="samples">
                <Button variant="primary">Approve</Button>
                <Button>Open plan</Button>
                <Button variant="ghost">Reject</Button>
              </div>
              <div className="samples">
                <SettingsToggle checked label="On" onChange={() => {}} />
                <SettingsToggle checked={false} label="Off" onChange={() => {}} />
                <Checkbox label="Tests" defaultChecked />
                <Badge tone="success">Done</Badge>
                <Badge tone="warning">Medium risk</Badge>
                <Badge tone="error">Failed</Badge>
              </div>
              <Input defaultValue="fix/outbox-order" aria-label="Branch" />
            </div>
          </section>
        )),
      )}
    </div>
  );
}
