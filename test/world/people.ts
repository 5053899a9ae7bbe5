import type { Thread } from '../../src/lib/types/thread.ts';
import { isThreadBusyStatus } from '../../src/lib/workspace/thread-status.ts';
import { EMPTY_DRAFT } from '../../src/pages/state/drafts.ts';
import { isUndone } from '../../src/pages/changes/turn-parts.ts';
import { isAtWork } from '../../src/pages/state/threads.ts';
import { play } from './played-time.ts';
import { chance } from './journal.ts';
import type { World } from './world.ts';

/**
 * One thing that happens, the number that decides whatever it leaves open, and how long it is until the next one. None
 * says more, so that a day without some of its steps is still the same day.
 */
export type Step = readonly [deed: DeedName, pick: number, pauseMs: number];
type DeedName = keyof typeof DEEDS;

/** The same seed plans the same day. */
export function planDay(seed: number, length: number): Step[] {
  const names = Object.entries(DEEDS).flatMap(([name, { weight }]) => Array<DeedName>(weight).fill(name as DeedName));
  const draw = (what: string, index: number): number => Math.floor(chance(`${seed} ${index} ${what}`) * 100) / 100;
  return Array.from({ length }, (_, index) => [
    names[Math.floor(chance(`${seed} ${index}`) * names.length)] ?? 'waits',
    draw('pick', index),
    Math.floor(draw('pause', index) ** 3 * 4_000),
  ]);
}

interface Deed {
  weight: number;
  run: (world: World, pick: number) => unknown;
}

const one = <T>(list: readonly T[], pick: number): T | undefined => list[Math.floor(pick * list.length)];

/** Turns to a thread as a click on its row does. */
async function open(world: World, thread: Thread): Promise<void> {
  world.workspace.navigation.openThread(thread.id);
  await play(30);
}

async function write(world: World, thread: Thread, more: object = {}): Promise<void> {
  const { drafts, outbox } = world.workspace;
  const word = `word-${world.journal.read().sent.length + 1}`;
  const steered = isThreadBusyStatus(thread.status);
  world.journal.change(({ sent }) => sent.push({ word, threadId: thread.id, steered }));
  drafts.change(thread, { ...EMPTY_DRAFT, text: `Do ${word}`, ...more });
  void outbox.send(thread);
}

const anyThread = (world: World, pick: number): Thread | undefined => one(world.threads, pick);

export const DEEDS = {
  'begins a thread': {
    weight: 2,
    run: (world) => world.newThread(),
  },
  'sends a message': {
    weight: 12,
    async run(world, pick) {
      const thread = anyThread(world, pick);
      if (!thread) return world.newThread();
      await open(world, thread);
      await write(world, world.workspace.threads.get(thread.id) ?? thread);
    },
  },
  'sends another at once': {
    weight: 5,
    async run(world) {
      const thread = world.workspace.currentThread();
      if (thread) await write(world, thread);
    },
  },
  stops: {
    weight: 3,
    run(world, pick) {
      const thread = one(world.threads.filter(isAtWork), pick);
      if (thread) void world.workspace.stopTurn(thread);
    },
  },
  'answers a card': { weight: 9, run: (world, pick) => answerCard(world, pick, 'once') },
  'refuses a card': { weight: 2, run: (world, pick) => answerCard(world, pick, 'reject') },
  'sends a message again': {
    weight: 2,
    async run(world, pick) {
      const thread = world.workspace.currentThread();
      const conversation = world.workspace.open.get()?.conversation;
      if (!thread || !conversation || isAtWork(thread)) return;
      const asked = one(
        conversation.shown.get().messages.filter(({ role, origin }) => role === 'user' && origin === 'user'),
        pick,
      );
      if (!asked) return;
      const index = conversation.shown.get().messages.indexOf(asked);
      const gone: string[] =
        JSON.stringify(conversation.shown.get().messages.slice(index)).match(/\bword-\d+\b/g) ?? [];
      world.journal.change(({ sent }) => {
        for (const each of sent) if (gone.includes(each.word)) each.replaced = true;
      });
      await write(world, thread, { replaces: asked.id });
    },
  },
  'undoes a turn': {
    weight: 3,
    async run(world, pick) {
      const changes = world.workspace.open.get()?.changes;
      if (!changes || world.threads.some(isAtWork)) return;
      const turn = one(
        (changes.turns.get() ?? []).filter((each) => each.changes.some(({ path }) => !isUndone(each, path))),
        pick,
      );
      if (!turn) return;
      await world.during(changes.askUndo(turn));
      const asked = changes.undoing.get();
      if (!asked) return;
      const expected = world.filesBefore(asked.paths, turn);
      await world.during(changes.undo(turn, asked.paths));
      world.compareFiles(expected);
    },
  },
  archives: {
    weight: 1,
    run(world, pick) {
      const thread = anyThread(world, pick);
      if (thread && !isAtWork(thread)) void world.workspace.threads.archive(thread);
    },
  },
  'loads the window again': { weight: 2, run: (world) => world.openWindow() },
  waits: { weight: 4, run: () => play(5_000) },
  'makes a file': {
    weight: 1,
    run: (world) => world.makeFile(),
  },
  /** Whereupon every truth must hold. */
  'comes to rest': { weight: 5, run: (world) => world.rest() },
  'quits and comes back': {
    weight: 1,
    async run(world) {
      await world.quit();
      process.exit();
    },
  },
  'loses the app': { weight: 2, run: () => process.kill(process.pid, 'SIGKILL') },
} satisfies Record<string, Deed>;

async function answerCard(world: World, pick: number, reply: 'once' | 'reject'): Promise<void> {
  const { waiting, threads } = world.workspace;
  const cards = [...waiting.cards.get()].flatMap(([id, list]) => list.map((card) => ({ id, card })));
  const found = one(cards, pick);
  const thread = found && threads.get(found.id);
  if (!thread) return;
  if (found.card.kind === 'permission') void waiting.replyPermission(thread, found.card.id, reply);
  else if (reply === 'once') void waiting.answer(thread, found.card.id, [['One']]);
  else void waiting.dismiss(thread, found.card.id);
}

export const ENDS_THE_APP: ReadonlySet<string> = new Set<DeedName>(['quits and comes back', 'loses the app']);
