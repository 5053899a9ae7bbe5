/*
 * Connects the assignment IPC channels to the assignment engine. Arguments arrive from the page as
 * unknown values, so each handler turns them into checked IDs, versions and content before it
 * passes them on. Most calls are addressed by project and coordinator thread, and the plan is
 * looked up from that pair instead of being taken from the page. The file channels at the end
 * merge the page's content with the saved plan and write it out as Markdown.
 */
import { validateAssignment } from '../../../lib/assignment/assignment-validation.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import { requireString, validateBoundedInteger, validateEntityId } from '../../../lib/validation.ts';
import type { AssignmentEngine } from '../assignments/assignment-engine.ts';
import { exportAssignmentMarkdown } from '../assignments/assignment-markdown.ts';
import { requireTask } from '../assignments/assignment-plans.ts';
import {
  validateAssignmentAnnotationInput,
  validateAssignmentContent,
  validateAssignmentModel,
  validateAssignmentProvenance,
  validateAssignmentWorkerScope,
} from './assignment-input.ts';
import { type DocumentChannels, fileHandlers, writeMarkdownFile } from './document-channels.ts';

interface AssignmentChannels extends DocumentChannels {
  assignments: AssignmentEngine;
}

type Coordinator = [projectId: string, coordinatorThreadId: string];

/**
 * Returns a tuple so that handlers can spread it as the first two arguments of an engine call. It
 * throws on the first bad ID, before the engine is reached.
 */
function coordinator(projectId: unknown, threadId: unknown): Coordinator {
  return [validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, 'Coordinator thread ID')];
}

/** The Assignment of a coordinator thread is always the active one. */
export function registerAssignmentHandlers({ ipc, assignments, openInEditor }: AssignmentChannels): void {
  // For handlers that can't work without a plan. The getActive channel below answers null instead,
  // since having no assignment yet is a normal state for a page to ask about.
  const requireActive = (...thread: Coordinator): AssignmentPlan => {
    const plan = assignments.getActive(...thread);
    if (!plan) throw new Error('Assignment not found');
    return plan;
  };
  // Versions start at 1, so 0 is refused, as is anything above the largest integer that a number
  // holds exactly.
  const versionOf = (id: unknown, version: unknown): [assignmentId: string, version: number] => [
    validateEntityId(id, 'Assignment ID'),
    validateBoundedInteger(version, 'Assignment version', 1, Number.MAX_SAFE_INTEGER),
  ];

  ipc.handle('assignment:getActive', (_event, ...thread) => assignments.getActive(...coordinator(...thread)) ?? null);
  ipc.handle('assignment:listVersions', (_event, project, thread, id) => {
    const address = coordinator(project, thread);
    const assignmentId = validateEntityId(id, 'Assignment ID');
    // Versions are listed by assignment ID alone, so this comparison is what ties the ID to the
    // thread. With no active plan the left side is undefined, which matches no ID, and the call
    // throws as well.
    if (assignments.getActive(...address)?.id !== assignmentId)
      throw new Error('Assignment does not belong to this coordinator thread');
    return assignments.listVersions(assignmentId);
  });
  ipc.handle('assignment:readCheck', async (_event, project, thread, id) => {
    const plan = requireActive(...coordinator(project, thread));
    const task = requireTask(plan, validateEntityId(id, 'Assignment task ID'));
    // A task without a thread gives null and no evidence is read. The thread comes from the saved
    // task, not from the page.
    return task.threadId ? (await assignments.artifacts.readEvidence(plan, task, 'check')).text : null;
  });
  ipc.handle('assignment:saveDraft', (_event, project, thread, content, provenance) =>
    assignments.saveDraft(
      ...coordinator(project, thread),
      validateAssignmentContent(content),
      validateAssignmentProvenance(provenance),
    ),
  );
  ipc.handle('assignment:validate', (_event, content) => validateAssignment(validateAssignmentContent(content)));

  ipc.handle('assignment:addAnnotation', (_event, project, thread, id, version, input) => {
    const address = coordinator(project, thread);
    // The plan is needed for its phases and tasks: they decide which sections a remark may name. A
    // thread without an active plan fails here, before the version or the remark is checked.
    const { content } = requireActive(...address);
    return assignments.annotations.add(
      ...address,
      ...versionOf(id, version),
      validateAssignmentAnnotationInput(input, content),
    );
  });
  ipc.handle('assignment:updateAnnotation', (_event, project, thread, id, version, annotation, body) =>
    assignments.annotations.update(
      ...coordinator(project, thread),
      ...versionOf(id, version),
      validateEntityId(annotation, 'Annotation ID'),
      requireString(body, 'Assignment annotation'),
    ),
  );
  ipc.handle('assignment:resolveAnnotation', (_event, project, thread, id, version, annotation) =>
    assignments.annotations.resolve(
      ...coordinator(project, thread),
      ...versionOf(id, version),
      validateEntityId(annotation, 'Annotation ID'),
    ),
  );

  ipc.handle('assignment:updateUnlinkedWorkerModel', (_event, project, thread, task, requested) => {
    const model = validateAssignmentModel(requested, 'Assignment worker model');
    // The validator returns undefined for a missing model because a model is optional inside a
    // plan. Here the model is the whole point of the call, so a missing one is refused.
    if (!model) throw new TypeError('Assignment worker model is required');
    const taskId = validateEntityId(task, 'Assignment task ID');
    return assignments.updateUnlinkedWorkerModel(...coordinator(project, thread), taskId, model);
  });
  ipc.handle('assignment:updateUnlinkedPhaseModel', (_event, project, thread, phase, requested) => {
    const model = validateAssignmentModel(requested, 'Assignment phase model');
    // Same rule as for a single worker: null or undefined passes the validator and has to be
    // stopped here.
    if (!model) throw new TypeError('Assignment phase model is required');
    const phaseId = validateEntityId(phase, 'Assignment phase ID');
    return assignments.updateUnlinkedPhaseModel(...coordinator(project, thread), phaseId, model);
  });
  ipc.handle('assignment:updateUnlinkedWorkerScope', (_event, project, thread, task, scope) =>
    assignments.updateUnlinkedWorkerScope(
      ...coordinator(project, thread),
      validateEntityId(task, 'Assignment task ID'),
      validateAssignmentWorkerScope(scope, 'Assignment worker scope'),
    ),
  );
  ipc.handle('assignment:updateWorkerScope', (_event, project, thread, scope) =>
    assignments.updateWorkerScope(
      ...coordinator(project, thread),
      validateAssignmentWorkerScope(scope, 'Assignment worker scope'),
    ),
  );

  /** With the content that the page shows, whether or not it was saved. */
  const file = fileHandlers(openInEditor, async (project, thread, shown, version) => {
    const address = coordinator(project, thread);
    const active = requireActive(...address);
    // The page names only a version; the assignment ID is taken from the active plan. An older
    // version of that same assignment can therefore be opened, but not another assignment.
    const plan = assignments.repo.getVersion(...versionOf(active.id, version));
    if (!plan) throw new Error('Assignment version not found');
    const { tasks, ...content } = validateAssignmentContent(shown);
    // What became of the tasks is known here alone.
    const known = new Map(plan.content.tasks.map((task) => [task.id, task]));
    // The order of the spreads matters. Saved fields come first, so what the validator drops, such
    // as the thread ID, survives; the page's fields then win; the status is put back last, because
    // validated tasks always say planned. A saved task titled Old with thread t1, shown as New,
    // comes out as New, with t1 and its saved status. A task that was never saved has no entry in
    // the map and stays planned.
    const current = tasks.map((task) => ({
      ...known.get(task.id),
      ...task,
      status: known.get(task.id)?.status ?? task.status,
    }));
    return writeMarkdownFile(
      // Agents work by the file of the active one.
      await assignments.artifacts.markdownPath(...address, plan.version === active.version ? undefined : plan),
      exportAssignmentMarkdown({ ...plan, content: { ...content, tasks: current } }),
    );
  });
  ipc.handle('assignment:openInEditor', file.openInEditor);
  ipc.handle('assignment:revealInFiles', file.revealInFiles);
}
