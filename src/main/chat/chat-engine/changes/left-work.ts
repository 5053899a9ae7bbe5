import { setTimeout as sleep } from 'node:timers/promises';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { reopenSettledTurnForLateClaim } from './late-claims.ts';
import { followBackgroundWork, LATE_CLAIM_WINDOW_MS } from './turn-watch.ts';

const LOOK_EVERY_MS = 2_000;

/**
 * An agent may start a script and end its turn without waiting for it: what that writes is still the turn's work. Whatever runs
 * longer serves somebody, and what changes beside it is most often the user's.
 */
export function followLeftWork(host: ChatEngine, record: SessionRecord): void {
  const { leftWork } = host.state;
  leftWork.delete(record.threadId);
  if (!record.watch?.leavesWork) return;
  const turn = { ...record };
  leftWork.set(turn.threadId, turn);
  void (async () => {
    for (const end = Date.now() + LATE_CLAIM_WINDOW_MS; ;) {
      await sleep(LOOK_EVERY_MS, undefined, { ref: false });
      if (leftWork.get(turn.threadId) !== turn) return;
      await claimLeftWork(host, turn.threadId, Date.now() >= end);
    }
  })().catch((error: unknown) => host.log.error('What a turn has left running is not followed any more:', error));
}

/** Once it has ended, what it wrote comes on the card of its turn. `isLast`: what it wrote until now, and nobody waits any longer. */
export async function claimLeftWork(host: ChatEngine, threadId: string, isLast = false): Promise<void> {
  const { sessionRegistry, state } = host;
  const followed = state.leftWork.get(threadId);
  if (!followed?.watch) return;
  await followBackgroundWork(host, followed, Infinity);
  if (state.leftWork.get(threadId) !== followed || (followed.watch.leavesWork && !isLast)) return;
  state.leftWork.delete(threadId);
  const record = sessionRegistry.get(followed.sessionId);
  const claim = { unbounded: true, maxAgeMs: 2 * LATE_CLAIM_WINDOW_MS };
  const watch = { ...followed.watch, leavesWork: false };
  if (record) await reopenSettledTurnForLateClaim(host, record, [], { ...claim, followed: { ...followed, watch } });
}
