import { isAssignmentUnderWay } from '../../lib/assignment/assignment-status.ts';
import type { EngineeringLifecycleGate, EngineeringLifecycleStage } from '../../lib/types/planning/lifecycle.ts';
import { ENGINEERING_LIFECYCLE_STAGE_VALUES } from '../../lib/types/planning/lifecycle.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { MarkName } from '../ui/mark.tsx';
import type { Planned, PlanRecords } from './planned.ts';

export const STAGES: Readonly<Record<EngineeringLifecycleStage, { name: string; about: string; result: string }>> = {
  brainstorm: { name: 'Brainstorm', about: 'An interview about what you want', result: 'the Brainstorm' },
  prd: { name: 'PRD', about: 'What the product must do, and for whom', result: 'the PRD' },
  spec: { name: 'Specification', about: 'How it is built, phase by phase', result: 'the specification' },
  assignment: { name: 'Assignment', about: 'Tasks that several agents share', result: 'the Assignment' },
  achievement: { name: 'Achievement', about: 'Goes on until an audit finds nothing', result: 'the work' },
};

/** Of a thread without any. */
export const STRAIGHT_TO_WORK =
  'This thread goes straight to work. With stages, you first agree with the agent on what is built.';

/** What has a page of its own. */
const PLAN_TABS = ['brainstorm', 'prd', 'spec', 'assignment', 'audit'] as const;
export type PlanTab = (typeof PLAN_TABS)[number];
export const tabName = (tab: PlanTab): string => (tab === 'audit' ? 'Audit' : STAGES[tab].name);

const GATES: Partial<Record<EngineeringLifecycleGate, EngineeringLifecycleStage>> = {
  prototype_selection: 'brainstorm',
  brainstorm_finalization: 'brainstorm',
  prd_finalization: 'prd',
  spec_approval: 'spec',
  assignment_approval: 'assignment',
};

/** The stage whose document the run waits for the person to decide on. */
export const stageAtGate = ({ lifecycle }: PlanRecords): EngineeringLifecycleStage | undefined =>
  lifecycle?.humanGate && GATES[lifecycle.humanGate];

export type StageState = 'waiting' | 'running' | 'review' | 'done' | 'failed' | 'stopped';
export const STAGE_MARKS: Readonly<Record<StageState, MarkName>> = {
  waiting: 'todo',
  running: 'run',
  review: 'review',
  done: 'done',
  failed: 'fail',
  stopped: 'stop',
};

/** The stages that are chosen, were gone through, or left a document, in the order of the work. */
export function stagesOf(planned: PlanRecords): EngineeringLifecycleStage[] {
  const { lifecycle } = planned;
  const chosen = lifecycle?.selection === 'none' ? [] : (lifecycle?.selectedStages ?? []);
  const { activeStage, completedStages = [] } = lifecycle ?? {};
  return ENGINEERING_LIFECYCLE_STAGE_VALUES.filter(
    (stage) =>
      chosen.includes(stage) ||
      completedStages.includes(stage) ||
      stage === activeStage ||
      (stage !== 'achievement' && planned[stage]),
  );
}

/** The pages of a thread's plan. Work that can be audited has one for that, too. */
export function tabsOf(thread: Thread, planned: PlanRecords): PlanTab[] {
  const stages = stagesOf(planned);
  const isAudited = stages.some((stage) => stage !== 'brainstorm' && stage !== 'prd');
  return PLAN_TABS.filter((tab) =>
    tab === 'audit'
      ? isAudited || thread.independentAudit || thread.auditState !== undefined || planned.audit !== null
      : stages.includes(tab),
  );
}

/** Who writes a document is also at it while the run waits for what the person says to it. */
export function stateOf(stage: EngineeringLifecycleStage, thread: Thread, planned: Planned): StageState {
  const { lifecycle } = planned;
  const { activeStage, humanGate, completedStages = [] } = lifecycle ?? {};
  if (stage === activeStage && humanGate === 'terminal_failure') return 'failed';
  if (stage === 'achievement' && thread.settings?.loopMode && isBrokenOff(thread)) return 'stopped';
  if (stage === activeStage) return isTalkedOver(stage, thread, planned) ? 'waiting' : 'running';
  if (stage === 'assignment' && planned.assignment && planned.assignment.status !== 'draft') {
    const state = ASSIGNMENT_STATES[planned.assignment.status];
    return state === 'running' && planned.crew !== 'working' && stoppedIn(thread, planned) ? 'stopped' : state;
  }
  if (humanGate && GATES[humanGate] === stage) return isWriting(thread) ? 'running' : 'review';
  if (completedStages.includes(stage)) return 'done';
  if (stage === 'achievement') return thread.settings?.loopMode ? 'running' : 'waiting';
  const status = planned[stage]?.status;
  if (!status) return 'waiting';
  if (status !== 'draft' && status !== 'in_review') return 'done';
  return isWriting(thread) ? 'running' : 'review';
}

/** An agent may ask or tell something before it writes the document, or the next version of an approved specification. */
const isTalkedOver = (stage: EngineeringLifecycleStage, thread: Thread, planned: Planned): boolean =>
  stage !== 'achievement' &&
  !isWriting(thread) &&
  (!planned[stage] || (stage === 'spec' && planned.spec?.status === 'approved'));

/** The stage that the next message is about. */
export const stageInTalk = ({ lifecycle }: Planned): EngineeringLifecycleStage | undefined =>
  lifecycle?.humanGate ? undefined : (lifecycle?.activeStage ?? lifecycle?.selectedStages[0]);

const ASSIGNMENT_STATES = {
  approved: 'running',
  running: 'running',
  attention: 'running',
  completed: 'done',
  failed: 'failed',
  stopped: 'stopped',
} as const;

/** Who was stopped while tasks were open, so that the work does not go on by itself. */
export function stoppedIn(thread: Thread, { assignment, crew }: Planned): 'lead' | 'workers' | undefined {
  if (!assignment || !(isAssignmentUnderWay(assignment) || assignment.status === 'failed')) return undefined;
  if (crew === 'taken-up') return undefined;
  if (isBrokenOff(thread)) return 'lead';
  const isLeft =
    (crew === 'stopped' || crew === 'broke-off') && !isWriting(thread) && thread.status !== 'awaiting_approval';
  return isLeft ? 'workers' : undefined;
}

export const isWriting = ({ status }: Thread): boolean => status === 'planning' || status === 'executing';

/** Whoever was at it stopped, and no auditor has taken over. */
const isBrokenOff = ({ status, auditState }: Thread): boolean =>
  (status === 'interrupted' || status === 'failed') && auditState !== 'running';

/** An agent that has mended what an audit found is done with it: the next audit is offered. A loop begins it itself. */
function auditStepOf({ auditState, status, settings }: Thread, { assignment }: Planned): Thread['auditState'] {
  if (auditState !== 'reworking' || status !== 'completed' || settings?.loopMode) return auditState;
  // The tasks of an Assignment go on while the thread rests.
  return !assignment || assignment.status === 'completed' ? 'offered' : auditState;
}

export function auditStateOf(thread: Thread, planned: Planned): StageState {
  const { audit, assignment, lifecycle } = planned;
  if (lifecycle?.activeStage === 'achievement' && lifecycle.humanGate === 'terminal_failure') return 'failed';
  const auditState = auditStepOf(thread, planned);
  // Until it is begun again, or put off.
  if (assignment?.auditCycle?.status === 'failed' && auditState === 'offered') return 'failed';
  if (auditState === 'reworking' && isBrokenOff(thread)) return 'stopped';
  if (auditState === 'running' || auditState === 'reworking') return 'running';
  if (auditState === 'report_ready') return 'review';
  return audit && auditState !== 'offered' ? 'done' : 'waiting';
}

/** Finished work, and nobody has said yet whether it is to be audited. */
export function isAuditOffered(thread: Thread, planned: Planned): boolean {
  const { assignment } = planned;
  // A word to its worker takes up a task again that was done.
  if (assignment && isAssignmentUnderWay(assignment)) return false;
  const { status, offerDismissedAt } = assignment?.auditCycle ?? {};
  const auditState = auditStepOf(thread, planned);
  return auditState === 'offered' || (auditState === undefined && status === 'available' && !offerDismissedAt);
}

/** There is work that an auditor can hold against what was agreed on. */
export function canBeAudited(thread: Thread, { assignment, spec }: Planned): boolean {
  if (isWriting(thread) || thread.status === 'awaiting_approval') return false;
  if (assignment) return assignment.status === 'completed';
  return (
    thread.independentAudit || spec?.status === 'approved' || thread.settings?.implementationBrainstorm !== undefined
  );
}

/** Nothing runs or waits for an answer, and the next stage begins with the next word. */
export function nextStage({ lifecycle }: Planned): EngineeringLifecycleStage | undefined {
  if (!lifecycle || lifecycle.selection === 'none' || lifecycle.activeStage || lifecycle.humanGate) return undefined;
  return lifecycle.selectedStages[0];
}
