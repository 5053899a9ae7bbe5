/*
 * Works out from a thread and its planning documents what the person can decide, as one question
 * with its answers, or undefined if there is nothing to decide. decisionNow picks the decision for
 * the whole thread: it asks decisionOn for one tab after the other, from the audit back to the
 * brainstorm, and takes the first result. decisionOn in turn hands over to the function for that
 * document. Working out a decision changes nothing, because the answers only wrap calls to
 * PlanWork, which happen when an answer is run. The order of the checks carries meaning
 * throughout, since an earlier one hides those after it.
 */
import { isGivenUp, triesInWords } from '../../lib/assignment/assignment-status.ts';
import { hasWorkerTrees } from '../../lib/assignment/worker-scope.ts';
import { cutText } from '../../lib/text-bounds.ts';
import { validateEngineeringSpec } from '../../lib/planning/spec-validation.ts';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import type { DocumentAnnotation } from '../../lib/types/planning/document.ts';
import type { EngineeringLifecycleStage } from '../../lib/types/planning/lifecycle.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { firstLine } from '../unattended/run-words.ts';
import { count } from '../ui/count.ts';
import type { Planned } from './planned.ts';
import { versionKey, type PlanWork } from './plan-work.ts';
import {
  auditStateOf,
  isAuditOffered,
  isWriting,
  nextStage,
  stageAtGate,
  stagesOf,
  stateOf,
  stoppedIn,
  STAGES,
  type PlanTab,
} from './stages.ts';
import { heldUpBy, isStuck } from './tasks.ts';

export interface PlanAnswer {
  label: string;
  run: () => unknown;
  /**
   * Set on Approve while the specification still has gaps.
   */
  disabled?: boolean;
}

/** What the person can decide now, on the page of a document and on the card in its conversation. */
export interface Decision {
  tab: PlanTab;
  mark: 'review' | 'fail' | 'todo';
  /** For the card: what is there. */
  title: string;
  /** For the page, where it can be seen. */
  question: string;
  /**
   * May also be an empty string, as noteOn gives one when there is nothing to add.
   */
  note?: string;
  /** What it says, in short. */
  summary?: string;
  /** The first is the one that is meant to be taken next. */
  answers: readonly PlanAnswer[];
}

interface Input {
  thread: Thread;
  planned: Planned;
  work: PlanWork;
}

/**
 * Notes in another state than open no longer call for a revision.
 */
const openNotes = (notes: readonly DocumentAnnotation[]): number =>
  notes.filter(({ status }) => status === 'open').length;

/** With notes in the margin the next version comes first. Nothing that is begun there is passed over. */
function revisable(
  { planned, work }: Input,
  stage: 'brainstorm' | 'prd' | 'spec' | 'assignment',
  notes: readonly DocumentAnnotation[],
  ...others: readonly PlanAnswer[]
): PlanAnswer[] {
  const open = openNotes(notes);
  const revise = { label: `Revise with ${count(open, 'note')}`, run: () => work.revise(stage, notes) };
  // The revision goes first when there are open notes, because the first answer is the one meant
  // to be taken next. With 2 open notes and Finalize handed in, the list is the revision and then
  // Finalize.
  return [...(open ? [revise] : []), ...others].map((answer) => ({
    ...answer,
    // Has to follow the spread, or the bare call would win and skip afterUnsaved. The label and
    // the disabled flag of the answer stay as they were.
    run: () => work.afterUnsaved(planned[stage], answer.run),
  }));
}

/** An agent may answer with words alone when it is asked for another version. */
function noteOn(document: { id: string; version: number }, { planned }: Input, note = ''): string {
  // The key is that of the version a revision was asked for. While it matches the document at
  // hand, no newer version has taken its place, and the hint is put before the usual note.
  if (planned.asked !== versionKey(document)) return note;
  return `Nothing has changed since you asked for a revision. The conversation tells why. ${note}`;
}

/** What can be decided on the page of a document, if anything. */
export function decisionOn(tab: PlanTab, input: Input): Decision | undefined {
  const { thread, planned } = input;
  // The audit has a state of its own, from auditStateOf, and so does not pass through the checks
  // below.
  if (tab === 'audit') return auditDecision(input);
  const state = stateOf(tab, thread, planned);
  // The Assignment is left out here because a failure of its stage counts only while no Assignment
  // exists; assignmentDecision looks at that itself. It also has to come before the check for
  // 'running', as it can have something to decide when its workers or its lead have stopped.
  if (state === 'failed' && tab !== 'assignment') return failure(tab, input);
  if (tab === 'assignment') return assignmentDecision(input);
  if (state === 'running') return undefined;
  const { [tab]: document } = planned;
  // Without a document, only the specification can be asked for here. The Assignment has the same
  // offer inside assignmentDecision, while a missing brainstorm or PRD leaves nothing to decide.
  if (!document) return tab === 'spec' ? talkedOver(tab, input) : undefined;
  switch (tab) {
    case 'brainstorm':
      return brainstormDecision(input);
    case 'prd':
      return prdDecision(input);
    case 'spec':
      return specDecision(input);
  }
}

function failure(stage: EngineeringLifecycleStage, { planned, work }: Input): Decision | undefined {
  const { failure: note, humanGate, resumeToken } = planned.lifecycle ?? {};
  // A retry needs the token, so without one there is no decision at all, not even to end the
  // stages.
  if (humanGate !== 'terminal_failure' || !resumeToken) return undefined;
  return {
    tab: stage === 'achievement' ? 'audit' : stage,
    mark: 'fail',
    title:
      stage === 'achievement' ? 'The goal was not reached' : `${capital(STAGES[stage].result)} could not be written`,
    question: 'This stage failed.',
    ...(note && { note }),
    answers: [
      { label: 'Try again', run: () => work.retry(resumeToken) },
      { label: 'End the stages', run: () => work.cancel() },
    ],
  };
}

/**
 * Makes “The specification” of “the specification”. An empty text stays empty.
 */
export const capital = (text: string): string => text.replace(/^./, (letter) => letter.toUpperCase());

function brainstormDecision(input: Input): Decision | undefined {
  const { planned, work } = input;
  const { brainstorm, lifecycle } = planned;
  if (!brainstorm) return undefined;
  // A closed brainstorm is no longer finalized; the question is then what follows it.
  if (brainstorm.status !== 'draft') return onwards('brainstorm', input);
  const onlySketches = lifecycle?.humanGate === 'prototype_selection';
  // Implementing at once is offered when no gate is set, or at one of the two that belong to the
  // brainstorm. At another gate the person can still finalize, but not skip ahead.
  const canImplement = !lifecycle?.humanGate || onlySketches || lifecycle.humanGate === 'brainstorm_finalization';
  return {
    tab: 'brainstorm',
    mark: 'review',
    title: brainstorm.content.title,
    question: `Finalize version ${brainstorm.version}?`,
    note: noteOn(
      brainstorm,
      input,
      onlySketches ? 'Its prototypes are sketches. Ask for a finished look of one if you want to see more.' : '',
    ),
    summary: brainstorm.content.summary,
    answers: revisable(
      input,
      'brainstorm',
      brainstorm.annotations,
      { label: 'Finalize', run: () => work.finalizeBrainstorm(brainstorm) },
      ...(canImplement ? [{ label: 'Implement it now', run: () => work.implementBrainstorm(brainstorm) }] : []),
    ),
  };
}

function prdDecision(input: Input): Decision | undefined {
  const { planned, work } = input;
  const { prd } = planned;
  if (!prd) return undefined;
  // As with the brainstorm, a closed one leads on to the next step. Its draft has no shortcut to
  // implementing.
  if (prd.status !== 'draft') return onwards('prd', input);
  return {
    tab: 'prd',
    mark: 'review',
    title: prd.content.title,
    question: `Finalize version ${prd.version}?`,
    note: noteOn(prd, input),
    summary: prd.content.summary,
    answers: revisable(input, 'prd', prd.annotations, { label: 'Finalize', run: () => work.finalizePrd(prd) }),
  };
}

/** The agent may hand the document in by itself, and the person needs not wait for that. */
function talkedOver(stage: 'spec' | 'assignment', { thread, planned, work }: Input): Decision | undefined {
  const { activeStage, selectedStages = [] } = planned.lifecycle ?? {};
  // Both must hold: the stage is the active one, and the agent has ended its turn. A thread that
  // is still executing may yet hand the document in.
  if (activeStage !== stage || thread.status !== 'completed') return undefined;
  const { result } = STAGES[stage];
  return {
    tab: stage,
    mark: 'todo',
    title: `${capital(result)} is not written yet`,
    question: 'Have it written now?',
    note: 'Or go on talking it over.',
    answers: [{ label: `Write ${result}`, run: () => work.begin(stage, selectedStages) }],
  };
}

function specDecision(input: Input): Decision | undefined {
  const { planned, work } = input;
  const { spec } = planned;
  if (!spec) return undefined;
  if (spec.status === 'approved') return onwards('spec', input);
  const { dismissedSpecId, dismissedSpecVersion } = input.thread;
  // The dismissal belongs to one version: after version 2 was dismissed, version 3 asks again. An
  // approved specification never gets this far, so a dismissal does not hide what comes next.
  if (dismissedSpecId === spec.id && dismissedSpecVersion === spec.version) return undefined;
  // The number of issues drives both the note and the Approve button. With 2 issues the note says
  // that 2 gaps have to be filled or ignored first, and Approve is disabled, while a revision with
  // notes can still be asked for.
  const { issues } = validateEngineeringSpec(spec);
  const gaps = issues.length;
  return {
    tab: 'spec',
    mark: 'review',
    title: 'The specification is ready for you',
    question: `Approve version ${spec.version}?`,
    note: noteOn(
      spec,
      input,
      gaps ? `${gaps === 1 ? 'A gap has' : `${gaps} gaps have`} to be filled or ignored first.` : '',
    ),
    summary: spec.content.resolutionSummary,
    answers: revisable(input, 'spec', spec.annotations, {
      label: 'Approve',
      disabled: gaps > 0,
      run: () => work.approveSpec(spec),
    }),
  };
}

/** A document is closed, and the work stands still until the person says what comes of it. */
function onwards(from: 'brainstorm' | 'prd' | 'spec', input: Input): Decision | undefined {
  const { thread, planned, work } = input;
  // A selection of 'none' overrules stages that may still be listed.
  const chosen = planned.lifecycle?.selection === 'none' ? [] : (planned.lifecycle?.selectedStages ?? []);
  const next = nextStage(planned);
  // Holds for both halves below: the thread has to rest in 'spec', and no audit may have left its
  // state on it.
  if (thread.status !== 'spec' || thread.auditState) return undefined;
  const base = { tab: from, mark: 'todo' } as const;
  // A stage that was already chosen leaves a single answer, and begin gets the whole choice so
  // that the later stages are not lost.
  if (next) {
    return {
      ...base,
      title: `${STAGES[next].name} comes next`,
      question: `Go on with ${STAGES[next].result}?`,
      note: `${STAGES[next].about}.`,
      answers: [{ label: `Begin ${STAGES[next].name}`, run: () => work.begin(next, chosen) }],
    };
  }
  // What was written after it leads on from there.
  const isLast = stagesOf(planned).findLast((stage) => stage !== 'achievement' && planned[stage]) === from;
  // Only the last document that exists may ask what comes of it, and only while no stage is active
  // or held at a gate. Otherwise two closed documents would both offer a way on.
  if (!isLast || planned.lifecycle?.humanGate || planned.lifecycle?.activeStage) return undefined;
  const { brainstorm, spec } = planned;
  return {
    ...base,
    title: from === 'spec' ? 'The specification is approved' : `${STAGES[from].name} is final`,
    question: 'What comes of it?',
    answers: [
      ...(from === 'spec'
        ? [
            { label: 'Implement it', run: () => spec && work.implementSpec(spec) },
            { label: 'Share it out as tasks', run: () => work.begin('assignment', []) },
          ]
        : [{ label: 'Write the specification', run: () => work.begin('spec', []) }]),
      ...(from === 'brainstorm' && brainstorm
        ? [{ label: 'Implement it now', run: () => work.implementBrainstorm(brainstorm) }]
        : []),
    ],
  };
}

function assignmentDecision(input: Input): Decision | undefined {
  const { thread, planned, work } = input;
  const { assignment, spec } = planned;
  // The failure is tried first. It gives undefined unless the lifecycle stands at a terminal
  // failure with a token, and then the offer to have the tasks written gets its turn.
  if (!assignment) return failure('assignment', input) ?? talkedOver('assignment', input);
  const { status, version, content, annotations } = assignment;
  const base = { tab: 'assignment', mark: 'review', title: content.title } as const;
  if (status === 'draft') {
    // A draft that is being written on cannot be signed off meanwhile.
    if (isWriting(thread)) return undefined;
    const signOff = { label: 'Sign off', run: () => work.signOff(assignment) };
    const size = `${count(content.tasks.length, 'task')} in ${count(content.phases.length, 'phase')}.`;
    // Compares versions only within the same specification. Tasks made from version 1 while it is
    // now at 2 are outdated: the note says so and “Revise it” goes before “Sign off”. With open
    // notes that extra answer is dropped, since revisable already puts a revision first.
    const isOutdated = spec !== null && assignment.specId === spec.id && assignment.specVersion !== spec.version;
    return {
      ...base,
      question: `Sign off version ${version}?`,
      note: noteOn(
        assignment,
        input,
        isOutdated
          ? `${size} They follow version ${assignment.specVersion} of the specification, which has changed since.`
          : `${size} Work begins at once.`,
      ),
      summary: content.summary,
      answers: revisable(
        input,
        'assignment',
        annotations,
        ...(isOutdated && !openNotes(annotations)
          ? [{ label: 'Revise it', run: () => work.revise('assignment', []) }]
          : []),
        signOff,
      ),
    };
  }
  // Shared by an Assignment that was stopped and one that broke off; the status handed on tells
  // resumeAssignment which it was.
  const goOn = { label: 'Resume', run: () => work.resumeAssignment(status) };
  if (status === 'stopped')
    return {
      ...base,
      mark: 'todo',
      question: 'The Assignment is stopped.',
      note: whatIsDone(assignment, thread),
      answers: [goOn],
    };
  const stopped = stoppedIn(thread, planned);
  // Tasks that were given up take over the question, as they say more than that somebody stopped.
  // That the workers were stopped is then put in front, if it was so.
  const givenUp = content.tasks.filter(isGivenUp);
  const workers = planned.crew === 'stopped' ? 'workers were stopped' : 'workers broke off';
  if (stopped)
    return {
      ...base,
      mark: 'fail',
      question: givenUp.length
        ? [...(planned.crew === 'stopped' ? ['The workers were stopped.'] : []), triesInWords(...givenUp)].join(' ')
        : `The ${stopped === 'lead' ? 'Sr. Engineer stopped' : workers} before the tasks were done.`,
      note: howFar(assignment, thread),
      answers: [goOn, { label: 'Stop all', run: () => work.stopAssignment(assignment) }],
    };
  // Nobody has stopped, so the work goes on or is done, and there is nothing to decide about it
  // here.
  return undefined;
}

const ON_ITS_BRANCH =
  'That work is on the plan’s own branch. The menu of that branch, beside the thread’s name, merges it into the project’s folder.';

/**
 * The sentence on the branch needs three things: a completed task, a thread outside the default
 * scope, and worker trees in the plan. A thread without a scope counts as being in the default
 * one. Tasks left out stay in the total, so one done and one left out give “1 of 2 tasks done.”
 */
function whatIsDone({ content }: AssignmentPlan, { scopeBucketId = DEFAULT_SCOPE_BUCKET_ID }: Thread): string {
  const { tasks } = content;
  const done = tasks.filter(({ status }) => status === 'completed').length;
  const leftOut = tasks.filter((task) => task.leftOut !== undefined).map(({ title }) => `“${title}”`);
  return [
    `${done} of ${count(tasks.length, 'task')} done.`,
    ...(leftOut.length ? [`Left out: ${leftOut.join(', ')}.`] : []),
    ...(done > 0 && scopeBucketId !== DEFAULT_SCOPE_BUCKET_ID && hasWorkerTrees(content) ? [ON_ITS_BRANCH] : []),
  ].join(' ');
}

/** What is done and what is in the way of the rest. Tasks that were given up are named beside it. */
function howFar(assignment: AssignmentPlan, thread: Thread): string {
  const { tasks } = assignment.content;
  // Only stuck tasks with a report are taken, because the last report is picked from them further
  // down.
  const stuck = tasks.filter((task) => task.report && isStuck(task, undefined));
  const named = stuck.filter((task) => !isGivenUp(task)).map(({ title }) => `“${title}”`);
  const waiting = tasks.filter((task) => heldUpBy(task, tasks).length > 0);
  // The set names each title once, however many tasks wait for it. If two tasks wait for the same
  // one, the sentence counts 2 and names a single title.
  const before = new Set(waiting.flatMap((task) => heldUpBy(task, tasks)).map(({ title }) => `“${title}”`));
  // The newest report of the stuck tasks, or undefined if there is none, which drops the last
  // sentence. Only its first line is quoted, cut at 240.
  const last = stuck.flatMap(({ report }) => report ?? []).toSorted((a, b) => b.reportedAt - a.reportedAt)[0];
  return [
    whatIsDone(assignment, thread),
    ...(named.length ? [`Stuck: ${named.join(', ')}.`] : []),
    ...(before.size ? [`${count(waiting.length, 'task')} cannot begin before ${[...before].join(', ')}.`] : []),
    ...(stuck.length ? ['The Sr. Engineer leaves a task out if you say so.'] : []),
    ...(last ? [`Last reported: ${cutText(firstLine(last.summary), 240, '…')}`] : []),
  ].join(' ');
}

function auditDecision(input: Input): Decision | undefined {
  const { thread, planned, work } = input;
  const { audit, assignment } = planned;
  const state = auditStateOf(thread, planned);
  const base = { tab: 'audit', mark: 'review' } as const;
  // A failed last stage comes before the states of the audit. If it cannot be retried, the checks
  // below still apply.
  if (planned.lifecycle?.activeStage === 'achievement') {
    const failed = failure('achievement', input);
    if (failed) return failed;
  }
  if (state === 'review' && audit) {
    // These answers are not built by revisable, so each goes through afterUnsaved by itself.
    const accept = { label: 'Accept', run: () => work.afterUnsaved(audit, () => work.acceptAudit()) };
    const sendBack = { label: 'Send it back', run: () => work.afterUnsaved(audit, () => work.askForFeedback(audit)) };
    // Findings that are mere information do not count. Of 3 findings with 2 marked 'info', one
    // remains, and sending the work back comes first; with none left, accepting does.
    const found = audit.content.findings.filter(({ severity }) => severity !== 'info').length;
    return {
      ...base,
      title: found ? `The audit found ${count(found, 'thing')}` : 'The audit found nothing to mend',
      question: 'Accept the work?',
      note: found ? `The audit found ${count(found, 'thing')}.` : 'The audit found nothing to mend.',
      summary: audit.content.executiveSummary,
      answers: found ? [sendBack, accept] : [accept, sendBack],
    };
  }
  // There may be no Assignment behind the audit, in which case a failure has no note.
  const { auditCycle } = assignment ?? {};
  if (state === 'failed')
    return {
      ...base,
      mark: 'fail',
      title: 'The audit failed',
      question: 'The audit failed.',
      ...(auditCycle?.failure && { note: auditCycle.failure }),
      answers: [
        { label: 'Audit again', run: () => work.audit() },
        { label: 'Not now', run: () => work.dismissAudit() },
      ],
    };
  // A turn that broke off otherwise says so itself.
  if (state === 'stopped' && thread.settings?.stoppedByUserAt !== undefined)
    return {
      ...base,
      mark: 'todo',
      title: 'The findings are not mended yet',
      question: 'The Sr. Engineer stopped before they were.',
      answers: [{ label: 'Resume', run: () => work.goOn() }],
    };
  // Reached only when no result, failure or stop was reported above. How far the tasks got is told
  // only for a completed Assignment.
  if (isAuditOffered(thread, planned))
    return {
      ...base,
      title: 'Have the work audited?',
      question: 'Have the work audited?',
      note: `${assignment?.status === 'completed' ? `${howFar(assignment, thread)} ` : ''}Another agent reads it, runs the checks and reports what it finds.`,
      answers: [
        { label: 'Begin the audit', run: () => work.audit() },
        { label: 'Not now', run: () => work.dismissAudit() },
      ],
    };
  return undefined;
}

/** The one that the thread stands still for. */
export function decisionNow(input: Input): Decision | undefined {
  const { thread, planned } = input;
  const { activeStage, humanGate } = planned.lifecycle ?? {};
  // Comes before the check for writing and ends the search even when failure gives undefined, so
  // nothing else is offered beside a stage that failed for good.
  if (humanGate === 'terminal_failure' && activeStage) return failure(activeStage, input);
  // The agent is either at work or waits for an approval of its own, and a second question would
  // get in between.
  if (isWriting(thread) || thread.status === 'awaiting_approval') return undefined;
  const atGate = stageAtGate(planned);
  // Latest first, so that an audit is decided on before the plan it belongs to. A stage at a gate
  // goes ahead of them all and then stands in the list twice, which changes nothing, as the first
  // decision ends the loop.
  const tabs: PlanTab[] = ['audit', 'assignment', 'spec', 'prd', 'brainstorm'];
  // Who went back to an earlier stage is not asked about what was written after it.
  if (atGate && atGate !== 'achievement') tabs.unshift(atGate);
  for (const tab of tabs) {
    const decision = decisionOn(tab, input);
    if (decision) return decision;
  }
  return undefined;
}
