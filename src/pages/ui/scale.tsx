import type { CSSProperties } from 'react';

/** How much of a whole, from 0 to 1; its number stands beside it. */
export function Scale({ value, ticks, label }: { value: number; ticks: number; label: string }) {
  const style: CSSProperties & Record<`--${string}`, number> = { '--v': value, '--n': ticks };
  return <span className="scale" style={style} role="img" aria-label={label} />;
}
