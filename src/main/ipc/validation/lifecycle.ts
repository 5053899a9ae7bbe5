/*
 * Checks the stages, decisions and resume tokens of the engineering lifecycle. Stages and
 * decisions are looked up in the lists of known values, so a new one has to be added to those
 * lists and not here. The selection runs each of its entries through the check for a single stage.
 */
import {
  ENGINEERING_LIFECYCLE_DECISIONS,
  ENGINEERING_LIFECYCLE_STAGE_VALUES,
  type EngineeringLifecycleDecision,
  type EngineeringLifecycleStage,
} from '../../../lib/types/planning/lifecycle.ts';

/**
 * Anchored at both ends, so the whole token has to be 1 to 128 of these characters.
 */
const RESUME_TOKEN = /^[A-Za-z0-9._-]{1,128}$/;

export function validateEngineeringLifecycleStage(value: unknown): EngineeringLifecycleStage {
  const stage = ENGINEERING_LIFECYCLE_STAGE_VALUES.find((candidate) => candidate === value);
  if (stage === undefined) throw new TypeError('Engineering lifecycle stage is not known');
  return stage;
}

/** The chosen stages, each once; an object without a list of them chooses none. */
export function validateEngineeringLifecycleSelectionInput(value: unknown): { stages: EngineeringLifecycleStage[] } {
  if (typeof value !== 'object' || value === null)
    throw new TypeError('Engineering lifecycle selection must be an object');
  const stages: unknown = 'stages' in value ? value.stages : undefined;
  // One unknown stage fails the whole selection. The set keeps the order of first sight: stages B,
  // A, B come out as B, A.
  return { stages: Array.isArray(stages) ? [...new Set(stages.map(validateEngineeringLifecycleStage))] : [] };
}

export function validateEngineeringLifecycleResumeToken(value: unknown): string {
  if (typeof value !== 'string' || !RESUME_TOKEN.test(value))
    throw new TypeError('Engineering lifecycle resume token is not valid');
  return value;
}

export function validateEngineeringLifecycleDecision(value: unknown): EngineeringLifecycleDecision {
  const decision = ENGINEERING_LIFECYCLE_DECISIONS.find((candidate) => candidate === value);
  if (decision === undefined) throw new TypeError('Engineering lifecycle decision is not known');
  return decision;
}
