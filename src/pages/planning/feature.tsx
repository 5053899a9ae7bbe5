/*
 * Registers planning with the app: its dock tab, page, dialogs, settings, commands, menu entries
 * and mentions. The object itself holds little logic; its entries receive the workspace and thread
 * and pass them on to `openPlan`, `PlanWork` or the helpers below it. Those helpers read the plan
 * as it is known at that moment, without waiting for it, so an unread plan simply yields fewer
 * offers. Changes to the plan go through `PlanWork.do`, which supplies the ids that the calls
 * begin with.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { HIDDEN_CONTAINER_PROJECT_IDS } from '../../lib/types/thread.ts';
import { runsOnVantle } from '../../lib/vantles/vantle.ts';
import { useRailOver } from '../cards/use-rail-over.ts';
import type { Suggestion } from '../composer/suggestions.ts';
import { callPanel } from '../dock/dock-focus.ts';
import type { Command, Feature } from '../feature.ts';
import { hasThread, showsConversation } from '../state/conditions.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { hasWords } from '../ui/has-words.ts';
import { later } from '../ui/later.tsx';
import { Lead } from './lead.tsx';
import { openPlan, pickStages, PLAN_PAGE } from './open-plan.ts';
import { hasPlanning, plannedThreadsOf } from './planned.ts';
import { PlanWork } from './plan-work.ts';
import { remarking } from './remarking.ts';
import { sendingBack } from './sending-back.ts';
import { canHaveStages, StagesPick } from './stages-pick.tsx';
import { tabName, tabsOf } from './stages.ts';

/**
 * This component and the six after it come by dynamic import, so their modules are not pulled in
 * by this one. A static import of any of them here would undo that.
 */
const PlanPanel = later(async () => (await import('./plan-panel.tsx')).PlanPanel);
const PlanningSettings = later(async () => (await import('./planning-settings.tsx')).PlanningSettings);
const PlanPage = later(async () => (await import('./plan-page.tsx')).PlanPage);
const ReviewCard = later(async () => (await import('./review-card.tsx')).ReviewCard);
const FeedbackDialog = later(async () => (await import('./feedback.tsx')).FeedbackDialog);
const RemarkDialog = later(async () => (await import('./remark-dialog.tsx')).RemarkDialog);
const RailReviews = later(async () => (await import('./rail-section.tsx')).RailReviews);

/** From an idea to audited work: the stages of a thread, their documents, the tasks and the audit. */
export const planning: Feature = {
  dockTabs: [
    {
      id: 'plan',
      name: 'Plan',
      about: 'Its stages, documents and tasks',
      command: 'open-plan',
      // A thread in one of the hidden container projects gets no Plan tab in the dock.
      when: ({ projectId }) => !HIDDEN_CONTAINER_PROJECT_IDS.includes(projectId),
      Panel: ({ thread }) => <PlanPanel key={thread.id} thread={thread} />,
      grow: (workspace, thread) => openPlan(workspace, thread.id),
    },
  ],
  pages: [{ id: PLAN_PAGE, Page: PlanPage }],
  Overlay: function Dialogs() {
    const workspace = useWorkspace();
    // Both stores are read before the choice is made, because hooks must run in the same order at
    // each drawing. If both are set, sending back wins and the remark dialog is not drawn.
    const [isSendingBack, isRemarking] = [useStore(sendingBack(workspace)), useStore(remarking(workspace))];
    return isSendingBack ? <FeedbackDialog /> : isRemarking && <RemarkDialog />;
  },
  settingsSections: [
    {
      page: 'rules',
      Section: PlanningSettings,
      settings: [{ name: 'Names of workers', also: 'assignment' }],
    },
  ],
  // A thread without a coordinator draws nothing here.
  ThreadHead: ({ thread }) => thread.coordinatorThreadId && <Lead thread={thread} />,
  ComposerPick: ({ thread }) => <StagesPick key={thread.id} thread={thread} />,
  Offers: function Review({ thread }) {
    const isCovered = useRailOver();
    return hasPlanning(thread) && <ReviewCard thread={thread} focus={!isCovered} />;
  },
  RailSection: RailReviews,
  commands: [
    {
      id: 'open-plan',
      title: 'Open the plan',
      also: 'stages brainstorm prd specification assignment audit',
      keys: 'Mod Shift E',
      when: hasThread,
      run: (workspace) => openPlan(workspace, workspace.currentThread()?.id ?? ''),
    },
    {
      title: 'Show the plan beside the conversation',
      also: 'stages checklist',
      when: hasThread,
      // The word must stay the `id` of the dock tab above.
      run: (workspace) => callPanel(workspace, 'plan'),
    },
    {
      title: 'Choose the stages',
      also: 'brainstorm prd specification assignment achievement engineering team several workers',
      // `pickStages` looks for the picker by this same name and quietly does nothing without it,
      // so the command is offered only while the picker is there.
      when: (workspace) => showsConversation(workspace) && workspace.composer.current?.picker('Stages') !== undefined,
      run: (workspace) => pickStages(workspace, workspace.currentThread()?.id ?? ''),
    },
  ],
  commandsNow(workspace) {
    const thread = workspace.currentThread();
    return thread ? ofThread(workspace, thread) : [];
  },
  threadMenu: (workspace, thread) => auditEntries(workspace, thread),
  mentions: async (workspace, thread, query) => tasksCalled(workspace, thread, query),
};

function ofThread(workspace: Workspace, thread: Thread): Command[] {
  // This is `undefined` as long as no plan has been read. The list then has no entries for tabs
  // and none for ending the stages, but importing can still be offered.
  const planned = plannedThreadsOf(workspace).of(thread.id).answer.get()?.value;
  const work = new PlanWork(workspace, thread);
  const { activeStage, humanGate } = planned?.lifecycle ?? {};
  return [
    ...(planned ? tabsOf(thread, planned) : []).map((tab) => ({
      title: `Open ${tabName(tab)}`,
      where: 'Plan',
      run: () => openPlan(workspace, thread.id, tab),
    })),
    ...(activeStage || humanGate ? [{ title: 'End the stages', where: 'Plan', run: () => work.cancel() }] : []),
    ...(canHaveStages(thread)
      ? [
          {
            title: 'Import a specification from a file',
            where: 'Plan',
            run: () => {
              // The watch begins before the import, so that moving elsewhere in the meantime is
              // noticed. The plan opens only if a specification came back and the person has not
              // gone on; otherwise they would be pulled away from where they are.
              const hasGoneOn = workspace.navigation.watch();
              void work
                .do((...ids) => workspace.api.invoke('spec:importMarkdown', ...ids, planned?.spec?.id))
                .then((spec) => spec && !hasGoneOn() && openPlan(workspace, thread.id, 'spec'));
            },
          },
        ]
      : []),
  ];
}

/** An ordinary thread can have its work audited, too. */
function auditEntries(workspace: Workspace, thread: Thread) {
  // An empty list means no entry in the thread's menu. Threads that cannot have stages and those
  // that run on a Vantle end here.
  if (!canHaveStages(thread) || runsOnVantle(thread.settings)) return [];
  const work = new PlanWork(workspace, thread);
  const { independentAudit, auditState, engineering } = thread;
  // An engineering thread is offered an audit only if its independent audit is already switched
  // on. Any other thread may have it switched on by the entry below.
  if (engineering && !independentAudit) return [];
  if (auditState === 'running')
    return [
      {
        label: 'Stop the audit',
        apart: true,
        run: () => void work.do((...ids) => workspace.api.invoke('agent:stopIndependentAudit', ...ids)),
      },
    ];
  // Reached with no audit running, so an earlier one that has ended does not stand in the way of
  // another.
  return [
    {
      label: 'Have its work audited',
      apart: true,
      run: () =>
        void work.do(async (...ids) => {
          // The setting has to be on before the audit is asked for, hence the `await`. If
          // switching it on fails, `generateAudit` is not called. A thread that has it already
          // skips this step.
          if (!independentAudit) await workspace.api.invoke('thread:setIndependentAudit', ...ids, true);
          await workspace.api.invoke('agent:generateAudit', ...ids, { settings: thread.settings ?? {} });
        }),
    },
  ];
}

/**
 * The cut comes after the search: of twelve matching tasks, the first five in the Assignment's own
 * order are suggested.
 */
const MOST_TASKS = 5;

/** A task of the thread's Assignment: what is said with it reaches its worker. */
async function tasksCalled(workspace: Workspace, thread: Thread, query: string): Promise<Suggestion[]> {
  // A plan that has not been read looks the same as one without an Assignment, and both suggest
  // nothing.
  const { assignment } = plannedThreadsOf(workspace).of(thread.id).answer.get()?.value ?? {};
  // Nobody would pass the words on, and the message would be refused.
  if (!assignment || assignment.status === 'draft' || assignment.status === 'completed') return [];
  const { id: assignmentId, content } = assignment;
  // Task 3, “Parser”, of worker “Tester” is searched as `task:3 Parser Tester`, so its id, title
  // or worker can find it. The default for `workerName` keeps the word “undefined” out of the
  // searched text.
  return content.tasks
    .filter(({ id, title, workerName = '' }) => hasWords(`task:${id} ${title} ${workerName}`, query))
    .slice(0, MOST_TASKS)
    .map(({ id, title, workerName }) => ({
      id: `task:${id}`,
      word: `task:${id}`,
      title,
      where: workerName ? `Task of ${workerName}` : 'Task',
      reference: { kind: 'task', word: `task:${id}`, assignmentId, taskId: id },
    }));
}
