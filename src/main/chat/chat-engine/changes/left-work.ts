import { setTimeout as sleep } from 'node:timers/promises';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { LATE_CLAIM_WINDOW_MS, reopenFollowedTurn } from './late-claims.ts';
import { followBackgroundWork } from './turn-watch.ts';

const LOOK_EVERY_MS = 2_000;

/**
 * An agent may start a script and end its turn without waiting for it: what that writes is still the turn's work. Whatever runs
 * longer serves somebody, and what changes beside it is most often the user's.
 */
export function followLeftWork(host: ChatEngine, record: SessionRecord): void {
  if (!record.watch?.leavesWork) return;
  const { leftWork } = host.state;
  const turn = { ...record };
  leftWork.set(turn.threadId, turn);
  void (async () => {
    for (const end = Date.now() + LATE_CLAIM_WINDOW_MS; Date.now() < end && leftWork.get(turn.threadId) === turn;) {
      await sleep(LOOK_EVERY_MS, undefined, { ref: false });
      await claimLeftWork(host, turn.threadId);
    }
    if (leftWork.get(turn.threadId) === turn) leftWork.delete(turn.threadId);
  })().catch((error: unknown) => host.log.error('What a turn has left running is not followed any more:', error));
}

/** Where it has ended, what it wrote comes on the card of its turn. `isLast`: the next turn begins, and follows what still runs. */
export async function claimLeftWork(host: ChatEngine, threadId: string, isLast = false): Promise<void> {
  const { sessionRegistry, state } = host;
  const turn = state.leftWork.get(threadId);
  if (!turn?.watch) return;
  await followBackgroundWork(host, turn, Infinity);
  const goesOn = turn.watch.leavesWork;
  if (state.leftWork.get(threadId) !== turn || (goesOn && !isLast)) return;
  state.leftWork.delete(threadId);
  const record = sessionRegistry.get(turn.sessionId);
  if (record && !goesOn) await reopenFollowedTurn(host, record, turn);
}
