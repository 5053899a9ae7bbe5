/*
 * Registers the handlers behind the `assistant:` channels and passes their calls on to the
 * manager, the scheduler, the ledger and the run lists. Arguments arrive as unknown values, so
 * they go through a validator before they are passed on. Two follow-ups recur: broadcastChanged
 * once an assistant's record has changed, and scheduler.refreshSchedule once its schedule or its
 * tasks may have. Both come after the awaited change, so a change that fails triggers neither.
 */
import {
  ASSISTANT_SETUP_TITLE,
  assistantFirstKnowledgeSave,
  assistantKnowledgeComplete,
} from '../../lib/assistants/assistant.ts';
import { assistantPrimaryModel } from '../../lib/assistants/thread-settings.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../lib/types/thread.ts';
import {
  validateBoolean,
  validateBoundedInteger,
  validateEntityId,
  validateStringArray,
} from '../../lib/validation.ts';
import { validateCustomIconImage } from '../../lib/workspace/custom-icon.ts';
import { AgentMessageRepo } from '../database/repositories/agent-message-repo.ts';
import { validateCreateInput, validateTaskFlag, validateUpdateInput } from './assistant-input.ts';
import type { Assistants } from './assistants.ts';
import { offerStartAtLogin } from './login-offer.ts';
import { OpeningTurns } from './opening-turns.ts';

/**
 * Upper end of the limit that `assistant:listRuns` accepts; the lower end is 1, so a page must ask
 * for at least one run.
 */
const MOST_RUNS = 100_000;

const assistantId = (id: unknown): string => validateEntityId(id, 'Assistant ID');
const threadId = (id: unknown): string => validateEntityId(id, 'Thread ID');
/** Ids of ledgers hold a colon and a time. */
const runIds = (ids: unknown): string[] => validateStringArray(ids, 'Runs', 0, 300, 5_000);

/**
 * The four groups share no channel and no local state, so their order is free.
 */
export function serveAssistants(assistants: Assistants): void {
  serveRecords(assistants);
  serveKnowledge(assistants);
  serveTasks(assistants);
  serveRuns(assistants);
}

/**
 * The rest pattern builds a new object without `ipc`, holding only the own enumerable properties
 * of the original. Below, `core` means this copy.
 */
function serveRecords({ core: { ipc, ...core }, manager, scheduler, broadcastChanged }: Assistants): void {
  // Wraps the result of a manager call, so the broadcast goes out only after that call has
  // succeeded. It returns the assistant, which lets a handler announce and answer in one
  // expression.
  const changed = (assistant: Assistant): Assistant => {
    broadcastChanged();
    return assistant;
  };

  const messages = new AgentMessageRepo(core.database);
  ipc.handle('assistant:list', () => manager.listAssistantsViaWorker());
  ipc.handle('assistant:listPreviews', () => messages.latestAssistantPreviewsViaWorker(ASSISTANT_SPACE_ID));
  // A missing assistant is answered with null, not undefined.
  ipc.handle('assistant:get', (_event, id) => manager.getAssistant(assistantId(id)) ?? null);

  ipc.handle('assistant:create', async (_event, value) => {
    // Checked first, so that invalid input throws before a space, an assistant or a thread is
    // made.
    const input = validateCreateInput(value);
    // The setup thread below is created in ASSISTANT_SPACE_ID, so the space is ensured before it.
    await core.projectManager.ensureAssistantSpace();
    // The configured default is read only if the input names no primary model. Both can be absent;
    // the thread then gets an empty provider id and no settings.
    const model = assistantPrimaryModel(input) ?? (await core.storage.getConfig()).agentDefaults.seniorEngineer;
    // The thread needs the id of the new assistant, so it is made in a callback that receives this
    // id.
    const { assistant, thread } = await manager.createWithConversation(input, async ({ id }) => {
      const created = await core.threadManager.createThread({
        projectId: ASSISTANT_SPACE_ID,
        providerId: model?.providerId ?? '',
        title: ASSISTANT_SETUP_TITLE,
        titleSource: 'manual',
        assistantId: id,
        assistantGettingStarted: true,
        ...(model && { settings: { ...model, permissionLevel: 'auto_review' } }),
      });
      // The callback answers with the thread as setPinned returns it, not with `created`, which
      // was read before the pin.
      return core.threadManager.setPinned(ASSISTANT_SPACE_ID, created.id, true);
    });
    return { assistant: changed(assistant), knowledgeThread: thread };
  });

  ipc.handle('assistant:update', async (_event, givenId, value) => {
    const id = assistantId(givenId);
    // Read before the update, because the check for a first save of knowledge compares the two
    // states.
    const before = manager.getAssistant(id);
    // The thread id only serves the check below and is kept out of the patch that is stored.
    const { authoringThreadId, ...patch } = validateUpdateInput(value);
    // Applies only if the patch holds knowledge and also names a thread; a patch with just a new
    // name skips it.
    if (patch.knowledge !== undefined && authoringThreadId && !manager.threadAuthoringBelongsTo(authoringThreadId, id))
      throw new Error('This conversation does not belong to that assistant, so its instructions cannot be saved here');
    const updated = changed(await manager.updateAssistant(id, patch));
    // Runs after every update, not just after one of the schedule: saving the first instructions
    // can also start the clock.
    scheduler.refreshSchedule();
    // From now on it has work that its owner expects to run.
    if (before && assistantFirstKnowledgeSave(before, updated)) await offerStartAtLogin(core);
    return updated;
  });

  ipc.handle('assistant:delete', async (_event, givenId) => {
    const id = assistantId(givenId);
    // If the manager refuses, as it does for the built-in assistant, neither the broadcast nor the
    // hooks below run.
    const summary = await manager.deleteAssistant(id);
    broadcastChanged();
    // The hooks get only the id, since the record is already gone by now.
    await core.hooks.assistantDeleted.run(id);
    return summary;
  });

  ipc.handle('assistant:reorder', (_event, ids) => {
    const reordered = manager.reorderAssistants(validateStringArray(ids, 'Assistants', 0, 256, 5_000));
    broadcastChanged();
    return reordered;
  });
  ipc.handle('assistant:setPinned', (_event, id, pinned) =>
    changed(manager.setPinned(assistantId(id), validateBoolean(pinned, 'Pinned'))),
  );
  ipc.handle('assistant:setIcon', async (_event, id, image) =>
    changed(await manager.setIcon(assistantId(id), validateCustomIconImage(image))),
  );
  ipc.handle('assistant:clearIcon', async (_event, id) => changed(await manager.clearIcon(assistantId(id))));
  // Only reads, so nothing is announced.
  ipc.handle('assistant:getIcon', (_event, id) => manager.getIconDataUrl(assistantId(id)));
}

function serveKnowledge({ core, manager, authoring, scheduler, broadcastChanged }: Assistants): void {
  const { ipc, chatEngine } = core;
  const checkpoints = authoring.assistantAuthoringCheckpoints;
  // One instance serves the three channels that open a turn, so whatever it keeps is shared
  // between them.
  const openings = new OpeningTurns(manager, chatEngine);
  const revisionId = (id: unknown) => validateEntityId(id, 'Version ID');

  ipc.handle('assistant:listKnowledgeRevisions', (_event, id) => manager.listKnowledgeRevisions(assistantId(id)));
  ipc.handle('assistant:getKnowledgeRevision', (_event, id, revision) =>
    manager.getKnowledgeRevision(assistantId(id), revisionId(revision)),
  );
  ipc.handle('assistant:restoreKnowledgeRevision', async (_event, id, revision) => {
    const restored = await manager.restoreKnowledgeRevision(assistantId(id), revisionId(revision));
    // A restore changes the current instructions, so it needs the same two follow-ups as
    // `assistant:update`.
    broadcastChanged();
    scheduler.refreshSchedule();
    return restored;
  });
  ipc.handle('assistant:getKnowledgeThread', (_event, id) => manager.knowledgeThread(assistantId(id)) ?? null);
  ipc.handle('assistant:setKnowledgeHidden', (_event, id, hidden) =>
    manager.setKnowledgeHidden(assistantId(id), validateBoolean(hidden, 'Hidden')),
  );
  ipc.handle('assistant:readCheckpoint', (_event, id) => checkpoints.read(assistantId(id)));
  ipc.handle('assistant:startSetup', async (_event, givenId) => {
    const id = assistantId(givenId);
    // What an earlier interview agreed would be taken for settled in this one.
    await checkpoints.clear(id);
    // Sent between clearing and starting, so a page that now reads the checkpoint again finds the
    // old one gone.
    core.broadcast('assistant:checkpointChanged', id);
    await openings.startSetup(id);
  });
  ipc.handle('assistant:startScheduleSetup', (_event, id) => openings.startScheduleSetup(assistantId(id)));
  ipc.handle('assistant:postSetup', (_event, id) => openings.tellNextSteps(assistantId(id)));
}

function serveTasks({ core: { ipc }, manager, scheduler }: Assistants): void {
  // Generic, because it passes on one thread as well as a list of them.
  const rescheduled = <T>(changed: T): T => {
    scheduler.refreshSchedule();
    return changed;
  };

  // Without an id, the tasks of all assistants are asked for.
  ipc.handle('assistant:listTasks', (_event, id) =>
    manager.tasks.listViaWorker(id === undefined ? undefined : assistantId(id)),
  );
  // Null takes the thread away from its assistant; undefined is not treated as null and goes to
  // the id check.
  ipc.handle('assistant:assignTask', async (_event, thread, assistant) =>
    rescheduled(await manager.assignTask(threadId(thread), assistant === null ? null : assistantId(assistant))),
  );
  ipc.handle('assistant:setTaskScheduled', async (_event, thread, scheduled) =>
    rescheduled(await manager.setTaskScheduled(threadId(thread), validateTaskFlag(scheduled))),
  );
  ipc.handle('assistant:setTasksScheduled', async (_event, id, value) => {
    // Checked once, before the first task is touched.
    const scheduled = validateTaskFlag(value);
    const updated: Thread[] = [];
    // Work that was handed on is done once, whatever the others do.
    for (const task of manager.tasks.list(assistantId(id)).filter(({ dispatchOrigin }) => !dispatchOrigin))
      updated.push(await manager.setTaskScheduled(task.id, scheduled));
    // One refresh covers the whole batch. With three tasks of which one was handed on, two are
    // updated and returned.
    return rescheduled(updated);
  });
}

function serveRuns({ core: { ipc, threadCreation }, manager, scheduler, ledger, runLists }: Assistants): void {
  ipc.handle('assistant:runNow', async (_event, givenId) => {
    const assistant = manager.getAssistant(assistantId(givenId));
    // A run needs a task, so a complete assistant gets one first. An unknown or incomplete one
    // goes straight to the scheduler, which decides the answer.
    if (assistant && assistantKnowledgeComplete(assistant)) await manager.ensureTask(assistant);
    return scheduler.runNow(assistantId(givenId));
  });
  ipc.handle('assistant:runTaskNow', async (_event, givenId) => {
    const id = threadId(givenId);
    // The thread may still be in creation, so this waits before the list is searched.
    await threadCreation.awaitReady(id);
    const task = manager.tasks.list().find((thread) => thread.id === id);
    // Also thrown for a thread that exists but is not in the list of tasks.
    if (!task) throw new Error(`Thread not found: ${id}`);
    return scheduler.runTaskNow(task);
  });
  ipc.handle('assistant:listRuns', (_event, id, limit) =>
    manager.tasks.listRunsViaWorker(assistantId(id), validateBoundedInteger(limit, 'Limit', 1, MOST_RUNS)),
  );
  ipc.handle('assistant:hasRunsToday', (_event, id) => scheduler.hasRunsToday(assistantId(id)));
  ipc.handle('assistant:skipNextRun', (_event, id) => scheduler.skipNextRun(assistantId(id)));
  ipc.handle('assistant:skipRunsToday', (_event, id) => scheduler.skipRunsToday(assistantId(id)));
  // The single id is put in a list to pass the same check as the others; the fallback covers an
  // indexed read that may be undefined.
  ipc.handle('assistant:runMissed', (_event, id) => scheduler.runMissed(runIds([id])[0] ?? ''));
  ipc.handle('assistant:dismissMissedRuns', (_event, ids) => scheduler.dismissMissedRuns(runIds(ids)));

  ipc.handle('assistant:listMissedRuns', () => runLists.missed());
  ipc.handle('assistant:listSkippedRuns', () => runLists.skipped());
  ipc.handle('assistant:listBackgroundRuns', () => runLists.background());
  ipc.handle('assistant:acknowledgeBackgroundRuns', (_event, ids) => ledger.acknowledge(runIds(ids)));
}
