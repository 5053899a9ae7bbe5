import type { IdeRequest } from '../../lib/types/ide.ts';
import { applyTextEdits } from './text-edits.ts';

/** Requests may overtake one another a little. */
const MOST_KEPT = 4;

/** The last texts of each editor, by the numbers that it gave them. */
export class KnownTexts {
  readonly #texts = new Map<string, Map<number, string>>();

  /** The text that a request brings, undefined when it brings none, and null when it only tells the change of an unknown one. */
  take({ owner, text, revision, change }: IdeRequest): string | null | undefined {
    if (text === undefined && !change) return undefined;
    const known = this.#texts.get(owner) ?? new Map<number, string>();
    const base = change && known.get(change.of);
    const now = text ?? (change && base !== undefined ? applyTextEdits(base, [change]) : undefined);
    if (now === undefined) return null;
    if (revision !== undefined) {
      known.set(revision, now);
      const [oldest] = known.keys();
      if (known.size > MOST_KEPT && oldest !== undefined) known.delete(oldest);
      this.#texts.set(owner, known);
    }
    return now;
  }

  forget(owner: string): void {
    this.#texts.delete(owner);
  }
}
