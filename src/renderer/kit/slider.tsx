import './slider.css';
import { type ComponentProps, type CSSProperties, type PointerEvent, useState } from 'react';
import { joinClassNames } from './elements.ts';
import { useKeptValue } from './kept-value.ts';

export interface SliderProps
  extends Omit<ComponentProps<'input'>, 'type' | 'value' | 'onChange' | 'min' | 'max'> {
  value: number;
  min: number;
  max: number;
  /** The accessible name, and the value in words. */
  label: string;
  valueText: string;
  onChange(value: number): void;
}

export function Slider(props: SliderProps) {
  const { value, min, max, label, valueText, onChange, className, style, ...input } = props;
  const progress = `${((value - min) / Math.max(max - min, Number.EPSILON)) * 100}%`;
  return (
    <input
      {...input}
      type="range"
      className={joinClassNames('slider', className)}
      style={{ '--slider-progress': progress, ...style } as CSSProperties}
      min={min}
      max={max}
      value={value}
      aria-label={label}
      aria-valuetext={valueText}
      onChange={(event) => onChange(event.target.valueAsNumber)}
    />
  );
}

export interface ThinkingSliderProps {
  /** The names of the steps, in their order. */
  levels: readonly string[];
  level: string;
  /** The accessible name. */
  label: string;
  /** Keeps a level. Until that has settled, the slider shows the one that was chosen. */
  commit(level: string): Promise<unknown>;
}

/** Keys that act on the slider; the menu around it must not hear them. */
const OWN_KEYS = /^(?:Arrow(?:Left|Right|Up|Down)|Home|End|Page(?:Up|Down)|Enter)$/;

/** A slider whose steps have names, each of which can be pressed too. */
export function ThinkingSlider({ levels, level, label, commit }: ThinkingSliderProps) {
  const [hovered, setHovered] = useState<number>();
  // The owner of `commit` reports a failure, not the slider.
  const { value, change } = useKeptValue(level, commit);
  const shown = Math.max(0, levels.indexOf(value));
  const choose = (index: number) => {
    const next = levels[index];
    if (next !== undefined && index !== shown) void change(next);
  };
  const hover = (event: PointerEvent) => {
    if (event.pointerType === 'touch') return;
    const { left, width } = event.currentTarget.getBoundingClientRect();
    const index = Math.floor(((event.clientX - left) / width) * levels.length);
    setHovered(index in levels ? index : undefined);
  };

  return (
    <div className="step-slider" style={{ '--stop-count': levels.length } as CSSProperties}>
      <div
        className="step-slider-rail"
        onPointerMove={hover}
        onPointerLeave={() => setHovered(undefined)}
        onPointerCancel={() => setHovered(undefined)}
      >
        <Slider
          min={0}
          max={levels.length - 1}
          step={1}
          value={shown}
          label={label}
          valueText={levels[shown] ?? ''}
          onChange={choose}
          onKeyDown={(event) => OWN_KEYS.test(event.key) && event.stopPropagation()}
        />
        <div className="step-slider-dots" aria-hidden="true">
          {levels.map((name, index) => (
            <span
              key={name}
              className={joinClassNames(
                index < shown && 'is-filled',
                index === hovered && 'is-hovered',
                index === shown && 'is-active',
              )}
            />
          ))}
        </div>
      </div>
      <div className="step-slider-ticks">
        {levels.map((name, index) => (
          <button
            key={name}
            type="button"
            tabIndex={-1}
            title={name}
            className={index === shown ? 'is-active' : undefined}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => choose(index)}
          >
            {name}
          </button>
        ))}
      </div>
    </div>
  );
}
