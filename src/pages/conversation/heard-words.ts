import { cutText } from '../../lib/text-bounds.ts';
import { plainWords } from '../state/plain-words.ts';
import type { Turn } from './turns.ts';

/** What somebody listens to at once; the rest is read where it stands. */
const MOST_HEARD = 600;

/** How the answer ends, for those who hear the window. */
export function heardAnswer({ items }: Turn): string {
  const last = items.findLast((item) => item.kind === 'text');
  return last ? cutText(plainWords(last.text).trim(), MOST_HEARD, ' …') : '';
}

/** A question with its answer. */
export const heardTurn = (turn: Turn): string =>
  [cutText(turn.ask?.text ?? '', MOST_HEARD, ' …'), heardAnswer(turn)].filter(Boolean).join('\n');
