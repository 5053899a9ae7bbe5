import type { AgentMessage } from '../../src/lib/types/agent-message.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import type { Draft } from '../../src/pages/state/drafts.ts';
import { another } from '../support/plays.ts';
import type { Errand } from './agent.ts';
import { toAnyThread } from './deeds.ts';
import { ownWordsIn, wordsIn } from './journal.ts';
import type { World } from './world.ts';

/** Below whatever stands in the composer already. The number decides what the agent will do with it, if the person doesn't say. */
export async function send(
  world: World,
  pick: number | Errand,
  thread: Thread,
  more?: Partial<Draft>,
  isNext?: boolean,
): Promise<void> {
  const { workspace } = world;
  const draft = { ...workspace.drafts.of(thread).get(), ...more };
  const task = `Do ${computer.journal.nextWord()} as ${typeof pick === 'number' ? another(pick).toFixed(2) : pick}`;
  const text = [draft.text, task].filter(Boolean).join('\n');
  const leave = async (): Promise<boolean> => {
    const answers = draft.answers && { answers: draft.answers.excerpt };
    // What waited there follows the earlier message.
    const passes = wordsIn(draft.before?.text ?? '');
    computer.journal.noteSent(ownWordsIn(text), thread, { by: computer.pid, passes, ...answers });
    workspace.drafts.change(thread, { ...draft, text });
    await workspace.outbox.send(thread, isNext);
    // What finds no room is sent by itself later.
    return workspace.outbox.held.get().has(thread.id) || !workspace.drafts.of(thread).get().text.includes(task);
  };
  await (draft.replaces ? replace(world, thread, draft.replaces, leave) : leave());
}

/** Saved within a second, or where the disk was full a few later. */
const SAVED_MS = 7_000;

/** The person begins a message, and turns to something else. */
export async function beginMessage({ workspace }: World, thread: Thread): Promise<void> {
  workspace.navigation.openThread(thread.id);
  await computer.play(30);
  const { journal, disk, pid } = computer;
  const begun = { word: journal.nextWord(), threadId: thread.id, by: pid, isSaved: false };
  journal.begun.push(begun);
  const draft = workspace.drafts.of(thread).get();
  workspace.drafts.change(thread, { ...draft, text: [draft.text, `And ${begun.word}`].filter(Boolean).join('\n') });
  // What a full disk has refused is tried again only some seconds later.
  setTimeout(() => {
    const hadRoom = !disk.isFull;
    setTimeout(() => (begun.isSaved ||= hadRoom && !disk.isFull), SAVED_MS - 1_500);
  }, 1_500);
}

/** The person has an agent do this. */
export const toldTo = (weight: number, errand: Errand) =>
  toAnyThread(weight, async (world, _pick, thread) => {
    world.workspace.navigation.openThread(thread.id);
    await computer.play(30);
    void send(world, errand, thread);
  });

/** It is sent from where it stands, and what waits in the composer follows, as may what is on its way from there. */
export function noteEarlier({ workspace }: World, thread: Thread, text: string): void {
  const { journal, pid, profile } = computer;
  const onWay = journal.onWayIn(journal.pageStorage[`local ${profile}/sent-drafts/${thread.id}`] ?? '[]');
  const others = [workspace.drafts.of(thread).get(), ...onWay.map(({ draft }) => draft)];
  const passes = ownWordsIn(others.map((each) => each.text).join('\n'));
  journal.noteSent(ownWordsIn(text), thread, { by: pid, passes });
}

export const shownOf = ({ workspace }: World): readonly AgentMessage[] =>
  workspace.open.get()?.conversation.shown.get().messages ?? [];

/** An earlier message goes with everything after it, once the new one is taken. */
export async function replace(
  world: World,
  thread: Thread,
  earlier: string,
  send: () => Promise<boolean>,
): Promise<void> {
  const shown = shownOf(world);
  const place = shown.findIndex(({ id }) => id === earlier);
  const gone = place < 0 ? [] : wordsIn(JSON.stringify(shown.slice(place)));
  const before = computer.journal.sent;
  const since = Date.now();
  computer.journal.replacing.push({ since, by: computer.pid, before });
  computer.journal.noteGone(gone);
  const isTaken = await send();
  const { journal } = computer;
  const isNewest = journal.replacing.at(-1)?.since === since;
  journal.replacing = journal.replacing.filter((each) => each.since !== since);
  // Another message may be on its way to the same place by now.
  if (!isNewest || isTaken) return;
  const left = new Map(before.map((each) => [each.word, each]));
  journal.sent = journal.sent
    // A worker's task is sent by nobody before.
    .flatMap((each) => (gone.includes(each.word) ? (left.get(each.word) ?? []) : each))
    .toSorted((one, next) => one.at - next.at || before.indexOf(one) - before.indexOf(next));
}
