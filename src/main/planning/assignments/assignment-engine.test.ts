/*
 * Drives the engine through whole stories on a fresh set of test assignments: drafting, sign-off,
 * handing tasks to workers, reports, reviews, merging and the written plan. A test usually creates
 * a draft, activates it, assigns a task, reports on it and reviews it, because each of these steps
 * needs the state the one before has left. The results are checked in what a call returns, in the
 * active plan, in the threads and in the files below the project's root. Partners and worker
 * scopes are replaced by mocks where a test has to see or steer the calls to them.
 */
import { mkdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type {
  AssignmentPlan,
  AssignmentPlanContent,
  AssignmentTask,
  AssignmentTaskReport,
  AssignmentTaskReview,
} from '../../../lib/types/planning/assignment.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { SpecificationReview } from './assignment-partners.ts';
import {
  AUTHOR,
  COORDINATOR,
  ONE_SCOPE,
  PROJECT,
  silentPartners,
  testAssignments,
  testContent,
  testTask,
} from './test-assignments.ts';
import type { TestAssignments } from './test-assignments.ts';

/**
 * Spread as the first two arguments of a call. Without "as const" it would be an array of unknown
 * length, which TypeScript does not accept for fixed parameters.
 */
const HERE = [PROJECT, COORDINATOR] as const;
/**
 * With this status a report needs fresh evidence. Tests that only want to get past the report
 * override it with blocked or failed, which go through without any.
 */
const REPORT: AssignmentTaskReport = { status: 'ready_for_audit', summary: 'Done', evidence: [], reportedAt: 1 };

function draft({ engine }: TestAssignments, content = testContent(testTask('a'), testTask('b'))) {
  return engine.createDraft({ projectId: PROJECT, coordinatorThreadId: COORDINATOR, content, provenance: AUTHOR });
}

test('a draft grows by versions, carries notes, and is approved with its specification', async () => {
  await using it = await testAssignments();
  const { engine, database } = it;
  const first = await draft(it);
  const noted = await engine.annotations.add(...HERE, first.id, 1, {
    section: 'overview',
    body: 'Too long',
    author: 'Me',
  });
  const [note] = noted.annotations;
  // The agent takes notes in; the user's own changes leave them open.
  const edited = await engine.saveDraft(...HERE, first.content, { source: 'manual', actor: 'Me' });
  // The manual save made version 2, and the note that was put on version 1 has come along
  // unchanged.
  expect(edited.annotations).toEqual([note]);
  // A function, so that the same call can be tried before and after the specification exists.
  const linked = () => engine.syncDraftToSpec(...HERE, 'spec', 2, first.content, AUTHOR);
  await expect(linked()).rejects.toThrow('Linked specification does not belong to the coordinator');
  // The engine looks for one row with this specification, version, project and thread, so a bare
  // row is enough to make the link allowed.
  database.run(
    "INSERT INTO spec_versions (spec_id, version, project_id, thread_id, data, created_at) VALUES ('spec', 2, ?, ?, '{}', 0)",
    ...HERE,
  );
  // The refused attempt used up no number: creation gave 1, the manual save 2, and this is 3 with
  // 2 as its parent.
  expect(await linked()).toMatchObject({
    version: 3,
    specId: 'spec',
    annotations: [{ ...note, status: 'resolved' }],
    provenance: { actor: 'Sr. Engineer', parentVersion: 2 },
  });
  await expect(engine.annotations.resolve(...HERE, first.id, 1, note?.id ?? '')).rejects.toThrow(
    'Only the latest Assignment version can be annotated',
  );
  // The sync has already resolved the note. Resolving it again, twice over, must give the same
  // plan.
  const resolve = () => engine.annotations.resolve(...HERE, first.id, 3, note?.id ?? '');
  expect(await resolve()).toEqual(await resolve());
  await expect(engine.annotations.update(...HERE, first.id, 3, note?.id ?? '', 'More')).rejects.toThrow(
    'Resolved annotations cannot be edited',
  );

  const specs: SpecificationReview = {
    getVersion: () => ({ status: 'draft' }),
    setReview: vi.fn(async () => {}),
    approve: vi.fn(async () => Promise.reject(new Error('A requirement is missing'))),
  };
  // The specification is approved before the plan is activated, so a failure there has to leave
  // the plan a draft.
  await expect(engine.approve(...HERE, specs)).rejects.toThrow('A requirement is missing');
  expect(engine.getActive(...HERE)?.status).toBe('draft');
  expect(specs.setReview).toHaveBeenCalledExactlyOnceWith(...HERE, 'spec', 2);
  // Now the specification counts as approved already. The approve mock would still reject, so this
  // passes only if the engine does not call it.
  await engine.approve(...HERE, { ...specs, getVersion: () => ({ status: 'approved' }) });
  // The sign-off also writes the link to the plan into the coordinator's own thread.
  expect(await it.threads.getThread(...HERE)).toMatchObject({ assignmentId: first.id, assignmentRole: 'coordinator' });
  await expect(engine.saveDraft(...HERE, first.content, AUTHOR)).rejects.toThrow(
    'Approved assignments cannot be edited',
  );
});

test('an agent that writes a draft anew leaves it to the user where workers run, and on which model', async () => {
  await using it = await testAssignments();
  const { engine } = it;
  const { content } = await draft(it);
  const model = { harnessId: 'codex', providerId: 'openai', modelId: 'x', thinkingLevel: 'high' } as const;
  // What a user may have picked by hand, at each level: a scope for the whole plan, a model for
  // each phase, and a model and scope for each task.
  const chosen: AssignmentPlanContent = {
    ...content,
    workerScope: { mode: 'dedicated' },
    phases: content.phases.map((phase) => ({ ...phase, defaultModel: model })),
    tasks: content.tasks.map((task) => ({ ...task, model, workerScope: { mode: 'inherit' } })),
  };
  const save = async (written: AssignmentPlanContent, source: 'manual' | 'agent') =>
    (await engine.saveDraft(...HERE, written, { source, actor: 'Me' })).content;
  await save(chosen, 'manual');
  // The agent sends content without these choices. Its title is taken over, while the choices come
  // from the draft before it.
  expect(await save({ ...content, title: 'Anew' }, 'agent')).toEqual({ ...chosen, title: 'Anew' });
  // A manual save is taken literally: what the user leaves out is gone.
  expect(await save(content, 'manual')).toEqual(content);

  // Nor does its lead, who writes it anew while it runs.
  await save(chosen, 'manual');
  // From here the plan is signed off and at work, so the new version comes from
  // proposeAuditReworkDraft and no longer from saveDraft.
  const { id } = await engine.activate(...HERE);
  await engine.tasks.assignTask(id, 'a', '1');
  const threadId = engine.getActive(...HERE)?.content.tasks[0]?.threadId ?? '';
  // The blocked report and the review that asks for rework bring the task to a point where its
  // plan can be mended.
  await engine.tasks.reportTask(id, 'a', threadId, { ...REPORT, status: 'blocked' }, '2');
  const review: AssignmentTaskReview = { decision: 'rework', checklistResults: [], notes: '', reviewedAt: 1 };
  await engine.tasks.reviewTask(id, 'a', COORDINATOR, review, '3');
  const { content: mended } = await engine.rework.proposeAuditReworkDraft(...HERE, content, AUTHOR);
  // One model is expected for each phase and each task, in whatever order they come.
  expect([...mended.phases.map((phase) => phase.defaultModel), ...mended.tasks.map((task) => task.model)]).toEqual(
    [...content.phases, ...content.tasks].map(() => model),
  );
});

test('a draft that is edited during its sign-off is not signed off', async () => {
  await using it = await testAssignments();
  const { content } = await draft(it);
  // Not awaited on purpose. The sign-off has read the draft and waits for the coordinator's thread
  // while the edit on the next line is started.
  const signed = it.engine.activate(...HERE);
  const edited = it.engine.saveDraft(...HERE, { ...content, title: 'Other' }, AUTHOR);
  await expect(signed).rejects.toThrow('The Assignment was changed while it was signed off');
  // The edit wins: the active plan is exactly what the save returned, with no trace of the
  // sign-off.
  expect(it.engine.getActive(...HERE)).toEqual(await edited);
});

test('a worker gets its own model, and a successor when it fails', async () => {
  const partners = silentPartners();
  await using it = await testAssignments({ partners });
  const { engine, threads } = it;
  const model = { harnessId: 'codex', providerId: 'openai', modelId: 'x', thinkingLevel: 'high' } as const;
  // Task b belongs to the coordinator itself, which is checked further down by the thread it gets.
  const content = testContent(testTask('a'), testTask('b', { owner: 'senior' }));
  const { id } = await draft(it, {
    ...content,
    phases: content.phases.map((phase) => ({ ...phase, defaultModel: model })),
  });
  const coordinator = await threads.getThread(...HERE);
  // Gives the coordinator settings that are its own affair. The checks below make sure that none
  // of them reaches the worker.
  await threads.updateSettings(...HERE, { ...coordinator?.settings, loopMode: true, reportToCoordinator: false });
  await threads.markStoppedByUser(...HERE);
  await engine.activate(...HERE);

  const first = await engine.tasks.assignTask(id, 'a', '1');
  // The task names no model, so the default of its phase decides, and loop mode is off although
  // the coordinator has it on.
  expect(first.thread).toMatchObject({
    title: `${first.task.workerName}: Task a`,
    settings: { ...model, assignmentMode: false, loopMode: false },
    coordinatorThreadId: COORDINATOR,
    assignmentTaskId: 'a',
  });
  const foreign: (keyof ThreadSettings)[] = ['accountId', 'reportToCoordinator', 'stoppedByUserAt'];
  for (const field of foreign) expect(first.thread?.settings).not.toHaveProperty(field);
  // The same operation id for the same running task returns the first answer, marked as a repeat.
  expect(await engine.tasks.assignTask(id, 'a', '1')).toEqual({ ...first, idempotent: true });
  // One task with a thread is enough to close the whole phase to a change of model.
  await expect(engine.updateUnlinkedPhaseModel(...HERE, 'build', model)).rejects.toThrow('already started');

  const workerThreadId = first.thread?.id ?? '';
  // Fetched while the first worker is still in charge, to see below that the key ends with its
  // replacement.
  const key = engine.keys.tokenFor({ role: 'worker', assignmentId: id, threadId: workerThreadId, taskId: 'a' });
  // A failed report with a review that says fail is what makes the next assignment pick another
  // worker.
  await engine.tasks.reportTask(id, 'a', workerThreadId, { ...REPORT, status: 'failed' }, '2');
  const review: AssignmentTaskReview = { decision: 'fail', checklistResults: [], notes: '', reviewedAt: 1 };
  await engine.tasks.reviewTask(id, 'a', COORDINATOR, review, '3');
  const second = await engine.tasks.assignTask(id, 'a', '4');
  expect(second.task.workerName).not.toBe(first.task.workerName);
  expect(partners.workers.retireReplacedAssignmentWorker).toHaveBeenCalledExactlyOnceWith(PROJECT, workerThreadId);
  expect(engine.keys.capabilityOf(key)).toBeUndefined();
  // The former worker no longer belongs to the plan, but its thread still shows which coordinator
  // it worked for.
  const former = await threads.getThread(PROJECT, workerThreadId);
  expect([former?.assignmentId, former?.coordinatorThreadId]).toEqual([undefined, COORDINATOR]);

  // A task of the senior owner opens no new thread; it runs in the coordinator's.
  expect((await engine.tasks.assignTask(id, 'b', '5')).thread?.id).toBe(COORDINATOR);
  // One that the user deleted can do nothing more.
  await engine.tasks.reportTask(id, 'a', second.thread?.id ?? '', { ...REPORT, status: 'blocked' }, '6');
  await engine.tasks.reviewTask(id, 'a', COORDINATOR, { ...review, decision: 'rework' }, '7');
  await threads.deleteThread(PROJECT, second.thread?.id ?? '');
  // The review asked for rework and not for a new worker, so it is the deleted thread that forces
  // a successor here.
  const third = await engine.tasks.assignTask(id, 'a', '8');
  expect(third.thread?.id).not.toBe(second.thread?.id);
  // A name is not given out a second time, not even when the thread that had it is deleted.
  expect([first, second].map(({ task }) => task.workerName)).not.toContain(third.task.workerName);
  // Nobody can write to one that made room for newer threads.
  await engine.tasks.stopWorker(id, third.thread?.id ?? '');
  // Set straight in the table, to get an archived thread without having to create many newer ones.
  it.database.run('UPDATE threads SET archived = 1 WHERE id = ?', third.thread?.id ?? '');
  expect((await engine.tasks.assignTask(id, 'a', '9')).thread?.id).not.toBe(third.thread?.id);
});

test('an agent that repeats an operation id has the task it names begun, and not told as begun', async () => {
  await using it = await testAssignments();
  const { engine } = it;
  const { id } = await draft(it);
  await engine.activate(...HERE);
  const { thread } = await engine.tasks.assignTask(id, 'a', 'assign');
  // The task no longer runs after this, so the stored answer to the operation id "assign" is out
  // of date.
  await engine.tasks.stopWorker(id, thread?.id ?? '');
  const again = await engine.tasks.assignTask(id, 'a', 'assign');
  // The repeated id must really start the task again, and therefore may not be reported as a
  // repeat.
  expect([again.idempotent, engine.getActive(...HERE)?.content.tasks[0]?.status]).toEqual([false, 'running']);
  expect(await engine.tasks.assignTask(id, 'a', 'assign')).toEqual({ ...again, idempotent: true });
  // The id is judged together with its task: what was said about a is no answer for b.
  expect((await engine.tasks.assignTask(id, 'b', 'assign')).task).toMatchObject({ id: 'b', status: 'running' });
});

test('a task that cannot be written down is not handed out', async () => {
  await using it = await testAssignments();
  const { engine, root, threads } = it;
  const { id } = await draft(it);
  await engine.activate(...HERE);
  // A plain file now stands where the folder of the tasks has to be, so nothing can be written
  // below it.
  const file = join(root, '.tdl/specs/totals/tasks');
  await writeFile(file, 'Of somebody else');
  await expect(engine.tasks.assignTask(id, 'a', '1')).rejects.toThrow();
  expect(engine.getActive(...HERE)?.content.tasks[0]).toMatchObject({ status: 'ready' });
  // The one thread is the coordinator's. The failed attempt has left no worker thread behind.
  expect(await threads.listThreads(PROJECT)).toHaveLength(1);
  await rm(file);
  // The same operation id works once the obstacle is gone, so the failure did not use it up.
  expect(await engine.tasks.assignTask(id, 'a', '1')).toMatchObject({ task: { status: 'running' } });
});

test('a report counts once it is stored, also when the plan cannot be written down', async () => {
  await using it = await testAssignments();
  const { engine, root } = it;
  const { id } = await draft(it);
  await engine.activate(...HERE);
  const { thread } = await engine.tasks.assignTask(id, 'a', '1');
  const file = join(root, '.tdl/specs/totals/assignment.md');
  await rm(file);
  // A folder in place of the file makes writing the plan fail, while the report itself can still
  // be stored.
  await mkdir(file);
  const report = engine.tasks.reportTask(id, 'a', thread?.id ?? '', { ...REPORT, status: 'blocked' }, '2');
  expect(await report).toMatchObject({ task: { status: 'attention' }, idempotent: false });
});

test('each task that the coordinator does itself keeps its own evidence', async () => {
  await using it = await testAssignments();
  const { engine } = it;
  // Both tasks run in the coordinator's thread. If evidence were filed by thread alone, the second
  // text would replace the first and both would read "Of b".
  const { id } = await draft(it, testContent(...['a', 'b'].map((name) => testTask(name, { owner: 'senior' }))));
  await engine.activate(...HERE);
  for (const name of ['a', 'b']) {
    await engine.tasks.assignTask(id, name, name);
    // The operation id is the same for both tasks too, so a repeat has to be recognised per task.
    await engine.tasks.submitTaskTestEvidence(id, name, COORDINATOR, 'check', `Of ${name}`, 'check');
  }
  const plan = engine.getActive(...HERE)!;
  const checks = plan.content.tasks.map((task) => engine.artifacts.readEvidence(plan, task, 'check'));
  expect((await Promise.all(checks)).map(({ text }) => text)).toEqual(['Of a', 'Of b']);
});

test('a task is ready for audit with the evidence of its own run', async () => {
  // The project lies on a file server whose clock is behind.
  const { now } = Date;
  // The process is one hour ahead, 3,600,000 ms, while files get their times from the real clock.
  // Evidence written a moment ago would look an hour old if its file time were compared with
  // Date.now. The spy is undone when the test's scope ends.
  using _ahead = vi.spyOn(Date, 'now').mockImplementation(() => now() + 3_600_000);
  await using it = await testAssignments();
  const { engine, root, threads } = it;
  const { id } = await draft(it);
  await engine.activate(...HERE);
  const { thread } = await engine.tasks.assignTask(id, 'a', '1');
  const worker = thread?.id ?? '';
  const submit = (kind: string, content: string) =>
    engine.tasks.submitTaskTestEvidence(id, 'a', worker, kind, content, kind);
  const report = () => engine.tasks.reportTask(id, 'a', worker, REPORT, 'report');
  // Only two kinds of evidence are taken, and a text of blanks counts as empty.
  await expect(submit('final', 'ok')).rejects.toThrow('baseline or check');
  await expect(submit('check', ' ')).rejects.toThrow('between 1 and 750000 characters');
  await submit('baseline', 'red');
  await submit('check', 'green');
  const folder = join(root, '.tdl/specs/totals/tasks', worker);
  expect(await readFile(join(folder, 'test/check.txt'), 'utf8')).toBe('green');
  expect(await readFile(join(folder, 'audit-checklist.md'), 'utf8')).toContain('- [ ] It works\n');
  // Sets the file back to one second after the epoch. The baseline is still fresh, so one stale
  // file is enough to refuse the report.
  await utimes(join(folder, 'test/check.txt'), 1, 1);
  await expect(report()).rejects.toThrow('Task a must submit fresh baseline and check evidence');

  await threads.updateSettings(PROJECT, worker, { ...thread?.settings, reportToCoordinator: false });
  await expect(report()).rejects.toThrow('Reporting to the Sr. Engineer is switched off');
  // Settings are written as a whole, so leaving out the field puts reporting on again.
  await threads.updateSettings(PROJECT, worker, { ...thread?.settings });
  // The same operation id counts anew once the worker was given more to do.
  await new Promise((resolve) => setTimeout(resolve, 2));
  // Uses up the operation id "report". The short wait before it lets the millisecond clock move
  // on, so that what follows has a later time than the evidence above.
  await engine.tasks.reportTask(id, 'a', worker, { ...REPORT, status: 'blocked' }, 'report');
  await engine.tasks.markWorkerSteered(id, worker);
  // Both kinds have to be handed in again, since the earlier files belong to the work before the
  // worker was steered.
  await submit('baseline', 'red');
  await submit('check', 'green again');
  // The id was used for the blocked report, yet this one counts as new because of the steering in
  // between. The line after it shows that the next call is a repeat.
  expect(await report()).toMatchObject({ idempotent: false, task: { status: 'reported' } });
  expect(await report()).toMatchObject({ idempotent: true });
});

test('the coordinator is woken once for each state it can act on', async () => {
  await using it = await testAssignments();
  const { engine, threads } = it;
  const { id } = await draft(it);
  const claim = () => engine.claimCoordinatorSnapshot(id);
  const hash = await claim();
  expect(hash).toMatch(/^[0-9a-f]{64}$/);
  // The state has not changed since the first claim, so there is nothing to wake the coordinator
  // for.
  expect(await claim()).toBeNull();
  engine.releaseCoordinatorSnapshot(id, hash ?? '');
  // Released, the same state can be claimed again and has the same hash, so nothing that merely
  // moves with time goes into it.
  expect(await claim()).toBe(hash);
  await engine.activate(...HERE);
  expect(await claim()).not.toBeNull();
  const coordinator = await threads.getThread(...HERE);
  // The coordinator's own model is part of the state, although the plan has not changed.
  await threads.updateSettings(...HERE, { ...coordinator?.settings, modelId: 'another' });
  expect(await claim()).not.toBeNull();
  await engine.stop(...HERE);
  // A stopped plan is never claimed, even though stopping has changed its state.
  expect(await claim()).toBeNull();
});

test('the narrowest choice of a scope decides where a worker runs', async () => {
  const provisionWorkerScope = vi.fn(async () => 'chosen');
  await using it = await testAssignments({ workerScopes: { ...ONE_SCOPE, provisionWorkerScope } });
  const plan = await draft(it);
  // Read anew on each call of the helper below, which is how the last case can change it.
  let earlier: Partial<AssignmentTask> = { workerScopeBucketId: 'earlier' };
  const at = (task: string, phase?: string, whole?: string): Promise<string> => {
    // Without an argument the level has no scope at all; "inherit" hands the decision on to the
    // next wider level.
    const scope = (bucketId?: string) =>
      bucketId === undefined
        ? {}
        : { workerScope: bucketId === 'inherit' ? { mode: 'inherit' as const } : { mode: 'scope' as const, bucketId } };
    const tasks = [testTask('a', { ...scope(task), ...earlier })] as const;
    const content = { ...testContent(...tasks), ...scope(whole) };
    const phases = content.phases.map((each) => ({ ...each, ...scope(phase) }));
    // Built by hand and not saved: the method under test works on the plan it is given. The value
    // "own" stands for the scope of the plan itself.
    const scoped: AssignmentPlan = { ...plan, scopeBucketId: 'own', content: { ...content, phases } };
    return it.engine.tasks.resolveWorkerScope(scoped, tasks[0], 'wrk-ada');
  };
  // No level chooses anything, so the plan's own scope is used. The mock would have answered
  // "chosen", which shows that its answer is not used here.
  expect(await at('inherit', 'inherit')).toBe('own');
  // Each row moves the first real choice one level outward, from the task to its phase to the
  // whole plan.
  for (const [levels, bucketId] of [
    [['task', 'phase', 'whole'], 'task'],
    [['inherit', 'phase', 'whole'], 'phase'],
    [['inherit', 'inherit', 'whole'], 'whole'],
  ] as const) {
    const [task, phase, whole] = levels;
    expect(await at(task, phase, whole)).toBe('chosen');
    expect(provisionWorkerScope).toHaveBeenLastCalledWith(
      expect.objectContaining({ choice: { mode: 'scope', bucketId } }),
    );
  }
  // What was done in a checkout of the task's own is there alone.
  earlier = { ...earlier, ownsScope: true };
  // The task still names a scope, but since it owns the earlier checkout, that one is asked for
  // again and the choice is passed over.
  await at('task');
  expect(provisionWorkerScope).toHaveBeenLastCalledWith(
    expect.objectContaining({ choice: { mode: 'dedicated' }, existingBucketId: 'earlier' }),
  );
});

test('a task has passed once its files are merged, and only then others begin', async () => {
  const [bringTogether, keepWork] = [vi.fn(async () => {}), vi.fn(async () => {})];
  // The scopes that still have a branch. Emptying this set later plays the removal of the plan's
  // scope.
  const scopes = new Set(['default']);
  await using it = await testAssignments({
    workerScopes: {
      ...ONE_SCOPE,
      provisionWorkerScope: async () => 'own tree',
      providePlanScope: async () => (scopes.add('anew'), 'anew'),
      branchOf: (_project, scope) => (scopes.has(scope) ? 'plan' : undefined),
      keepWork,
      bringTogether,
    },
  });
  const { engine } = it;
  // Task b can begin only after a, and the expected file of a is what the merge is asked for.
  const content = testContent(testTask('a', { expectedFiles: ['a.ts'] }), testTask('b', { dependsOn: ['a'] }));
  const { id } = await draft(it, { ...content, workerScope: { mode: 'dedicated' } });
  await engine.activate(...HERE);
  const { thread } = await engine.tasks.assignTask(id, 'a', '1');
  await engine.tasks.reportTask(id, 'a', thread?.id ?? '', { ...REPORT, status: 'blocked' }, '2');
  const pass = (...checklistResults: AssignmentTaskReview['checklistResults']) =>
    engine.tasks.reviewTask(
      id,
      'a',
      COORDINATOR,
      { decision: 'pass', checklistResults, notes: '', reviewedAt: 1 },
      '3',
    );
  const statuses = () => engine.getActive(...HERE)?.content.tasks.map(({ status }) => status);
  // It holds for later workers alone.
  await engine.updateWorkerScope(...HERE, { mode: 'scope', bucketId: 'elsewhere' });
  const unmet = { item: 'It adds up', passed: false, evidence: '41' };
  // The same item is listed once as passed and once as failed; the one failure is enough to refuse
  // the pass.
  await expect(pass({ ...unmet, passed: true }, unmet)).rejects.toThrow('“It adds up” has failed');
  bringTogether.mockRejectedValueOnce(new Error('a.txt'));
  await expect(pass()).rejects.toThrow('a.txt');
  // A merge that fails leaves the task where it was, and b stays blocked behind it.
  expect(statuses()).toEqual(['attention', 'blocked']);
  if (thread) await engine.tasks.keepWork(thread);
  expect(keepWork).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ from: 'own tree' }));
  // The worker's thread is gone before the pass, so the place of its files must be known from the
  // task and not from the thread.
  await it.threads.deleteThread(PROJECT, thread?.id ?? '');
  // The third try with the operation id "3": neither the failed checklist nor the failed merge has
  // used it up.
  await pass();
  expect(statuses()).toEqual(['completed', 'ready']);
  // Files come from the tree the worker had, not from the scope that was chosen for later workers
  // in the meantime.
  expect(bringTogether).toHaveBeenLastCalledWith(expect.objectContaining({ from: 'own tree', paths: ['a.ts'] }));

  // What is done after the plan's scope was merged and removed comes together in a new one.
  await engine.updateWorkerScope(...HERE, { mode: 'dedicated' });
  // Has to come after the change of scope above, because dedicated worker scopes are refused when
  // the plan's scope has no branch.
  scopes.clear();
  const { thread: next } = await engine.tasks.assignTask(id, 'b', '4');
  await engine.tasks.reportTask(id, 'b', next?.id ?? '', { ...REPORT, status: 'blocked' }, '5');
  const review: AssignmentTaskReview = { decision: 'pass', checklistResults: [], notes: '', reviewedAt: 1 };
  await engine.tasks.reviewTask(id, 'b', COORDINATOR, review, '6');
  expect(bringTogether).toHaveBeenLastCalledWith(expect.objectContaining({ into: 'anew' }));
  // The plan and its coordinator move together. If only one of them changed, later work would be
  // merged where the other does not look.
  expect([engine.getActive(...HERE), await it.threads.getThread(...HERE)]).toEqual([
    expect.objectContaining({ status: 'completed', scopeBucketId: 'anew' }),
    expect.objectContaining({ scopeBucketId: 'anew' }),
  ]);
});

test('the plan can be read in the project', async () => {
  await using it = await testAssignments();
  const { engine, root } = it;
  const content = testContent(
    testTask('a', { title: 'Say "hi"', info: 'Soon' }),
    testTask('b', { dependsOn: ['a'], workerScope: { mode: 'dedicated' } }),
  );
  await draft(it, { ...content, workerScope: { mode: 'dedicated' } });
  await engine.activate(...HERE);
  // Only a is assigned, so the text shows one running task with a thread and one blocked task
  // without.
  await engine.tasks.assignTask(engine.getActive(...HERE)?.id ?? '', 'a', '1');
  const path = await engine.artifacts.markdownPath(...HERE);
  expect(path).toBe(join(root, '.tdl/specs/totals/assignment.md'));
  // The name and thread are read from the plan, so that the expected text does not depend on which
  // ones were given out.
  const { workerName, threadId } = engine.getActive(...HERE)?.content.tasks[0] ?? {};
  expect(await readFile(path, 'utf8')).toBe(`# Assignment: Totals

## TL;DR

Sums are right

Status: **running**

Worker scope: A worktree for each worker

\`\`\`mermaid
flowchart TD
  a["Say #34;hi#34;"]
  b["Task b"]
  a --> b
\`\`\`

## Build

All of it

### Say "hi" (${workerName})

What a is for

- Status: running
- Work pass: Initial
- Assignment version: 1
- Owner: Worker
- Depends on: None
- Model: phase default
- Thread: ${threadId}

> Soon

### Task b

What b is for

- Status: blocked
- Work pass: Initial
- Assignment version: 1
- Owner: Worker
- Depends on: a
- Model: phase default
- Thread: Not assigned
`);
});
