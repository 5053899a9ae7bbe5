import { existsSync } from 'node:fs';
import type { AgentMessage, AgentPart } from '../../src/lib/types/agent-message.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { isThreadBusyStatus, isUnderWay } from '../../src/lib/workspace/thread-status.ts';
import { hasUsedUpTries } from '../../src/lib/workspace/thread-tries.ts';
import { processExists } from '../../src/main/base/process-exists.ts';
import { cardsElsewhere, MACHINE_TRUTHS } from './elsewhere.ts';
import { isAsMade, ownWordsIn, readText, wordsIn } from './journal.ts';
import { ASSISTANT_TRUTHS, KEPT_RUNS } from './assistants.ts';
import { KEPT_DESIGNS } from './designs.ts';
import { LEAVING_TRUTHS } from './leaving.ts';
import { KEPT_NOTES } from './notes.ts';
import { isAtWork, PAWN_TRUTHS } from './pawns.ts';
import { KEPT_RECORDINGS } from './recordings.ts';
import { SERVER_TRUTHS } from './servers.ts';
import type { World } from './world.ts';

/** What must hold after every step: what people have made or paid for is there until they agree that it goes. */
export const KEPT: Record<string, (world: World) => Iterable<string>> = {
  ...KEPT_NOTES,
  ...KEPT_RUNS,
  ...KEPT_RECORDINGS,
  ...KEPT_DESIGNS,
};

/** What must hold whenever the world has come to rest, and after every start. Each tells what is wrong. */
export const TRUTHS: Record<string, (world: World) => Iterable<string> | AsyncIterable<string>> = {
  async *'every thread in the list can be opened'(world) {
    for (const thread of world.threads)
      if (!(await world.ask('thread:get', thread.projectId, thread.id))) yield `${nameOf(thread)} can't`;
  },

  async *'every open card is shown, and every shown card is open'(world) {
    const { state, pendingQuestions } = world.services.chatEngine;
    const open = [...state.pendingPermissions.keys(), ...pendingQuestions.keys(), ...(await cardsElsewhere(world))];
    const shown = [...world.workspace.waiting.cards.get().values()].flat().map(({ id }) => id);
    for (const id of open) if (!shown.includes(id)) yield `${id} is not shown`;
    for (const id of shown) if (!open.includes(id)) yield `${id} is no longer open`;
  },

  *'nothing waits for an answer that nobody can give'(world) {
    const cards = world.workspace.waiting.cards.get();
    // The card may stand in another window of the app.
    const isAlone = !world.services.instances.hasOtherLiveInstance();
    for (const thread of world.threads)
      if (isAlone && thread.status === 'awaiting_approval' && !cards.get(thread.id)?.length)
        yield `${nameOf(thread)} waits without a card`;
    const { state, pendingQuestions } = world.services.chatEngine;
    const permissions = [...state.pendingPermissions.values()].map(({ request }) => request);
    const asked = JSON.stringify([...permissions, ...pendingQuestions.values()]);
    for (const id of world.unanswered) if (!asked.includes(id)) yield `an agent waits for an answer to ${id}`;
  },

  *"a person's card is answered by nobody else"() {
    const { agreed, granted } = computer.journal;
    // An agent may use an id again, and its card then has another.
    for (const id of granted) if (!agreed.some((card) => card.startsWith(id))) yield `nobody said yes to ${id}`;
  },

  async *'a thread looks at work exactly while something works for it'(world) {
    const elsewhere = await world.ask('thread:listForeignRuns');
    for (const thread of world.threads) {
      if (elsewhere.some(({ threadId }) => threadId === thread.id)) continue;
      const works = world.busySessions.includes(thread.sessionId ?? '');
      const isShown = isThreadBusyStatus(thread.status);
      if (isShown && !works) yield `nothing works for ${nameOf(thread)}`;
      if (works && !isShown && thread.status !== 'awaiting_approval') yield `unseen work for ${nameOf(thread)}`;
    }
  },

  async *'work goes on exactly while somebody is at it'(world) {
    // A window that was loaded again lists the workers of a lead once somebody looks at them.
    const all = await world.ask('thread:list', world.projectId);
    for (const thread of world.threads) {
      if (isUnderWay(thread.status)) continue;
      const tasks = new Map(
        computer.journal.promised.flatMap((each) =>
          each.threadId === thread.id && !each.isKept ? [[each.task, each]] : [],
        ),
      );
      const helpers = all.filter(
        (each) => (each.coordinatorThreadId === thread.id || tasks.has(each.title)) && isAtWork(world, each),
      );
      // An app that ends in the middle may not have given the work yet, and the person may use its thread.
      const helper = helpers.find(({ title }) => tasks.get(title)?.isGiven ?? !tasks.has(title));
      if (thread.waitsFor === 'words') yield `no words come for ${nameOf(thread)}`;
      if (thread.waitsFor === 'agents' && helpers.length === 0) yield `${nameOf(thread)} waits for nobody`;
      // For one that the person has stopped, nobody works: who is at it by now was told to by them.
      const isStopped = thread.settings?.stoppedByUserAt !== undefined;
      if (thread.status === 'completed' && helper && !thread.waitsFor && !isStopped)
        yield `${nameOf(thread)} is done while ${nameOf(helper)} works for it`;
    }
  },

  async *'each message was read once, is marked as unread, or is back in the composer'(world) {
    for (const sent of computer.journal.sent) {
      const { word, threadId, gone, isTwice, passes } = sent;
      const times = computer.journal.readingsOf(sent).length;
      if (times > (isTwice ? 2 : 1)) yield `${word} was read ${times} times`;
      const thread = world.workspace.threads.get(threadId);
      if (gone || !thread) continue;
      // On a full disk another window may have gone on with the same words.
      const isElsewhere = passes?.includes(word);
      if (times && !isElsewhere && (await isBackAgain(world, thread, word)))
        yield `${word} was read, and is back in the composer`;
      if (!times && (await isLost(world, thread, word)))
        yield `${word} was never read, and is not in the composer of ${nameOf(thread)}`;
    }
  },

  async *'what was begun stands in the composer'(world) {
    for (const { word, threadId, isSaved } of computer.journal.begun) {
      const thread = world.workspace.threads.get(threadId);
      if (thread && isSaved && (await isLost(world, thread, word)))
        yield `${word} is not in the composer of ${nameOf(thread)}`;
    }
  },

  *'messages are read in their order'() {
    const { sent, heard } = computer.journal;
    const placeOf = ({ word, from }: (typeof sent)[number]) =>
      heard.findIndex((each, index) => index >= from && each.word === word);
    for (const own of Map.groupBy(sent, ({ threadId }) => threadId).values()) {
      const read = own.filter((each) => !each.steered && !each.gone && !each.isTwice && placeOf(each) >= 0);
      for (const [index, each] of read.entries()) {
        const before = read[index - 1];
        if (before && placeOf(each) < placeOf(before) && !each.passes?.includes(before.word))
          yield `${before.word} came after ${each.word}, which was sent later`;
      }
    }
  },

  *'what was stopped does not go on by itself'() {
    const { journal } = computer;
    for (const each of journal.sent)
      if (each.stop === 'done' && journal.isRead(each)) yield `${each.word} was read after the stop`;
  },

  *'no thread is paid for more than eight times for nothing'() {
    for (const [session, { most }] of Object.entries(computer.journal.paid))
      if (most > 8) yield `${session} was paid for ${most} times`;
  },

  *'a reply reaches the agent with the words that it answers'() {
    const { journal } = computer;
    for (const sent of journal.sent) {
      const { word, answers = '' } = sent;
      // The app may have ended as the words went out before, without a reply, and says those again.
      const readings = journal.readingsOf(sent);
      if (readings.length > 0 && !readings.some(({ message }) => message.includes(answers)))
        yield `${word} answers "${answers}", which was not there`;
    }
  },

  async *'an agent knows what was said in its thread before, also to another agent'(world) {
    const { journal } = computer;
    for (const { sessionId, sent } of journal.unknown) {
      const { word, threadId, at } = sent;
      const thread = world.workspace.threads.get(threadId);
      // The person may have sent it once more since.
      if (!thread || !journal.sent.some((each) => each.word === word && each.at === at)) continue;
      // A message that took the place of others may have been taken just before the app ended, and one that was stopped with the app is unread for the person.
      const { messages } = await storedOf(world, thread);
      if (wordsIn(wordsOf(messages.filter(({ unread }) => !unread))).includes(word))
        yield `${sessionId} knows nothing of ${word}`;
    }
  },

  *'whoever gave work to another thread hears how it ended'(world) {
    for (const { threadId, task, isGiven, isKept } of computer.journal.promised) {
      // The person may have had it do more.
      const isOver = isGiven && !world.threads.some((each) => each.title === task && isAtWork(world, each));
      const thread = world.workspace.threads.get(threadId);
      // One that failed too often hears of it once the person has it go on.
      if (!isKept && thread && isOver && !hasUsedUpTries(thread))
        yield `Nobody told ${nameOf(thread)} what became of "${task}"`;
    }
  },

  async *'whoever leads an Assignment hears of every report'(world) {
    for (const thread of world.threads) {
      if (thread.assignmentRole !== 'coordinator' || thread.status !== 'completed') continue;
      const plan = await world.ask('assignment:getActive', thread.projectId, thread.id);
      for (const { title, status, report } of plan?.content.tasks ?? [])
        if (report && ['reported', 'attention'].includes(status))
          yield `${title} is ${status}, and ${nameOf(thread)} rests`;
    }
  },

  async *'what is stored is shown, below its own question'(world) {
    const conversation = world.workspace.open.get()?.conversation;
    const thread = world.workspace.currentThread();
    // What is being written is on its way to the window.
    if (!conversation || !thread || isThreadBusyStatus(thread.status)) return;
    const { messages, hasOlder } = await storedOf(world, thread);
    // What another window has lost with the person's leave stays here until somebody looks again.
    const known = new Set(messages.map(({ id }) => id));
    const { isAnswerLost } = computer.journal;
    const own = conversation.shown.get().messages.filter(({ id }) => !isAnswerLost || known.has(id));
    // The window may have read fewer of a long conversation, and some of these may wait for the next turn.
    const load = conversation.load.get();
    const length = load.state === 'ready' && load.hasOlder ? Math.min(own.length, PAGE) : PAGE;
    const shown = wordsOf(own.slice(-PAGE));
    const stored = wordsOf(messages.filter(({ unread }) => unread !== 'turn').slice(-length));
    if (shown !== stored) yield `shown:\n${shown}\nstored:\n${stored}`;
    const all = wordsOf(messages);
    const answers = hasOlder ? [] : all.matchAll(/^assistant: .*\bAnswer to (word-\d+)/gm);
    for (const { 1: word, index } of answers)
      if (!all.slice(0, index).includes(`Do ${word}`)) yield `The answer to ${word} does not stand below it:\n${all}`;
  },

  async *'what an agent said is stored'(world) {
    for (const thread of world.threads) {
      const { messages, hasOlder } = await storedOf(world, thread);
      if (hasOlder) continue;
      const stored = wordsOf(messages);
      const answers = world.agents
        .flatMap(({ transcripts }) => transcripts.get(thread.sessionId ?? '') ?? [])
        .filter(({ role, completedAt }) => role === 'assistant' && completedAt);
      for (const part of answers.flatMap(({ parts }) => parts)) {
        if (part.type !== 'text' || stored.includes(part.text)) continue;
        if (computer.journal.sent.some(({ word, gone }) => !gone && part.text.includes(`${word}.`)))
          yield `"${part.text}" was said and is not stored:\n${stored}`;
      }
    }
  },

  async *'"Changed" lists every file that a turn changed, and no other'(world) {
    const { written, sent, threads, pawns, servers } = computer.journal;
    // A lead answers for what its workers and pawns write.
    const isLead = ({ id, assignmentRole }: Thread) => assignmentRole || pawns.some(({ threadId }) => threadId === id);
    for (const thread of world.threads.filter((each) => threads.includes(each.id) && !isLead(each))) {
      const turns = await world.ask('checkpoint:list', thread.projectId, thread.id);
      if (turns.some(({ status }) => status === 'active')) continue;
      // What a person wrote beside a command, or beside what one has left running, an undo asks about.
      const isLeft = servers.some(({ threadId }) => threadId === thread.id);
      const isPersons = (path: string) => path.endsWith('.md') || (isLeft && path === 'own.txt');
      const listed = turns.flatMap(({ changes, unnamedPaths = [] }) =>
        changes.map(({ path }) => path).filter((path) => !(isPersons(path) && unnamedPaths.includes(path))),
      );
      const words = new Map(sent.flatMap((each) => (each.threadId === thread.id ? [[each.word, each]] : [])));
      const own = written.filter(({ word }) => words.has(word));
      for (const { path, word, text } of own)
        // The disk that was full for the rest of the file had no room for a note of the call either.
        if (!listed.includes(path) && !words.get(word)?.gone && (text.endsWith('\n') || world.threads.length === 1))
          yield `${path} is not listed`;
      for (const path of listed)
        if (!own.some((each) => each.path === path)) yield `${path} is listed, and ${nameOf(thread)} did not write it`;
    }
  },

  *'undoing and redoing a turn changes its files and no others'(world) {
    for (const { path, before, after } of computer.journal.changing)
      if (![before, after].includes(readText(path))) yield `${path} was left as neither the old nor the new file`;
    if (world.undoFault) yield world.undoFault;
  },

  *'an undo never changes what another wrote without having asked'(world) {
    if (world.unasked) yield world.unasked;
  },

  *'no file that a person made is gone'({ project }) {
    for (const file of computer.journal.files) if (!isAsMade(file, project)) yield `${file.path} is not as it was made`;
  },

  async *'a thread is there until it is deleted, and never after'(world) {
    const { threads, unstored, deleted } = computer.journal;
    const archived = await world.ask('archive:list', 'threads');
    const isThere = async (id: string) =>
      archived.some((each) => each.id === id) || Boolean(await world.ask('thread:get', world.projectId, id));
    for (const id of threads) if (!unstored.has(id) && !(await isThere(id))) yield `thread ${id} is gone`;
    for (const id of deleted) if (await isThere(id)) yield `thread ${id} is back`;
  },

  *'every thread works in a folder that is there'(world) {
    for (const thread of world.threads)
      if (!existsSync(thread.workingDirectory)) yield `${nameOf(thread)}: ${thread.workingDirectory}`;
  },

  ...PAWN_TRUTHS,
  ...MACHINE_TRUTHS,
  ...SERVER_TRUTHS,
  ...ASSISTANT_TRUTHS,
  ...LEAVING_TRUTHS,

  *'a failure is told in a sentence'(world) {
    const notices = world.workspace.notices.list.get().map(({ message }) => message);
    // What the provider said stands below.
    const failures = [...world.workspace.threads.all.get().values()].map(({ lastError }) => lastError?.split('\n')[0]);
    for (const told of [...notices, ...failures])
      if (/\bE[A-Z]{4,}\b|SQLITE|undefined/.test(told ?? '')) yield String(told);
  },
};

/** In the composer, though the agent has it. */
async function isBackAgain(world: World, thread: Thread, word: string): Promise<boolean> {
  const { drafts } = world.workspace;
  if (!drafts.holds(thread)) return false;
  const { text, before, replaces } = drafts.of(thread).get();
  if (!ownWordsIn(`${text}\n${before?.text}`).includes(word)) return false;
  const { messages } = await storedOf(world, thread);
  // Nobody may have taken the message that was to go there once more.
  const toGoAgain = messages.find(({ id }) => id === replaces);
  if (wordsIn(JSON.stringify(toGoAgain?.parts ?? '')).includes(word)) return false;
  // What a window had on its way as it ended comes back whole, also when another has sent it since, or taken it out again.
  return !computer.journal.left.some(
    ({ id, draft }) => wordsIn(draft.text).includes(word) && !messages.some((message) => message.id === id),
  );
}

/** No window shows it, or will. */
async function isLost(world: World, thread: Thread, word: string): Promise<boolean> {
  const draft = world.workspace.drafts.of(thread);
  // A composer that is opened for the first time looks for what was on its way when the app ended.
  await computer.play(500);
  if (JSON.stringify(draft.get()).includes(word)) return false;
  const { messages } = await storedOf(world, thread);
  // Only after a turn that ended well nothing waits for its end any more.
  const unread = messages.filter((each) => each.unread && !(each.unread === 'turn' && thread.status === 'completed'));
  if (JSON.stringify(unread).includes(word)) return false;
  const { draftJson = '' } = (await world.ask('thread:get', thread.projectId, thread.id)) ?? {};
  // What another window had on its way comes back there, if only its own browser knows of it. One that is alone shows all.
  const isAlone = !world.services.instances.hasOtherLiveInstance();
  const isKept = keepersOf(word, /^local (\d+)\/sent-drafts\//).some((profile) => profile !== computer.profile);
  if (isKept && !(isAlone && draftJson.includes(word))) return false;
  // What a full disk has refused stands in the composer where it was written, until there is room.
  const writers = keepersOf(word, /^session (\d+)\/unsaved-draft\//);
  return !writers.some((pid) => pid !== process.pid && processExists(pid));
}

/** The numbers in the keys under which windows keep it. */
const keepersOf = (word: string, key: RegExp): number[] =>
  Object.entries(computer.journal.pageStorage).flatMap(([name, text]) =>
    (name.includes('/sent-drafts/') ? JSON.stringify(computer.journal.onWayIn(text)) : text).includes(word)
      ? (key.exec(name)?.slice(1).map(Number) ?? [])
      : [],
  );

const PAGE = 40;

const storedOf = (world: World, { projectId, id }: Thread) =>
  world.ask('thread:loadMessages', projectId, id, undefined, 2 * PAGE);

const nameOf = ({ id, status }: Thread): string => `thread ${id.slice(-4)} (${status})`;

/** What a conversation says, a line for each message. */
const wordsOf = (messages: readonly AgentMessage[]): string =>
  messages.map(({ role, parts }) => `${role}: ${parts.map(wordsOfPart).join(' ')}`).join('\n');

function wordsOfPart(part: AgentPart): string {
  if (part.type === 'user-presentation') return `${part.presentation.action} ${part.presentation.body}`;
  return part.type === 'text' ? part.text : part.type;
}
