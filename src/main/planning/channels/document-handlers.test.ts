/*
 * Registers the real channel handlers for Assignments, audits, Brainstorms and specifications on a
 * fake `ipc` and calls them by channel name, as a page would. `registerXHandlers` fills the shared
 * `handlers` map, `invoke` looks a channel up there, and the engines behind it work on the
 * database and root folder that `testAssignments` sets up anew for each test. The editor, the
 * dialogs and the turns are stubs, so the tests judge answers, thread state and the files written
 * to disk. Within a test the steps build on one another, since versions, statuses and lifecycle
 * stages carry over from line to line.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EXAMPLE_AUDIT } from '../../../lib/planning/test-audit.ts';
import { EXAMPLE_CONTENT } from '../../../lib/planning/test-spec.ts';
import type { AssignmentPlan } from '../../../lib/types/planning/assignment.ts';
import type { BrainstormDocument } from '../../../lib/types/planning/brainstorm.ts';
import type { EngineeringSpec, SpecContextReference } from '../../../lib/types/planning/spec.ts';
import type { IpcEvent } from '../../../shell/index.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { EngineeringLifecycleEngine } from '../../threads/engineering-lifecycle-engine.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import {
  AUTHOR,
  COORDINATOR,
  PROJECT,
  testAssignments,
  testTask,
  type TestAssignments,
} from '../assignments/test-assignments.ts';
import { AuditEngine } from '../audits/audit-engine.ts';
import { BrainstormEngine } from '../brainstorm/brainstorm-engine.ts';
import { testBrainstorm } from '../brainstorm/test-brainstorm.ts';
import { FeatureFiles } from '../documents/feature-files.ts';
import { SpecEngine } from '../specs/spec-engine.ts';
import { registerAssignmentHandlers } from './assignment-handlers.ts';
import { registerAuditHandlers } from './audit-handlers.ts';
import { registerBrainstormHandlers } from './brainstorm-handlers.ts';
import { registerSpecificationHandlers } from './spec-handlers.ts';

/**
 * Replaced before each test and disposed after it, so engines built from its `database` and `root`
 * must be made inside a test and not at module level.
 */
let home: TestAssignments;
let outside: string;
/**
 * Keyed by channel name. Registering a channel again replaces the earlier handler, and clearing
 * the map after a test keeps one from reaching handlers bound to a disposed database.
 */
const handlers = new Map<string, (event: IpcEvent, ...args: unknown[]) => unknown>();
const ipc: Pick<TrustedIpcMain, 'handle'> = {
  // `Reflect.apply` lets a handler with its own parameter types be stored under one signature that
  // takes unknown arguments; what it gets is then checked only by the handler itself, at run time.
  handle: (channel, handler) => void handlers.set(channel, (...args) => Reflect.apply(handler, undefined, args)),
};
/**
 * Shared by the tests, so its calls are cleared after each one; otherwise an "exactly once"
 * expectation would count the calls of an earlier test.
 */
const openInEditor = vi.fn<(path: string) => Promise<void>>(async () => undefined);
/**
 * Being async, it turns an error that a handler throws synchronously into a rejection, so
 * `rejects.toThrow` works for sync and async handlers alike. A channel that was not registered
 * answers undefined instead of failing.
 */
const invoke = async (channel: string, ...args: unknown[]) => handlers.get(channel)?.({} as IpcEvent, ...args);
/**
 * Spread as the first two arguments of a call: the project ID, then the thread ID.
 */
const THREAD = [PROJECT, COORDINATOR] as const;

// `outside` is a directory of its own under the system's temporary folder, apart from the project
// root, and takes the exported Markdown.
beforeEach(async () => {
  home = await testAssignments();
  outside = await mkdtemp(join(tmpdir(), 'outside-'));
});
afterEach(async () => {
  // Forgets the calls but keeps the implementation, which still has to return a promise.
  openInEditor.mockClear();
  handlers.clear();
  await home[Symbol.asyncDispose]();
  await rm(outside, { recursive: true });
});

test('an Assignment is shown as the page has it, and stays as it was', async () => {
  const { engine: assignments } = home;
  registerAssignmentHandlers({ ipc, assignments, openInEditor });
  const content = {
    title: 'Totals',
    summary: 'Add them up',
    phases: [{ id: 'build', title: 'Build', description: 'All of it' }],
    tasks: [testTask('one')],
  };
  // Nothing has been drafted yet, so content that came from a page is not enough: the version it
  // claims to show has to exist.
  await expect(invoke('assignment:openInEditor', ...THREAD, content, 1)).rejects.toThrow('Assignment not found');
  const draft = await assignments.createDraft({
    projectId: PROJECT,
    coordinatorThreadId: COORDINATOR,
    content,
    provenance: AUTHOR,
  });
  // The title 'Sums' exists only in the call. The file must carry it, while the stored draft read
  // back below still says 'Totals', which shows that opening writes the file and not the
  // Assignment.
  const path = await invoke('assignment:openInEditor', ...THREAD, { ...content, title: 'Sums' }, 1);
  expect(openInEditor).toHaveBeenCalledExactlyOnceWith(path);
  expect(await readFile(String(path), 'utf8')).toContain('Sums');
  expect(await invoke('assignment:getActive', ...THREAD)).toEqual(draft);
  // Agents go on reading the newest one.
  await assignments.saveDraft(...THREAD, { ...content, title: 'Averages' }, AUTHOR);
  // Both files are read after this call. The earlier version must land in a file of its own, with
  // 'Totals', because writing it to `path` would replace the 'Averages' that the newest one has
  // there.
  const old = await invoke('assignment:revealInFiles', ...THREAD, content, 1);
  expect(await readFile(String(old), 'utf8')).toContain('Totals');
  expect(await readFile(String(path), 'utf8')).toContain('Averages');
  // The ID is compared with the Assignment of the thread, so a made-up one is refused rather than
  // answered with an empty list.
  await expect(invoke('assignment:listVersions', ...THREAD, 'other')).rejects.toThrow(
    'Assignment does not belong to this coordinator thread',
  );
  // A call without any input must fail with a readable message and not with a TypeError from
  // reading a property of null.
  await expect(invoke('assignment:updateUnlinkedWorkerModel', null)).rejects.toThrow(
    'Assignment worker model is required',
  );
});

test('the user accepts the audit of finished work, takes that back and hides the offer', async () => {
  const { engine: assignments, threads, database } = home;
  const audits = new AuditEngine(database, new FeatureFiles(new StorageEngine({ root: home.root }), database));
  const engineeringLifecycle = new EngineeringLifecycleEngine(database);
  registerAuditHandlers({
    ipc,
    assignments,
    audits,
    threadManager: threads,
    openInEditor,
    chatEngine: { engineeringLifecycle },
  });
  // Without an accepted report there is nothing to take back, and the call is refused instead of
  // changing the thread's status.
  await expect(invoke('audit:retract', ...THREAD)).rejects.toThrow('no accepted audit report to retract');
  await threads.setStatus(...THREAD, 'spec');
  engineeringLifecycle.select(...THREAD, { stages: ['spec'] });
  // Puts the lifecycle at a gate where the user still owes an approval. Dismissing the audit may
  // not mark such a thread as completed, so the status stays 'spec' until the lifecycle is
  // cancelled below.
  engineeringLifecycle.start(...THREAD, 'spec', 'spec_approval');
  // The specification waits still.
  expect(await invoke('audit:dismiss', ...THREAD)).toMatchObject({ status: 'spec' });
  engineeringLifecycle.cancel(...THREAD);
  // The same call as before, now with no stage waiting: this time it completes the thread.
  expect(await invoke('audit:dismiss', ...THREAD)).toMatchObject({ status: 'completed' });

  const report = await audits.create({
    projectId: PROJECT,
    threadId: COORDINATOR,
    content: EXAMPLE_AUDIT,
    evidenceValidation: 'complete',
    evidenceIssues: [],
    provenance: { source: 'agent', actor: 'auditor', harnessId: 'pi', providerId: 'local', modelId: 'm' },
  });
  const edited = { ...EXAMPLE_AUDIT, conclusion: 'It will do.' };
  // The page sends back a whole report, here with a changed outcome. Only the edited content is
  // taken over; the outcome stays 'passed', as it was stored.
  expect(await invoke('audit:save', { ...report, outcome: 'rework_required' }, edited)).toMatchObject({
    outcome: 'passed',
    content: { conclusion: 'It will do.' },
  });
  // Version 2 was never created, so the save is refused with the ID and version in the message
  // instead of creating one.
  await expect(invoke('audit:save', { ...report, version: 2 }, edited)).rejects.toThrow(`not found: ${report.id} v2`);
  // Revealing reads what was saved just above, so the file has the new conclusion although no
  // content is passed here.
  const path = await invoke('audit:revealInFiles', ...THREAD, report.id, 1);
  expect(await readFile(String(path), 'utf8')).toContain('It will do.');

  const plan = await assignments.createDraft({
    projectId: PROJECT,
    coordinatorThreadId: COORDINATOR,
    content: {
      title: 'Totals',
      summary: 'Add them up',
      phases: [{ id: 'build', title: 'Build', description: 'All of it' }],
      tasks: [testTask('one')],
    },
    provenance: AUTHOR,
  });
  // A finished plan with an audit on offer, made by hand from the draft. Saving it straight
  // through `repo` spares the test from running the tasks; the ID and version stay those of the
  // draft.
  const finished: AssignmentPlan = {
    ...plan,
    status: 'completed',
    auditCycle: { status: 'available', availableAt: 1 },
  };
  assignments.repo.save(finished, finished.version);
  // The offer is kept in two places, the plan's `auditCycle` and the thread's `auditState`, so
  // both are set before the user accepts.
  await threads.setAuditState(...THREAD, 'offered');
  expect(await invoke('audit:complete', ...THREAD)).toMatchObject({ status: 'completed' });
  // Accepting removes the property from the thread altogether, while the plan's cycle moves on to
  // 'completed'.
  expect(await threads.getThread(...THREAD)).not.toHaveProperty('auditState');
  expect(assignments.getActive(...THREAD)?.auditCycle?.status).toBe('completed');
  // Taking the acceptance back makes the thread wait for a decision again and points it at the
  // report that was accepted.
  expect(await invoke('audit:retract', ...THREAD)).toMatchObject({
    status: 'spec',
    auditState: 'report_ready',
    activeAuditId: report.id,
  });
  await invoke('audit:dismiss', ...THREAD);
  // Restoring must bring back both halves: the answer shows the plan's cycle, and the query below
  // reads the thread's column directly from the database.
  expect(await invoke('audit:restoreOffer', ...THREAD)).toMatchObject({ auditCycle: { status: 'available' } });
  expect(database.get('SELECT audit_state FROM threads WHERE id = ?', COORDINATOR)).toEqual({ audit_state: 'offered' });

  // What came after an accepted Assignment was accepted by itself.
  const accepted: AssignmentPlan = { ...finished, auditCycle: { status: 'completed', completedAt: 1 } };
  assignments.repo.save(accepted, accepted.version);
  expect(await invoke('audit:retract', ...THREAD)).toMatchObject({ auditState: 'report_ready' });
  // The plan must come out exactly as it went in: retracting here changes the thread alone and
  // leaves the Assignment's own acceptance in place.
  expect(assignments.getActive(...THREAD)).toEqual(accepted);
});

test('a Brainstorm can be implemented as it is, unless a later stage is at work', async () => {
  const { database, threads, root } = home;
  const files = new FeatureFiles(new StorageEngine({ root }), database);
  const brainstorms = new BrainstormEngine(database, files);
  const lifecycle = new EngineeringLifecycleEngine(database);
  const showPrototypes = vi.fn<(document: BrainstormDocument) => void>();
  registerBrainstormHandlers({
    ipc,
    brainstorms,
    lifecycle,
    threadManager: threads,
    turns: {
      // The comma expression records the entry in the engine and then yields null as the answer.
      // The mode is fixed to 'brainstorm', the only one this test chooses.
      chooseBrainstormEntry: async (...thread) => (brainstorms.chooseEntry(thread[0], thread[1], 'brainstorm'), null),
      finalizeBrainstorm: (...args) => brainstorms.finalize(...args),
    },
    showPrototypes,
    openInEditor,
  });
  await invoke('brainstorm:chooseEntry', ...THREAD, 'brainstorm');
  const provenance = { source: 'manual', actor: 'user' };
  await invoke('brainstorm:createDraft', ...THREAD, testBrainstorm('Lists'), provenance);
  const draft = (await invoke('brainstorm:getActive', ...THREAD)) as BrainstormDocument;
  // Creating the draft has to announce it once, with the same document that `getActive` answers
  // afterwards.
  expect(showPrototypes).toHaveBeenCalledExactlyOnceWith(draft);
  const version = [...THREAD, draft.id, draft.version] as const;
  // 'like' is not one of the two intents that a comment on a decision may have, and the check
  // refuses it before anything is stored.
  await expect(invoke('brainstorm:addDecisionComment', ...version, 'like', 'Yes')).rejects.toThrow(
    'must be review or finalize',
  );

  lifecycle.select(...THREAD, { stages: ['brainstorm', 'spec'] });
  // Starts at 'spec', past the Brainstorm. Implementing now would go around a stage that is
  // already at work, so the call must be refused.
  lifecycle.start(...THREAD, 'spec');
  await expect(invoke('brainstorm:implement', ...version)).rejects.toThrow('Finish the active Engineering stage');
  lifecycle.cancel(...THREAD);
  lifecycle.select(...THREAD, { stages: ['brainstorm'] });
  lifecycle.start(...THREAD);
  // The counterpart to the refusal above: here the Brainstorm's own stage is under way and waits
  // at a gate, which does not stand in the way of implementing.
  lifecycle.advance(...THREAD, { gate: 'prototype_selection' });
  expect(await invoke('brainstorm:implement', ...version)).toMatchObject({ status: 'finalized' });
  // Implementing finalizes the document and also empties the lifecycle, so no chosen or completed
  // stage is left behind.
  expect(lifecycle.get(...THREAD)).toMatchObject({ selection: 'none', selectedStages: [], completedStages: [] });
  // The thread's settings name the Brainstorm by ID and version, which ties the implementation to
  // exactly the version that was shown.
  expect((await threads.getThread(...THREAD))?.settings?.implementationBrainstorm).toEqual({
    id: draft.id,
    version: 1,
  });
});

test('a specification takes in what is remembered and what the user picks, and is imported and exported', async () => {
  const { database, root, threads } = home;
  const specs = new SpecEngine(database, new FeatureFiles(new StorageEngine({ root }), database));
  const memory = (content: string): SpecContextReference => ({
    id: 'memory-1',
    type: 'memory',
    label: 'Rule',
    content,
    contentHash: 'a'.repeat(64),
    selectedAt: 1,
  });
  // The `memories` stub reads this variable when it is called, so assigning a new value later
  // changes what the next version takes in.
  let remembered = memory('Use tabs');
  // What the open dialog answers; null means that the user closed it without choosing.
  let picked: string[] | null = null;
  const approved = vi.fn<() => void>();
  const exported = join(outside, 'spec.md');
  registerSpecificationHandlers({
    ipc,
    specs,
    threadManager: threads,
    openInEditor,
    approved,
    memories: async () => [remembered],
    waitForThreadReady: async () => ({ projectId: PROJECT, threadId: COORDINATOR }),
    projectManager: { getProject: async () => ({ path: root }) } as never,
    projectFilesService: { resolveForExternalEditor: async (_id: string, path: string) => join(root, path) } as never,
    privilegedIpc: { resolveScopedPath: () => Promise.reject(new Error('out of scope')) } as never,
    shell: {
      windows: { all: () => [], focused: () => null } as never,
      dialogs: { showOpen: async () => picked, showSave: async () => exported } as never,
    },
    contextFiles: {
      // The ID depends on the type alone, so capturing the same file twice gives the same
      // reference. The slice cuts the root and one separator: `<root>/a.ts` becomes 'a.ts'.
      capture: async (_id, file, type) => ({
        id: `c-${type}`,
        type,
        label: 'a',
        path: file.slice(root.length + 1),
        selectedAt: 1,
      }),
      promptAttachments: () => [],
    },
  });
  const provenance = { source: 'manual', actor: 'user' };
  const draft = (await invoke('spec:createDraft', ...THREAD, EXAMPLE_CONTENT, provenance)) as EngineeringSpec;
  expect(draft.context).toEqual([remembered]);
  const version = [...THREAD, draft.id, 1] as const;

  // No path is given, so the dialog is asked, and closing it is an answer of null and not an
  // error.
  expect(await invoke('spec:captureContext', ...version, 'attachment')).toBeNull();
  // A path sent by the page has to pass the scope check, whose refusal reaches the caller
  // unchanged.
  await expect(invoke('spec:captureContext', ...version, 'attachment', '/etc/passwd')).rejects.toThrow('out of scope');
  // Memories come from the `memories` source only; a page cannot capture one.
  await expect(invoke('spec:captureContext', ...version, 'memory')).rejects.toThrow('Invalid specification context');
  const withFile = (await invoke('spec:captureContext', ...version, 'project_file', 'a.ts')) as EngineeringSpec;
  // The memory has no path, hence the undefined in front of the file.
  expect(withFile.context.map(({ path }) => path)).toEqual([undefined, 'a.ts']);
  // The second capture answers the same document, without a duplicate entry.
  expect(await invoke('spec:captureContext', ...version, 'project_file', 'a.ts')).toEqual(withFile);
  // Pages cannot set the text of a memory, and need not send it.
  const { content: _text, ...shown } = remembered;
  // The reference arrives without its text, which is filled in from what is stored. The list
  // replaces the whole context, so 'a.ts' is gone afterwards and is captured again below.
  expect(await invoke('spec:setContext', ...version, [shown])).toMatchObject({ context: [remembered] });
  // There is no text to fill in for an unknown memory, so it is refused by its ID.
  await expect(invoke('spec:setContext', ...version, [{ ...shown, id: 'memory-2' }])).rejects.toThrow('memory-2');
  await invoke('spec:captureContext', ...version, 'project_file', 'a.ts');

  remembered = memory('Use blanks');
  const second = (await invoke(
    'spec:createVersion',
    ...THREAD,
    draft.id,
    EXAMPLE_CONTENT,
    provenance,
  )) as EngineeringSpec;
  // The new version carries the picked file over but reads the memory afresh: 'Use blanks' takes
  // the place of 'Use tabs' instead of standing beside it.
  expect(second.context).toMatchObject([{ path: 'a.ts' }, { content: 'Use blanks' }]);
  // `version` still names version 1, which the second one has superseded, so only a call for
  // version 2 can dismiss the review.
  await expect(invoke('thread:dismissSpecReview', ...version)).rejects.toThrow('Only the active specification');
  expect(await invoke('thread:dismissSpecReview', ...THREAD, draft.id, 2)).toMatchObject({ dismissedSpecVersion: 2 });
  // The version is put into review first and approved after that, as the page would do it.
  await invoke('spec:setReview', ...THREAD, draft.id, 2);
  await invoke('spec:approve', ...THREAD, draft.id, 2);
  expect(approved).toHaveBeenCalledExactlyOnceWith(...THREAD);
  // Pages ask then what comes of it.
  expect(await threads.getThread(...THREAD)).toMatchObject({ status: 'spec' });

  // Exports the content handed in, including the unsaved 'Edited', to the path that the save
  // dialog answers.
  expect(await invoke('spec:exportMarkdown', { ...second, content: { ...EXAMPLE_CONTENT, problem: 'Edited' } })).toBe(
    exported,
  );
  picked = [exported];
  // Reads the exported file back, so export and import have to agree on the Markdown. Versions 1
  // and 2 exist, which makes this version 3, and only the base name of the file is recorded.
  expect(await invoke('spec:importMarkdown', ...THREAD, draft.id)).toMatchObject({
    version: 3,
    content: { problem: 'Edited' },
    provenance: { source: 'markdown_import', actor: 'user', importedFilename: 'spec.md' },
  });
  // The dialog still answers the same path, whose text is no longer a specification; the import
  // must fail rather than store an empty version.
  await writeFile(exported, 'nothing');
  await expect(invoke('spec:importMarkdown', ...THREAD)).rejects.toThrow();
  await expect(invoke('spec:openInEditor', { ...second, version: 9 })).rejects.toThrow(
    'Specification version not found',
  );
});
