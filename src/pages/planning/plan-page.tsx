/*
 * Shows the plan of one thread as a page with a tab for each stage. `PlanPage` splits the subject
 * and finds the thread, `Plan` reads the plan and settles which tab is open, and `Tab` draws that
 * stage's document, or `NotYet` where there is none. The state of a stage, worked out by
 * `stateOfTab`, drives the marks on the tabs, the choice of the first tab and the words of
 * `NotYet`, so the three agree.
 */
import { useState } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import type { SubjectProps } from '../feature.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Frame, Page } from '../ui/patterns/frame.tsx';
import { EmptyPage, FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { Answers, DecideBar } from './answers.tsx';
import { AssignmentTab } from './assignment-tab.tsx';
import { AuditTab } from './audit-tab.tsx';
import { capital, decisionOn } from './decisions.ts';
import { AgentAtWork, Asked } from './document-tab.tsx';
import { pickStages } from './open-plan.ts';
import { plannedThreadsOf, usePlanned, type Planned } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { BrainstormTab, PrdTab } from './prose-tab.tsx';
import { SpecTab } from './spec-tab.tsx';
import { canHaveStages } from './stages-pick.tsx';
import {
  auditStateOf,
  canBeAudited,
  isWriting,
  STAGE_MARKS,
  STAGES,
  stageInTalk,
  stateOf,
  tabName,
  tabsOf,
  type PlanTab,
  STRAIGHT_TO_WORK,
} from './stages.ts';
import './planning.css';

/** Opened at a thread, and at one of its tabs: `id`, or `id spec`. */
export function PlanPage({ subject = '' }: SubjectProps) {
  const workspace = useWorkspace();
  // `abc spec` gives thread `abc` and tab `spec`; `abc` alone leaves the tab undefined, and `Plan`
  // chooses one. The id must therefore hold no space.
  const [threadId = '', tab] = subject.split(' ');
  const thread = useSelected(workspace.threads.all, (all) => all.get(threadId));
  if (!thread)
    return (
      <Page back title="Plan">
        <Frame>
          <StateLine mark="fail">This thread was archived or deleted.</StateLine>
        </Frame>
      </Page>
    );
  // The key starts `Plan` anew for another subject. Without it, `useState` would keep the tab
  // chosen before, and a link to another tab of the same thread would change nothing.
  return <Plan key={subject} thread={thread} first={tab} />;
}

function Plan({ thread, first }: { thread: Thread; first: string | undefined }) {
  const workspace = useWorkspace();
  const answer = usePlanned(thread);
  const [chosen, choose] = useState<string | undefined>(first);
  const planned = answer?.value;
  const tabs = planned ? tabsOf(thread, planned) : [];
  // A chosen tab that is not among the tabs, such as a misspelt one, falls back to `latest`. Until
  // a valid tab is chosen, the open one can move along as the states change. With no tabs at all
  // this is `undefined`, and the page offers the choice of stages instead.
  const open = tabs.find((tab) => tab === chosen) ?? (planned && latest(thread, planned, tabs));
  return (
    <Page
      back
      title={thread.title}
      tabs={
        planned && open ? (
          <Tabs
            label="Stages"
            tabs={tabs.map((tab) => ({
              id: tab,
              name: tabName(tab),
              mark: STAGE_MARKS[stateOfTab(tab, thread, planned)],
            }))}
            value={open}
            onChange={choose}
          />
        ) : undefined
      }
    >
      {planned && open ? (
        <Tab key={open} tab={open} thread={thread} planned={planned} />
      ) : (
        <Frame>
          {answer?.failure ? (
            <FailedLine onRetry={() => void plannedThreadsOf(workspace).read(thread.id)}>{answer.failure}</FailedLine>
          ) : planned ? (
            <EmptyPage
              action={
                canHaveStages(thread) && (
                  <button type="button" className="plain" onClick={() => pickStages(workspace, thread.id)}>
                    Choose stages
                  </button>
                )
              }
            >
              {STRAIGHT_TO_WORK}
            </EmptyPage>
          ) : (
            <WorkingLine>Reading the plan</WorkingLine>
          )}
        </Frame>
      )}
    </Page>
  );
}

/**
 * The audit is a tab but is not judged by `stateOf`; going through here spares the callers that
 * distinction.
 */
const stateOfTab = (tab: PlanTab, thread: Thread, planned: Planned) =>
  tab === 'audit' ? auditStateOf(thread, planned) : stateOf(tab, thread, planned);

/** What is decided or worked on now, or else the last thing that there is. */
function latest(thread: Thread, planned: Planned, tabs: readonly PlanTab[]): PlanTab | undefined {
  // The later tab wins where several need attention: with the brainstorm failed and the
  // specification running, the specification opens. If none does, the active stage is next, then
  // the last one that is past waiting. When all are waiting and no stage is active, the first tab
  // opens.
  const states = tabs.map((tab) => ({ tab, state: stateOfTab(tab, thread, planned) }));
  return (
    states.findLast(({ state }) => state === 'review' || state === 'failed' || state === 'running') ??
    states.find(({ tab }) => tab === planned.lifecycle?.activeStage) ??
    states.findLast(({ state }) => state !== 'waiting') ??
    states[0]
  )?.tab;
}

function Tab({ tab, thread, planned }: { tab: PlanTab; thread: Thread; planned: Planned }) {
  const { brainstorm, prd, spec, assignment, audit } = planned;
  const props = { thread, planned };
  // A tab can exist before its document does. Each line needs both the name and the document, so
  // whatever lacks its document falls through to `NotYet`.
  if (tab === 'brainstorm' && brainstorm) return <BrainstormTab {...props} document={brainstorm} />;
  if (tab === 'prd' && prd) return <PrdTab {...props} document={prd} />;
  if (tab === 'spec' && spec) return <SpecTab {...props} spec={spec} />;
  if (tab === 'assignment' && assignment) return <AssignmentTab {...props} assignment={assignment} />;
  if (tab === 'audit' && audit) return <AuditTab {...props} report={audit} />;
  return <NotYet tab={tab} thread={thread} planned={planned} />;
}

/** A stage without its document: nobody has begun, somebody is at it, or it failed. */
function NotYet({ tab, thread, planned }: { tab: PlanTab; thread: Thread; planned: Planned }) {
  const workspace = useWorkspace();
  const work = new PlanWork(workspace, thread);
  const state = stateOfTab(tab, thread, planned);
  // The decision serves two places. After a failure its note goes into the sentence on the page,
  // so the bar shows it with an empty note and asks whether to try again. Without a decision the
  // bar is empty, unless the thread waits for an answer or the stage is running.
  const decision = decisionOn(tab, { thread, planned, work });
  const name = tabName(tab);
  // `STAGES` is not asked about the audit, so its words are written out here and in the next line.
  const result = tab === 'audit' ? 'The report' : capital(STAGES[tab].result);
  const about = tab === 'audit' ? 'Another agent goes over the work and reports what it finds' : STAGES[tab].about;
  // True for the stage that is being talked over while no agent is writing. The text then points
  // to the next message: it “goes on” if the lifecycle has an active stage and “begins” if not.
  // The button to the conversation also needs the state to be waiting, and the offer of an audit
  // comes before it.
  const isInTalk = stageInTalk(planned) === tab && !isWriting(thread);
  return (
    <Frame
      bar={
        thread.status === 'awaiting_approval' ? (
          <Asked thread={thread} />
        ) : state === 'running' ? (
          <AgentAtWork
            thread={thread}
            what={
              tab === 'audit' ? 'The auditor goes over the work' : `The Sr. Engineer works on ${STAGES[tab].result}`
            }
          />
        ) : (
          decision && (
            <DecideBar
              decision={state === 'failed' ? { ...decision, question: 'Try it again?', note: '' } : decision}
            />
          )
        )
      }
    >
      <StateLine
        mark={STAGE_MARKS[state]}
        action={
          tab === 'audit' && !decision && state === 'waiting' && canBeAudited(thread, planned) ? (
            <Answers answers={[{ label: 'Have the work audited', run: () => work.audit() }]} />
          ) : state === 'waiting' && isInTalk ? (
            <Answers
              answers={[{ label: 'Show the conversation', run: () => workspace.navigation.openThread(thread.id) }]}
            />
          ) : undefined
        }
      >
        {state === 'running'
          ? `${result} is being written. It opens here as soon as there is something to read.`
          : state === 'failed'
            ? `${result} could not be written. ${decision?.note ?? ''}`
            : isInTalk
              ? `${name}: ${about.toLowerCase()}. It ${planned.lifecycle?.activeStage ? 'goes on' : 'begins'} with your next message.`
              : `${name}: ${about.toLowerCase()}. It has not begun.`}
      </StateLine>
    </Frame>
  );
}
