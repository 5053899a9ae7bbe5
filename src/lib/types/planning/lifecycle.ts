/** What a thread can work through, in this order. */
export const ENGINEERING_LIFECYCLE_STAGE_VALUES = ['brainstorm', 'prd', 'spec', 'assignment', 'achievement'] as const;
export type EngineeringLifecycleStage = (typeof ENGINEERING_LIFECYCLE_STAGE_VALUES)[number];

export const ENGINEERING_LIFECYCLE_GATES = [
  'prototype_selection',
  'brainstorm_finalization',
  'prd_finalization',
  'spec_approval',
  'assignment_approval',
  /** The stage failed; it can be tried again. */
  'terminal_failure',
] as const;
/** Where a run waits for the user. */
export type EngineeringLifecycleGate = (typeof ENGINEERING_LIFECYCLE_GATES)[number];

export const ENGINEERING_LIFECYCLE_DECISIONS = ['continue', 'continue_without_hifi', 'retry', 'cancel'] as const;
export type EngineeringLifecycleDecision = (typeof ENGINEERING_LIFECYCLE_DECISIONS)[number];

export type EngineeringLifecycleSelection = 'none' | EngineeringLifecycleStage;

/** How far a thread is in its engineering work. */
export interface EngineeringLifecycleState {
  projectId: string;
  threadId: string;
  /** `none` once nothing is switched on, also when `selectedStages` still lists what a finished run had. */
  selection: EngineeringLifecycleSelection;
  selectedStages: EngineeringLifecycleStage[];
  /** In the order of their completion. */
  completedStages: EngineeringLifecycleStage[];
  activeStage?: EngineeringLifecycleStage;
  humanGate?: EngineeringLifecycleGate;
  /** Answers the open gate, once. */
  resumeToken?: string;
  lastConsumedResumeToken?: string;
  failure?: string;
  /** The first start since the stages were last chosen. It outlives completion and cancellation. */
  startedAt?: number;
  updatedAt: number;
}

export interface EngineeringLifecycleStep {
  state: EngineeringLifecycleState;
  /** Nothing changed: the run was under way, or the decision was taken before. */
  idempotent: boolean;
}

/** Each known stage once, in the order of the work. */
export function normalizeLifecycleStages(stages: readonly unknown[]): EngineeringLifecycleStage[] {
  return ENGINEERING_LIFECYCLE_STAGE_VALUES.filter((stage) => stages.includes(stage));
}

/** The first stage stands for the whole selection. */
export function representativeLifecycleSelection(
  stages: readonly EngineeringLifecycleStage[],
): EngineeringLifecycleSelection {
  return stages[0] ?? 'none';
}

/** Their documents are written and reviewed here, with tools that agents on other machines lack. */
export const STAGES_ARE_LOCAL = 'Stages are for threads that work on this computer.';
