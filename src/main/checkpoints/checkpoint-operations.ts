/*
 * Maps operation names to the functions that do the work on a store, and derives the types of
 * names, arguments and answers from that same table. `performOperation` looks up a request and
 * puts the store before its arguments, so a request itself never carries a store. Turn records are
 * cut on their way out, except that `getActive` without paths answers the whole record.
 */
import type { TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import { contentAt } from './content-at.ts';
import { pruneUnusedBlobs } from './checkpoint-maintenance.ts';
import { cutToChanges } from './checkpoint-record.ts';
import { finishRestores, getFileDiff, getLiveFileDiff } from './checkpoint-rollback.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import { fileAt } from '../database/checkpoint-summary.ts';
import { maintainOnLaunch } from './launch-maintenance.ts';
import { scanProject } from './scan-history.ts';
import {
  changedPathsSince,
  completeTurn,
  noteMoves,
  noteUserChanges,
  noteUserMove,
  runningTurnEvidence,
} from './turn-completion.ts';
import {
  beginTurn,
  findUnseen,
  markActive,
  markFailed,
  prepareTurn,
  rebindActiveSource,
  reopenTurn,
  settleOrphanedThreadCheckpoints,
} from './turn-lifecycle.ts';
import { planUndo, undoTurn } from './undo-turn.ts';

/** The operations that grow with a project. Records leave them with the files of their changes only. */
export const CHECKPOINT_OPERATIONS = {
  beginTurn: async (...args: Parameters<typeof beginTurn>) => cutToChanges(await beginTurn(...args)),
  completeTurn: async (...args: Parameters<typeof completeTurn>) => cutToChanges(await completeTurn(...args)),
  markActive: async (...args: Parameters<typeof markActive>) => cutIfFound(await markActive(...args)),
  markFailed: async (...args: Parameters<typeof markFailed>) => cutToChanges(await markFailed(...args)),
  reopenTurn: async (...args: Parameters<typeof reopenTurn>) => cutIfFound(await reopenTurn(...args)),
  getLatestCompleted: async (store: CheckpointStore, projectId: string, threadId: string) =>
    cutIfFound(await store.getLatestCompleted(projectId, threadId)),
  // The arrow keeps `map` from passing its index as the second parameter of `cutToChanges`, which
  // would take it for the changes.
  list: async (store: CheckpointStore, projectId: string, threadId: string) =>
    (await store.list(projectId, threadId)).map((record) => cutToChanges(record)),
  getActive,
  prepareTurn,
  repositoryState: (store: CheckpointStore, projectId: string, projectPath: string) =>
    store.tracker(projectId).repositoryState(projectPath),
  takingStock: async (store: CheckpointStore, projectId: string) => store.tracker(projectId).stock(),
  // Does nothing when no beginning is registered for the thread.
  stopBeginning: async (store: CheckpointStore, threadId: string) => store.beginnings.get(threadId)?.abort(),
  forgetProject: (store: CheckpointStore, projectId: string) => store.forgetProject(projectId),
  rebindActiveSource,
  settleOrphanedThreadCheckpoints,
  planUndo,
  undoTurn,
  finishRestores,
  findUnseen,
  getFileDiff,
  getLiveFileDiff,
  contentAt,
  /** Before its thread ends. */
  flush: (store: CheckpointStore) => store.flush(),
  runningTurnEvidence,
  changedPathsSince,
  noteMoves,
  noteUserChanges,
  noteUserMove,
  scanProject,
  pruneUnusedBlobs,
  maintainOnLaunch,
};

type Operations = typeof CHECKPOINT_OPERATIONS;
export type CheckpointOperation = keyof Operations;
/**
 * Drops the leading store, so `stopBeginning` takes just a thread id and `flush` nothing. A
 * function whose first parameter can't take a store yields `never`, which makes it uncallable
 * through this type.
 */
export type ArgumentsOf<K extends CheckpointOperation> =
  Parameters<Operations[K]> extends [CheckpointStore, ...infer Rest] ? Rest : never;
export type AnswerOf<K extends CheckpointOperation> = Awaited<ReturnType<Operations[K]>>;

export interface CheckpointRequest {
  /**
   * Comes back in the message with the value or the error; log messages answer no request and have
   * none.
   */
  id: number;
  operation: CheckpointOperation;
  args: readonly unknown[];
}

/** What the thread of the operations sends. */
export type CheckpointMessage =
  | { id: number; value: unknown }
  | { id: number; error: string; errcode: number | undefined }
  | { log: 'dev' | 'info' | 'error'; args: unknown[] };

export interface CheckpointWorkerData {
  databasePath: string;
}

export async function performOperation(
  store: CheckpointStore,
  { operation, args }: Omit<CheckpointRequest, 'id'>,
): Promise<unknown> {
  // Parameters of type `never` let every signature in the table fit, so the arguments go unchecked
  // here. Callers must have them checked through `ArgumentsOf`.
  const perform: (...values: never[]) => Promise<unknown> = CHECKPOINT_OPERATIONS[operation];
  return Reflect.apply(perform, undefined, [store, ...args]);
}

function cutIfFound(record: TurnCheckpoint | null): TurnCheckpoint | null {
  return record && cutToChanges(record);
}

async function getActive(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  paths?: readonly string[],
): Promise<TurnCheckpoint | null> {
  const record = await store.getActive(projectId, threadId);
  // An empty list of paths is not the same as none: it goes on and yields a `before` without
  // files.
  if (!record || !paths) return record;
  const files = Object.fromEntries(
    paths.flatMap((path) => {
      // A path without a file in the snapshot is left out rather than set to undefined.
      const file = fileAt(record.before, path);
      return file ? [[path, file]] : [];
    }),
  );
  // `before` is built from the uncut record, so it can hold asked paths that the turn hasn't
  // changed and keeps the snapshot's other fields. It must come after the spread, or the cut one
  // would win; `after` stays cut to the changes.
  return { ...cutToChanges(record), before: { ...record.before, files } };
}
