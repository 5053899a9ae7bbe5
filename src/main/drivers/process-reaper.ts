import type { OwnedProcessRoot } from '../base/owned-process-journal.ts';
import { isOwnerRunning, isRecycledPid } from '../base/process-ownership.ts';
import type { ProcessOwnership } from './process-probes.ts';
import type { ProcessTable } from '../base/process-table.ts';

export interface ReapResult {
  killed: number[];
  skipped: number[];
}

export interface ReapOptions {
  /** Stops only what proves by its environment that the app launched it. For sweeps while the app runs. */
  requireOwnershipProof?: boolean;
}

export interface ProcessJournal {
  register(pid: number, command: string, cwd: string): void;
  unregister(pid: number): void;
  load(): Promise<OwnedProcessRoot[]>;
  clear(): void;
  flush(): Promise<void>;
}

export interface ReaperTools {
  readTable(): Promise<ProcessTable>;
  readOwnership(pids: readonly number[]): Promise<Map<number, ProcessOwnership>>;
  stop(pid: number, known: ProcessTable): Promise<void>;
  platform: NodeJS.Platform;
}

/** `stop` ends it, `forget` drops it from the journal, `keep` leaves it for a later launch. */
type Verdict = 'stop' | 'forget' | 'keep';

/**
 * Ends what earlier runs of the app left behind, and nothing else: neither what a running instance still uses, nor what
 * the user started, nor what merely got the number of a process that was ours.
 */
export async function reapOrphans(
  journals: readonly ProcessJournal[],
  tools: ReaperTools,
  { requireOwnershipProof = false }: ReapOptions = {},
): Promise<ReapResult> {
  const result: ReapResult = { killed: [], skipped: [] };
  const loaded = await Promise.all(journals.map(async (journal) => ({ journal, roots: await journal.load() })));
  const all = loaded.flatMap(({ roots }) => roots);
  if (all.length === 0) return result;
  const table = await tools.readTable().catch(() => undefined);
  if (table === undefined) return { killed: [], skipped: all.map(({ pid }) => pid) };

  const settled: { journal: ProcessJournal; pid: number }[] = [];
  for (const { journal, roots } of loaded)
    for (const root of roots) {
      const verdict = await judge(root, table, tools, requireOwnershipProof);
      if (verdict === 'stop') await tools.stop(root.pid, table);
      (verdict === 'stop' ? result.killed : result.skipped).push(root.pid);
      if (verdict !== 'keep') settled.push({ journal, pid: root.pid });
    }
  if (tools.platform === 'linux' && !requireOwnershipProof) await stopMarkedOrphans(all, table, tools, result);
  // Only the journals name the instances whose marks those carry, also for the next launch if this one dies here.
  for (const { journal, pid } of settled) journal.unregister(pid);
  for (const { journal, roots } of loaded) if (roots.length > 0) await journal.flush();
  return result;
}

async function judge(
  root: OwnedProcessRoot,
  table: ProcessTable,
  tools: ReaperTools,
  requireOwnershipProof: boolean,
): Promise<Verdict> {
  const entry = table.get(root.pid);
  if (entry === undefined) return 'forget';
  // It knows its own better than the times do, between which the clock may have been set.
  if (root.owner !== undefined && isOwnerRunning(root.owner, table.pids)) return 'keep';
  if (root.recordedAt !== undefined && isRecycledPid(entry.startedAt, root.recordedAt)) return 'forget';
  if (!table.isOrphan(entry)) return 'keep';
  if ((root.adopted === true && root.owner === undefined) || table.isUnderSharedDaemon(root.pid)) return 'forget';
  const { owned = null, instance = null } = (await tools.readOwnership([root.pid])).get(root.pid) ?? {};
  if (owned === true) {
    if (instance !== (root.owner ?? null)) return 'forget';
    return requireOwnershipProof && root.adopted === true && !isServerDaemon(entry.command) ? 'keep' : 'stop';
  }
  if (owned === false) return 'forget';
  if (requireOwnershipProof) return 'keep';
  // Where environments stay hidden, the number alone may be the user's own program by now.
  return runsSameProgram(root.command, entry.command) ? 'stop' : 'forget';
}

/** A server whose harness has died already is in no journal, but carries the stamp of an instance that is. */
async function stopMarkedOrphans(
  roots: readonly OwnedProcessRoot[],
  table: ProcessTable,
  tools: ReaperTools,
  result: ReapResult,
): Promise<void> {
  const dead = new Set(
    roots.flatMap(({ owner }) => (owner !== undefined && !isOwnerRunning(owner, table.pids) ? [owner] : [])),
  );
  if (dead.size === 0) return;
  const orphans = [...table.entries]
    .filter((entry) => table.isOrphan(entry) && !table.isUnderSharedDaemon(entry.pid))
    .map(({ pid }) => pid);
  for (const [pid, { instance }] of await tools.readOwnership(orphans)) {
    if (instance === null || !dead.has(instance) || result.killed.includes(pid)) continue;
    await tools.stop(pid, table);
    result.killed.push(pid);
  }
}

function isServerDaemon(command: string): boolean {
  return /(?:^|[\\/"\s])opencode(?:\.\w+)?"?\s(?:.*\s)?serve(?:\s|$)/.test(command);
}

/** The recorded command may be a mere name, the live one a path with arguments. */
function runsSameProgram(recorded: string, live: string): boolean {
  const name = /^\s*(?:"([^"]+)"|(\S+))/
    .exec(recorded)
    ?.slice(1)
    .find((part) => part !== undefined)
    ?.split(/[\\/]/)
    .at(-1)
    ?.replace(/\.(?:exe|cmd|bat|ps1|js|mjs|cjs)$/i, '');
  return (
    name !== undefined &&
    name !== '' &&
    new RegExp(`(?:^|[\\\\/"\\s])${RegExp.escape(name)}(?:\\.\\w+)?(?:["\\s\\\\/]|$)`, 'i').test(live)
  );
}
