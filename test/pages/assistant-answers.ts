/*
 * Answers the assistant channels of the page tests from plain objects in memory, through a record
 * that maps channel names to functions. The handlers share `world`: assistants sit in
 * `world.assistants`, while tasks, runs and setup talks are threads in `world.threads`, told apart
 * by their fields. Edits of an existing assistant go through `change`, which writes in place and
 * then emits the new list. New runs come from `addRun`, which adds a thread that points back to
 * its task. Several channels give fixed answers and touch no state.
 */
import { taskIsRegular } from '../../src/lib/assistants/assistant.ts';
import type { Assistant } from '../../src/lib/types/assistant.ts';
import { makeAssistant } from './assistant-fixtures.ts';
import { makeThread } from './fixtures.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/** Assistants, in the page's own memory. */
export function assistantAnswers(standIn: StandIn): Handlers {
  const { world } = standIn;
  const { assistants } = world;
  // An unknown id throws, so the edits that go through `change` fail before they write or emit
  // anything.
  const find = (id: string): Assistant => {
    const assistant = assistants.list.find((each) => each.id === id);
    if (!assistant) throw new Error(`Assistant not found: ${id}`);
    return assistant;
  };
  // Writes into the object that is in the list, so later reads see the edit without a second
  // store. `Object.assign` also copies keys whose value is undefined: `assistant:update` turns
  // null into undefined, and that is how a patch empties a field. `knowledgeUpdatedAt` moves only
  // with a non-empty `knowledge`.
  const change = (id: string, fields: Partial<Assistant>): Assistant => {
    const updatedAt = Date.now();
    const assistant = Object.assign(find(id), fields, {
      updatedAt,
      ...(fields.knowledge && { knowledgeUpdatedAt: updatedAt }),
    });
    // The listener gets a copy, because the next edit changes the same objects again and would
    // otherwise reach into a list already sent.
    standIn.emit('assistant:changed', structuredClone(assistants.list));
    return assistant;
  };
  // A task is an assistant's thread that is neither a run (it would have `assistantTaskId`) nor
  // the setup talk. Without an id the tasks of all assistants are returned.
  const tasks = (id?: string) =>
    world.threads.filter(
      ({ projectId, assistantId, assistantTaskId, assistantGettingStarted }) =>
        projectId === 'assistant' && !assistantTaskId && !assistantGettingStarted && (!id || assistantId === id),
    );
  // The run takes its assistant from the task, since `assistant:listRuns` filters by assistant and
  // would miss a run without one. An unknown task still gives a run, but one that belongs to
  // nobody.
  const addRun = (taskId: string) => {
    const task = world.threads.find(({ id }) => id === taskId);
    const run = makeThread('assistant', `run-${world.threads.length}`, 'Run', 'executing', 0, {
      ...(task?.assistantId && { assistantId: task.assistantId }),
      assistantTaskId: taskId,
    });
    world.threads.push(run);
    return run;
  };
  const dispatched = () => world.threads.filter(({ id }) => id === 'run-1');
  return {
    'orchestration:initiators': () => dispatched().map(() => ({ threadId: 'orvo', count: 1 })),
    'orchestration:dispatches': dispatched,
    'assistant:list': () => assistants.list,
    'assistant:listPreviews': () => [{ assistantId: 'notes', role: 'assistant', text: 'All sent.', at: 1 }],
    'assistant:listSkippedRuns': () => assistants.skipped,
    'assistant:listTasks': tasks,
    'assistant:listRuns': (id, limit) => ({
      runs: world.threads
        .filter(({ assistantId, assistantTaskId }) => assistantId === id && assistantTaskId)
        .slice(0, limit)
        .map((thread) => ({ thread, answer: assistants.answers[thread.id] ?? '' })),
      deleted: 12,
    }),
    'assistant:create': ({ name, description }) => {
      // Counted before the push: with five assistants in the list the new one becomes
      // `assistant-5`.
      const id = `assistant-${assistants.list.length}`;
      // The empty `knowledge` replaces the sample text that `makeAssistant` would fill in, so a
      // new assistant starts without instructions.
      assistants.list.push(makeAssistant(id, name, { ...(description && { description }), knowledge: '' }));
      // `assistant:startSetup` finds this thread by the `-setup` ending of its id, and the
      // knowledge channels find it by `assistantGettingStarted`.
      const knowledgeThread = makeThread('assistant', `${id}-setup`, 'Getting started', 'created', 0, {
        assistantId: id,
        assistantGettingStarted: true,
        pinned: true,
      });
      world.threads.push(knowledgeThread);
      // The empty change is there for its event. It has to follow the push, as `find` throws for
      // an assistant that is not in the list yet.
      return { assistant: change(id, {}), knowledgeThread };
    },
    'assistant:startSetup': (id) => void standIn.changeThread(`${id}-setup`, { status: 'executing' }),
    'assistant:startScheduleSetup': () => undefined,
    'assistant:postSetup': () => undefined,
    'assistant:startOrvoSetup': () => undefined,
    'assistant:createOrvoConversation': () => {
      const thread = makeThread('assistant', `orvo-${world.threads.length}`, 'New Thread', 'created', 0, {
        assistantId: 'orvo',
        groupParticipants: ['orvo'],
      });
      world.threads.push(thread);
      return thread;
    },
    'assistant:update': (id, { authoringThreadId: _thread, ...patch }) =>
      change(id, Object.fromEntries(Object.entries(patch).map(([name, value]) => [name, value ?? undefined]))),
    'assistant:setPinned': (id, pinned) => change(id, { pinned, pinnedAt: Date.now() }),
    'assistant:reorder': (ids) => ids.map((id, sortOrder) => change(id, { sortOrder })),
    'assistant:getIcon': () => null,
    'assistant:delete': (id) => {
      // The new array is set on the shared `assistants` object, so the other handlers, which read
      // `assistants.list` afresh, see it too.
      assistants.list = assistants.list.filter((assistant) => assistant.id !== id);
      standIn.emit('assistant:changed', structuredClone(assistants.list));
      return { removedThreadIds: [], taskCount: 3, runCount: 4, artifactsRemoved: true };
    },
    'assistant:getKnowledgeThread': (id) =>
      world.threads.find((each) => each.assistantId === id && each.assistantGettingStarted) ?? null,
    'assistant:setKnowledgeHidden': (id) => {
      // Hiding needs the thread and throws without it, whereas `assistant:getKnowledgeThread`
      // answers null in the same case.
      const thread = world.threads.find((each) => each.assistantId === id && each.assistantGettingStarted);
      if (!thread) throw new Error(`Assistant has no knowledge thread: ${id}`);
      return thread;
    },
    'assistant:readCheckpoint': (id) => assistants.checkpoints[id] ?? null,
    'assistant:listKnowledgeRevisions': (id) => assistants.revisions[id] ?? [],
    'assistant:getKnowledgeRevision': (id, revisionId) =>
      assistants.revisions[id]?.find((revision) => revision.id === revisionId) ?? null,
    'assistant:restoreKnowledgeRevision': (id, revisionId) =>
      change(id, {
        knowledge: assistants.revisions[id]?.find((revision) => revision.id === revisionId)?.knowledge ?? '',
      }),
    'assistant:setTaskScheduled': (id, scheduled) => standIn.changeThread(id, { scheduled: scheduled ?? undefined }),
    'assistant:runTaskNow': addRun,
    'assistant:runNow': (id) =>
      tasks(id)
        .filter(taskIsRegular)
        .map((task) => addRun(task.id)),
    'assistant:skipNextRun': (id) => {
      const run = { id: 'skipped', taskId: 'advisories', assistantId: id, dueAt: Date.now() };
      assistants.skipped.push(run);
      return run;
    },
    'assistant:skipRunsToday': () => [],
  };
}
