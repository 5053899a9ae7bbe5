import { errorText } from '../../lib/error-text.ts';
import type { ReceiptCheck, ReceiptCommit, ReceiptFile, RunReceipt } from '../../lib/types/run-receipt.ts';
import { DEFAULT_SCOPE_BUCKET_ID, type ScopeBoard } from '../../lib/types/scope.ts';
import type { Thread, ThreadRunBase } from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';
import type { Database } from '../database/database.ts';
import type { OwnWork, ReadOwnWork } from './own-work.ts';
import type { ReceiptGit } from './receipt-git.ts';
import {
  checksFromToolCalls,
  commitsSince,
  RECEIPT_BOUNDS,
  type ReceiptBounds,
  type ReceiptLogEntry,
  RunReceiptCache,
  shapeRunReceipt,
  toolCallsFromParts,
} from './run-receipt.ts';

export interface ReceiptRequest {
  projectId: string;
  threadId: string;
  scopeBucketId?: string;
  refresh: boolean;
}

export interface RunBaseStore {
  getThread(projectId: string, threadId: string): Promise<Thread | undefined>;
  setRunBase(projectId: string, threadId: string, base: ThreadRunBase): Promise<unknown>;
}

/** Keeps where a run started. A resumed run keeps its first base, since its earlier work came after that. */
export class RunBaseRecorder {
  readonly #threads: RunBaseStore;

  constructor(threads: RunBaseStore) {
    this.#threads = threads;
  }

  async record(
    projectId: string,
    threadId: string,
    sha: string,
    scope: Pick<ThreadRunBase, 'projectId' | 'scopeBucketId'>,
  ): Promise<ThreadRunBase | undefined> {
    const commit = sha.trim();
    const thread = commit === '' ? undefined : await this.#threads.getThread(projectId, threadId);
    if (!thread) return undefined;
    if (thread.runBase) return thread.runBase;
    const base = {
      sha: commit,
      projectId: scope.projectId,
      scopeBucketId: scope.scopeBucketId,
      recordedAt: Date.now(),
    };
    await this.#threads.setRunBase(projectId, threadId, base);
    return base;
  }

  read({ runBase }: Pick<Thread, 'runBase'>): ThreadRunBase | undefined {
    return runBase;
  }
}

export interface ReceiptGitFacts {
  branch?: string;
  headSha?: string;
  commits: ReceiptCommit[];
  files: ReceiptFile[];
  uncommitted: ReceiptFile[];
  truncated: RunReceipt['truncated'];
}

/** Whether a command makes the commit with this message. Git itself writes that of a merge, from what is merged. */
function orders(command: string, message: string): boolean {
  const [, named = message, remote] = /^Merge [a-z -]+ '([^']+)'( of )?/.exec(message) ?? [];
  // A pull mostly leaves it to git what it merges.
  if (remote && /\bpull\b/.test(command)) return true;
  return /\b(?:commit|merge|pull)\b/.test(command) && command.includes(named);
}

export async function readReceiptGitFacts(
  git: Omit<ReceiptGit, 'commitBefore'>,
  {
    projectPath,
    baseSha,
    own,
    ran,
    bounds = RECEIPT_BOUNDS,
  }: {
    projectPath: string;
    baseSha: string;
    own: OwnWork;
    ran: readonly Pick<ReceiptCheck, 'command'>[];
    bounds?: ReceiptBounds;
  },
): Promise<ReceiptGitFacts> {
  const { branch } = await git.getStatus(projectPath);
  const entries = await git.log(projectPath, bounds.commits * 4 + 1);
  // Others commit meanwhile, and a pull brings what they did. What a thread commits for somebody else, its command names.
  const isMade = ({ date, message, paths }: ReceiptLogEntry) =>
    own.worked(date) && (paths.some(own.changed) || ran.some(({ command }) => orders(command, message)));
  const { commits, truncated } = commitsSince(entries, baseSha, isMade, bounds);
  const headSha = entries[0]?.hash;
  const isOwn = ({ path, oldPath }: ReceiptFile) =>
    own.changed(path) || (oldPath !== undefined && own.changed(oldPath));
  const [files, uncommitted] = (
    await Promise.all([
      headSha === undefined || headSha === baseSha ? [] : git.rangeFiles(projectPath, baseSha, headSha),
      git.rangeFiles(projectPath, 'HEAD'),
    ])
  ).map((found) => found.filter(isOwn)) as [ReceiptFile[], ReceiptFile[]];
  return {
    ...(branch !== undefined && { branch }),
    ...(headSha !== undefined && { headSha }),
    commits,
    files: files.slice(0, bounds.files),
    uncommitted: uncommitted.slice(0, bounds.files),
    truncated: {
      commits: truncated,
      files: files.length > bounds.files,
      uncommitted: uncommitted.length > bounds.files,
    },
  };
}

/** Oldest first; `truncated` where there were others before them. */
export type ReadChecks = (threadId: string) => Promise<{ checks: ReceiptCheck[]; truncated: boolean }>;

const MAX_CHECK_MESSAGES = 400;

/** Reads the commands of the run from the latest answers of its thread. */
export function createChecksReader(database: Pick<Database, 'queryViaWorker'>): ReadChecks {
  return async (threadId) => {
    const { ok, rows, truncated, error } = await database.queryViaWorker<{ parts: string }>(
      `SELECT parts FROM agent_messages WHERE thread_id = ? AND role = 'assistant' AND parts LIKE '%"tool"%'
        ORDER BY created_at DESC, id DESC`,
      [threadId],
      MAX_CHECK_MESSAGES,
    );
    if (!ok) throw new Error(error ?? 'The messages of the run could not be read');
    // The newest first, so that the bound leaves out the oldest.
    const calls = rows.flatMap(({ parts }) => toolCallsFromParts(parts).reverse());
    const newest = checksFromToolCalls(calls);
    return { checks: newest.checks.reverse(), truncated: truncated || newest.truncated };
  };
}

const ELSEWHERE = 'This thread works on another machine. The Git panel shows the commits and files there.';

export interface RunReceiptOptions {
  git: ReceiptGit;
  threads: Pick<RunBaseStore, 'getThread'>;
  checks: ReadChecks;
  ownWork: ReadOwnWork;
  resolveRoot(projectId: string, scopeBucketId?: string): Promise<string>;
  scopeBoard(projectId: string): Promise<ScopeBoard>;
  bases: RunBaseRecorder;
  cache?: RunReceiptCache;
}

/** Shows what a thread's run did in its checkout, and nobody else: its commits, its files in them and beside them, and its commands. */
export class RunReceiptService {
  readonly #with: RunReceiptOptions;
  readonly #cache: RunReceiptCache;

  constructor(options: RunReceiptOptions) {
    this.#with = options;
    this.#cache = options.cache ?? new RunReceiptCache();
  }

  async read({ projectId, threadId, scopeBucketId, refresh }: ReceiptRequest): Promise<RunReceipt> {
    const { git, threads, checks, resolveRoot, scopeBoard } = this.#with;
    const thread = await threads.getThread(projectId, threadId);
    if (!thread) throw new Error('Thread not found');
    const bound = resolveThreadBoundScope(thread);
    const checkout = bound ?? { projectId, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID };
    const scopeId = scopeBucketId ?? checkout.scopeBucketId;
    const board = await scopeBoard(checkout.projectId);
    const scope = { id: scopeId, name: board.buckets.find(({ id }) => id === scopeId)?.name ?? scopeId };
    const { checks: ran, truncated: moreChecks } = await checks(threadId);
    const facts = { projectId, threadId, scope, readAt: Date.now(), moreChecks };
    if (isRemoteVantleId(thread.settings?.vantleId))
      return shapeRunReceipt({ ...facts, state: 'unavailable', checks: ran, reason: ELSEWHERE });
    // Chats and assistants work in a folder of the app's own, which has no commits.
    if (!bound) return shapeRunReceipt({ ...facts, state: 'no-base', checks: ran });

    try {
      const projectPath = await resolveRoot(
        checkout.projectId,
        scopeId === DEFAULT_SCOPE_BUCKET_ID ? undefined : scopeId,
      );
      const [head] = await git.log(projectPath, 1);
      const base = await this.#baseOf(thread, { projectId: checkout.projectId, scopeBucketId: scopeId }, projectPath);
      const key = RunReceiptCache.key(checkout.projectId, scopeId, base, head?.hash);
      const known = refresh ? undefined : this.#cache.get(key);
      // Two threads may have started from the same commit.
      if (known?.threadId === threadId)
        return { ...known, checks: ran, checkCounts: shapeRunReceipt({ ...known, checks: ran }).checkCounts };
      // Without git there is nothing to say of commits.
      if (head === undefined) return shapeRunReceipt({ ...facts, state: 'no-base', checks: ran });
      const { branch: _branch, ...read } = await readReceiptGitFacts(git, {
        projectPath,
        baseSha: base ?? head.hash,
        own: await this.#with.ownWork(threadId),
        ran,
      });
      const receipt = shapeRunReceipt({
        ...facts,
        ...read,
        checks: ran,
        ...(base === undefined
          ? { state: 'no-base', reason: 'It is not known from which commit this run started.' }
          : { state: 'ready', baseSha: base }),
      });
      this.#cache.set(key, receipt);
      return receipt;
    } catch (error) {
      return shapeRunReceipt({
        ...facts,
        state: 'unavailable',
        checks: ran,
        reason: errorText(error),
      });
    }
  }

  /**
   * A run that noted no base in this checkout started from what was the newest commit when its thread was made: a thread may
   * have moved since, as a lead does whose workers have work trees of their own.
   */
  async #baseOf(
    thread: Thread,
    scope: Pick<ThreadRunBase, 'projectId' | 'scopeBucketId'>,
    projectPath: string,
  ): Promise<string | undefined> {
    const { bases, git } = this.#with;
    const recorded = bases.read(thread);
    if (recorded?.projectId === scope.projectId && recorded.scopeBucketId === scope.scopeBucketId) return recorded.sha;
    const sha = await git.commitBefore(projectPath, thread.createdAt);
    if (recorded || sha === undefined || scope.scopeBucketId !== resolveThreadBoundScope(thread)?.scopeBucketId)
      return sha;
    return (await bases.record(thread.projectId, thread.id, sha, scope))?.sha;
  }
}
