import { useKeys } from '../ui/use-keys.ts';

/** Shown while the terminal beside it has the keyboard, which Tab and Esc don't lead out of. */
export function WayOut() {
  const keys = useKeys()('cross-over');
  return keys && <span className="fact cut way-out">{keys} leaves it</span>;
}
