/*
 * Keeps assistants and the history of their knowledge in the database, and ties threads to them by
 * `assistantId`. Updates are computed by `patchedAssistant` from the stored row; creation and the
 * icon, pin and order changes go through `#write`. Threads are listed straight from their rows,
 * but created, changed and deleted through the thread manager. An update that starts the clock
 * secures a task first, then reads the row again before it saves. Deletion goes from threads to
 * row to folders, so a failing thread leaves the assistant there for another try.
 */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  ASSISTANT_PLACEHOLDER_NAME,
  assistantFirstKnowledgeSave,
  assistantIsBuiltin,
  assistantKnowledgeComplete,
  ORVO_ASSISTANT_ID,
  taskIsRegular,
} from '../../lib/assistants/assistant.ts';
import { modelSelectionFromThreadSettings } from '../../lib/assistants/thread-settings.ts';
import { sortAssistants } from '../../lib/assistants/order.ts';
import { generateId } from '../../lib/ids.ts';
import type {
  Assistant,
  AssistantDeletionSummary,
  AssistantKnowledgeRevision,
  AssistantPatch,
  CreateAssistantInput,
} from '../../lib/types/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../lib/types/thread.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { CustomIconImage } from '../../lib/workspace/custom-icon.ts';
import { pickRandomColor } from '../../lib/workspace/project-colors.ts';
import { isAssistantRunThread, isAssistantSetupThread } from '../../lib/workspace/thread-roles.ts';
import { CrossProcessMutex } from '../base/cross-process-mutex.ts';
import { type Log, Logger } from '../base/logger.ts';
import type { Database } from '../database/database.ts';
import { AssistantKnowledgeRevisionRepo } from '../database/repositories/assistant-knowledge-revision-repo.ts';
import { AssistantRepo } from '../database/repositories/assistant-repo.ts';
import { AssistantTaskRepo } from '../database/repositories/assistant-task-repo.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { readIconDataUrl, removeIconFile, storeCustomIconFile } from '../projects/project-icon-files.ts';
import type { ThreadManager } from '../threads/thread-manager.ts';
import { assistantThreadWorkspaceDirectory, copyWorkspace } from '../threads/thread-workspaces.ts';
import { ASSISTANT_REPORTS_DIRECTORY } from './runs/assistant-report-service.ts';

/**
 * `now` and `log` fall back to `Date.now` and `Logger`. `announceThread` is told of the first task
 * that `ensureTask` creates, since no caller asked for that thread and none gets it back.
 */
interface AssistantManagerOptions {
  database: Database;
  threadManager: Pick<ThreadManager, 'findThread' | 'createThread' | 'updateThread' | 'deleteThread'>;
  announceThread?: (thread: Thread) => void;
  configRoot: string;
  now?: () => number;
  log?: Log;
}

/**
 * Both extras are read in `#writeNew`. An `AssistantManager` update takes neither: a pin changes
 * through `setPinned`, and `builtin` is set at creation.
 */
export interface NewAssistantInput extends CreateAssistantInput {
  pinned?: boolean;
  builtin?: true;
}

/** What a task is called whose owner has not said what it does. */
const FIRST_TASK = 'Everyday work';

/**
 * Where the cause is left out, `#recordRevision` picks `edit` or `setup` by whether there was
 * knowledge before.
 */
type RevisionSource = Partial<Pick<AssistantKnowledgeRevision, 'cause' | 'label'>>;

/** The folder of an assistant's own files, below the configuration root. */
export const assistantFolder = (assistantId: string): string => join('assistants', assistantId);

/** The one way to create, change and delete assistants, and to group threads under them. */
export class AssistantManager {
  /**
   * Public because the scheduler and the creation of run threads work on the same repository.
   */
  readonly tasks: AssistantTaskRepo;
  readonly #repo: AssistantRepo;
  readonly #revisions: AssistantKnowledgeRevisionRepo;
  /**
   * For reading alone. Changes to threads go through the thread manager.
   */
  readonly #threadRows: ThreadRepo;
  readonly #options: AssistantManagerOptions;

  constructor(options: AssistantManagerOptions) {
    const { database } = options;
    this.#options = options;
    this.tasks = new AssistantTaskRepo(database);
    this.#repo = new AssistantRepo(database);
    this.#revisions = new AssistantKnowledgeRevisionRepo(database);
    this.#threadRows = new ThreadRepo(database);
  }

  // Assistants

  createAssistant(input: NewAssistantInput): Assistant {
    return this.#writeNew(generateId(), input);
  }

  /** Makes an assistant with its first conversation. A failure leaves neither, and so nothing in the way of another try. */
  async createWithConversation(
    input: NewAssistantInput,
    open: (assistant: Assistant) => Promise<Thread>,
  ): Promise<{ assistant: Assistant; thread: Thread }> {
    // The row exists before `open` runs, so the conversation can be created with the id of a
    // stored assistant.
    const assistant = this.createAssistant(input);
    try {
      return { assistant, thread: await open(assistant) };
    } catch (error) {
      // Also takes along threads that `open` had already given to the assistant before it failed.
      // The caller still gets the error of `open` once this cleanup has succeeded.
      await this.deleteAssistant(assistant.id);
      throw error;
    }
  }

  /** An existing one is left as it is, with all that the user changed. */
  ensureBuiltinAssistant(seed: NewAssistantInput): { created: boolean } {
    // The fixed id makes this repeatable at each start: the first call writes the seed, a later
    // one finds the row and ignores the seed.
    if (this.#repo.get(ORVO_ASSISTANT_ID)) return { created: false };
    this.#writeNew(ORVO_ASSISTANT_ID, seed);
    return { created: true };
  }

  getAssistant(id: string): Assistant | undefined {
    return this.#repo.get(id);
  }

  /** The unarchived ones, as the user sees them. */
  listAssistants(): Assistant[] {
    return sortAssistants(this.#repo.list());
  }

  /**
   * Same order as `listAssistants`, but the rows are awaited instead of read synchronously.
   */
  async listAssistantsViaWorker(): Promise<Assistant[]> {
    return sortAssistants(await this.#repo.listViaWorker());
  }

  /** A clock that starts with the change gets a task to run: without one it would pass in silence. */
  async updateAssistant(id: string, patch: AssistantPatch, source: RevisionSource = {}): Promise<Assistant> {
    // An unknown id fails here, before a task is created for it.
    const before = this.#require(id);
    // A trial run of the patch that is not saved. It shows whether the result would be on a clock,
    // which has to be known before the task is made.
    const planned = patchedAssistant(before, patch, this.#now());
    // A schedule in the patch counts even when it equals the stored one. The comparison of times
    // catches the other starts, such as the end of a pause. Switching the clock off changes that
    // time too, but then `planned.schedule` is null and the next condition stops it.
    const startsClock = Boolean(patch.schedule) || planned.scheduleUpdatedAt !== before.scheduleUpdatedAt;
    if (startsClock && planned.schedule && !planned.paused && assistantKnowledgeComplete(planned))
      await this.ensureTask(planned);
    // Creating the task takes time, and the row may have changed or gone meanwhile. Applying the
    // patch to a fresh copy keeps such changes; saving `planned` would overwrite them. No await
    // lies between this read and the write.
    const stored = this.#require(id);
    const updated = patchedAssistant(stored, patch, this.#now());
    this.#repo.upsert(updated);
    // Compared with the stored text as it is, so a save that leaves the knowledge alone adds no
    // revision.
    if (updated.knowledge !== stored.knowledge) this.#recordRevision(stored, updated, source);
    return updated;
  }

  /** The newest first, without their texts. */
  listKnowledgeRevisions(id: string): Promise<AssistantKnowledgeRevision[]> {
    return this.#revisions.listViaWorker(id);
  }

  getKnowledgeRevision(id: string, revisionId: string): Promise<AssistantKnowledgeRevision | null> {
    return this.#revisions.getViaWorker(id, revisionId);
  }

  /** An ordinary save of the old text: what was current stays in the history. */
  async restoreKnowledgeRevision(id: string, revisionId: string): Promise<Assistant> {
    // A revision that does not exist and one that comes without its text both end in the error
    // below. An empty text is a valid version and can be restored.
    const revision = await this.#revisions.getViaWorker(id, revisionId);
    if (revision?.knowledge === undefined) throw new Error(`Knowledge version not found: ${revisionId}`);
    // Restoring version 3 of 7 appends another revision labelled `Restored version 3`; versions 4
    // to 7 stay. If the text equals the current one, nothing is appended.
    const source = { cause: 'restore', label: `Restored version ${revision.sequence}` } as const;
    return this.updateAssistant(id, { knowledge: revision.knowledge }, source);
  }

  async setIcon(id: string, image: CustomIconImage): Promise<Assistant> {
    // Checked before the file is stored, so an unknown id leaves no image behind.
    this.#require(id);
    const icon = await storeCustomIconFile(this.#folder(id), image);
    return this.#replaceIcon(id, icon);
  }

  clearIcon(id: string): Promise<Assistant> {
    return this.#replaceIcon(id, undefined);
  }

  async getIconDataUrl(id: string): Promise<string | null> {
    // Null stands for an unknown assistant, one without an icon, and an icon file that yields no
    // data.
    const icon = (await this.#repo.getViaWorker(id))?.icon;
    return (icon && (await readIconDataUrl(this.#folder(id), icon))) || null;
  }

  setPinned(id: string, pinned: boolean): Assistant {
    const stored = this.#require(id);
    // The builtin assistant comes back unchanged and unwritten, with no error, so a caller must
    // look at the result to see whether the pin took effect.
    if (assistantIsBuiltin(stored)) return stored;
    const now = this.#now();
    return this.#write({ ...stored, pinned, pinnedAt: pinned ? now : undefined, updatedAt: now });
  }

  /** From the top down. A position is no content, so the time of the last change stays. */
  reorderAssistants(orderedIds: readonly string[]): Assistant[] {
    // The position in the given list becomes the sort key. Unknown ids are left out of the result
    // but still use up their number: for a, x, b with x unknown, a gets 0 and b gets 2. The
    // builtin one keeps its stored key. Assistants that are not in the list are not touched.
    return orderedIds.flatMap((id, sortOrder) => {
      const stored = this.#repo.get(id);
      if (!stored) return [];
      return assistantIsBuiltin(stored) ? stored : this.#write({ ...stored, sortOrder });
    });
  }

  /** With all its threads and files. One that fails on a thread can be tried again. */
  async deleteAssistant(id: string): Promise<AssistantDeletionSummary> {
    // A missing row is no error: threads and folders that an earlier attempt left behind are still
    // removed.
    const stored = this.#repo.get(id);
    if (stored && assistantIsBuiltin(stored))
      throw new Error(`${stored.name} is part of Reroruv and cannot be deleted`);
    // Keyed by id, so a thread that turns up in both rounds counts once.
    const removed = new Map<string, Thread>();
    // A task takes its runs along; the second round finds runs of other tasks, and what was made meanwhile.
    for (const isRoot of [(thread: Thread) => !isAssistantRunThread(thread), () => true]) {
      // Listed anew in each round, because deleting a task in the first one may have removed runs
      // and others may have appeared.
      for (const thread of this.#allAssistantThreads(id)) {
        // Noted before the removal and also for runs that the first round skips. Otherwise runs
        // that vanish together with their task would be missing from the counts.
        removed.set(thread.id, thread);
        if (isRoot(thread)) await this.#removeThread(thread);
      }
    }
    // Reached only when no thread removal has thrown. While the row is there, the user still sees
    // the assistant and can delete it again.
    this.#repo.delete(id);
    const threads = [...removed.values()];
    return {
      removedThreadIds: [...removed.keys()],
      taskCount: threads.filter((thread) => !isAssistantRunThread(thread) && !isAssistantSetupThread(thread)).length,
      runCount: threads.filter(isAssistantRunThread).length,
      artifactsRemoved: await this.#removeArtifacts(id),
    };
  }

  // Their threads

  findThread(threadId: string): Thread | undefined {
    return this.#options.threadManager.findThread(threadId);
  }

  /** In which the assistant's instructions are written. */
  knowledgeThread(id: string): Thread | undefined {
    // Archived threads are searched too, or a hidden knowledge thread could not be found and shown
    // again.
    return this.#allAssistantThreads(id).find(isAssistantSetupThread);
  }

  /** It stays pinned, so that it never makes room for another thread. */
  setKnowledgeHidden(id: string, hidden: boolean): Promise<Thread> {
    // Hiding is archiving: true archives the thread, false brings it back.
    const thread = this.knowledgeThread(id);
    if (!thread) throw new Error(`Assistant has no knowledge thread: ${id}`);
    return this.#options.threadManager.updateThread(thread.projectId, thread.id, { archived: hidden });
  }

  /** Together with what its runs may need: each assistant has a folder of its own, which is deleted with it. */
  async assignTask(threadId: string, assistantId: string | null): Promise<Thread> {
    // A setup thread without an owner may be given one, and naming its present owner again is
    // allowed. Taking it from its owner is refused, also with null.
    const thread = this.#requireThread(threadId);
    if (isAssistantSetupThread(thread) && thread.assistantId && thread.assistantId !== assistantId)
      throw new Error(
        'The Getting started thread writes the instructions of the assistant it belongs to, so it cannot be moved to another assistant',
      );
    // Each owner has its own directory for the thread, and no owner counts as one of the cases.
    // The files are copied before the thread changes hands, so a failed copy leaves the thread
    // with its old owner.
    const [from, to] = [thread.assistantId, assistantId ?? undefined].map((owner) =>
      assistantThreadWorkspaceDirectory(threadId, owner),
    );
    // One that is bound to a project has its files there.
    if (!thread.boundScope) await copyWorkspace(this.#options.configRoot, from, to, [ASSISTANT_REPORTS_DIRECTORY]);
    // The clock is reset only when the owner really changes. A missing owner and null count as
    // equal, so assigning null to a free thread keeps its `lastRunAt`.
    return this.#options.threadManager.updateThread(thread.projectId, threadId, {
      assistantId,
      ...(assistantId !== (thread.assistantId ?? null) && this.#freshClock(thread)),
    });
  }

  /**
   * An unknown thread belongs to nobody, so the answer is false rather than an error.
   */
  threadAuthoringBelongsTo(threadId: string, assistantId: string): boolean {
    return this.findThread(threadId)?.assistantId === assistantId;
  }

  /** Whatever their kind, archived ones included. */
  #allAssistantThreads(id: string): Thread[] {
    // Reads the whole assistant space and filters in memory, so the cost grows with the threads of
    // all assistants together.
    return this.#threadRows
      .listByProject(ASSISTANT_SPACE_ID, { includeArchived: true })
      .filter(({ assistantId }) => assistantId === id);
  }

  /** Gives an assistant something to do by itself, unless it has that. Two windows may ask at the same moment. */
  async ensureTask(assistant: Assistant): Promise<void> {
    // A function rather than a value, because the question is asked twice: once without the lock,
    // which spares the usual case the wait, and once while holding it.
    const hasTask = (): boolean => this.tasks.list(assistant.id).some(taskIsRegular);
    if (hasTask()) return;
    // The lock is per assistant and lies below the configuration root that the windows share. The
    // second window waits, then finds the task of the first and adds none.
    const release = await new CrossProcessMutex(`assistant-task-${assistant.id}`, this.#options.configRoot).acquire();
    try {
      if (!hasTask()) await this.#addFirstTask(assistant);
    } finally {
      await release();
    }
  }

  async #addFirstTask({ id, scheduleName, agents }: Assistant): Promise<void> {
    // The assistant's own primary agent goes first, then the model used in its knowledge thread.
    // If neither gives one, the task is created with an empty provider id and no settings.
    const model = agents?.primary ?? modelSelectionFromThreadSettings(this.knowledgeThread(id)?.settings);
    const task = await this.#options.threadManager.createThread({
      projectId: ASSISTANT_SPACE_ID,
      providerId: model?.providerId ?? '',
      title: scheduleName ?? FIRST_TASK,
      titleSource: 'manual',
      assistantId: id,
      ...(model && { settings: { permissionLevel: 'auto_review', ...model } }),
    });
    this.#options.announceThread?.(task);
  }

  /** Null lets the task follow its assistant again. */
  async setTaskScheduled(taskId: string, scheduled: boolean | null): Promise<Thread> {
    const task = this.#requireThread(taskId);
    // The clock restarts only on the way out of an explicit false, to true or to null. A task
    // switched off at 8 and on again at 12 does not owe the slots in between. One that already
    // followed its assistant keeps its `lastRunAt` when set to true.
    return this.#options.threadManager.updateThread(task.projectId, taskId, {
      scheduled,
      ...(task.scheduled === false && scheduled !== false && this.#freshClock(task)),
    });
  }

  async markTaskRunSuccess(taskId: string, at: number): Promise<Thread | undefined> {
    // The task may have been deleted while its run was going on. Then there is nothing to record
    // and the result is undefined.
    const task = this.findThread(taskId);
    return task && this.#options.threadManager.updateThread(task.projectId, taskId, { lastSuccessAt: at });
  }

  /** Slots from before a task was put on the clock were never missed. */
  #freshClock({ lastRunAt = 0 }: Thread): Pick<Thread, 'lastRunAt'> {
    // Never moves the time back: with a last run at 500 and now 900 the result is 900, with a last
    // run at 1000 it stays 1000. A task that has not run counts from 0 and so gets the present.
    return { lastRunAt: Math.max(lastRunAt, this.#now()) };
  }

  #writeNew(id: string, input: NewAssistantInput): Assistant {
    const now = this.#now();
    // Without a word from the caller an assistant is scheduled but has no schedule yet.
    // `scheduleUpdatedAt` stays unset until there is one.
    const { scheduled = true, schedule = null, knowledge = '' } = input;
    // With `scheduled` false, a schedule or schedule name in the input is dropped. A blank name
    // becomes the placeholder. One `now` serves all times of the row, so they agree with each
    // other and with the first revision.
    const assistant = this.#write({
      id,
      name: input.name.trim() || ASSISTANT_PLACEHOLDER_NAME,
      description: trimmed(input.description),
      scheduled,
      scheduleName: scheduled ? trimmed(input.scheduleName) : undefined,
      schedule: scheduled ? schedule : null,
      scheduleUpdatedAt: scheduled && schedule ? now : undefined,
      color: input.color ?? pickRandomColor(),
      iconType: input.iconType,
      knowledge,
      knowledgeUpdatedAt: knowledge === '' ? undefined : now,
      connections: input.connections ?? [],
      delivery: input.delivery,
      priority: input.priority,
      agents: input.agents,
      execution: input.execution,
      paused: input.paused ?? false,
      pinned: input.pinned ?? false,
      pinnedAt: input.pinned ? now : undefined,
      sortOrder: this.#repo.topOrderKey() ?? now,
      builtin: input.builtin,
      createdAt: now,
      updatedAt: now,
    });
    // Blank knowledge starts no history. The first real text is then recorded by
    // `#recordRevision`, as `setup`.
    if (knowledge.trim() !== '')
      this.#revisions.append({ id: generateId(), assistantId: id, knowledge, cause: 'setup', createdAt: now });
    return assistant;
  }

  #recordRevision(stored: Assistant, { id, knowledge, updatedAt }: Assistant, source: RevisionSource): void {
    // Decided by the old text, not the new one: filling in blank knowledge is a setup, changing
    // existing text is an edit.
    const hadKnowledge = stored.knowledge.trim() !== '';
    // Knowledge without a history would be lost by this save, so the old text is appended first
    // under its own date. With stored text A, no revisions and new text B, the history ends up as
    // A (`setup`), then B (`edit`).
    if (hadKnowledge && this.#revisions.count(id) === 0)
      this.#revisions.append({
        id: generateId(),
        assistantId: id,
        knowledge: stored.knowledge,
        cause: 'setup',
        label: 'Kept from before this history was recorded',
        createdAt: stored.knowledgeUpdatedAt ?? stored.createdAt,
      });
    this.#revisions.append({
      id: generateId(),
      assistantId: id,
      knowledge,
      cause: source.cause ?? (hadKnowledge ? 'edit' : 'setup'),
      label: source.label,
      createdAt: updatedAt,
    });
  }

  /** The record names the new file first: a file that stays behind goes with the assistant. */
  async #replaceIcon(id: string, icon: string | undefined): Promise<Assistant> {
    // Read here and not handed in by `setIcon`, whose copy would date from before the image was
    // stored.
    const stored = this.#require(id);
    const updated = this.#write({ ...stored, icon, updatedAt: this.#now() });
    // The record no longer names the old file at this point, so a failed removal is ignored and
    // the change still counts as done.
    if (stored.icon) await removeIconFile(this.#folder(id), stored.icon).catch(() => undefined);
    return updated;
  }

  async #removeThread({ projectId, id }: Thread): Promise<void> {
    // The list was made before the loop began, and an earlier deletion in it may have taken this
    // thread along.
    if (!this.findThread(id)) return;
    try {
      // Setup threads are among those removed, hence the explicit permission. If the call fails
      // but the thread is gone, the goal is reached; otherwise the error goes up and stops
      // `deleteAssistant` before it deletes the row.
      await this.#options.threadManager.deleteThread(projectId, id, { allowAssistantSetupThread: true });
    } catch (error) {
      // Another deletion may have taken it along.
      if (this.findThread(id)) throw error;
    }
  }

  async #removeArtifacts(id: string): Promise<boolean> {
    const { configRoot, log = Logger } = this.#options;
    // A failure in one folder does not keep the other from being tried. It is logged and turns the
    // result to false, since the row is already gone and throwing would hide the summary. A folder
    // that does not exist is no failure, because of `force`.
    let removed = true;
    for (const folder of [this.#folder(id), join(configRoot, assistantThreadWorkspaceDirectory('', id))]) {
      await rm(folder, { recursive: true, force: true }).catch((error: unknown) => {
        removed = false;
        log.error('Assistant artifact directory could not be removed', { assistantId: id, folder }, error);
      });
    }
    return removed;
  }

  #folder(id: string): string {
    return join(this.#options.configRoot, assistantFolder(id));
  }

  /**
   * Returns the very object that was stored, after `withoutAbsent`, so callers do not go on with
   * the raw input.
   */
  #write(assistant: { [Key in keyof Assistant]: Assistant[Key] | undefined } & Assistant): Assistant {
    const present = withoutAbsent<Assistant>(assistant);
    this.#repo.upsert(present);
    return present;
  }

  #require(id: string): Assistant {
    const assistant = this.#repo.get(id);
    if (!assistant) throw new Error(`Assistant not found: ${id}`);
    return assistant;
  }

  #requireThread(id: string): Thread {
    const thread = this.findThread(id);
    if (!thread) throw new Error(`Thread not found: ${id}`);
    return thread;
  }

  /**
   * The clock is looked up at each call, so one that is passed in can move between calls.
   */
  #now(): number {
    return (this.#options.now ?? Date.now)();
  }
}

/**
 * Works out the row after a patch without saving anything, which lets `updateAssistant` call it
 * once to plan and once to store. In general, undefined keeps the stored value and null clears an
 * optional one.
 */
function patchedAssistant(stored: Assistant, patch: AssistantPatch, now: number): Assistant {
  // Name and pause of the builtin assistant are fixed. A patch to them is ignored without an
  // error, while its other fields still apply.
  const isBuiltin = assistantIsBuiltin(stored);
  const scheduled = patch.scheduled ?? stored.scheduled;
  // Undefined and null differ here: the first keeps the schedule, the second removes it. Without
  // `scheduled` it is null in either case, so switching back on later needs a new schedule.
  const schedule = scheduled ? (patch.schedule === undefined ? stored.schedule : patch.schedule) : null;
  // An empty string replaces the knowledge; undefined keeps it.
  const knowledge = patch.knowledge ?? stored.knowledge;
  const paused = isBuiltin ? stored.paused : (patch.paused ?? stored.paused);
  // A pause is no absence either: what fell into it was not missed.
  const clockStarts =
    JSON.stringify(schedule) !== JSON.stringify(stored.schedule) ||
    assistantFirstKnowledgeSave(stored, { knowledge }) ||
    (stored.paused && !paused);
  // For texts that may be missing: undefined keeps the current one, while null or blank text
  // clears it.
  const text = (value: string | null | undefined, current: string | undefined) =>
    value === undefined ? current : trimmed(value);
  // Like `text` but without trimming. Only null clears, so values such as 0 or an empty string are
  // kept.
  const field = <T>(value: T | null | undefined, current: T | undefined): T | undefined =>
    value === undefined ? current : (value ?? undefined);
  // `scheduleUpdatedAt` moves only when the clock starts. Stored as 100, it stays 100 after a
  // change of colour at 900, but becomes 900 when a pause ends then. Schedules are compared by
  // content, so sending an equal one again moves nothing. A blank name in the patch keeps the old
  // name.
  return withoutAbsent<Assistant>({
    ...stored,
    name: isBuiltin ? stored.name : (trimmed(patch.name) ?? stored.name),
    description: text(patch.description, stored.description),
    scheduled,
    scheduleName: scheduled ? text(patch.scheduleName, stored.scheduleName) : undefined,
    schedule,
    scheduleUpdatedAt: !scheduled ? undefined : clockStarts ? now : stored.scheduleUpdatedAt,
    color: field(patch.color, stored.color),
    icon: field(patch.icon, stored.icon),
    iconType: field(patch.iconType, stored.iconType),
    customSvg: field(patch.customSvg, stored.customSvg),
    knowledge,
    knowledgeUpdatedAt: knowledge === stored.knowledge ? stored.knowledgeUpdatedAt : now,
    connections: patch.connections ?? stored.connections,
    delivery: field(patch.delivery, stored.delivery),
    priority: field(patch.priority, stored.priority),
    agents: patch.agents ?? stored.agents,
    execution: field(patch.execution, stored.execution),
    paused,
    updatedAt: now,
  });
}

/**
 * Blank text, null and undefined all become undefined, so callers can use `??` for their fallback.
 */
function trimmed(text: string | null | undefined): string | undefined {
  return text?.trim() || undefined;
}
