/*
 * Feeds hand-made threads and documents to decisionNow and compares the tab, the labels, the calls
 * behind the answers and the wording of question and note. The helpers cast partial objects to the
 * full types, so a case spells out little more than the fields its path reads. Two functions of
 * the stages, stateOf and isAuditOffered, are also checked directly.
 */
import { expect, test, vi } from 'vitest';
import { exampleSpec } from '../../lib/planning/test-spec.ts';
import type { EngineeringLifecycleState } from '../../lib/types/planning/lifecycle.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { decisionNow } from './decisions.ts';
import type { Planned } from './planned.ts';
import type { PlanWork } from './plan-work.ts';
import { isAuditOffered, stateOf } from './stages.ts';

/**
 * The caller's fields are spread last and so win over the defaults. An empty work is enough as
 * long as no answer is run, since building an answer only wraps the call.
 */
const decide = (planned: object, work = {} as PlanWork, status = 'spec') =>
  decisionNow({
    thread: { status } as Thread,
    planned: {
      brainstorm: null,
      prd: null,
      audit: null,
      asked: null,
      crew: 'resting',
      ...planned,
    } as unknown as Planned,
    work,
  });
/**
 * The tab comes first and the labels follow in their order, so a changed order fails too. Without
 * a decision the list is [undefined].
 */
const asked = (planned: object) => {
  const decision = decide(planned);
  return [decision?.tab, ...(decision?.answers.map(({ label }) => label) ?? [])];
};

test('who went back to the specification decides on that first, and then on the tasks that were made of it', () => {
  const assignment = {
    status: 'draft',
    version: 1,
    specId: 'spec',
    specVersion: 1,
    content: { title: 'Currencies', summary: '', phases: [], tasks: [] },
    annotations: [],
  };
  const lifecycle = { selection: 'spec', selectedStages: ['spec'], completedStages: [] } as unknown;
  // The gate moves the specification ahead of the Assignment, which would otherwise be asked about
  // first.
  const atGate = { ...(lifecycle as EngineeringLifecycleState), humanGate: 'spec_approval' };
  expect(asked({ lifecycle: atGate, assignment, spec: exampleSpec({ version: 2 }) })).toEqual(['spec', 'Approve']);
  const spec = exampleSpec({ version: 2, status: 'approved' });
  // The tasks follow version 1 while the specification is at 2, so revising them comes before
  // signing them off.
  expect(asked({ lifecycle: null, assignment, spec })).toEqual(['assignment', 'Revise it', 'Sign off']);
  // Nobody writes its next version while it is only talked over.
  const talked = { lifecycle: { activeStage: 'spec' }, spec } as unknown as Planned;
  expect(['executing', 'completed'].map((status) => stateOf('spec', { status } as Thread, talked))).toEqual([
    'running',
    'waiting',
  ]);
  expect(asked({ lifecycle: null, assignment: { ...assignment, specVersion: 2 }, spec })).toEqual([
    'assignment',
    'Sign off',
  ]);
});

test('who has talked over what is to be written may have it written, also where the agent believes that it is', () => {
  for (const [stage, label] of [
    ['spec', 'Write the specification'],
    ['assignment', 'Write the Assignment'],
  ] as const) {
    const begin = vi.fn();
    const lifecycle = { selection: stage, selectedStages: [stage], completedStages: [], activeStage: stage };
    const planned = { lifecycle, spec: null, assignment: null };
    // While the agent is at work nothing is offered; the same documents give an answer once the
    // thread is completed.
    expect(decide(planned, undefined, 'executing')).toBeUndefined();
    const [answer] = decide(planned, { begin } as unknown as PlanWork, 'completed')?.answers ?? [];
    answer?.run();
    // The label is made of the stage's result, and the stages chosen earlier are handed on to
    // begin unchanged.
    expect([answer?.label, begin.mock.calls]).toEqual([label, [[stage, [stage]]]]);
  }
});

test('no answer on a draft passes over a note that is begun', () => {
  const draft = { status: 'draft', version: 1, specId: 'spec', specVersion: 1, annotations: [] };
  const assignment = { ...draft, content: { title: 'Currencies', summary: '', phases: [], tasks: [] } };
  const spec = exampleSpec({ version: 2, status: 'approved' });
  for (const planned of [{ brainstorm: { ...draft, content: {} } }, { assignment, spec }]) {
    // The mock never calls what it is handed, so the answers can run without finalizeBrainstorm,
    // revise or signOff on the work.
    const afterUnsaved = vi.fn();
    const decision = decide({ lifecycle: null, ...planned }, { afterUnsaved } as unknown as PlanWork);
    for (const { run } of decision?.answers ?? []) run();
    // Two answers each: Finalize and Implement it now for the brainstorm, Revise it and Sign off
    // for the outdated Assignment.
    expect(afterUnsaved).toHaveBeenCalledTimes(2);
  }
});

test('an Assignment that has come to rest says what is done, what is stuck and why, and what the rest waits for', () => {
  const report = { status: 'failed', summary: 'It has no index.\nNobody made one.', evidence: [], reportedAt: 1 };
  // This report is newer than the failed one, yet it is not quoted: only the reports of stuck
  // tasks compete for the last.
  const done = { title: 'Show prices', status: 'completed', report: { ...report, summary: 'Done', reportedAt: 2 } };
  // “Release it” waits for “Suggest while typing”, which itself waits. The expected note counts
  // both as waiting but names only the two tasks at the root.
  const open = [
    { id: 'search', title: 'Repair the search', status: 'attention', report },
    { id: 'suggest', title: 'Suggest while typing', status: 'blocked', dependsOn: ['search', 'left'] },
    { title: 'Release it', status: 'blocked', dependsOn: ['suggest'] },
    { id: 'left', title: 'Translate it', status: 'ready' },
  ];
  const told = (threadStatus: string, status: string, tasks: object[], place: object = {}) => {
    const content = { title: 'Autumn', summary: '', phases: [], tasks, workerScope: { mode: 'dedicated' } };
    // All was done once, and a task was taken up again.
    const auditCycle = { status: status === 'stopped' ? status : 'available' };
    // The sentence on the branch does not depend on this scope but on that of the thread, which
    // comes in through place.
    const assignment = { status, content, auditCycle, scopeBucketId: 'plan' };
    const documents = { lifecycle: null, brainstorm: null, prd: null, spec: null, audit: null };
    const decision = decisionNow({
      thread: { status: threadStatus, assignmentRole: 'coordinator', ...place } as Thread,
      planned: { ...documents, assignment, crew: 'none' } as unknown as Planned,
      work: {} as PlanWork,
    });
    return `${decision?.question} ${decision?.note}`;
  };
  expect(told('interrupted', 'attention', [done, ...open])).toBe(
    'The Sr. Engineer stopped before the tasks were done. 1 of 5 tasks done. Stuck: “Repair the search”. 2 tasks cannot begin before “Repair the search”, “Translate it”. The Sr. Engineer leaves a task out if you say so. Last reported: It has no index.',
  );
  // A sign-in that has expired stops them all.
  const givenUp = ['Search', 'Suggest', 'Export'].map((title) => ({ title, status: 'failed', failedRuns: 5 }));
  expect(told('interrupted', 'attention', givenUp)).toMatch(
    /^“Search”, “Suggest”, and “Export” were each tried 5 times/,
  );
  // A stopped Assignment gets the tally alone, without the stuck task or its report.
  expect(told('interrupted', 'stopped', [done, { ...open[0], status: 'stopped' }])).toBe(
    'The Assignment is stopped. 1 of 2 tasks done.',
  );
  // Nobody has been given a task yet.
  expect(told('failed', 'approved', open)).toContain('The Sr. Engineer stopped before the tasks were done. 0 of 4');
  // The scope of the plan was merged and removed, and its lead is back in the project's folder.
  expect(told('completed', 'completed', [done])).toMatch(/^Have the work audited\? 1 of 1 task done\. Another agent/);
  // A task that is left out still counts in the total, hence 1 of 2.
  const unwanted = { ...open[0], status: 'stopped', leftOut: 'No search' };
  expect(told('completed', 'completed', [done, unwanted])).toContain(
    '? 1 of 2 tasks done. Left out: “Repair the search”. Another',
  );
  // Its lead has come to rest after an audit, whether it mended anything or not.
  const lead = { status: 'completed', auditState: 'reworking' } as Thread;
  const reworked = { status: 'completed', content: { tasks: [done] }, auditCycle: { status: 'reworking' } };
  expect(isAuditOffered(lead, { assignment: reworked } as unknown as Planned)).toBe(true);
  // Here the thread itself has the plan's scope, so the sentence on the branch appears.
  const elsewhere = told('completed', 'completed', [{ ...done, owner: 'worker' }], { scopeBucketId: 'plan' });
  expect(elsewhere).toContain('1 of 1 task done. That work is on the plan’s own branch');
});
