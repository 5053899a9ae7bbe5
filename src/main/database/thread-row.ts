/*
 * Maps a thread between its record and its row in `threads`. `COLUMNS` drives the writing side:
 * its keys give the column names and its functions the values, so the insert, the upsert and the
 * update of changed columns share one order. `rowToThread` is the way back and distrusts what it
 * reads: a value of the wrong type becomes absent or a default, and a JSON column passes through a
 * parser that checks its required fields. A new column therefore needs an entry in `COLUMNS` and a
 * line in `rowToThread`, or it is lost in one direction.
 */
import { storedSchedule } from '../../lib/assistants/schedule.ts';
import { THREAD_STATUSES } from '../../lib/workspace/thread-status.ts';
import { AUDIT_STATES, AUTHORED_WORK_KINDS, TITLE_SOURCES, WORK_LEFT } from '../../lib/types/thread.ts';
import type {
  AuthoredWorkKind,
  Thread,
  ThreadBoundScope,
  ThreadContextCredits,
  ThreadContextTokens,
  ThreadContextUsage,
  ThreadDispatchAuthor,
  ThreadDispatchOrigin,
  ThreadParkReason,
  ThreadRunBase,
  ThreadSettings,
} from '../../lib/types/thread.ts';
import type { Row, SqlValue, Statement } from '../../lib/types/database.ts';
import { isRecord } from '../../lib/validation.ts';
import type { UnknownRecord } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { storedJson } from './stored-json.ts';

/** Every column the upsert writes, in the table's order. `drafting` and `draft_json` belong to the draft write alone. */
const COLUMNS: Record<string, (thread: Thread) => SqlValue | undefined> = {
  id: (thread) => thread.id,
  project_id: (thread) => thread.projectId,
  provider_id: (thread) => thread.providerId,
  title: (thread) => thread.title,
  // `||` and not `??`, so an empty source is stored as 'default' too.
  title_source: (thread) => thread.titleSource || 'default',
  status: (thread) => thread.status,
  pinned: (thread) => flag(thread.pinned),
  // Written by an insert and by the update of changed columns; the upsert leaves it out through
  // `CONFLICT_RULES`.
  pinned_at: (thread) => thread.pinnedAt,
  bookmarked: (thread) => flag(thread.bookmarked),
  sort_order: (thread) => thread.sortOrder,
  scope_sort_order: (thread) => thread.scopeSortOrder,
  archived: (thread) => flag(thread.archived),
  read: (thread) => flag(thread.read),
  branch: (thread) => thread.branch,
  feature_slug: (thread) => thread.featureSlug,
  authored_work_kind: (thread) => thread.authoredWorkKind,
  // An absent list and an empty one both end as NULL.
  authored_work_kinds: (thread) => serializeAuthoredWorkKinds(thread.authoredWorkKinds ?? []),
  scope_bucket_id: (thread) => thread.scopeBucketId,
  // The scope is spread over three plain columns; without one all three become NULL, which also
  // clears a scope stored earlier.
  bound_scope_project_id: (thread) => thread.boundScope?.projectId,
  bound_scope_scope_id: (thread) => thread.boundScope?.scopeBucketId,
  bound_scope_home_project_id: (thread) => thread.boundScope?.homeProjectId,
  run_base: (thread) => json(thread.runBase),
  dispatch_origin: (thread) => json(thread.dispatchOrigin),
  park_reason: (thread) => json(thread.parkReason),
  settings: (thread) => json(thread.settings),
  context_usage: (thread) => json(thread.contextUsage),
  session_id: (thread) => thread.sessionId,
  session_harness_id: (thread) => thread.sessionHarnessId,
  session_account_id: (thread) => thread.sessionAccountId,
  turn_model: (thread) => json(thread.turnModel),
  lost_turns: (thread) => thread.lostTurns,
  free_waits: (thread) => thread.freeWaits,
  waits_for: (thread) => thread.waitsFor,
  dismissed_spec_id: (thread) => thread.dismissedSpecId,
  dismissed_spec_version: (thread) => thread.dismissedSpecVersion,
  audit_state: (thread) => thread.auditState,
  loop_iteration: (thread) => thread.loopIteration,
  active_audit_id: (thread) => thread.activeAuditId,
  active_audit_version: (thread) => thread.activeAuditVersion,
  assignment_id: (thread) => thread.assignmentId,
  assignment_role: (thread) => thread.assignmentRole,
  assignment_task_id: (thread) => thread.assignmentTaskId,
  coordinator_thread_id: (thread) => thread.coordinatorThreadId,
  achievement_role: (thread) => thread.achievementRole,
  achievement_goal: (thread) => thread.achievementGoal,
  auditor_thread_id: (thread) => thread.auditorThreadId,
  user_input_locked: (thread) => flag(thread.userInputLocked),
  engineering: (thread) => flag(thread.engineering),
  independent_audit: (thread) => flag(thread.independentAudit),
  independent_audit_initialized: (thread) => flag(thread.independentAuditInitialized),
  assistant_id: (thread) => thread.assistantId,
  assistant_icon_type: (thread) => thread.assistantIconType,
  assistant_icon: (thread) => thread.assistantIcon,
  schedule_override: (thread) => json(thread.scheduleOverride),
  // Three states: NULL for not set, 0 and 1 for a choice. `flag` alone would store an unset value
  // as 0 and lose the difference.
  scheduled: (thread) => (thread.scheduled === undefined ? null : flag(thread.scheduled)),
  last_run_at: (thread) => thread.lastRunAt,
  last_dispatched_at: (thread) => thread.lastDispatchedAt,
  last_success_at: (thread) => thread.lastSuccessAt,
  assistant_getting_started: (thread) => flag(thread.assistantGettingStarted),
  assistant_task_id: (thread) => thread.assistantTaskId,
  group_participants: (thread) => json(thread.groupParticipants),
  group_title: (thread) => thread.groupTitle,
  last_error: (thread) => thread.lastError,
  last_error_at: (thread) => thread.lastErrorAt,
  last_outcome: (thread) => thread.lastOutcome,
  created_at: (thread) => thread.createdAt,
  updated_at: (thread) => thread.updatedAt,
  last_activity: (thread) => thread.lastActivity,
  status_at: (thread) => thread.statusAt,
  working_directory: (thread) => thread.workingDirectory,
};

/**
 * `Object.keys` and `Object.values` walk `COLUMNS` in the same order, which is what keeps each
 * placeholder matched to its value.
 */
const COLUMN_NAMES = Object.keys(COLUMNS);

/**
 * How the upsert treats a column when the row exists. A column not named here takes the incoming
 * value, one with undefined is left untouched, and one with a text takes that expression.
 * `threads.` is the stored row and `excluded.` the incoming one. With a stored `last_activity` of
 * 100, an incoming 200 sets `sort_order` to NULL, while an incoming 100 keeps the order that came
 * with it.
 */
const CONFLICT_RULES: Record<string, string | undefined> = {
  id: undefined,
  // Only the pin and bookmark writes stamp it.
  pinned_at: undefined,
  // The meter has a guarded write of its own; a record may carry an older one.
  context_usage: 'coalesce(threads.context_usage, excluded.context_usage)',
  // New activity returns a dragged thread to its place by recency.
  sort_order: 'CASE WHEN excluded.last_activity > threads.last_activity THEN NULL ELSE excluded.sort_order END',
};

/** Fails when the id is taken. */
export const THREAD_INSERT_SQL = `INSERT INTO threads (${COLUMN_NAMES.join(', ')}) VALUES (${COLUMN_NAMES.map(() => '?').join(', ')})`;

/**
 * The `in` test separates a rule of undefined from no rule at all; a plain lookup would give
 * undefined for both and drop nearly every column from the update. So `title` yields `title =
 * excluded.title`, while `id` and `pinned_at` yield nothing.
 */
export const THREAD_UPSERT_SQL = `${THREAD_INSERT_SQL} ON CONFLICT(id) DO UPDATE SET ${COLUMN_NAMES.map((column) => [
  column,
  column in CONFLICT_RULES ? CONFLICT_RULES[column] : `excluded.${column}`,
])
  .filter(([, value]) => value !== undefined)
  .map(([column, value]) => `${column} = ${value}`)
  .join(', ')}`;

/** The values of `THREAD_INSERT_SQL` and `THREAD_UPSERT_SQL`. */
export function threadUpsertParams(thread: Thread): SqlValue[] {
  // An absent field becomes NULL, so an upsert with a partial record clears the columns it lacks,
  // save those with a rule. 0 and the empty string pass unchanged.
  return Object.values(COLUMNS).map((value) => value(thread) ?? null);
}

/**
 * Writes what an edit changed and nothing else: an archive, a scope's removal or a worker's activity may have written other
 * columns since the row was read. A thread that was deleted meanwhile stays deleted.
 */
export function threadUpdateStatement(stored: Thread, edited: Thread): Required<Statement> | undefined {
  // Both records go through the same conversion, so the comparison is between stored values: an
  // absent flag equals false, and objects are compared by their JSON text, where another order of
  // keys counts as a change.
  const before = threadUpsertParams(stored);
  // If only the title went from 'A' to 'B', this holds one entry, and the statement is `UPDATE
  // threads SET title = ? WHERE id = ?` with 'B' and the id. `CONFLICT_RULES` plays no part here,
  // so a changed `pinned_at` or `context_usage` is written as it stands.
  const changes = threadUpsertParams(edited).flatMap((value, index) =>
    value === before[index] ? [] : [{ column: COLUMN_NAMES[index], value }],
  );
  // An UPDATE with an empty SET list is not valid SQL; the caller gets undefined when there is
  // nothing to write.
  if (changes.length === 0) return undefined;
  // The id comes last because its placeholder stands behind those of the SET list.
  return {
    sql: `UPDATE threads SET ${changes.map(({ column }) => `${column} = ?`).join(', ')} WHERE id = ?`,
    params: [...changes.map(({ value }) => value), stored.id],
  };
}

/** Reads one whole row. Damaged JSON reads as an absent field, so that no row can break a list. */
export function rowToThread(row: Row): Thread {
  // Needs every column: a row without `scheduled` would read as false, since only NULL means
  // unset. An unknown status reads as 'created', and an unknown audit state as 'report_ready' if
  // the row names an active audit. NULL settings stay absent, whereas damaged ones become an empty
  // object. A missing `status_at` falls back to the last activity.
  return withoutAbsent<Thread>({
    id: String(row.id),
    projectId: String(row.project_id),
    providerId: textIn(row.provider_id) ?? '',
    title: textIn(row.title) ?? '',
    titleSource: oneOf(TITLE_SOURCES, row.title_source) ?? 'default',
    status: oneOf(THREAD_STATUSES, row.status) ?? 'created',
    pinned: row.pinned === 1,
    pinnedAt: numberIn(row.pinned_at),
    bookmarked: row.bookmarked === 1,
    sortOrder: numberIn(row.sort_order),
    scopeSortOrder: numberIn(row.scope_sort_order),
    archived: Boolean(row.archived),
    read: row.read === 1,
    branch: textIn(row.branch),
    featureSlug: textIn(row.feature_slug),
    authoredWorkKind: oneOf(AUTHORED_WORK_KINDS, row.authored_work_kind),
    authoredWorkKinds: filled(parseAuthoredWorkKinds(textIn(row.authored_work_kinds))),
    scopeBucketId: textIn(row.scope_bucket_id),
    boundScope: boundScopeFromRow(row),
    runBase: threadRunBaseFromRow(row),
    dispatchOrigin: threadDispatchOriginFromRow(row),
    parkReason: threadParkReasonFromRow(row),
    settings: row.settings === null ? undefined : sanitizeThreadSettings(storedJson(row.settings)),
    contextUsage: parseThreadContextUsage(storedJson(row.context_usage)),
    sessionId: textIn(row.session_id),
    sessionHarnessId: textIn(row.session_harness_id),
    sessionAccountId: textIn(row.session_account_id),
    turnModel: recordIn(storedJson(row.turn_model)),
    lostTurns: numberIn(row.lost_turns),
    freeWaits: numberIn(row.free_waits),
    waitsFor: oneOf(WORK_LEFT, row.waits_for),
    dismissedSpecId: textIn(row.dismissed_spec_id),
    dismissedSpecVersion: numberIn(row.dismissed_spec_version),
    auditState: oneOf(AUDIT_STATES, row.audit_state) ?? (row.active_audit_id ? 'report_ready' : undefined),
    loopIteration: numberIn(row.loop_iteration),
    activeAuditId: textIn(row.active_audit_id),
    activeAuditVersion: numberIn(row.active_audit_version),
    assignmentId: textIn(row.assignment_id),
    assignmentRole: oneOf(['coordinator', 'worker'], row.assignment_role),
    assignmentTaskId: textIn(row.assignment_task_id),
    coordinatorThreadId: textIn(row.coordinator_thread_id),
    achievementRole: oneOf(['coordinator', 'auditor'], row.achievement_role),
    achievementGoal: textIn(row.achievement_goal),
    auditorThreadId: textIn(row.auditor_thread_id),
    userInputLocked: row.user_input_locked === 1,
    engineering: row.engineering === 1,
    independentAudit: row.independent_audit === 1,
    independentAuditInitialized: row.independent_audit_initialized === 1,
    assistantId: textIn(row.assistant_id),
    assistantIconType: textIn(row.assistant_icon_type),
    assistantIcon: textIn(row.assistant_icon),
    scheduleOverride: storedSchedule(storedJson(row.schedule_override)),
    scheduled: row.scheduled === null ? undefined : row.scheduled === 1,
    lastRunAt: numberIn(row.last_run_at),
    lastDispatchedAt: numberIn(row.last_dispatched_at),
    lastSuccessAt: numberIn(row.last_success_at),
    assistantGettingStarted: row.assistant_getting_started === 1 || undefined,
    assistantTaskId: textIn(row.assistant_task_id),
    groupParticipants: parseTexts(row.group_participants),
    groupTitle: textIn(row.group_title),
    lastError: textIn(row.last_error),
    lastErrorAt: numberIn(row.last_error_at),
    lastOutcome: oneOf(['completed', 'failed', 'parked'], row.last_outcome),
    drafting: row.drafting === 1 || undefined,
    draftJson: textIn(row.draft_json),
    createdAt: Number(row.created_at),
    updatedAt: Number(row.updated_at),
    lastActivity: Number(row.last_activity),
    statusAt: numberIn(row.status_at) ?? Number(row.last_activity),
    workingDirectory: textIn(row.working_directory) ?? '',
  });
}

/** The settings without the key of an era that is gone; anything but a plain record reads as no settings at all. */
export function sanitizeThreadSettings(value: unknown): ThreadSettings {
  if (!isRecord(value)) return {};
  // The rest pattern makes a shallow copy, so the value passed in keeps its key. The other
  // settings pass without a check of their types.
  const { engineeringMode: _removed, ...settings } = value;
  return settings;
}

/**
 * All four fields or nothing. Other keys in the JSON are not carried over, so they vanish when the
 * thread is next written whole.
 */
export function threadRunBaseFromRow(row: Row): ThreadRunBase | undefined {
  const value = recordIn(storedJson(row.run_base));
  // The empty object lets an absent or damaged column fall through to the checks below, where
  // destructuring undefined would throw.
  const { sha, projectId, scopeBucketId, recordedAt } = value ?? {};
  if (!isText(sha) || !isText(projectId) || !isText(scopeBucketId) || !isNumber(recordedAt)) return undefined;
  return { sha, projectId, scopeBucketId, recordedAt };
}

/**
 * All or nothing, like the run base. Only the type is checked, so a category unknown to the
 * program still comes through.
 */
export function threadParkReasonFromRow(row: Row): ThreadParkReason | undefined {
  const { category, message, projectId, scopeBucketId } = recordIn(storedJson(row.park_reason)) ?? {};
  if (!isText(category) || !isText(message) || !isText(projectId) || !isText(scopeBucketId)) return undefined;
  return { category, message, projectId, scopeBucketId };
}

/**
 * The initiator's two ids and the time are required; the assistant's fields and the author may
 * each be missing without costing the origin.
 */
export function threadDispatchOriginFromRow(row: Row): ThreadDispatchOrigin | undefined {
  const value = recordIn(storedJson(row.dispatch_origin)) ?? {};
  const { initiatorProjectId, initiatorThreadId, at } = value;
  if (!isText(initiatorProjectId) || !isText(initiatorThreadId) || !isNumber(at)) return undefined;
  return withoutAbsent<ThreadDispatchOrigin>({
    initiatorProjectId,
    initiatorThreadId,
    at,
    assistantId: textIn(value.assistantId),
    assistantName: textIn(value.assistantName),
    author: dispatchAuthor(value.author),
  });
}

/**
 * An author without an id or a name is dropped whole, while a damaged icon or color only drops
 * itself.
 */
function dispatchAuthor(value: unknown): ThreadDispatchAuthor | undefined {
  if (!isRecord(value) || !isText(value.assistantId) || !isText(value.name)) return undefined;
  return withoutAbsent<ThreadDispatchAuthor>({
    assistantId: value.assistantId,
    name: value.name,
    icon: textIn(value.icon),
    iconType: textIn(value.iconType),
    customSvg: textIn(value.customSvg),
    color: textIn(value.color),
  });
}

/**
 * Reads the three plain columns that `COLUMNS` fills from the bound scope. The home project is
 * optional.
 */
function boundScopeFromRow(row: Row): ThreadBoundScope | undefined {
  const projectId = textIn(row.bound_scope_project_id);
  const scopeBucketId = textIn(row.bound_scope_scope_id);
  // Half a pair names no checkout.
  if (projectId === undefined || scopeBucketId === undefined) return undefined;
  return withoutAbsent<ThreadBoundScope>({
    projectId,
    scopeBucketId,
    homeProjectId: textIn(row.bound_scope_home_project_id),
  });
}

/** A context snapshot, or nothing: half a meter would mislead. */
export function parseThreadContextUsage(value: unknown): ThreadContextUsage | undefined {
  // Takes the parsed value, not its text. A cost of 0 is a valid snapshot; a missing cost is not.
  if (!isRecord(value)) return undefined;
  const { harnessId, providerId, costUsd } = value;
  if (!isText(harnessId) || !isText(providerId) || !isNumber(costUsd)) return undefined;
  const tokens = value.tokens === undefined ? undefined : contextTokens(value.tokens);
  // Tokens may be absent, but not broken: with five of the six counts present, `contextTokens`
  // returns undefined and the whole snapshot is refused, whereas a snapshot without the key is
  // kept.
  if (value.tokens !== undefined && !tokens) return undefined;
  return withoutAbsent<ThreadContextUsage>({
    harnessId,
    providerId,
    costUsd,
    tokens,
    contextUsed: numberIn(value.contextUsed),
    contextEstimated: value.contextEstimated === true || undefined,
    contextPercent: numberIn(value.contextPercent),
    contextWindow: numberIn(value.contextWindow),
    rateLimits: Array.isArray(value.rateLimits) ? value.rateLimits : [],
    credits: contextCredits(value.credits),
  });
}

/**
 * Requires all six counts as numbers, because a gap would otherwise pass for a smaller usage. 0 is
 * a count like any other.
 */
function contextTokens(value: unknown): ThreadContextTokens | undefined {
  if (!isRecord(value)) return undefined;
  const { input, output, reasoning, cacheRead, cacheWrite, total } = value;
  if (
    !isNumber(input) ||
    !isNumber(output) ||
    !isNumber(reasoning) ||
    !isNumber(cacheRead) ||
    !isNumber(cacheWrite) ||
    !isNumber(total)
  )
    return undefined;
  return { input, output, reasoning, cacheRead, cacheWrite, total };
}

/**
 * Each field stands alone here: one of the wrong type is left out and the others stay.
 */
function contextCredits(value: unknown): ThreadContextCredits | undefined {
  if (!isRecord(value)) return undefined;
  const credits = withoutAbsent<ThreadContextCredits>({
    balance: numberIn(value.balance),
    hasCredits: typeof value.hasCredits === 'boolean' ? value.hasCredits : undefined,
    unlimited: typeof value.unlimited === 'boolean' ? value.unlimited : undefined,
    planType: textIn(value.planType),
  });
  // An object in which no field was usable reads as no credits, so a caller never gets an empty
  // one.
  return Object.keys(credits).length > 0 ? credits : undefined;
}

/** The distinct known kinds in one fixed order, so that equal sets are equal texts. */
export function orderAuthoredWorkKinds(values: Iterable<string | null | undefined>): AuthoredWorkKind[] {
  // The set removes duplicates, and filtering the constant list gives its order and drops unknown
  // names and nulls. Reordering that constant changes the text stored for the same set.
  const present = new Set(values);
  return AUTHORED_WORK_KINDS.filter((kind) => present.has(kind));
}

/**
 * Splits at bare commas without trimming, so a name with a space beside it matches no kind and is
 * dropped. NULL gives an empty list.
 */
export function parseAuthoredWorkKinds(text: string | null | undefined): AuthoredWorkKind[] {
  return orderAuthoredWorkKinds(text?.split(',') ?? []);
}

/**
 * An empty list joins to an empty text, which `||` turns into NULL, so "no kinds" has one form in
 * the table.
 */
export function serializeAuthoredWorkKinds(kinds: readonly AuthoredWorkKind[]): string | null {
  return orderAuthoredWorkKinds(kinds).join(',') || null;
}

/**
 * Returns a new list and leaves the given one alone. Adding a kind that is already there gives the
 * same set.
 */
export function withAuthoredWorkKind(
  kinds: readonly AuthoredWorkKind[] | undefined,
  kind: AuthoredWorkKind,
): AuthoredWorkKind[] {
  return orderAuthoredWorkKinds([...(kinds ?? []), kind]);
}

const isText = (value: unknown): value is string => typeof value === 'string';
const isNumber = (value: unknown): value is number => typeof value === 'number';
/**
 * Nothing is converted: a number in a text column reads as absent, and so does the text '5' in
 * `numberIn`.
 */
const textIn = (value: unknown): string | undefined => (isText(value) ? value : undefined);
const numberIn = (value: unknown): number | undefined => (isNumber(value) ? value : undefined);
const recordIn = (value: unknown): UnknownRecord | undefined => (isRecord(value) ? value : undefined);
/**
 * Absent and false both become 0 and cannot be told apart afterwards.
 */
const flag = (value: boolean | undefined): number => (value ? 1 : 0);
/**
 * An absent object becomes a real NULL; an empty one is stored as `{}`.
 */
const json = (value: object | undefined): string | null => (value === undefined ? null : JSON.stringify(value));
const filled = <T>(list: T[]): T[] | undefined => (list.length > 0 ? list : undefined);

/**
 * Returns the matching member of the list, which gives the narrow type without a cast. The `const`
 * parameter keeps inline lists such as 'coordinator' and 'worker' as literal types.
 */
function oneOf<const T extends string>(allowed: readonly T[], value: unknown): T | undefined {
  return allowed.find((candidate) => candidate === value);
}

/**
 * Drops single entries that are not text and keeps the rest. An empty list stays an empty list
 * here, unlike one passed through `filled`.
 */
function parseTexts(value: unknown): string[] | undefined {
  const list = storedJson(value);
  return Array.isArray(list) ? list.filter(isText) : undefined;
}
