import { isThreadBusyStatus } from '../../src/lib/workspace/thread-status.ts';
import { readText } from './agent.ts';
import type { World } from './world.ts';

type Truth = (world: World) => string | undefined | Promise<string | undefined>;

/** What must hold whenever the world has come to rest, and after every start. Each answers what is wrong. */
export const TRUTHS: Record<string, Truth> = {
  'every open card is shown, and every shown card is open'(world) {
    const { state, pendingQuestions } = world.services.chatEngine;
    const open = [...state.pendingPermissions.keys(), ...pendingQuestions.keys()];
    const shown = [...world.workspace.waiting.cards.get().values()].flat().map(({ id }) => id);
    const visible = open.filter((id) => !shown.includes(id));
    const gone = shown.filter((id) => !open.includes(id));
    if (visible.length) return `not shown: ${visible.join(', ')}`;
    return gone.length ? `no longer open: ${gone.join(', ')}` : undefined;
  },

  'nothing waits for an answer that nobody can give'(world) {
    const cards = world.workspace.waiting.cards.get();
    const stuck = world.threads.filter(({ id, status }) => status === 'awaiting_approval' && !cards.get(id)?.length);
    if (stuck.length) return `${stuck.length} threads wait without a card`;
    const { state, pendingQuestions } = world.services.chatEngine;
    const asked = JSON.stringify([
      [...state.pendingPermissions.values()].map(({ request }) => request),
      [...pendingQuestions.values()],
    ]);
    const dropped = world.agent.unanswered.filter((id) => !asked.includes(id));
    return dropped.length ? `agents wait for an answer to ${dropped.join(', ')}` : undefined;
  },

  'a thread looks at work exactly while something works for it'(world) {
    const busy = world.threads.filter(({ status }) => isThreadBusyStatus(status));
    const idle = busy.filter(({ sessionId }) => !world.agent.busySessions.has(sessionId ?? ''));
    if (idle.length) return `at work with nothing at work: ${idle.map(({ title }) => title).join(', ')}`;
    const hidden = world.threads.filter(
      ({ sessionId, status }) =>
        world.agent.busySessions.has(sessionId ?? '') && !isThreadBusyStatus(status) && status !== 'awaiting_approval',
    );
    return hidden.length
      ? `work unseen: ${hidden.map(({ title, status }) => `${title} (${status})`).join(', ')}`
      : undefined;
  },

  'each message was read once, or is back in the composer'(world) {
    const { sent, heard } = world.journal.read();
    for (const { word, threadId, replaced } of sent) {
      const times = heard.filter((each) => each === word).length;
      const thread = world.workspace.threads.get(threadId);
      if (times > 1) return `${word} was read ${times} times`;
      if (times || replaced || !thread) continue;
      const draft = JSON.stringify(world.workspace.drafts.of(thread).get());
      if (!draft.includes(word)) return `${word} was never read, and is not in the composer`;
    }
    return undefined;
  },

  'messages are read in their order'(world) {
    const { sent, heard } = world.journal.read();
    for (const [threadId, own] of Map.groupBy(sent, (each) => each.threadId)) {
      const read = heard.filter((word) => own.some((each) => each.word === word && !each.steered));
      const number = (word: string) => Number(word.slice(5));
      const late = read.findIndex((word, index) => index > 0 && number(word) < number(read[index - 1] ?? ''));
      if (late > 0) return `${read[late]} came after ${read[late - 1]} in ${threadId}`;
    }
    return undefined;
  },

  async 'what is stored is shown, below its own question'(world) {
    const conversation = world.workspace.open.get()?.conversation;
    const thread = world.workspace.currentThread();
    if (!conversation || !thread) return undefined;
    const page = await world.during(
      world.workspace.api.invoke('thread:loadMessages', thread.projectId, thread.id, undefined, 40),
    );
    const shown = wordsOf(conversation.shown.get().messages);
    const stored = wordsOf(page.messages);
    if (shown !== stored) return `shown:\n${shown}\nstored:\n${stored}`;
    const said = (world.agent.transcripts.get(thread.sessionId ?? '') ?? []).flatMap(({ role, completedAt, parts }) =>
      role === 'assistant' && completedAt ? parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])) : [],
    );
    const { sent } = world.journal.read();
    const lost = said.find(
      (text) => !stored.includes(text) && !sent.some(({ word, replaced }) => replaced && text.includes(word)),
    );
    return lost && `"${lost}" was said and is not stored`;
  },

  async '"Changed" lists every file that a turn changed, and no other'(world) {
    const { written, sent } = world.journal.read();
    for (const thread of world.threads) {
      const turns = await world.during(world.workspace.api.invoke('checkpoint:list', thread.projectId, thread.id));
      const listed = turns
        .filter(({ status }) => status !== 'active')
        .flatMap(({ changes }) => changes.map(({ path }) => path));
      const own = written.filter(({ word }) => sent.some((each) => each.word === word && each.threadId === thread.id));
      if (turns.some(({ status }) => status === 'active')) continue;
      const missing = own.find(
        ({ path, word }) => !listed.includes(path) && !sent.some((each) => each.word === word && each.replaced),
      );
      if (missing) return `${missing.path} is not listed`;
      const foreign = listed.find((path) => !own.some((each) => each.path === path));
      if (foreign) return `${foreign} is listed, and ${thread.title} did not write it`;
    }
    return undefined;
  },

  async 'nothing that a person made is gone'(world) {
    const { threads, files } = world.journal.read();
    const lost = files.find(({ path, text }) => readText(path) !== text);
    if (lost) return `${lost.path} is not as it was made`;
    for (const id of threads)
      if (!(await world.during(world.workspace.api.invoke('thread:get', world.projectId, id))))
        return `thread ${id} is gone`;
    return world.undoFault;
  },
};

/** What a conversation says, a line for each message. */
function wordsOf(messages: readonly unknown[]): string {
  return (messages as { role: string; parts: { type: string; text?: string }[] }[])
    .map(({ role, parts }) => `${role}: ${parts.map(({ type, text }) => text ?? type).join(' ')}`)
    .join('\n');
}
