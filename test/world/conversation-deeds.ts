/*
 * Plays what a person does in a conversation: sending, replacing, stopping, settling cards, and
 * undoing turns or doing them again. The number given to a deed picks its thread, message, card or
 * turn, and a deed that finds nothing fitting mostly does nothing. New text goes through the
 * composer's draft and is noted in the journal before the outbox sends it, so that what agents
 * hear can be held against it. Many calls are deliberately not awaited, which lets the next deed
 * come while they are under way.
 */
import type { AgentMessage } from '../../src/lib/types/agent-message.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { isThreadBusyStatus } from '../../src/lib/workspace/thread-status.ts';
import { isUndone } from '../../src/pages/changes/turn-parts.ts';
import type { Draft } from '../../src/pages/state/drafts.ts';
import { isAtWork } from '../../src/pages/state/threads.ts';
import { anyThread, one, open, type Deed } from './deed.ts';
import { wordsIn } from './journal.ts';
import type { World } from './world.ts';

/** What people do in a conversation, by the same functions as the buttons and keys of its page. */
export const CONVERSATION_DEEDS = {
  'sends a message': {
    weight: 12,
    async run(world, pick) {
      const thread = anyThread(world, pick);
      if (!thread) return world.newThread();
      await open(world, thread);
      void send(world, thread, pick);
    },
  },
  'sends another at once': {
    weight: 6,
    run: (world, pick) => inOpenThread(world, (thread) => void send(world, thread, pick)),
  },
  'leaves a message for the next turn': {
    weight: 3,
    run: (world, pick) =>
      inOpenThread(world, (thread) => {
        if (!isThreadBusyStatus(thread.status)) return;
        write(world, thread, pick);
        void world.workspace.outbox.send(thread, true);
      }),
  },
  'sends an unread message after all': {
    weight: 2,
    run: (world, pick) =>
      inOpenThread(world, (thread) => {
        const message = oneUnread(world, pick);
        // The optional chain also leaves here when no unread message was found.
        if (message?.unread !== 'stopped') return;
        world.journal.noteSent(wordsIn(textOf(message)), thread);
        void world.workspace.unreadMessages.send(thread, message);
      }),
  },
  'takes an unread message back': {
    weight: 1,
    run: (world, pick) =>
      inOpenThread(world, (thread) => {
        const message = oneUnread(world, pick);
        if (message) void world.workspace.unreadMessages.takeBack(thread, message);
      }),
  },
  'replies to an answer': {
    weight: 2,
    run: (world, pick) =>
      inOpenThread(world, (thread) => {
        const answer = one(
          shownOf(world).filter(({ role, completedAt }) => role === 'assistant' && completedAt),
          pick,
        );
        // An answer without text parts gives an empty excerpt, and then there is nothing to reply
        // to.
        const excerpt = answer && textOf(answer);
        if (excerpt) void send(world, thread, pick, { answers: { messageId: answer.id, speakerName: 'Pi', excerpt } });
      }),
  },
  'writes a message anew': {
    weight: 2,
    run: (world, pick) =>
      inOpenThread(world, (thread) => {
        const { drafts } = world.workspace;
        const asked = oneAsked(world, thread, pick);
        // Read before the send, which overwrites the draft. The text that stood there must not
        // become part of the replacement, so it travels along as `before`, and only if there was
        // any.
        const before = drafts.of(thread).get();
        if (asked)
          void replace(world, asked, async () => {
            await send(world, thread, pick, { text: '', replaces: asked.id, ...(before.text && { before }) });
            return drafts.of(thread).get().replaces === undefined;
          });
      }),
  },
  'sends a message again': {
    weight: 2,
    run: (world, pick) =>
      inOpenThread(world, (thread) => {
        // requireModel is taken off its object here, so it needs the workspace handed back as
        // `this` when it is called.
        const { notices, open, requireModel } = world.workspace;
        const asked = oneAsked(world, thread, pick);
        const conversation = open.get()?.conversation;
        if (!asked || !conversation) return;
        const again = { text: textOf(asked), files: [], replaces: asked.id };
        void replace(world, asked, () => {
          // This send bypasses the composer, so write() does not note it. The words are the very
          // ones that replace() has just noted as gone, so they have to be noted as sent after
          // that, not before.
          world.journal.noteSent(wordsIn(again.text), thread);
          return notices.succeeds(() => conversation.send(again, () => requireModel.call(world.workspace, thread)));
        });
      }),
  },
  stops: {
    weight: 4,
    run(world, pick) {
      const thread = one(world.threads.filter(isAtWork), pick);
      if (!thread) return;
      // Comes before the stop itself: the agent's abort() turns only stops marked 'asked' into
      // 'done'.
      world.journal.noteStop('asked', ({ threadId }) => threadId === thread.id);
      void world.workspace.stopTurn(thread);
    },
  },
  'answers a card': { weight: 9, run: (world, pick) => settleCard(world, pick, true) },
  'refuses a card': { weight: 3, run: (world, pick) => settleCard(world, pick, false) },
  'undoes a turn': {
    weight: 3,
    async run(world, pick) {
      const changes = world.workspace.open.get()?.changes;
      // Work in any thread holds this back, not just in the open one, because an agent could write
      // to the project while its files are compared.
      if (!changes || world.threads.some(isAtWork)) return;
      // One path that is not undone yet is enough, so a turn that was undone in part can be picked
      // again for the rest.
      const turn = one(
        (changes.turns.get() ?? []).filter((each) => each.changes.some(({ path }) => !isUndone(each, path))),
        pick,
      );
      if (!turn) return;
      await world.during(changes.askUndo(turn));
      // askUndo() leaves its question here, and the paths it names are the ones undone. Without a
      // question nothing is touched.
      const asked = changes.undoing.get();
      if (asked) await world.compareFiles('Undo', asked.paths, () => changes.undo(turn, asked.paths));
    },
  },
  'does a turn again': {
    weight: 2,
    async run(world, pick) {
      const changes = world.workspace.open.get()?.changes;
      if (!changes || world.threads.some(isAtWork)) return;
      const turn = one(
        (changes.turns.get() ?? []).filter(({ rolledBackPaths }) => rolledBackPaths?.length),
        pick,
      );
      const paths = turn?.rolledBackPaths ?? [];
      if (turn) await world.compareFiles('Redo', paths, () => changes.redo(turn, paths));
    },
  },
} satisfies Record<string, Deed>;

function inOpenThread(world: World, run: (thread: Thread) => void): void {
  const thread = world.workspace.currentThread();
  if (thread) run(thread);
}

/** Below whatever stands in the composer already. The number decides what the agent will do with it. */
function write(world: World, thread: Thread, pick: number, more: Partial<Draft> = {}): void {
  const { drafts } = world.workspace;
  const draft = { ...drafts.of(thread).get(), ...more };
  // An empty draft adds no blank line. With “Do word-3 as 0.40” in the composer, a pick of 0.25
  // gives 1.75, less its whole part 0.75, and so a second line “Do word-4 as 0.75”. The agent goes
  // by the last word and the last number, hence by the new line.
  const text = [draft.text, `Do ${world.journal.nextWord()} as ${((pick * 7) % 1).toFixed(2)}`]
    .filter(Boolean)
    .join('\n');
  world.journal.noteSent(wordsIn(text), thread, draft.answers?.excerpt);
  drafts.change(thread, { ...draft, text });
}

function send(world: World, thread: Thread, pick: number, more?: Partial<Draft>): Promise<void> {
  write(world, thread, pick, more);
  return world.workspace.outbox.send(thread);
}

const shownOf = (world: World): readonly AgentMessage[] =>
  world.workspace.open.get()?.conversation.shown.get().messages ?? [];

const oneUnread = (world: World, pick: number): AgentMessage | undefined =>
  one(
    [...shownOf(world), ...(world.workspace.open.get()?.conversation.next.get() ?? [])].filter(({ unread }) => unread),
    pick,
  );

/**
 * Tool calls and other parts are left out, so a message without text gives an empty string.
 */
const textOf = ({ parts }: AgentMessage): string =>
  parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');

/** While the thread is at rest, a message can be put in the place of an earlier one. */
function oneAsked(world: World, thread: Thread, pick: number): AgentMessage | undefined {
  // The role alone is not enough, as a message in the user's role can have another origin than the
  // person.
  const asked = shownOf(world).filter(({ role, origin }) => role === 'user' && origin === 'user');
  return isAtWork(thread) ? undefined : one(asked, pick);
}

/** The message goes with everything after it, once the new one is taken. */
async function replace(world: World, asked: AgentMessage, send: () => Promise<boolean>): Promise<void> {
  const { journal } = world;
  // The mark stays until the outcome is known: it is dropped once the new message is taken, and
  // otherwise settleReplacing() deals with it.
  journal.change((facts) => (facts.replacing = facts.sent));
  const shown = shownOf(world);
  // Of four messages with the asked one third, the last two count as gone, with the words in all
  // their parts. The message is found by identity, so callers must not wait between picking it and
  // calling replace(): an index of -1 would take just the last message.
  journal.noteGone(wordsIn(JSON.stringify(shown.slice(shown.indexOf(asked)))));
  if (await send()) journal.change((facts) => delete facts.replacing);
  else journal.settleReplacing();
}

function settleCard(world: World, pick: number, isWanted: boolean): void {
  const { waiting, threads } = world.workspace;
  // Cards of all threads are in the draw, so one can be settled whose thread is not open.
  const cards = [...waiting.cards.get()].flatMap(([id, list]) => list.map((card) => ({ id, card })));
  const found = one(cards, pick);
  const thread = found && threads.get(found.id);
  if (!thread) return;
  // A permission is given for this one time. Other cards get 'One', which the played agent offers
  // as an option and notes as granted.
  if (found.card.kind === 'permission')
    void waiting.replyPermission(thread, found.card.id, isWanted ? 'once' : 'reject');
  else if (isWanted) void waiting.answer(thread, found.card.id, [['One']]);
  else void waiting.dismiss(thread, found.card.id);
}
