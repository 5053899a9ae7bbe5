import type { PrototypeFidelity } from '../types/planning/brainstorm.ts';

/** `L1`, `L2` … for a sketch, `H1` … for a finished look. */
export const SAFE_PROTOTYPE_ID = /^[LH][1-9]\d*$/;

const MAX_PROTOTYPES = 20;
const BATCH = 2;

export interface PlannedPrototype {
  id: string;
  fidelity: PrototypeFidelity;
}

/** The prototypes that a turn asks for, in the groups in which they are made side by side. */
export function planPrototypeGeneration(
  fidelity: PrototypeFidelity,
  requestedCount = fidelity === 'lofi' ? 2 : 1,
): PlannedPrototype[][] {
  if (!Number.isInteger(requestedCount) || requestedCount < 1 || requestedCount > MAX_PROTOTYPES)
    throw new RangeError(`Prototype count must be between 1 and ${MAX_PROTOTYPES}`);
  const planned = Array.from({ length: requestedCount }, (_, index) => ({
    id: `${fidelity === 'lofi' ? 'L' : 'H'}${index + 1}`,
    fidelity,
  }));
  return Array.from({ length: Math.ceil(planned.length / BATCH) }, (_, index) =>
    planned.slice(index * BATCH, (index + 1) * BATCH),
  );
}

/** What its id says. */
export function prototypeFidelity(id: string): PrototypeFidelity {
  return id.startsWith('L') ? 'lofi' : 'hifi';
}
