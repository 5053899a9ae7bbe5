import { readableBrief } from '../../lib/assignment/worker-brief.ts';
import { cutText } from '../../lib/text-bounds.ts';
import { plainWords } from '../state/plain-words.ts';
import type { AnswerForm } from '../feature.ts';
import type { Ask, Turn } from './turns.ts';

/** What somebody listens to at once; the rest is read where it stands. */
const MOST_HEARD = 600;

/** What was asked, as people read it. */
export const wordsOf = (ask: Ask): string =>
  readableBrief(ask.text) || ask.files.map((file) => file.filename ?? 'a file').join(', ');

/** How the answer ends, for those who hear the window. */
export function heardAnswer({ items }: Turn, said: AnswerForm['said'] = String): string {
  const last = items.findLast((item) => item.kind === 'text');
  return last ? cutText(plainWords(said(last.text)).trim(), MOST_HEARD, ' …') : '';
}

/** A question with its answer. */
export const heardTurn = (turn: Turn, said?: AnswerForm['said']): string =>
  [turn.ask && cutText(wordsOf(turn.ask), MOST_HEARD, ' …'), heardAnswer(turn, said)].filter(Boolean).join('\n');
