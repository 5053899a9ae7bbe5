import { existsSync } from 'node:fs';
import { errorText } from '../../../../lib/error-text.ts';
import type { CheckpointUpdatedEvent } from '../../../../lib/types/agent-event.ts';
import type { ToolSource } from '../../../../lib/types/checkpoint.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { CompleteTurnOptions, TurnCheckpoints } from '../../../checkpoints/turn-checkpoints.ts';
import { clearTurnFields } from '../sessions/session-registry.ts';
import { releaseHeldTurn } from '../turns/foreign-turns.ts';
import { turnTranscriptMessages } from '../turns/turn-rereads.ts';
import { storeOnceThereIsRoom } from '../turns/unsaved-answers.ts';
import { selfFamilyThreadIds, liveForeignClaimedPaths } from './turn-claims.ts';
import { claimForLead } from './late-claims.ts';
import { followLeftWork } from './left-work.ts';
import { authorsOf, followBackgroundWork } from './turn-watch.ts';
import { closeUnboundedToolWindow } from './unbounded-tool-window.ts';
import { reassertTurnToolEvidence, absorbTranscriptEvidence } from './tool-write-evidence.ts';

/**
 * Completes the checkpoint of the turn that runs on a session, with all there is to tell the turn's changes from those of
 * other threads and of the user. Never rejects; a checkpoint that could not be completed stays open, unless its folder is gone.
 */
export async function finishCheckpoint(
  host: ChatEngine,
  sessionId: string,
  record: SessionRecord | undefined,
  status: 'completed' | 'failed',
  failure?: string,
): Promise<void> {
  const turnId = record?.activeTurnId;
  if (!record || turnId === undefined) return;
  const { checkpointManager, log } = host;
  const isStale = () =>
    record.activeTurnId !== turnId || (host.sessionRegistry.get(sessionId) ?? record).activeTurnId !== turnId;
  try {
    if (isRemoteVantleId(record.activeTurnVantleId)) {
      await releaseHeldTurn(host, record, turnId);
      return forgetTurn(host, sessionId, record, turnId);
    }
    const { projectId, threadId, projectPath } = record;
    const checkpoint = await storeOnceThereIsRoom(host, sessionId, async () => {
      const options = await turnAttribution(host, checkpointManager, record, isStale);
      return (
        options &&
        checkpointManager.completeTurn({ projectId, threadId, turnId, projectPath, status, failure, options })
      );
    });
    if (!checkpoint) return;
    followLeftWork(host, record);
    await claimForLead(host, record);
    forgetTurn(host, sessionId, record, turnId);
    announceClosedTurn(host, record, checkpoint.id);
  } catch (error) {
    log.error('turn checkpoint completion failed:', error);
    if (!isStale() && !existsSync(record.projectPath)) await closeWithoutFiles(host, sessionId, record, turnId);
  }
}

/** The scope was deleted during the turn, or the folder renamed. The thread goes on, and would seem to be at work for as long as this is open. */
async function closeWithoutFiles(
  host: ChatEngine,
  sessionId: string,
  record: SessionRecord,
  turnId: string,
): Promise<void> {
  try {
    await host.checkpointManager.markActiveCompleted(record.projectId, record.threadId);
    forgetTurn(host, sessionId, record, turnId);
    announceClosedTurn(host, record, turnId);
  } catch (error) {
    host.log.error('The checkpoint of a turn whose folder is gone stays open:', error);
  }
}

/** For a turn that no agent has begun. It may have gone on with a stopped one, whose changes are shown. Never rejects. */
export async function closeUnusedCheckpoint(
  host: ChatEngine,
  turn: Pick<SessionRecord, 'sessionId' | 'projectId' | 'threadId'>,
  turnId: string,
  cause: unknown,
): Promise<void> {
  try {
    await host.checkpointManager.markFailed(turn.projectId, turn.threadId, turnId, errorText(cause));
    announceClosedTurn(host, turn, turnId);
  } catch (error) {
    host.log.error('turn checkpoint completion failed:', error);
  }
}

/** To the windows, and to the other instances, which look up what still runs. */
export function announceClosedTurn(
  { broadcast, state }: ChatEngine,
  { sessionId, projectId, threadId }: Pick<SessionRecord, 'sessionId' | 'projectId' | 'threadId'>,
  checkpointId: string,
): void {
  const event: CheckpointUpdatedEvent = { type: 'checkpoint.updated', sessionId, projectId, threadId, checkpointId };
  broadcast(event);
  state.instances.publishCheckpointUpdated(event);
  state.instances.publishTurnActivity();
}

/** All there is to tell a running turn's changes from others; nothing once the turn has ended meanwhile. */
export async function turnAttribution(
  host: ChatEngine,
  checkpoints: TurnCheckpoints,
  record: SessionRecord,
  isStale: () => boolean,
): Promise<CompleteTurnOptions | undefined> {
  const messages = await turnTranscriptMessages(host, record);
  if (isStale()) return undefined;
  reassertTurnToolEvidence(record, messages);
  const evidence = await readDurableEvidence(host, checkpoints, record);
  if (record.unboundedWindowStart) closeUnboundedToolWindow(host, record);
  if (record.pendingWindowScans) await Promise.allSettled(record.pendingWindowScans);
  if (record.watch?.leavesWork) await followBackgroundWork(host, record, Infinity);
  const options = await attributionOf(host, checkpoints, record, evidence);
  return isStale() ? undefined : options;
}

/** A session that was registered again has another record of the same turn. */
function forgetTurn(host: ChatEngine, sessionId: string, record: SessionRecord, turnId: string): void {
  for (const held of [record, host.sessionRegistry.get(sessionId)]) {
    if (held?.activeTurnId === turnId) clearTurnFields(held);
  }
}

/** What the stored conversation proves the turn wrote; nothing when it could not be read. */
async function readDurableEvidence(
  host: ChatEngine,
  checkpoints: TurnCheckpoints,
  record: SessionRecord,
): Promise<ReadonlyMap<string, readonly ToolSource[]> | undefined> {
  const { projectId, threadId, projectPath } = record;
  try {
    const told = await checkpoints.transcriptWriteEvidence(projectId, threadId, projectPath);
    const mayWrite = ({ callId }: ToolSource) => !record.watch?.runs.get(callId)?.wroteNothing;
    const evidence = new Map([...told].filter(([, sources]) => sources.length === 0 || sources.some(mayWrite)));
    if (evidence.size > 0) {
      absorbTranscriptEvidence(record, evidence);
      host.log.dev('Durable transcript evidence collected', { projectId, threadId, paths: evidence.size });
    }
    return evidence;
  } catch (error) {
    host.log.dev('Durable transcript evidence read failed:', error);
    return undefined;
  }
}

async function attributionOf(
  host: ChatEngine,
  checkpoints: TurnCheckpoints,
  record: SessionRecord,
  evidence: ReadonlyMap<string, readonly ToolSource[]> | undefined,
): Promise<CompleteTurnOptions> {
  const { projectId, threadId, projectPath, changeSources, preciseChangedPaths, namedPaths, watch } = record;
  const [family, runningThreadIds] = await Promise.all([
    selfFamilyThreadIds(host, projectId, threadId),
    checkpoints.activeTurnThreadIds(projectId, projectPath).catch(() => undefined),
  ]);
  const foreign = liveForeignClaimedPaths(host, record, family, runningThreadIds);
  const { doubtful = new Set<string>(), ...authorship } = await authorsOf(host, record, family);
  // What the user saved in the app where an undo can't go back to the last save, and which of it the turn had changed, too.
  const touched = new Set(watch?.userTouchedPaths.keys()).difference(
    new Set(authorship.saved?.keys()).difference(watch?.unsaved ?? new Set()),
  );
  const shared = touched.intersection(changeSources ?? new Set());
  const running = [...(runningThreadIds ?? [])].filter((id) => id !== threadId);
  return {
    goesOn: host.units.subagents.atWork(projectId, threadId).length > 0 || running.some((id) => family.has(id)),
    leavesWork: watch?.leavesWork === true,
    changeSources,
    evidencedPaths: new Set([...(evidence?.keys() ?? []), ...(namedPaths ?? []), ...shared]),
    precisePaths: new Set(preciseChangedPaths?.keys()),
    foreignPrecisePaths: foreign.claimed,
    foreignWindowPaths: foreign.window,
    contestedDiff: running.some((id) => !family.has(id)),
    ownThreadIds: family,
    laterPaths: new Set([...shared, ...(watch?.unnamed ?? []), ...(watch?.carried ?? []), ...doubtful]),
    excludedPaths: touched.difference(shared).difference(watch?.own ?? new Set()),
    ...authorship,
  };
}
