/*
 * Holds the rules that the window is checked against; each answers words when it is broken and
 * undefined when it holds. Some read only the last sight, while others type into the page, ask the
 * app or read its database. The rules on spinners and on lost things keep their memory on the
 * hand, so they compare one step with those before it. A rule may be asked several times about one
 * step and has to bear that.
 */
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import type { AgentMessage } from '../../src/lib/types/agent-message.ts';
import { isThreadBusyStatus } from '../../src/lib/workspace/thread-status.ts';
import type { Hand } from './hand.ts';
import { LIST } from './model.ts';

declare const api: PageApi;

const LONGEST_SPIN_MS = 20_000;
const DELETES =
  /delete|remove|discard|forget|clear|undo|throw|trash|reset|erase|empty|restore|edit|again|retry|merge|instead|archive|cancel|take it back/i;
/**
 * Takes up to 40 characters on either side along, so that the fault shows where the words stood.
 * Error codes need a capital E, at least four more capitals and a colon, as in "ENOENT:".
 */
const NONSENSE =
  /.{0,40}(\bundefined\b|\[object \w+\]|\bNaN\b|Invalid Date|\bE[A-Z]{4,}:|SQLITE|Cannot read prop).{0,40}/;

/** Markup and spaces are drawn, not said. */
const letters = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, '');

/** What must hold after every step. Each tells what is wrong, and is asked once more a moment later. */
export const TRUTHS: Record<string, (hand: Hand) => string | undefined | Promise<string | undefined>> = {
  'the page is never blank': ({ sight }) => (sight.text.trim().length < 20 ? `it says "${sight.text}"` : undefined),

  'every word is meant for a reader': ({ sight }) => NONSENSE.exec(sight.text)?.[0],

  'every dialog has a way out': ({ sight }) => {
    const closed = sight.dialogs.find(({ answers }) => answers.length === 0);
    return closed && `nothing can be pressed in "${closed.name}"`;
  },

  'no notice lies over a card': ({ sight }) => sight.overCard,

  'nothing lies over the composer but what was just opened': ({ sight }) => sight.overComposer,

  async 'what is typed arrives'({ page, sight: { focus, hasComposer, dialogs } }) {
    // Only asked while the page itself has the keyboard: with the composer or a dialog there,
    // typing should find its way into a field.
    if (focus || !(hasComposer || dialogs.length)) return undefined;
    const written = (): Promise<string | undefined> =>
      page.evaluate(() => {
        const { activeElement: active } = document;
        return active && 'value' in active ? String(active.value) : active?.textContent;
      });
    await page.keyboard.type('qz');
    const isThere = (await written())?.includes('qz');
    // Takes the two letters out again, so that the check leaves no draft behind.
    if (isThere) for (const key of ['Backspace', 'Backspace']) await page.keyboard.press(key);
    return isThere ? undefined : 'letters went nowhere';
  },

  async 'nothing turns for long unless an agent is at work'(hand) {
    const { spinning, sight, page } = hand;
    const now = Date.now();
    // A spinner that has gone loses its time and starts from zero if it comes back. Spinners are
    // told apart by their words alone, so two with the same words share one time.
    for (const name of spinning.keys()) if (!sight.spinners.includes(name)) spinning.delete(name);
    for (const name of sight.spinners) if (!spinning.has(name)) spinning.set(name, now);
    const old = [...spinning].find(([, since]) => now - since > LONGEST_SPIN_MS)?.[0];
    if (old === undefined) return undefined;
    const statuses = await page.evaluate(async () => (await api.invoke('thread:listAll')).map(({ status }) => status));
    // One busy thread anywhere excuses every spinner, even if another thread is on show.
    return statuses.some(isThreadBusyStatus) ? undefined : `"${old}"`;
  },

  'nothing is gone that nobody deleted'(hand) {
    const now = hand.made();
    // Compared by kind and id, so a new name is no loss.
    const gone = [...hand.kept].filter(([id]) => !now.has(id));
    // What was confirmed takes a while.
    if (gone.length > 0 && !hand.did.slice(-5).some((each) => DELETES.test(each)))
      return gone.map((each) => each.join(': ')).join(', ');
    // Reached only when nothing is amiss. After a fault the old list stays, so asking again
    // compares with the same things.
    hand.kept = now;
    return undefined;
  },

  'an answer is shown as it is written': ({ sight }) => {
    // An answer may still be arriving, so any beginning of the list will do. The changing prices
    // give a repeated piece away: if the first sentence came twice, the 27 letters of the first
    // match, and the second stops at index 39, where 7 stands instead of 8.
    const list = letters(LIST);
    for (const each of sight.said.filter((text) => text.startsWith(LIST.slice(0, 12)))) {
      const shown = letters(each);
      let at = 0;
      while (at < shown.length && shown[at] === list[at]) at += 1;
      if (at < shown.length) return `“${shown.slice(Math.max(0, at - 30), at + 30)}” is not what was written`;
    }
    return undefined;
  },

  async 'what is stored is shown, and the other way round'({ page, sight: { said } }) {
    const stored = await page.evaluate(readAnswers);
    if (!stored) return undefined;
    // Joined before comparing, so it does not matter into how many pieces either side cuts the
    // text.
    const [shown, kept] = [said, stored.all].map((texts) => letters(texts.join('')));
    const last = letters(said.at(-1) ?? '');
    const isMissing = stored.newest.some((text) => !shown?.includes(letters(text)));
    // With no newest answer stored, neither check can fail. With nothing shown, last is empty and
    // counts as kept, so only isMissing can tell.
    const isMore = stored.newest.length > 0 && !kept?.includes(last);
    return isMissing || isMore ? `shown: ${said.join(' ')}, stored: ${stored.newest.join(' ')}` : undefined;
  },
};

/** What the agent has said in the open thread, once that is at rest, and the newest of it. Runs in the page. */
async function readAnswers(): Promise<{ all: string[]; newest: string[] } | undefined> {
  const isShown = () => document.querySelector('[aria-label=Conversation]') !== null;
  const open = isShown() ? await api.invoke('app:getOpenThread') : null;
  if (!open) return undefined;
  const { projectId, threadId } = open;
  const [thread, { messages }] = await Promise.all([
    api.invoke('thread:get', projectId, threadId),
    api.invoke('thread:loadMessages', projectId, threadId, undefined, 10),
  ]);
  // The conversation may have been closed while the app was answering, so it is looked for again.
  if (thread?.status !== 'completed' || !isShown()) return undefined;
  const answers = messages.filter(({ role }) => role === 'assistant');
  const textsOf = ({ parts }: AgentMessage) => parts.flatMap((part) => (part.type === 'text' ? part.text : []));
  const last = messages.at(-1);
  // Where the last message is not the agent's, as after a new prompt, there is no newest answer to
  // compare.
  return { all: answers.flatMap(textsOf), newest: last?.role === 'assistant' ? textsOf(last) : [] };
}
