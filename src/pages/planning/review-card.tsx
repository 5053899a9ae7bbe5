/*
 * Picks the one card that fits where a thread's planning stands: a running audit, a decision to
 * answer, workers under way, or an audit that has just passed. ReviewCard tries these in that
 * order and renders nothing when none applies. A decision supplies the words and answers of the
 * card, while openPlan leads to the document behind it. For a completed thread, the offer is also
 * spoken once through the notices, with a record kept per workspace of what each thread last said.
 */
import { useEffect } from 'react';
import { isAssignmentUnderWay } from '../../lib/assignment/assignment-status.ts';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { needOf } from '../../lib/workspace/thread-needs.ts';
import { CardFrame } from '../cards/card-frame.tsx';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { BEHIND_LINE_MS } from '../conversation/spoken-line.tsx';
import { perWorkspace } from '../state/per-workspace.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Mark } from '../ui/mark.tsx';
import { Answers } from './answers.tsx';
import { useAuditor } from './auditor.ts';
import { useWhoWorks } from './crew.ts';
import { decisionNow } from './decisions.ts';
import { hasPlanning, usePlanned, type Planned } from './planned.ts';
import { openPlan } from './open-plan.ts';
import { PlanWork } from './plan-work.ts';
import { tabName } from './stages.ts';
import './planning.css';

/** The thread itself rests meanwhile. */
function Auditing({ thread }: { thread: Thread }) {
  const { navigation } = useWorkspace();
  // The auditor and the means to stop it may each be missing, so each button depends on its own
  // value.
  const { thread: auditor, stop } = useAuditor(thread);
  return (
    <div className="offer" role="status">
      <Mark name="run" />
      <span className="verb">Audit</span>
      <span className="cut">Another agent goes over the work</span>
      {auditor && (
        <button type="button" className="quiet" onClick={() => navigation.openThread(auditor.id)}>
          Watch it
        </button>
      )}
      {stop && (
        <button type="button" className="quiet" onClick={() => void stop()}>
          Stop
        </button>
      )}
    </div>
  );
}

/** The thread rests between the reports of its workers, and the work goes on. */
function WorkersAtIt({ plan, work, open }: { plan: AssignmentPlan; work: PlanWork; open: () => void }) {
  const { tasks } = plan.content;
  // Only completed tasks count: with five tasks of which two are completed and one has failed, the
  // line reads 2 of 5.
  const done = tasks.filter(({ status }) => status === 'completed').length;
  return (
    <div className="offer" role="status">
      <Mark name="run" />
      <span className="verb">Assignment</span>
      <span className="cut">
        {useWhoWorks(plan)}. {done} of {count(tasks.length, 'task')} done
      </span>
      <button type="button" className="quiet" onClick={open}>
        Open
      </button>
      <button type="button" className="quiet" onClick={() => work.stopAssignment(plan)}>
        Stop all
      </button>
    </div>
  );
}

/**
 * Leaves room for activity that the thread itself still records shortly after its audit was
 * updated.
 */
const JUST_NOW_MS = 60_000;

/** How the work ended, until the thread goes on with something else. */
function Passed({ thread, planned: { audit } }: { thread: Thread; planned: Planned }) {
  const workspace = useWorkspace();
  // With an audit updated at 1,000,000, a last activity of 1,059,999 still counts as the end of
  // that work, and 1,060,000 does not. The clock is not consulted, so the card stays until the
  // thread moves on, not for one minute.
  const isLast = thread.status === 'completed' && audit && thread.lastActivity < audit.updatedAt + JUST_NOW_MS;
  if (!isLast || audit.outcome !== 'passed') return null;
  return (
    <div className="offer">
      <Mark name="done" />
      <span className="verb">Audit</span>
      <span className="cut">Passed. {audit.content.executiveSummary}</span>
      <button type="button" className="quiet" onClick={() => openPlan(workspace, thread.id, 'audit')}>
        Read the report
      </button>
    </div>
  );
}

/** What each thread offers, as it was last heard. */
const heardOffers = perWorkspace(() => new Map<string, string>());

/** Those who hear the window are told of the answer alone. What stands below each answer of a talk is heard once. */
function Offered({ threadId, words }: { threadId: string; words: string }) {
  const workspace = useWorkspace();
  // The record lives outside the component, so closing and reopening the card does not repeat the
  // words. They are noted only when the timer fires; if they change or the card goes away before
  // that, the cleanup cancels the timer and they count as unheard.
  useEffect(() => {
    const heard = heardOffers(workspace);
    // Only the last words of each thread are kept, so an earlier offer is spoken again if another
    // came in between.
    if (heard.get(threadId) === words) return undefined;
    const timer = setTimeout(() => {
      heard.set(threadId, words);
      workspace.notices.say(words, 'stage');
    }, BEHIND_LINE_MS);
    return () => clearTimeout(timer);
  }, [workspace, threadId, words]);
  return null;
}

/** A document, a graph or a report that waits for the person. No agent stands still for it, so it has no tile. */
export function ReviewCard({ thread, focus }: { thread: Thread; focus: boolean }) {
  const workspace = useWorkspace();
  const planned = usePlanned(thread)?.value;
  // Nothing is drawn until the plan has loaded. The hooks are above this line because the returns
  // below differ from render to render.
  if (!planned || !hasPlanning(thread)) return null;
  // Comes before the decision, so no answers are offered while an audit is running.
  if (thread.auditState === 'running') return <Auditing thread={thread} />;
  const work = new PlanWork(workspace, thread);
  const decision = decisionNow({ thread, planned, work });
  const { assignment } = planned;
  // A decision takes precedence over the workers' card: an assignment that is under way but needs
  // an answer shows the question.
  if (!decision && assignment && isAssignmentUnderWay(assignment))
    return <WorkersAtIt plan={assignment} work={work} open={() => openPlan(workspace, thread.id, 'assignment')} />;
  if (!decision) return <Passed thread={thread} planned={planned} />;
  const { tab, mark, title, question, note, summary, answers } = decision;
  // Drops a note that only repeats the title: "Plan is ready" with the note "Plan is ready."
  // leaves nothing more to say.
  const more = note === `${title}.` ? '' : note;
  // What is long is read before it is answered.
  const isRead = mark !== 'review' || !summary;
  // The label follows the tab first: an audit has a report to read, whatever the summary says.
  const read = {
    label: tab === 'audit' ? 'Read the report' : isRead ? 'Open the plan' : 'Read it',
    run: () => openPlan(workspace, thread.id, tab),
  };
  // Empty when the plan holds nothing under this tab, so there is no button to open it. Otherwise
  // it goes first for a review that has a summary, and last in the other cases.
  const reading = planned[tab] ? [read] : [];
  return (
    <CardFrame
      mark={mark}
      label={tabName(tab)}
      title={title}
      focus={focus && ['review', 'resume'].includes(needOf(thread) ?? '')}
      aside={<span className="fact">{tabName(tab)}</span>}
      asked={
        <>
          {summary && (
            <div className="why plan-summary">
              <Markdown text={summary} />
            </div>
          )}
          {(isRead || more) && (
            <p className="why">
              {isRead && question !== title && `${question} `}
              {more}
            </p>
          )}
        </>
      }
    >
      {thread.status === 'completed' && <Offered threadId={thread.id} words={`${title}. ${question}`} />}
      <div className="answers">
        <Answers key={question} answers={isRead ? [...answers, ...reading] : [...reading, ...answers]} />
      </div>
    </CardFrame>
  );
}
