import { brokeOff, isWorkDone } from '../../src/lib/workspace/thread-needs.ts';
import { isPawnThread } from '../../src/lib/workspace/thread-roles.ts';
import type { Thread } from '../../src/lib/types/thread.ts';
import { isRemoteVantleId } from '../../src/lib/vantles/vantle.ts';
import { isUnderWay } from '../../src/lib/workspace/thread-status.ts';
import { hasUsedUpTries } from '../../src/lib/workspace/thread-tries.ts';
import { toldTo } from './sending.ts';
import type { World } from './world.ts';

// Sub-agents with threads of their own, and when the work of a thread is over for which others work.

export const PAWN_DEEDS = {
  'has an agent spawn a pawn': toldTo(3, 'pawn'),
  'has an agent spawn two pawns': toldTo(1, 'pawns'),
};

/** Whether anything goes on in a thread, or will. Nothing does with the answer to what is asked between two turns. */
export function isAtWork({ services: { database } }: World, { id, status, waitsFor }: Thread): boolean {
  if (status !== 'awaiting_approval' || (waitsFor && waitsFor !== 'user')) return !isWorkDone({ status, waitsFor });
  return database.get('SELECT turn_id FROM active_turns WHERE thread_id = ?', id) !== undefined;
}

/** Every end of work that the engine tells is looked at in that moment. */
export function followEndsOfWork(world: World): void {
  const { chatEngine, database } = world.services;
  const { threadManager } = chatEngine;
  chatEngine.workDone.add(async ({ id, settings, status, lastErrorAt = 0 }) => {
    // An app that ended over such an end hears it again.
    if (isRemoteVantleId(settings?.vantleId)) return;
    const { journal } = computer;
    const helpers = database
      .all<{ id: string }>('SELECT id FROM threads WHERE coordinator_thread_id = ?', id)
      .flatMap((each) => threadManager.findThread(each.id) ?? []);
    const own = journal.turns[id] ?? 0;
    // A helper that is given more to do has its lead's work go on, also one that the person deletes.
    const all = journal.allTurns[id] ?? 0;
    const last = journal.ends[id];
    // A stop also ends what its words had yet to begin.
    const isStopSince = (settings?.stoppedByUserAt ?? 0) > (last?.at ?? 0);
    // Words on a full disk may fail before an agent has heard them.
    const isFailureSince = status === 'failed' && lastErrorAt > (last?.at ?? 0);
    if (last?.all === all && !isStopSince && !isFailureSince)
      journal.saidWrongly ??= `The work of ${id} was done twice`;
    journal.ends[id] = { own, all, at: Date.now() };
    const helper = helpers.find((each) => isAtWork(world, each));
    // Who works for a thread that is stopped is about to be stopped, too.
    if (helper && settings?.stoppedByUserAt === undefined)
      journal.saidWrongly ??= `The work of ${id} was done while ${helper.title} was at it`;
  });
}

export const PAWN_TRUTHS = {
  *'work is done once, when nobody is at it any more'(world: World) {
    const { journal } = computer;
    if (journal.saidWrongly) yield journal.saidWrongly;
    for (const { id, status, waitsFor } of world.threads)
      if (
        status === 'completed' &&
        !waitsFor &&
        journal.heardBy[id] === computer.pid &&
        journal.ends[id]?.own !== journal.turns[id]
      )
        yield `Nobody was told that the work of ${id} is done`;
  },

  *'a thread whose helper ended with the app is not done'(world: World) {
    for (const thread of world.threads) {
      const lost = world.threads.find(
        (each) => each.coordinatorThreadId === thread.id && isPawnThread(each) && brokeOff(each),
      );
      if (lost && thread.status === 'completed' && isWorkDone(thread) && lost.statusAt > thread.statusAt)
        yield `${thread.id} is done, and ${lost.title} broke off`;
    }
  },

  *'whoever spawned a pawn hears how it ended'(world: World) {
    const { instances, chatEngine } = world.services;
    const isAlone = !instances.hasOtherLiveInstance();
    const { pawns, sent } = computer.journal;
    for (const { threadId, part, isKept } of pawns) {
      const pawn = world.threads.find(({ title }) => title.endsWith(`: ${part}`));
      const spawner = world.workspace.threads.get(threadId);
      // It would take a question away that the person has yet to answer.
      const isAsking = chatEngine.units['questions-ask'].openQuestions(spawner?.sessionId ?? '').length > 0;
      // One that works in another window than the pawn did hears it once it rests, and one that has failed too often once the person has it go on.
      const mayHear = spawner && !isAsking && (isAlone || !isUnderWay(spawner.status)) && !hasUsedUpTries(spawner);
      // What came to nothing before the person had it go on, it hears behind the turn that they began.
      const saidSince = sent.some((each) => each.threadId === threadId && each.at > (pawn?.statusAt ?? 0));
      if (saidSince && spawner && !isWorkDone(spawner)) continue;
      if (!isKept && mayHear && pawn && (pawn.status === 'completed' || pawn.status === 'failed'))
        yield `Nobody told ${threadId} that ${pawn.title} is ${pawn.status}`;
    }
  },
};
