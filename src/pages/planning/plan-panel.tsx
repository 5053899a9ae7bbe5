/*
 * Draws the panel of one thread: its stages, who leads it, its goal, the threads that work for it,
 * and its own plan. PlanPanel gets the planning records from usePlanned and hands them to Steps,
 * which turns each stage into a step of one Operation; the Assignment among them also goes to
 * Crew, for the marks on its cards. Led, Goal and Crew otherwise draw on the thread itself and on
 * the workspace's stores, so they do not wait for those records. What the person does goes on to
 * pickStages, openPlan, PlanWork or Reporting.
 */
import { useEffect } from 'react';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import type { EngineeringLifecycleStage } from '../../lib/types/planning/lifecycle.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isDedicatedAssignmentAuditorThread, isKeptSideChat, isPawnThread } from '../../lib/workspace/thread-roles.ts';
import { ThreadPlan } from '../notes/thread-plan.tsx';
import { crewOf } from '../state/crew.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ThreadItem } from '../threads/thread-item.tsx';
import { Operation, type OperationStep } from '../ui/patterns/operation.tsx';
import { FailedLine, StateLine } from '../ui/state-line.tsx';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { canHaveStages } from './stages-pick.tsx';
import { openPlan, pickStages } from './open-plan.ts';
import { hasPlanning, plannedThreadsOf, usePlanned, type Planned } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { Reporting } from './reporting.tsx';
import {
  auditStateOf,
  isAuditOffered,
  stageInTalk,
  stagesOf,
  stateOf,
  STAGES,
  tabsOf,
  type PlanTab,
  type StageState,
  STRAIGHT_TO_WORK,
} from './stages.ts';
import { faceOfTask } from './tasks.ts';
import '../notes/notes.css';
import './planning.css';

/** How far a thread is from the idea to the audited work, who works for it, and what the person plans for it. */
export function PlanPanel({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const answer = usePlanned(thread);
  const planned = answer?.value;
  // Empty both while nothing is read and when no stage is chosen. The branches below therefore
  // test for a failure first and for missing records second, so the offer to choose stages comes
  // up only once the records are known. An audit alone is enough for Steps, even with no stage.
  const stages = planned ? stagesOf(planned) : [];
  return (
    <div className="scroll notes plan-panel" onKeyDown={moveThroughItems}>
      {(canHaveStages(thread) || hasPlanning(thread)) && (
        <section aria-label="Stages">
          <h2>Stages</h2>
          {answer?.failure ? (
            <FailedLine onRetry={() => void plannedThreadsOf(workspace).read(thread.id)}>{answer.failure}</FailedLine>
          ) : !planned ? null : stages.length > 0 || tabsOf(thread, planned).length > 0 ? (
            <Steps thread={thread} planned={planned} stages={stages} />
          ) : (
            <StateLine
              mark="todo"
              action={
                <button type="button" className="plain" onClick={() => pickStages(workspace, thread.id)}>
                  Choose stages
                </button>
              }
            >
              {STRAIGHT_TO_WORK}
            </StateLine>
          )}
        </section>
      )}
      <Led thread={thread} />
      <Goal thread={thread} />
      <Crew thread={thread} assignment={planned?.assignment} />
      <ThreadPlan thread={thread} />
    </div>
  );
}

/**
 * The last resort for a step's sentence: Steps uses it where neither the count of tasks, nor the
 * next message, nor GOAL_SENTENCES has something to say.
 */
const SENTENCES: Readonly<Record<StageState, string>> = {
  waiting: '',
  running: 'Being written',
  review: 'Waits for you',
  done: '',
  failed: 'Failed',
  stopped: 'Stopped',
};
/**
 * For the achievement stage only. A state that is left out here falls through to SENTENCES.
 */
const GOAL_SENTENCES: Partial<typeof SENTENCES> = {
  running: 'At work on the goal',
  stopped: 'Goes on with your next message',
};
/**
 * One to one, except that a stopped stage is drawn as a skipped step.
 */
const STEP_STATES = {
  waiting: 'waiting',
  running: 'running',
  review: 'review',
  done: 'done',
  failed: 'failed',
  stopped: 'skipped',
} as const;

/**
 * Builds the steps in the order of the chosen stages and puts the audit last. The id of each step
 * is its stage's key, which the test for a failed Achievement further down relies on.
 */
function Steps({
  thread,
  planned,
  stages,
}: {
  thread: Thread;
  planned: Planned;
  stages: readonly EngineeringLifecycleStage[];
}) {
  const workspace = useWorkspace();
  // The trace belongs to the thread and not to a stage, so whichever step is running shows it as
  // its log.
  const trace = useStore(plannedThreadsOf(workspace).of(thread.id).trace);
  const { lifecycle, assignment } = planned;
  // A failed step prefers the reason that the lifecycle gives over the general sentence. The Open
  // button needs a tab, and besides that either a stage that has left waiting or a document that
  // is already there: a waiting spec with an earlier version can still be opened, one without any
  // cannot.
  const step = (
    id: string,
    name: string,
    state: StageState,
    tab: PlanTab | undefined,
    sentence: string,
  ): OperationStep => ({
    id,
    name,
    state: STEP_STATES[state],
    sentence: state === 'failed' ? (lifecycle?.failure ?? sentence) : sentence,
    ...(state === 'running' && trace.length > 0 && { log: trace.join('\n') }),
    ...(tab &&
      (state !== 'waiting' || planned[tab]) && {
        action: (
          <button
            type="button"
            className="quiet"
            aria-label={`Open ${name}`}
            onClick={() => openPlan(workspace, thread.id, tab)}
          >
            Open
          </button>
        ),
      }),
  });
  const steps = stages.map((stage) => {
    const state = stateOf(stage, thread, planned);
    // Tasks are counted for the Assignment alone, and not while it waits for review. Without tasks
    // `done` is undefined too, and the sentence below passes over both.
    const tasks = stage === 'assignment' && state !== 'review' ? assignment?.content.tasks : undefined;
    const done = tasks?.filter(({ status }) => status === 'completed').length;
    // The first case that fits wins. With 5 tasks of which 2 are completed, a running Assignment
    // reads “2 of 5 tasks done”; a waiting stage speaks of the next message only if it is the one
    // that the talk is at.
    const sentence =
      tasks && state === 'running'
        ? `${done} of ${tasks.length} tasks done`
        : state === 'waiting' && stage === stageInTalk(planned)
          ? `${lifecycle?.activeStage ? 'Goes on' : 'Begins'} with your next message`
          : ((stage === 'achievement' ? GOAL_SENTENCES[state] : undefined) ?? SENTENCES[state]);
    // The achievement stage has no document, so it gets no tab and with that no Open button.
    return step(stage, STAGES[stage].name, state, stage === 'achievement' ? undefined : stage, sentence);
  });
  if (tabsOf(thread, planned).includes('audit')) {
    const isEnded = steps.some(({ id, state }) => id === 'achievement' && state === 'failed');
    // The Achievement says why it failed, and what was found before can still be read.
    const state = isEnded ? 'stopped' : auditStateOf(thread, planned);
    // The cast only satisfies the index type. For any state but running the lookup gives
    // undefined, and SENTENCES steps in below.
    const sentence = { running: thread.auditState === 'reworking' ? 'Findings are mended' : 'The auditor is at it' }[
      state as 'running'
    ];
    // An offered audit says so whatever its state, since that is tested before both other
    // sentences.
    steps.push(
      step(
        'audit',
        'Audit',
        state,
        'audit',
        isAuditOffered(thread, planned) ? 'Offered' : (sentence ?? SENTENCES[state]),
      ),
    );
  }
  // The token is what PlanWork.retry hands back to the engine. Without one, or at any other gate,
  // the Operation gets no onRetry at all.
  const retry = lifecycle?.humanGate === 'terminal_failure' ? lifecycle.resumeToken : undefined;
  return (
    <Operation
      label="Stages"
      steps={steps}
      {...(retry && { onRetry: () => void new PlanWork(workspace, thread).retry(retry) })}
    />
  );
}

/** A worker reports to the thread that leads it, unless somebody takes it over. */
function Led({ thread }: { thread: Thread }) {
  // The PlanWork for Reporting is built on the lead, not on this worker: handBack sends the ids of
  // its own thread first and the worker's id after them.
  const workspace = useWorkspace();
  // A thread with no coordinator, or with one that the store does not hold, gets no section.
  const lead = useSelected(workspace.threads.all, (all) => all.get(thread.coordinatorThreadId ?? ''));
  if (!lead) return null;
  const title = isKeptSideChat(thread) ? 'Kept with' : 'Works for';
  return (
    <section aria-label={title} className="crew">
      <h2>{title}</h2>
      <ThreadItem thread={lead} open={false} first />
      {thread.assignmentRole === 'worker' && <Reporting worker={thread} work={new PlanWork(workspace, lead)} />}
    </section>
  );
}

/**
 * Only words in the heading of Goal; nothing here ends the loop at that number.
 */
const MOST_AUDITS = 8;

function Goal({ thread }: { thread: Thread }) {
  // A missing count is taken as 0, which reads “not audited yet”; a count of 3 reads “audit 3 of
  // at most 8”.
  const { achievementGoal, settings, loopIteration = 0 } = thread;
  if (!achievementGoal) return null;
  return (
    <section aria-label="Goal">
      <h2>
        Goal
        {settings?.loopMode && (
          <span className="fact">
            {loopIteration ? `audit ${loopIteration} of at most ${MOST_AUDITS}` : 'not audited yet'}
          </span>
        )}
      </h2>
      <p className="goal">{achievementGoal}</p>
    </section>
  );
}

/**
 * Auditors of a goal and of an Assignment are marked in different ways. Crew uses this test twice,
 * to fill one group and to keep the same threads out of the last.
 */
const isAuditor = (thread: Thread): boolean =>
  thread.achievementRole === 'auditor' || isDedicatedAssignmentAuditorThread(thread);

/** The threads that work for this one: its workers, the agents that it spawned, and its auditor. */
function Crew({ thread, assignment }: { thread: Thread; assignment: AssignmentPlan | null | undefined }) {
  const { notices, threads, waiting } = useWorkspace();
  const { id, projectId } = thread;
  // Depends on the two ids instead of the thread, so a new object for the same thread does not
  // load the crew again. The `void` keeps the promise from React, which would take what an effect
  // returns for its cleanup.
  useEffect(() => void notices.attempt(() => threads.loadCrew({ id, projectId })), [notices, threads, id, projectId]);
  const key = useSelected(threads.all, (all) =>
    crewOf(all, thread.id)
      .map(({ id }) => id)
      .join(' '),
  );
  const all = useStore(threads.all);
  const cards = useStore(waiting.cards);
  // Who has ended its turn may have left its task undone.
  const markOf = ({ id }: Thread) => {
    // Only a task that is not completed gives its thread a mark. The second test for the
    // Assignment is there for the types, as a found task implies it.
    const task = assignment?.content.tasks.find(({ threadId, status }) => threadId === id && status !== 'completed');
    return !task || !assignment ? undefined : faceOfTask(task, assignment, { threads: all, cards, now: 0 }).mark;
  };
  // The latest activity comes first, and filtering keeps that order within each group. toSorted
  // leaves the list from crewOf as it is.
  const crew = key ? crewOf(all, thread.id).toSorted((a, b) => b.lastActivity - a.lastActivity) : [];
  // The last group takes whoever fits none of the first three, so nobody in the crew goes missing
  // when a role changes. A new kind of thread needs a group of its own here, or it is listed as a
  // replaced worker.
  const groups = [
    { name: 'Workers', threads: crew.filter(({ assignmentRole }) => assignmentRole === 'worker') },
    { name: 'Helpers', threads: crew.filter(isPawnThread) },
    { name: 'Auditor', threads: crew.filter(isAuditor) },
    {
      name: 'Replaced workers',
      threads: crew.filter((each) => each.assignmentRole !== 'worker' && !isPawnThread(each) && !isAuditor(each)),
    },
  ].filter((group) => group.threads.length > 0);
  return groups.map((group) => (
    <section key={group.name} aria-label={group.name} className="crew">
      <h2>{group.name}</h2>
      {group.threads.map((each, index) => (
        <ThreadItem key={each.id} thread={each} mark={markOf(each)} first={!index} open={false} explained />
      ))}
    </section>
  ));
}
