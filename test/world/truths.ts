import { existsSync, globSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentMessage } from '../../src/lib/types/agent-message.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { isThreadBusyStatus, isUnderWay } from '../../src/lib/workspace/thread-status.ts';
import { processExists } from '../../src/main/base/process-exists.ts';
import { readText, wordsIn } from './journal.ts';
import type { World } from './world.ts';

type Truth = (world: World) => string | undefined | Promise<string | undefined>;

/** What must hold whenever the world has come to rest, and after every start. Each answers what is wrong. */
export const TRUTHS: Record<string, Truth> = {
  async 'every thread in the list can be opened'(world) {
    for (const thread of world.threads)
      if (!(await world.ask('thread:get', thread.projectId, thread.id))) return `${namesOf([thread])} can't`;
    return undefined;
  },

  'every open card is shown, and every shown card is open'(world) {
    const { state, pendingQuestions } = world.services.chatEngine;
    const open = [...state.pendingPermissions.keys(), ...pendingQuestions.keys()];
    const shown = [...world.workspace.waiting.cards.get().values()].flat().map(({ id }) => id);
    const hidden = open.filter((id) => !shown.includes(id));
    const gone = shown.filter((id) => !open.includes(id));
    if (hidden.length) return `not shown: ${hidden.join(', ')}`;
    return gone.length ? `no longer open: ${gone.join(', ')}` : undefined;
  },

  'nothing waits for an answer that nobody can give'(world) {
    const cards = world.workspace.waiting.cards.get();
    const stuck = world.threads.filter(({ id, status }) => status === 'awaiting_approval' && !cards.get(id)?.length);
    // The card may stand in another window of the app.
    if (stuck.length && !world.services.instances.hasOtherLiveInstance())
      return `${namesOf(stuck)} waits without a card`;
    const { state, pendingQuestions } = world.services.chatEngine;
    const asked = JSON.stringify([
      [...state.pendingPermissions.values()].map(({ request }) => request),
      [...pendingQuestions.values()],
    ]);
    const dropped = world.agent.unanswered.filter((id) => !asked.includes(id));
    return dropped.length ? `agents wait for an answer to ${dropped.join(', ')}` : undefined;
  },

  async 'a thread looks at work exactly while something works for it'(world) {
    const threads = await threadsHere(world);
    const works = ({ sessionId }: Thread) => world.agent.busySessions.has(sessionId ?? '');
    const idle = threads.filter((thread) => isThreadBusyStatus(thread.status) && !works(thread));
    if (idle.length) return `at work with nothing at work: ${namesOf(idle)}`;
    const hidden = threads.filter(
      (thread) => works(thread) && !isThreadBusyStatus(thread.status) && thread.status !== 'awaiting_approval',
    );
    return hidden.length ? `work unseen: ${namesOf(hidden)}` : undefined;
  },

  async 'each message was read once, is marked as unread, or is back in the composer'(world) {
    const { sent, heard } = computer.journal;
    for (const { word, threadId, from, gone, isTwice } of sent) {
      const times = heard.slice(from).filter((each) => each.word === word).length;
      if (times > (isTwice ? 2 : 1)) return `${word} was read ${times} times`;
      const thread = world.workspace.threads.get(threadId);
      if (times && !gone && thread && world.workspace.drafts.holds(thread)) {
        const { text, before } = world.workspace.drafts.of(thread).get();
        const isBack = wordsIn(`${text} ${before?.text}`).includes(word);
        if (isBack && !(await isToGoAgain(world, thread, word)) && !(await isLeft(world, thread, word)))
          return `${word} was read, and is back in the composer`;
      }
      if (times || gone || !thread || (await draftOf(world, thread)).includes(word)) continue;
      if ((await unreadIn(world, thread)).includes(word)) continue;
      const { draftJson = '' } = (await world.ask('thread:get', thread.projectId, threadId)) ?? {};
      // A window that is alone shows all that ended ones had on their way.
      const isAlone = !world.services.instances.hasOtherLiveInstance();
      if (!(isAlone && draftJson.includes(word)) && isKeptElsewhere(word)) continue;
      if (isUnsavedElsewhere(word)) continue;
      return `${word} was never read, and is not in the composer of ${namesOf([thread])}`;
    }
    return undefined;
  },

  'messages are read in their order'() {
    const { sent, heard } = computer.journal;
    for (const own of Map.groupBy(sent, ({ threadId }) => threadId).values()) {
      const read = own
        .filter(({ steered, gone, isTwice }) => !steered && !gone && !isTwice)
        .map(({ word, from, passes }) => ({
          word,
          passes,
          at: heard.findIndex((each, index) => index >= from && each.word === word),
        }))
        .filter(({ at }) => at >= 0);
      const late = read.findIndex(({ at, passes }, index) => {
        const before = read[index - 1];
        return before && at < before.at && !passes?.includes(before.word);
      });
      if (late > 0) return `${read[late - 1]?.word} came after ${read[late]?.word}, which was sent later`;
    }
    return undefined;
  },

  'what was stopped does not go on by itself'() {
    const { journal } = computer;
    const late = journal.sent.find((each) => each.stop === 'done' && journal.isRead(each));
    return late && `${late.word} was read after the stop`;
  },

  'a reply reaches the agent with the words that it answers'() {
    const { sent, heard } = computer.journal;
    const bare = sent.find(
      ({ word, from, answers }) =>
        answers && heard.slice(from).some((each) => each.word === word && !each.message.includes(answers)),
    );
    return bare && `${bare.word} answers "${bare.answers}", and the agent read only the reply`;
  },

  'whoever gave work to another thread hears how it ended'(world) {
    const { promised } = computer.journal;
    // The person may have had it do more.
    const isOver = (task: string) => !world.threads.some(({ title, status }) => title === task && isUnderWay(status));
    const broken = promised.find(
      ({ threadId, task, isKept }) => !isKept && world.workspace.threads.get(threadId) && isOver(task),
    );
    return broken && `Nobody told ${broken.threadId.slice(-4)} what became of "${broken.task}"`;
  },

  async 'whoever leads an Assignment hears of every report'(world) {
    for (const { id, projectId, assignmentRole, status } of world.threads) {
      if (assignmentRole !== 'coordinator' || status !== 'completed') continue;
      const plan = await world.ask('assignment:getActive', projectId, id);
      const left = plan?.content.tasks.find((task) => ['reported', 'attention'].includes(task.status) && task.report);
      if (left) return `${left.title} is ${left.status}, and thread ${id.slice(-4)} rests`;
    }
    return undefined;
  },

  async 'what is stored is shown, below its own question'(world) {
    const conversation = world.workspace.open.get()?.conversation;
    const thread = world.workspace.currentThread();
    if (!conversation || !thread) return undefined;
    const { messages, hasOlder } = await storedOf(world, thread);
    // The window may have read fewer of a long conversation.
    const shown = wordsOf(conversation.shown.get().messages.slice(-PAGE));
    const stored = wordsOf(messages.filter(({ unread }) => unread !== 'turn').slice(-PAGE));
    if (shown !== stored) return `shown:\n${shown}\nstored:\n${stored}`;
    const all = wordsOf(messages);
    const answers = hasOlder ? [] : [...all.matchAll(/^assistant: .*\bAnswer to (word-\d+)/gm)];
    const strange = answers.find(({ 1: word = '', index }) => !all.slice(0, index).includes(`Do ${word}`));
    return strange && `The answer to ${strange[1]} does not stand below it:\n${all}`;
  },

  async 'what an agent said is stored'(world) {
    const { sent } = computer.journal;
    for (const thread of world.threads) {
      const { messages, hasOlder } = await storedOf(world, thread);
      if (hasOlder) continue;
      const stored = wordsOf(messages);
      const said = (world.agent.transcripts.get(thread.sessionId ?? '') ?? []).flatMap(({ role, completedAt, parts }) =>
        role === 'assistant' && completedAt ? parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])) : [],
      );
      const lost = said.find(
        (text) => !stored.includes(text) && sent.some(({ word, gone }) => !gone && text.includes(`${word}.`)),
      );
      if (lost) return `"${lost}" was said and is not stored:\n${stored}`;
    }
    return undefined;
  },

  async '"Changed" lists every file that a turn changed, and no other'(world) {
    const { written, sent, threads } = computer.journal;
    // A lead answers for what its workers write.
    for (const thread of world.threads.filter(({ id, assignmentRole }) => threads.includes(id) && !assignmentRole)) {
      const turns = await world.ask('checkpoint:list', thread.projectId, thread.id);
      if (turns.some(({ status }) => status === 'active')) continue;
      const listed = turns.flatMap(({ changes }) => changes.map(({ path }) => path));
      const words = sent.filter(({ threadId }) => threadId === thread.id);
      const own = written.filter(({ word }) => words.some((each) => each.word === word));
      const missing = own.find(
        ({ path, word, text }) =>
          !listed.includes(path) &&
          !words.some((each) => each.word === word && each.gone) &&
          // The disk that was full for the rest of the file had no room for a note of the call either.
          (text.endsWith('\n') || world.threads.length === 1),
      );
      if (missing) return `${missing.path} is not listed`;
      const foreign = listed.find((path) => !own.some((each) => each.path === path));
      if (foreign) return `${foreign} is listed, and ${namesOf([thread])} did not write it`;
    }
    return undefined;
  },

  'undoing and redoing a turn changes its files and no others'(world) {
    const half = computer.journal.changing.find(({ path, before, after }) => {
      const text = readText(path);
      return text !== before && text !== after;
    });
    return half ? `${half.path} was left as neither the old nor the new file` : world.undoFault;
  },

  'no file that a person made is gone'(world) {
    const lost = computer.journal.files.find(({ path, text }) => {
      // What was made for a scope follows its threads into the project.
      const moved = globSync('.tdl/**/*.html', { cwd: world.project }).map((name) => join(world.project, name));
      return ![path, ...moved].some((each) => readText(each) === text);
    });
    return lost && `${lost.path} is not as it was made`;
  },

  async 'a thread is there until it is deleted, and never after'(world) {
    const { threads, deleted } = computer.journal;
    const archived = await world.ask('archive:list', 'threads');
    const isThere = async (id: string) =>
      archived.some((each) => each.id === id) || Boolean(await world.ask('thread:get', world.projectId, id));
    for (const id of threads) if (!(await isThere(id))) return `thread ${id} is gone`;
    for (const id of deleted) if (await isThere(id)) return `thread ${id} is back`;
    return undefined;
  },

  'every thread works in a folder that is there'(world) {
    const lost = world.threads.filter(({ workingDirectory }) => !existsSync(workingDirectory));
    return lost.length ? `${namesOf(lost)}: ${lost[0]?.workingDirectory}` : undefined;
  },

  'a failure is told in a sentence'(world) {
    const raw = world.workspace.notices.list
      .get()
      .find(({ message }) => /\bE[A-Z]{4,}\b|SQLITE|undefined/.test(message));
    return raw?.message;
  },
};

/** Without those that another window of the app is at. */
async function threadsHere(world: World): Promise<Thread[]> {
  const runs = await world.ask('thread:listForeignRuns');
  return world.threads.filter(({ id }) => runs.every(({ threadId }) => threadId !== id));
}

/** A composer that is opened for the first time looks for what was on its way when the app ended. */
async function draftOf({ workspace }: World, thread: Thread): Promise<string> {
  const draft = workspace.drafts.of(thread);
  await computer.play(500);
  return JSON.stringify(draft.get());
}

/** Nobody took the message that was to go there once more. */
async function isToGoAgain(world: World, thread: Thread, word: string): Promise<boolean> {
  const { replaces } = world.workspace.drafts.of(thread).get();
  const { messages } = await storedOf(world, thread);
  return messages.some(({ id, parts }) => id === replaces && wordsIn(JSON.stringify(parts)).includes(word));
}

/** What another window of the app had on its way, and only its own browser knows of, comes back there. */
const isKeptElsewhere = (word: string): boolean =>
  Object.entries(computer.journal.pageStorage).some(([key, text]) => {
    const [, profile] = /^local (\d+)\/sent-drafts\//.exec(key) ?? [];
    return profile !== undefined && Number(profile) !== computer.profile && text.includes(word);
  });

/** What a full disk has refused stands in the composer where it was written, until there is room. */
const isUnsavedElsewhere = (word: string): boolean =>
  Object.entries(computer.journal.pageStorage).some(([key, text]) => {
    const [, pid] = /^session (\d+)\/unsaved-draft\//.exec(key) ?? [];
    return Number(pid) !== process.pid && text.includes(word) && processExists(Number(pid));
  });

/** What a window had on its way as it ended comes back whole, also when another has sent it since, or taken it out again. */
async function isLeft(world: World, thread: Thread, word: string): Promise<boolean> {
  const { messages } = await storedOf(world, thread);
  return computer.journal.left.some(
    ({ id, draft }) => wordsIn(draft.text).includes(word) && !messages.some((message) => message.id === id),
  );
}

const PAGE = 40;

const storedOf = (world: World, { projectId, id }: Thread) =>
  world.ask('thread:loadMessages', projectId, id, undefined, 2 * PAGE);

/** What a thread says was not read. Only after a turn that ended well nothing waits for its end any more. */
async function unreadIn(world: World, thread: Thread): Promise<string> {
  const { messages } = await storedOf(world, thread);
  const isOver = thread.status === 'completed';
  return JSON.stringify(messages.filter(({ unread }) => unread && !(isOver && unread === 'turn')));
}

const namesOf = (threads: readonly Thread[]): string =>
  threads.map(({ id, status }) => `thread ${id.slice(-4)} (${status})`).join(', ');

/** What a conversation says, a line for each message. */
const wordsOf = (messages: readonly AgentMessage[]): string =>
  messages
    .map(
      ({ role, parts }) => `${role}: ${parts.map((part) => (part.type === 'text' ? part.text : part.type)).join(' ')}`,
    )
    .join('\n');
