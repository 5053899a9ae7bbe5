import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text.ts';
import { isContinuableFinishReasonError, isOversizedRequestError } from '../../../lib/providers/provider-issue.ts';
import type { PiClient } from './pi-client.ts';
import type { PiTurn } from './pi-turn.ts';
import type { PiUnitHost } from './pi-units.ts';

const SILENT_CONTINUE_CAP = 3;
const OVERSIZED_REQUEST_CAP = 2;
const CHECKPOINT_STALL_LIMIT = 3;
const SETTLE_BUDGET_MS = 600_000;
const SETTLE_POLL_MS = 250;
const CONTINUE = 'Continue.';
const CONTINUE_FROM_CHECKPOINT =
  'Continue from the Last working trace in the checkpoint. Complete the current step, then the next unfinished step.';
const NOTHING_TO_COMPACT = /^(?:Already compacted|Nothing to compact)/;

// The steps that keep one turn alive over several of Pi's runs. Each holds its turn; one that fails ends it with its error.

/** Whether the user need not hear of the failure yet. */
export function canContinueSilently({ silentContinues }: PiTurn, error: string): boolean {
  if (isOversizedRequestError(error)) return silentContinues < OVERSIZED_REQUEST_CAP;
  return isContinuableFinishReasonError(error) && silentContinues < SILENT_CONTINUE_CAP;
}

export async function continueSilently(host: PiUnitHost, turn: PiTurn, error: string): Promise<void> {
  turn.silentContinues += 1;
  if (isOversizedRequestError(error)) {
    // One large picture may be all there is.
    await compact(host, turn, 'threshold').catch(unlessNothingToCompact);
    turn.isRecovering = true;
    await host.units.tdlFiles.publishOversizedRecovery(turn.session.id, true);
  }
  await promptContinuation(host, turn, CONTINUE, error);
}

/** The extension has stopped the run because the context is nearly full. */
export async function compactPageCheckpoint(host: PiUnitHost, turn: PiTurn, resume: boolean): Promise<void> {
  turn.checkpoints += 1;
  if (turn.checkpoints > CHECKPOINT_STALL_LIMIT) {
    throw new Error(
      'Pi kept checkpointing this session without answering. The context was compacted again and again, so the turn was stopped instead of spending another summary on it.',
    );
  }
  // The work goes on without the summary too.
  const failure = await compact(host, turn, 'threshold').then(() => 'Pi turn failed', errorText);
  if (resume || (await hasPendingMessages(host, turn)))
    await promptContinuation(host, turn, CONTINUE_FROM_CHECKPOINT, failure);
}

/** The user asks for it. Pi stops a run for that, so the run is taken up again. */
export async function compactManually(host: PiUnitHost, turn: PiTurn): Promise<void> {
  const wasRunning = turn.isRunning;
  try {
    await compact(host, turn, 'manual');
  } finally {
    if (wasRunning) await promptContinuation(host, turn, CONTINUE_FROM_CHECKPOINT, 'Pi turn failed');
  }
}

/** Waits while Pi compacts, for it takes no prompt meanwhile. */
export async function settleCompaction(host: PiUnitHost, turn: PiTurn, client: PiClient): Promise<void> {
  // The computer may sleep meanwhile, and Pi with it: that is no time that it takes.
  let waitedMs = 0;
  // A probe that fails counts as settled: the command that follows tells what is wrong.
  while (turn.isWanted && (await client.getState().catch(() => undefined))?.isCompacting) {
    if (waitedMs >= SETTLE_BUDGET_MS) {
      host.log.error('Pi compaction never settled; refusing to prompt over it', { sessionId: turn.session.id });
      throw new Error('Pi never finished compacting this session');
    }
    await sleep(SETTLE_POLL_MS);
    waitedMs += SETTLE_POLL_MS;
  }
}

async function compact(host: PiUnitHost, turn: PiTurn, reason: 'manual' | 'threshold'): Promise<void> {
  const client = host.units.rpcSessions.client(turn.session.id);
  if (!client) throw new Error('Pi process is not running');
  turn.compaction = reason;
  try {
    await settleCompaction(host, turn, client);
    if (turn.isWanted) await client.compact();
  } finally {
    turn.compaction = undefined;
  }
}

/** Pi refuses a prompt only for its own state, never for the provider's, so a fresh process may take it. */
async function promptContinuation(host: PiUnitHost, turn: PiTurn, message: string, fallback: string): Promise<void> {
  const { rpcSessions } = host.units;
  const { session, projectPath } = turn;
  const client = await rpcSessions.settledClient(session.id);
  if (client) await settleCompaction(host, turn, client);
  if (!turn.isWanted || turn.isRunning) return;
  try {
    if (client) return await turn.prompt(client, { message });
  } catch (error) {
    host.log.error('Pi continuation prompt rejected by the live client', { sessionId: session.id, error });
  }
  try {
    await rpcSessions.disposeClient(session.id);
    if (!turn.isWanted) return;
    const fresh = await rpcSessions.ensureClient(projectPath, session);
    if (turn.settings) await rpcSessions.applySettings(session.id, turn.settings);
    await turn.prompt(fresh, { message });
  } catch (error) {
    host.log.error('Pi continuation retry on a fresh RPC process failed', error);
    throw new Error(fallback, { cause: error });
  }
}

async function hasPendingMessages(host: PiUnitHost, { session }: PiTurn): Promise<boolean> {
  const state = await host.units.rpcSessions.client(session.id)?.getState();
  return (state?.pendingMessageCount ?? 0) > 0;
}

function unlessNothingToCompact(error: unknown): void {
  if (!NOTHING_TO_COMPACT.test(errorText(error))) throw error;
}
