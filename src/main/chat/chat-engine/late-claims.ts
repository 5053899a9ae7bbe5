/*
 * Adds paths reported late to a session's changed files, first bringing back the settled turn's
 * checkpoint when no turn is active. Calls for one record are chained through its pendingReopen
 * promise, so a later claim starts from the fields the earlier one left.
 */
import type { ToolSource, TurnCheckpoint } from '../../../lib/types/checkpoint.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { ChatEngine } from './chat-engine.ts';
import { clearTurnFields } from './session-registry.ts';

/** Later than this a change is no longer the turn's. */
const LATE_CLAIM_WINDOW_MS = 10 * 60_000;

/** A sub-agent may tell which files it changed after its turn was settled; they still belong on that turn's card. */
export function reopenSettledTurnForLateClaim(host: ChatEngine, record: SessionRecord, paths: readonly string[], unbounded = false): Promise<void> {
  // Errors are logged inside the chain, so one failed claim does not keep the next from running.
  const chain = (record.pendingReopen ?? Promise.resolve())
    .then(() => reopen(host, record, paths, unbounded))
    .catch((error: unknown) => host.log.dev('late-claim turn reopen failed:', error))
    .finally(() => {
      // A later call may already have extended the chain; only the newest link may clear the
      // field.
      if (record.pendingReopen === chain) delete record.pendingReopen;
    });
  record.pendingReopen = chain;
  return chain;
}

async function reopen(host: ChatEngine, record: SessionRecord, paths: readonly string[], unbounded: boolean): Promise<void> {
  if (!record.activeTurnId) {
    const checkpoint = await host.checkpointManager?.reopenTurn(record.projectId, record.threadId, LATE_CLAIM_WINDOW_MS).catch((error: unknown) => {
      host.log.dev('late-claim checkpoint reopen failed:', error);
      return null;
    });
    // A new turn may have begun during the await, and restoring the old checkpoint would overwrite
    // its fields.
    if (!checkpoint || record.activeTurnId) return;
    continueCheckpoint(record, checkpoint, unbounded);
  }
  const claimedAt = Date.now();
  for (const path of paths) {
    if (record.userTouchedPaths?.has(path)) continue;
    (record.changedPaths ??= new Set()).add(path);
    // Unbounded claims count as changed but get no precise time.
    if (!unbounded) (record.preciseChangedPaths ??= new Map()).set(path, claimedAt);
  }
}

function continueCheckpoint(record: SessionRecord, checkpoint: TurnCheckpoint, unbounded: boolean): void {
  clearTurnFields(record);
  record.activeTurnId = checkpoint.id;
  record.activeTurnUserMessageId = checkpoint.sourceMessageId;
  record.changedPaths = new Set(checkpoint.changes.map(({ path }) => path));
  record.preciseChangedPaths = new Map();
  record.changeSources = sourcesOf(checkpoint);
  record.unboundedToolObserved = unbounded;
}

function sourcesOf({ changeSourceRefs = {}, toolSources = {} }: TurnCheckpoint): Map<string, ToolSource[]> {
  return new Map(Object.entries(changeSourceRefs).map(([path, references]) => [path, references.flatMap(({ toolPartId, verification, window }) => {
    // A reference whose tool part has no stored source is dropped, so a path can end with an empty
    // list.
    const source = toolSources[toolPartId];
    return source ? [{ ...source, verification, ...(window && { window }) }] : [];
  })]));
}
