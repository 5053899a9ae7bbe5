import { mayAnswer } from '../../lib/conversation/decided.ts';
import { plainText } from '../../lib/search/words.ts';
import type { QuestionOption } from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { leftBehind } from '../state/drafts.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import type { Workspace } from '../state/workspace.ts';

/**
 * By card on the screen: gives it words for its answer. It answers whether they reached the agent, or false at once when it
 * takes none. Cards for secrets and sign-ins never stand here.
 */
export const wordTakers = perWorkspace(() => new Map<string, (words: string) => false | Promise<boolean>>());

/** What is written below a question answers it. False when it is a message like any other, as one that was begun before the question was read. */
export function answerByComposer(workspace: Workspace, thread: Thread): boolean {
  const { drafts, outbox, waiting } = workspace;
  const draft = drafts.of(thread).get();
  const { text, files, comments, answers, replaces } = draft;
  // No card takes a file.
  const hasMore = files.length > 0 || outbox.awaits(thread.id) || comments?.length || answers || replaces;
  if (!text.trim() || hasMore) return false;
  const takers = wordTakers(workspace);
  const cards = () => waiting.cards.get().get(thread.id) ?? [];
  for (const { id, kind, request } of cards()) {
    const taken = kind === 'question' && mayAnswer(request, drafts.begunAt(thread)) && takers.get(id)?.(text.trim());
    if (!taken) continue;
    drafts.change(thread, leftBehind(draft));
    void taken.then((hasArrived) => {
      // A card that is still there shows them itself.
      if (hasArrived || cards().some((card) => card.id === id)) return;
      const now = drafts.of(thread).get();
      drafts.change(thread, { ...now, text: [text, now.text].filter(Boolean).join('\n\n') });
    });
    return true;
  }
  return false;
}

/** The options that are meant, by their words or by their numbers on the card. */
export function optionsMeant(words: string, options: readonly QuestionOption[], isMultiple: boolean): string[] {
  const plain = (text: string) => plainText(text).replace(/\(recommended\)|[^\p{L}\p{M}\p{N}]/gu, '');
  const said =
    options.find(({ label }) => label === words) ??
    onlyOne(options.filter(({ label }) => plain(words) && plain(label) === plain(words)));
  if (said) return [said.label];
  const written = plainText(words);
  const numbers = /^\d+[.)]?(?:(?:\s*[,،、]\s*|\s+)\d+[.)]?)*$/.test(written) ? (written.match(/\d+/g) ?? []) : [];
  const meant = numbers.flatMap((number) => {
    const { label } = options[Number(number) - 1] ?? {};
    if (label === undefined) return [];
    // Among 2, 4 and 8, "3" is an amount and not the third.
    const amount = /^[^\p{L}\d]*(\d+)/u.exec(plainText(label))?.[1] ?? number;
    return Number(amount) === Number(number) ? [label] : [];
  });
  return meant.length === numbers.length && (isMultiple || meant.length === 1) ? [...new Set(meant)] : [];
}

/** "C" and "C#" are not told apart by their letters. */
const onlyOne = <T>(found: readonly T[]): T | undefined => (found.length === 1 ? found[0] : undefined);
