/*
 * Shows added and removed lines in short, with exact counts in the title once either reaches
 * 10,000.
 */
import { lines } from './amounts.ts';

export function Delta({ added, removed }: { added: number; removed: number }) {
  return (
    <span className="delta" title={Math.max(added, removed) < 10_000 ? undefined : `+${added} −${removed}`}>
      {added ? <ins>+{lines(added)}</ins> : <i />}
      {removed ? <del>−{lines(removed)}</del> : <i />}
    </span>
  );
}
