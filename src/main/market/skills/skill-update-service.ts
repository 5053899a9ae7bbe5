/*
 * Walks the records of installed market skills and brings each copy up to date, unless the user
 * has edited it. A pass starts from a timer or from `checkNow`, takes the records longest
 * unchecked first, and sends each to the managed or the native path. Both paths compare what the
 * source has now with hashes kept in the record, and store new hashes only after the copy was
 * written, or when a baseline is first taken. Verdicts collect into one status object, which is
 * replaced as a whole and published at each change. Concurrent callers share the running pass.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { APP_NAME } from '../../../lib/brand.ts';
import { errorText } from '../../../lib/error-text.ts';
import { harnessGlobalSkillPath } from '../../../lib/skills/native-skill-paths.ts';
import { skillInstallDocument } from '../../../lib/skills/skill-frontmatter.ts';
import { marketSkillName, sameSkillSource } from '../../../lib/skills/skill-market-identity.ts';
import {
  INSTALL_SCOPES,
  type SkillInstallRequest,
  type SkillUpdateResult,
  type SkillUpdateStatus,
} from '../../../lib/types/tools/skill-market.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { Logger } from '../../base/logger.ts';
import { isFolder } from '../../base/stored-files.ts';
import { projectIdOf, reconcileFootprint, skillTransportNames, type SkillContext } from './skill-context.ts';
import type { SkillInstallRecord } from './skill-install-record-store.ts';
import { isEditedCopy, managedHash } from './skill-copies.ts';
import { nativeCopies, updateNativeCopies } from './skill-installer.ts';

const BACKGROUND_FLOOR_MS = 6 * 3_600_000;
const START_DELAY_MS = 30_000;
const PASS_BUDGET_MS = 10 * 60_000;
const PAUSE_MS = 100;
/**
 * Counted in a row: two unreachable sources, one that answers and another unreachable one leave
 * the count at 1.
 */
const MAX_UNREACHABLE = 3;
const MAX_RESULTS = 200;

/**
 * `unreachable` steers the pass only; `#examine` strips it before a result is stored.
 */
type Verdict = Pick<SkillUpdateResult, 'outcome' | 'detail'> & { unreachable?: true };

const CHANGED: Verdict = { outcome: 'changed', detail: 'You changed it, so updates leave it as it is.' };

/** Keeps the installed copies of market skills current, one pass over their records at a time. */
export class SkillUpdateService {
  readonly #context: SkillContext;
  readonly #publish: (status: SkillUpdateStatus) => void;
  #status: SkillUpdateStatus = {
    running: false,
    tracked: 0,
    lastCheckedAt: null,
    lastFinishedAt: null,
    updated: 0,
    results: [],
  };
  /**
   * Set while a pass runs, and the guard against a second one.
   */
  #pass: Promise<void> | undefined;
  #timer: NodeJS.Timeout | undefined;
  /**
   * Held in memory only, so the six-hour floor does not apply to the first check after a start.
   */
  #startedAt: number | undefined;
  #isStopped = false;

  constructor(context: SkillContext, publish: (status: SkillUpdateStatus) => void) {
    this.#context = context;
    this.#publish = publish;
  }

  async status(): Promise<SkillUpdateStatus> {
    const records = await this.#context.records.list().catch(() => []);
    // Records that cannot be listed count as none here, so asking for the status does not fail.
    // The results array is copied to keep callers away from the internal one.
    return { ...this.#status, tracked: records.length, results: [...this.#status.results] };
  }

  /** With every check for an update of the app; `explicit` when the user asked for that. */
  scheduleCheck({ explicit }: { explicit: boolean }): void {
    // A running pass or a waiting timer absorbs further calls.
    if (this.#isStopped || this.#pass || this.#timer) return;
    if (!explicit && this.#startedAt !== undefined && Date.now() - this.#startedAt < BACKGROUND_FLOOR_MS) return;
    // `unref` keeps a waiting check from holding the process open.
    this.#timer = setTimeout(() => void this.#runPass(), explicit ? 0 : START_DELAY_MS).unref();
  }

  async checkNow(): Promise<SkillUpdateStatus> {
    if (!this.#isStopped) await this.#runPass();
    return this.status();
  }

  /** What the last pass made of a skill no longer holds once it was installed or removed. */
  forget({ source, skillId }: Pick<SkillUpdateResult, 'source' | 'skillId'>): void {
    const isOther = (result: SkillUpdateResult) =>
      result.skillId !== skillId || !sameSkillSource(result.source, source);
    this.#set({ ...this.#status, results: this.#status.results.filter(isOther) });
  }

  stop(): void {
    this.#isStopped = true;
    // This cancels a waiting pass; a running one sees the flag before its next record and finishes
    // the current one first.
    clearTimeout(this.#timer);
  }

  #runPass(): Promise<void> {
    // `checkNow` may come while a timer waits; clearing it keeps that timer from starting another
    // pass later.
    clearTimeout(this.#timer);
    this.#timer = undefined;
    // `??=` hands every caller the same promise until `finally` clears the field. A failing pass
    // ends as a status with `error`, so `running` does not stay true.
    return (this.#pass ??= this.#executePass()
      .catch((error: unknown) => {
        Logger.error('Skill update pass failed:', error);
        const words = errorText(error) || 'The skill update pass failed';
        this.#set({ ...this.#status, running: false, lastFinishedAt: Date.now(), error: words });
      })
      .finally(() => (this.#pass = undefined)));
  }

  async #executePass(): Promise<void> {
    const startedAt = (this.#startedAt = Date.now());
    // What an earlier pass did not get to comes first.
    const records = (await this.#context.records.list()).toSorted(
      (one, other) => (one.lastCheckedAt ?? 0) - (other.lastCheckedAt ?? 0),
    );
    // Built anew instead of spread from the old status, so an earlier pass's `error` disappears.
    const pass = { tracked: records.length, lastCheckedAt: startedAt, updated: 0, results: [] };
    if (records.length > 0) this.#set({ ...pass, running: true, lastFinishedAt: this.#status.lastFinishedAt });

    const { results, error } = await this.#examine(records, startedAt);
    const lastFinishedAt = Date.now();
    const examined = results.map(({ id }) => id);
    const rewritten = results.filter(({ outcome }) => outcome === 'updated').map(({ id }) => id);
    // Only records that got a verdict are marked. If a pass reaches 30 of 50, the other 20 keep
    // their older times and sort to the front of the next one.
    await this.#context.records.markChecked(examined, rewritten, lastFinishedAt);
    Logger.dev(`Skill updates: checked ${examined.length}/${records.length}, updated ${rewritten.length}`);
    const outcome = { updated: rewritten.length, results: results.slice(-MAX_RESULTS), ...(error && { error }) };
    this.#set({ ...pass, running: false, lastFinishedAt, ...outcome });
  }

  async #examine(
    records: readonly SkillInstallRecord[],
    startedAt: number,
  ): Promise<{ results: SkillUpdateResult[]; error?: string }> {
    const projects = new Set(this.#context.listProjects().map(({ id }) => id));
    const results: SkillUpdateResult[] = [];
    let unreachableInRow = 0;
    for (const record of records) {
      if (results.length > 0) await pause(PAUSE_MS);
      if (this.#isStopped) break;
      // Checked between records, so a slow record can carry the pass past ten minutes. The results
      // so far are returned and still get recorded.
      if (Date.now() - startedAt >= PASS_BUDGET_MS)
        return { results, error: 'The pass reached its time limit; the rest resumes on the next check.' };
      const { id, skillId, source, manager, scope, projectId } = record;
      const { unreachable, ...verdict } = await this.#updateRecord(record, records, projects);
      results.push({ id, skillId, source, manager, scope, projectId, ...verdict });
      unreachableInRow = unreachable ? unreachableInRow + 1 : 0;
      if (unreachableInRow >= MAX_UNREACHABLE)
        return { results, error: 'Skill updates stopped early: the sources could not be reached.' };
    }
    return { results };
  }

  async #updateRecord(
    record: SkillInstallRecord,
    records: readonly SkillInstallRecord[],
    projects: ReadonlySet<string>,
  ): Promise<Verdict> {
    if (record.projectId && !projects.has(record.projectId))
      return untracked('The project this copy was installed in is gone');
    try {
      // The `await` matters: without it a rejection would pass by this `catch` and end the whole
      // pass instead of failing one record.
      return await (record.manager === 'tdl' ? this.#updateManaged(record, records) : this.#updateNative(record));
    } catch (error) {
      const detail = errorText(error) || 'The skill could not be updated';
      return { outcome: 'failed', detail, ...(error instanceof SourceUnreachable && { unreachable: true }) };
    }
  }

  async #updateManaged(record: SkillInstallRecord, records: readonly SkillInstallRecord[]): Promise<Verdict> {
    const { registry, market } = this.#context;
    const name = marketSkillName(record.source, record.skillId);
    const entry = managedEntry(await registry.list(), record, records);
    if (entry?.kind !== 'skill') return untracked(`${APP_NAME} no longer manages this skill`);

    const detail = await reached(
      market.loadSkillMarketDetail(`${record.source}/${record.skillId}`, { fresh: true }).then((read) => {
        // The market reports a refused GitHub read as a field, not as a rejection. Throwing inside
        // the promise given to `reached` makes it count as an unreachable source.
        if (read.unread !== undefined) throw new Error(read.unread);
        return read;
      }),
    );
    const { description } = detail;
    const markdown = detail.skillMarkdown.trim();
    if (markdown === '') return { outcome: 'failed', detail: 'This source no longer exposes a readable SKILL.md' };
    // An entry under the full market name holds a document rewritten to that name, so the fetched
    // text needs the same rewriting before the two can be compared. An entry under the bare id is
    // compared with the plain text.
    const isRenamed = skillTransportNames(entry).includes(name);
    const instructions = isRenamed ? skillInstallDocument({ markdown, name, description }).trim() : markdown;
    const held = managedHash(entry);
    if (instructions === entry.config.instructions) {
      // A copy that never said what was installed is the market's, word for word.
      if (record.installedHash === undefined) await this.#context.records.setInstalledHash(record.id, held);
      return { outcome: 'current' };
    }
    // A record without an installed hash also ends here once the texts differ, as nothing shows
    // that the entry is unedited.
    if (held !== record.installedHash) return CHANGED;

    // The person may have changed it while the market was read.
    const updated = await registry.change(entry.id, (current) =>
      managedHash(current) === held
        ? { config: { ...entry.config, instructions }, ...(description && { description }) }
        : {},
    );
    // The callback cannot report that it declined, so the instructions are compared to find out.
    if (updated.kind !== 'skill' || updated.config.instructions !== instructions) return CHANGED;
    // Without the new hash, the next pass would take this very update for an edit by the user.
    await this.#context.records.setInstalledHash(record.id, managedHash(updated));
    await reconcileFootprint(this.#context, 'Updated skill install folder was not refreshed:');
    return { outcome: 'updated' };
  }

  async #updateNative(record: SkillInstallRecord): Promise<Verdict> {
    const { market, records } = this.#context;
    const { id, source, skillId, skillPath, scope, projectId } = record;
    const githubToken = await this.#context.githubToken();
    const upstream = await reached(market.fetchUpstreamSkillVersion({ source, skillId, skillPath, githubToken }));
    // A publisher's domain that is down also gives undefined, because its index lookup swallows
    // request failures; hence this counts as unreachable.
    if (!upstream)
      return { outcome: 'failed', detail: 'This skill could not be read from its source', unreachable: true };
    // With no earlier hash there is nothing to compare, so this pass only stores one and leaves
    // the copies alone.
    if (record.upstreamHash === null) {
      await records.setUpstream([id], upstream);
      return untracked('Baseline recorded; changes are picked up from the next check');
    }

    const harnessIds = (record.harnessIds ?? []).filter((each) => harnessGlobalSkillPath(each));
    if (scope === 'harness' && harnessIds.length === 0)
      return untracked('The harness this copy was installed for is no longer available');
    const place = { scope: INSTALL_SCOPES[scope], projectIds: projectId ? [projectId] : [], harnessIds };
    const request: SkillInstallRequest = { source, skillId, manager: 'native', ...place };
    const untouched: string[] = [];
    let edited = 0;
    for (const copy of await nativeCopies(this.#context, request)) {
      // Places the request could cover but where no folder exists are skipped, so a copy the user
      // deleted is not brought back.
      if (!(await isFolder(copy))) continue;
      if (await isEditedCopy(copy)) edited += 1;
      else untouched.push(copy);
    }
    // Nothing is written when the hash is unchanged or every copy found was edited. In the latter
    // case the old hash stays recorded, so the difference shows again on the next pass.
    if (record.upstreamHash === upstream.hash || (edited > 0 && untouched.length === 0))
      return edited > 0 ? CHANGED : { outcome: 'current' };
    // The user may have removed it since the pass began.
    if (untouched.length === 0 || !(await records.list()).some((each) => each.id === id))
      return untracked('This skill was removed');
    // Only unedited copies are passed on. With one edited and two untouched, the two are handed
    // over and the verdict is still `changed`.
    const left = await updateNativeCopies(this.#context, request, untouched);
    // Recorded after the copies: if writing them throws, the old hash remains and the next pass
    // tries again.
    await records.setUpstream([id], upstream);
    return edited + left > 0 ? CHANGED : { outcome: 'updated' };
  }

  #set(status: SkillUpdateStatus): void {
    this.#status = status;
    this.#publish(status);
  }
}

/**
 * Carries no data; `#updateRecord` tells it apart by class, so other errors reset the row of
 * unreachable sources.
 */
class SourceUnreachable extends Error {}

/** Fails so that the pass can tell a source that is down from a skill that is at fault. */
function reached<Value>(read: Promise<Value>): Promise<Value> {
  return read.catch((error: unknown) => {
    throw new SourceUnreachable(errorText(error) || 'The source could not be read', { cause: error });
  });
}

function untracked(detail: string): Verdict {
  return { outcome: 'untracked', detail };
}

/** An entry under the bare skill id is from before names held the source; it counts when only one publisher can be meant. */
function managedEntry(
  utilities: readonly Utility[],
  { source, skillId, scope, projectId }: SkillInstallRecord,
  records: readonly SkillInstallRecord[],
): Utility | undefined {
  // Scope and project must both match, so the same skill installed in another project is not
  // picked up.
  const inScope = utilities.filter((utility) => utility.scope.level === scope && projectIdOf(utility) === projectId);
  const named = (name: string) => inScope.find((utility) => skillTransportNames(utility).includes(name));
  // If `a/x` and `b/y` both have a managed `pdf` in this scope and project, neither may claim an
  // entry named just `pdf`.
  const isOnlyPublisher = records
    .filter((each) => each.manager === 'tdl' && each.skillId === skillId)
    .every((each) => each.scope !== scope || each.projectId !== projectId || sameSkillSource(each.source, source));
  return named(marketSkillName(source, skillId)) ?? (isOnlyPublisher ? named(skillId) : undefined);
}
