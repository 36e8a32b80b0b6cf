import './brand.css';
import { useRef, useState } from 'react';
import { useColorScheme } from './color-scheme.ts';
import logo from './pictures/logo.svg';
import mascot from './pictures/mascot.svg';

/** A picture for an `img`. The class on its root chooses the colours, and whether it moves. */
function pictureOf(markup: string, className: string): string {
  return `data:image/svg+xml,${encodeURIComponent(markup.replace('class="light"', `class="${className}"`))}`;
}

const MASCOTS = ['dark', 'light', 'dark still', 'light still'].map((look) => ({
  look,
  source: pictureOf(mascot, look),
}));

/** The time after which the picture comes to rest. */
const MASCOT_MOVES_MS = 10_000;

/**
 * The bird of the home screen. The style sheet shows one of its four pictures. It moves when it
 * comes, and again under the pointer.
 */
export function HomeMascot() {
  const [times, setTimes] = useState(0);
  const begun = useRef(performance.now());
  const moveAgain = () => {
    if (performance.now() - begun.current < MASCOT_MOVES_MS) return;
    begun.current = performance.now();
    setTimes(times + 1);
  };
  return (
    <div
      className="home-mascot-logo"
      data-testid="home-mascot-logo"
      aria-hidden="true"
      onPointerEnter={moveAgain}
    >
      {MASCOTS.map(({ look, source }) => (
        <img
          key={look}
          className={look}
          // A different address makes the picture begin anew.
          src={look.endsWith('still') ? source : `${source}#${times}`}
          alt=""
          width={100}
          height={100}
          draggable={false}
        />
      ))}
    </div>
  );
}

const LOGO_LIGHT = pictureOf(logo, 'light');
const LOGO_DARK = pictureOf(logo, 'dark');

export function BrandLogo({ size = 16 }: { size?: number }) {
  const source = useColorScheme() === 'light' ? LOGO_LIGHT : LOGO_DARK;
  return (
    <img
      className="brand-logo"
      src={source}
      alt=""
      aria-hidden="true"
      width={size}
      height={size}
      draggable={false}
    />
  );
}
