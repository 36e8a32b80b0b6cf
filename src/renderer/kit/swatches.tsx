/*
 * Draws palettes as a radio group in which the button matching `value` is checked. Clicks and keys
 * both end in `onChange`, and no choice is stored here, so the mark moves only when the caller
 * passes a new `value`.
 */
import './swatches.css';
import type { KeyboardEvent } from 'react';
import { useColorScheme } from './color-scheme.ts';
import { joinClassNames } from './elements.ts';
import { moveChoiceByKey } from './list-keys.ts';

export interface SwatchesProps<Palette extends string> {
  value: Palette;
  options: readonly { value: Palette; label: string }[];
  /** The accessible name of the group. */
  label: string;
  disabled?: boolean;
  /**
   * `NoInfer` leaves `value` and `options` to settle the palette type, so a handler is checked
   * against it and can't widen it.
   */
  onChange(value: NoInfer<Palette>): void;
}

/** The palettes to choose from, each in its own colours. */
export function Swatches<Palette extends string>(props: SwatchesProps<Palette>) {
  const { value, options, label, disabled, onChange } = props;
  const scheme = useColorScheme();
  const isListed = options.some((option) => option.value === value);
  const chooseByKey = (event: KeyboardEvent<HTMLDivElement>) => {
    // Index 0 is a valid choice, hence `??`; the fallback -1 finds no option, so nothing is
    // called.
    const chosen = options[moveChoiceByKey(event) ?? -1];
    if (chosen) onChange(chosen.value);
  };
  return (
    <div
      role="radiogroup"
      aria-label={label}
      className={joinClassNames('swatches', disabled && 'is-disabled')}
      onKeyDown={chooseByKey}
    >
      {options.map((option, index) => {
        const isActive = option.value === value;
        // One swatch takes part in the Tab order: the active one, or the first when `value`
        // matches no option. Without that fallback Tab would reach none.
        const isTabStop = isActive || (!isListed && index === 0);
        return (
          // biome-ignore lint/a11y/useSemanticElements: an input can't be a piece of paper
          <button
            key={option.value}
            type="button"
            role="radio"
            aria-checked={isActive}
            aria-label={option.label}
            title={option.label}
            tabIndex={isTabStop ? 0 : -1}
            disabled={disabled}
            data-theme={scheme}
            data-palette={option.value}
            className={joinClassNames('settings-palette-swatch', isActive && 'is-active')}
            onClick={() => !isActive && onChange(option.value)}
          />
        );
      })}
    </div>
  );
}
