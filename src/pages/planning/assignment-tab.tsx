/*
 * Shows an Assignment either as a board of tasks or as a document, with shared actions and a
 * shared bar below. AssignmentTab keeps which version, view and task are chosen, and derives from
 * them what may be changed. Everything on the page is drawn from the version on view, while the
 * bar and the writing state follow the newest one. TaskBoard turns phases into groups of tiles and
 * follows the live state of the workers, and WorkersBar takes the place of the usual bar while
 * tasks are being worked on.
 */
import { isAssignmentUnderWay } from '../../lib/assignment/assignment-status.ts';
import { useState } from 'react';
import type { AssignmentPhase, AssignmentPlan, AssignmentTask } from '../../lib/types/planning/assignment.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Board, type BoardGroup } from '../ui/patterns/board.tsx';
import { UnderWay } from '../ui/patterns/frame.tsx';
import { Pick } from '../ui/pick.tsx';
import { Segments } from '../ui/segments.tsx';
import { useKept } from '../ui/use-kept.ts';
import { useNow, useWhen } from '../ui/use-now.ts';
import { AssignmentDocument } from './assignment-document.tsx';
import { useWhoWorks, useWorkersModel } from './crew.ts';
import { decisionOn } from './decisions.ts';
import { DocumentActions, DocumentBar } from './document-tab.tsx';
import type { Planned } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { isWriting } from './stages.ts';
import { AssignmentSide, TaskSide } from './task-side.tsx';
import { faceOfTask, modelOfTask, scopeInWords, whoDoes } from './tasks.ts';
import { useModelName, useVersions } from './use-versions.ts';

const VIEWS = [
  { value: 'graph', label: 'Graph' },
  { value: 'document', label: 'Document' },
] as const;

/** What several agents share: a graph of tasks, or the same as a text that takes notes. */
export function AssignmentTab({
  thread,
  planned,
  assignment,
}: {
  thread: Thread;
  planned: Planned;
  assignment: AssignmentPlan;
}) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const work = new PlanWork(workspace, thread);
  const ids = [thread.projectId, thread.id] as const;
  // The version on view can be older than the assignment passed in, and isOld tells so. Whatever
  // changes the plan must ask for it first.
  const { all, shown, isOld, show } = useVersions(assignment, (id) =>
    api.invoke('assignment:listVersions', ...ids, id),
  );
  const [view, setView] = useKept('assignment-view', ['graph', 'document'], 'graph');
  // Each view draws its whole page, which takes the keyboard's place away.
  const [hasSwitched, setHasSwitched] = useState(false);
  // Holds an id and not the task itself, so the task is looked up afresh in whichever version is
  // on view.
  const [chosen, choose] = useState<string | null>(null);
  // A draft may change while the thread is writing, so notes and moves are held back until it is
  // done.
  const isBeingWritten = assignment.status === 'draft' && isWriting(thread);
  const decision = decisionOn('assignment', { thread, planned, work });
  // The workers' bar needs all three: the newest version on view, no decision waiting, and work
  // under way. In the other cases DocumentBar shows the decision, the writing or the way back to
  // the newest version.
  const bar =
    !isOld && !decision && isAssignmentUnderWay(assignment) ? (
      <WorkersBar plan={assignment} work={work} />
    ) : (
      <DocumentBar
        thread={thread}
        decision={decision}
        isWriting={isBeingWritten}
        what="The Sr. Engineer works on the Assignment"
        old={isOld ? { version: shown.version, newest: assignment.version, show } : undefined}
      />
    );
  // The version picker belongs to the graph and appears from two versions on. The document view
  // gets the versions as a list of its own.
  const actions = (
    <>
      <Segments
        label="How it is shown"
        choices={VIEWS}
        value={view}
        autoFocus={hasSwitched}
        onChange={(next) => {
          // Set along with the view, so that the switch drawn in the new page takes the focus. On
          // first opening it is false, and the focus is left where it was.
          setHasSwitched(true);
          setView(next);
        }}
      />
      {all.length > 1 && view === 'graph' && (
        <Pick
          label="Version"
          choices={all.map(({ version }) => ({ value: version, label: `Version ${version}` }))}
          value={shown.version}
          onChange={show}
        />
      )}
      <DocumentActions
        openInEditor={() => api.invoke('assignment:openInEditor', ...ids, shown.content, shown.version)}
        revealInFiles={() => api.invoke('assignment:revealInFiles', ...ids, shown.content, shown.version)}
      />
    </>
  );
  if (view === 'document')
    return (
      <AssignmentDocument
        actions={actions}
        bar={bar}
        versions={all}
        plan={shown}
        isOpen={!isOld && shown.status === 'draft' && !isBeingWritten}
        work={work}
        onVersion={show}
      />
    );
  // If the version on view lacks the chosen task, this is undefined and the side shows the
  // Assignment as a whole. The choice is kept, so going back to a version with that task shows it
  // again.
  const task = shown.content.tasks.find(({ id }) => id === chosen);
  // The same condition that opens the document for notes. When it fails, onMove is undefined and
  // tasks cannot be moved.
  const isDraft = !isOld && shown.status === 'draft' && !isBeingWritten;
  // Choosing the chosen task again clears the choice. A move goes through changeDraft, which gets
  // a new task list in which one task has another phaseId, and attempt takes the call so that a
  // failure is dealt with there.
  return (
    <TaskBoard
      actions={actions}
      bar={bar}
      lead={thread}
      plan={shown}
      chosen={task?.id}
      onChoose={(id) => choose(id === chosen ? null : id)}
      onMove={
        isDraft
          ? (taskId, phaseId) =>
              void notices.attempt(() =>
                work.changeDraft(shown, ({ tasks }) => ({
                  tasks: tasks.map((each) => (each.id === taskId ? { ...each, phaseId } : each)),
                })),
              )
          : undefined
      }
      side={
        task ? (
          <TaskSide key={task.id} lead={thread} plan={shown} task={task} work={work} isOld={isOld} isDraft={isDraft} />
        ) : (
          <AssignmentSide lead={thread} plan={shown} work={work} isOld={isOld} />
        )
      }
    />
  );
}

/** Follows the clock and every worker by itself. */
function TaskBoard({
  lead,
  plan,
  ...board
}: { lead: Thread; plan: AssignmentPlan } & Omit<
  React.ComponentProps<typeof Board>,
  'groups' | 'label' | 'lead' | 'title'
>) {
  // These subscriptions sit here and not in AssignmentTab, so a tick of the clock or news from a
  // worker redraws the board without the tab around it.
  const { threads, waiting, scopes } = useWorkspace();
  const all = useStore(threads.all);
  const cards = useStore(waiting.cards);
  const scopeBoard = useSelected(scopes.boards, (boards) => boards.get(plan.projectId));
  const isRunning = plan.content.tasks.some(({ status }) => status === 'running');
  // Ticks each second only while some task is running. Otherwise null is passed and no interval is
  // asked for.
  const now = useNow(isRunning ? 1_000 : null);
  const nameOf = useModelName();
  const forWorkers = useWorkersModel();
  const { title, summary, phases, tasks, workerScope } = plan.content;
  // The line under a phase's name: the model a worker would use there and where it may work. The
  // scope of the phase goes before that of the whole plan. Empty pieces are dropped, so a model
  // without a scope stands without a comma.
  const factsOf = (phase: AssignmentPhase): string => {
    const model = nameOf(modelOfTask({ owner: 'worker' }, phase, lead, forWorkers));
    const where = scopeInWords(phase.workerScope, scopeBoard) || scopeInWords(workerScope, scopeBoard);
    return [model, where].filter(Boolean).join(', ');
  };
  const groups = phases.map((phase): BoardGroup => {
    const own = tasks.filter(({ phaseId }) => phaseId === phase.id);
    const done = own.filter(({ status }) => status === 'completed').length;
    // Outside a draft the group tells its progress: 2 completed tasks among 5 read "2 of 5".
    // Running and failed ones count only in the total.
    return {
      id: phase.id,
      name: phase.title,
      fact: plan.status === 'draft' ? undefined : `${done} of ${own.length}`,
      under: factsOf(phase),
      tiles: own.map((task: AssignmentTask) => {
        const { mark, word, tone } = faceOfTask(task, plan, { threads: all, cards, now });
        return {
          id: task.id,
          name: task.title,
          mark,
          facts: [whoDoes(task), word],
          after: task.dependsOn,
          tone,
        };
      }),
    };
  });
  // The lead thread was taken out of the props above, because Board uses the same name for its
  // introduction, which is the summary here.
  return <Board {...board} title={title} lead={summary} label="Tasks" groups={groups} />;
}

/**
 * Progress counts tasks with the status "completed" out of all tasks of the plan. The time is that
 * of the approval, or of the creation where no approval is recorded.
 */
function WorkersBar({ plan, work }: { plan: AssignmentPlan; work: PlanWork }) {
  const { tasks } = plan.content;
  const when = useWhen();
  return (
    <UnderWay
      what={useWhoWorks(plan)}
      steps={{ done: tasks.filter(({ status }) => status === 'completed').length, of: tasks.length }}
    >
      <span className="fact">since {when(plan.approvedAt ?? plan.createdAt)}</span>
      <button type="button" className="quiet" onClick={() => work.stopAssignment(plan)}>
        Stop all
      </button>
    </UnderWay>
  );
}
