import type { AssignmentPlan } from '../types/planning/assignment.ts';

/** Signed off, and neither done nor stopped. */
export const isAssignmentUnderWay = ({ status }: Pick<AssignmentPlan, 'status'>): boolean =>
  status === 'approved' || status === 'running' || status === 'attention';
