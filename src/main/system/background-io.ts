import type { PromptAttachment } from '../../lib/types/driver.ts';
import type { DanglingReference } from '../../lib/types/source-control/git.ts';
import type { IntentMatch, ThreadIndexPage, ThreadIndexRecord } from '../../lib/types/thread-index.ts';
import type { TurnStreamRead } from '../../lib/types/turn-stream.ts';
import type { PreparedIcon } from '../../lib/workspace/custom-icon.ts';
import { entryUrl } from '../entry-url.ts';
import type { CredentialRow } from './credential-rows.ts';
import { WorkerLane } from '../base/worker-lane.ts';

export interface DirectoryEntry {
  name: string;
  /** Relative to the listing's root, with forward slashes. */
  path: string;
  kind: 'file' | 'directory';
}

export interface RemovedTrees {
  removed: string[];
  failed: { path: string; error: string }[];
}

/** Every kind of job: what it takes and what it answers. */
interface BackgroundJobs {
  'list-directory': {
    request: { root: string; directory: string; relativeDirectory: string };
    value: DirectoryEntry[];
  };
  'remove-trees': { request: { paths: string[]; force: boolean }; value: RemovedTrees };
  'credential-read': { request: { databasePath: string; values: boolean }; value: CredentialRow[] };
  /** How many there were. */
  'credential-delete': { request: { databasePath: string; candidates: string[] }; value: number };
  'project-icon': { request: { projectPath: string }; value: string | null };
  'dangling-references': {
    request: { root: string; deletedPaths: string[]; files: string[] };
    value: DanglingReference[];
  };
  'prepare-icon': { request: { sourcePath: string }; value: PreparedIcon };
  /** Its text, or markup that a page must isolate; nothing for what can't be read. */
  document: { request: { attachment: PromptAttachment; preview: boolean }; value: string | undefined };
  'turn-stream-tail': { request: { path: string; size: number; windowStartTs: number }; value: TurnStreamRead };
  'turn-stream-range': {
    request: { path: string; fromByte: number; size: number; windowStartTs?: number; windowEndTs?: number };
    value: TurnStreamRead;
  };
  /** `snapshot` is what the page before named; without one the file is read afresh. */
  'index-read': { request: { path: string; snapshot?: string }; value: ThreadIndexPage };
  'index-encode': { request: { records: ThreadIndexRecord[] }; value: Uint8Array<ArrayBuffer> };
  'index-rank': {
    request: { records: ThreadIndexRecord[]; query: Float32Array<ArrayBuffer>; limit: number };
    value: IntentMatch[];
  };
}

type BackgroundJobKind = keyof BackgroundJobs;
export type BackgroundRequest = {
  [Kind in BackgroundJobKind]: { kind: Kind } & BackgroundJobs[Kind]['request'];
}[BackgroundJobKind];
export type BackgroundValue = BackgroundJobs[BackgroundJobKind]['value'];

/** Runs one job off the main thread. */
export type BackgroundIo = <Kind extends BackgroundJobKind>(
  request: { kind: Kind } & BackgroundJobs[Kind]['request'],
) => Promise<BackgroundJobs[Kind]['value']>;

const QUICK_DEADLINE_MS = 15_000;
const PURGE_DEADLINE_MS = 15 * 60_000;

type Lane = 'interactive' | 'processing' | 'purge';

const LANE_OF: Record<BackgroundJobKind, Lane> = {
  'list-directory': 'interactive',
  'credential-read': 'interactive',
  'credential-delete': 'interactive',
  'remove-trees': 'purge',
  'project-icon': 'processing',
  'dangling-references': 'processing',
  'prepare-icon': 'processing',
  document: 'processing',
  'turn-stream-tail': 'processing',
  'turn-stream-range': 'processing',
  'index-read': 'processing',
  'index-encode': 'processing',
  'index-rank': 'processing',
};

/** Three lanes, so that a slow purge never holds up a listing. */
export function createBackgroundIo(): BackgroundIo {
  const lane = (deadlineMs: number) =>
    new WorkerLane<BackgroundRequest, unknown>(entryUrl('./background/background-io-worker.ts'), { deadlineMs });
  const lanes: Record<Lane, WorkerLane<BackgroundRequest, unknown>> = {
    interactive: lane(QUICK_DEADLINE_MS),
    processing: lane(QUICK_DEADLINE_MS),
    purge: lane(PURGE_DEADLINE_MS),
  };
  const run = (request: BackgroundRequest) => lanes[LANE_OF[request.kind]].run(request);
  // The worker answers each kind with that kind's value.
  return run as BackgroundIo;
}
