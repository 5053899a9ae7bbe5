/** The stages of an engineering thread, in their order. */
const ENGINEERING_LIFECYCLE_STAGE_VALUES = ['brainstorm', 'prd', 'spec', 'assignment', 'achievement'] as const;
type EngineeringLifecycleStage = (typeof ENGINEERING_LIFECYCLE_STAGE_VALUES)[number];

function validateEngineeringLifecycleStage(value: unknown): EngineeringLifecycleStage {
  const stage = ENGINEERING_LIFECYCLE_STAGE_VALUES.find((candidate) => candidate === value);
  if (stage === undefined) throw new TypeError('Engineering lifecycle stage is not known');
  return stage;
}

/** The chosen stages, each once; an object without a list of them chooses none. */
export function validateEngineeringLifecycleSelectionInput(value: unknown): { stages: EngineeringLifecycleStage[] } {
  if (typeof value !== 'object' || value === null)
    throw new TypeError('Engineering lifecycle selection must be an object');
  const stages: unknown = 'stages' in value ? value.stages : undefined;
  return { stages: Array.isArray(stages) ? [...new Set(stages.map(validateEngineeringLifecycleStage))] : [] };
}
