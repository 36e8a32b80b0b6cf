import type { KeyCombination } from '../../../contract/pages.ts';

/**
 * Tells keys for which the browser has a use of its own, such as its tools, its task manager or a
 * new tab. It has many, and more with each version: so what may pass is named, and nothing else
 * does. Runs in pages as source text.
 */
export function createBrowserKeys(platform: string): (keys: KeyCombination) => boolean {
  const isMac = platform === 'darwin';
  const moves = 'Arrow(Up|Down|Left|Right)|Home|End';
  // Keys that edit text or move in it, and those of the system for windows.
  const passing = isMac
    ? [
        `Meta (Key[ACVXZ]|Backspace|Enter|${moves})`,
        `Shift Meta (KeyZ|${moves})`,
        'Alt Shift Meta KeyV',
        `Control (Key[ABDEFHKNOPTVY]|Space|Backspace|Enter|${moves})`,
        `Control Shift (Key[ABEFNP]|${moves})`,
        'Control Meta Space',
        '(Control )?Alt (Shift )?\\S+',
        'Meta (Key[HM]|Backquote)',
        'Shift Meta Backquote',
        'Alt Meta KeyH',
      ]
    : [
        `Control (Key[ACVXYZ]|Insert|Delete|Backspace|(Numpad)?Enter|${moves})`,
        `Control Shift (Key[VZ]|Backspace|(Numpad)?Enter|${moves})`,
        'Alt (F4|Space|Backspace|(Numpad)?Enter|Numpad\\d)',
        'Shift F10',
      ];
  const mayPass = new RegExp(`^(${passing.join('|')})$`);
  return ({ code, control, alt, meta, shift }) => {
    const isTyped = !control && !alt && !meta && !/^F\d+$/.test(code);
    if (isTyped) return shift && code === 'Escape';
    const held = [control && 'Control', alt && 'Alt', shift && 'Shift', meta && 'Meta'];
    return !mayPass.test([...held, code].filter(Boolean).join(' '));
  };
}
