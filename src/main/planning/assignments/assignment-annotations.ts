/*
 * Adds, edits and resolves notes on an Assignment's draft. An operation first makes sure that the
 * id and version it was given are those of the active draft, then derives the new list of notes
 * and saves a copy of the plan with it, under the same id and version.
 */
import { AssignmentEngineError } from '../../../lib/assignment/assignment-error.ts';
import type {
  AssignmentAnnotation,
  AssignmentAnnotationInput,
  AssignmentPlan,
} from '../../../lib/types/planning/assignment.ts';
import { openAnnotation, withAnnotationBody, withAnnotationResolved } from '../documents/annotations.ts';
import type { AssignmentPlans } from './assignment-plans.ts';

/** The user's notes on a draft, which change it in place. */
export class AssignmentAnnotations {
  readonly #plans: AssignmentPlans;
  readonly #now: () => number;
  readonly #newId: () => string;

  constructor(plans: AssignmentPlans, now: () => number, newId: () => string) {
    this.#plans = plans;
    this.#now = now;
    this.#newId = newId;
  }

  async add(
    projectId: string,
    coordinatorThreadId: string,
    assignmentId: string,
    version: number,
    input: AssignmentAnnotationInput,
  ): Promise<AssignmentPlan> {
    const plan = this.#requireDraft(projectId, coordinatorThreadId, assignmentId, version);
    // The new note goes last, and the earlier ones keep their order.
    return this.#save(plan, [...plan.annotations, openAnnotation(input, this.#newId(), this.#now())]);
  }

  async update(
    projectId: string,
    coordinatorThreadId: string,
    assignmentId: string,
    version: number,
    annotationId: string,
    body: string,
  ): Promise<AssignmentPlan> {
    const plan = this.#requireDraft(projectId, coordinatorThreadId, assignmentId, version);
    // The text is trimmed both for this test and for keeping: a body of blanks is refused, and '
    // fix ' is stored as 'fix'.
    if (body.trim() === '') throw new AssignmentEngineError('validation_failed', 'Annotation is required');
    const annotations = withAnnotationBody(plan.annotations, annotationId, body.trim());
    if (!annotations) throw unknownAnnotation(annotationId);
    // Tested on the plan as it was read, and after the id is known to exist, so an unknown note is
    // answered as not_found and a resolved one as immutable.
    if (plan.annotations.some(({ id, status }) => id === annotationId && status === 'resolved'))
      throw new AssignmentEngineError('immutable', 'Resolved annotations cannot be edited');
    return this.#save(plan, annotations);
  }

  async resolve(
    projectId: string,
    coordinatorThreadId: string,
    assignmentId: string,
    version: number,
    annotationId: string,
  ): Promise<AssignmentPlan> {
    const plan = this.#requireDraft(projectId, coordinatorThreadId, assignmentId, version);
    const annotations = withAnnotationResolved(plan.annotations, annotationId, this.#now());
    if (!annotations) throw unknownAnnotation(annotationId);
    // The same array back means that nothing changed, so nothing is saved and updatedAt stays.
    return annotations === plan.annotations ? plan : this.#save(plan, annotations);
  }

  #requireDraft(projectId: string, coordinatorThreadId: string, assignmentId: string, version: number): AssignmentPlan {
    const plan = this.#plans.requireActive(projectId, coordinatorThreadId);
    // A note meant for version 2 is refused once version 3 is active, and is not put on the newer
    // text.
    if (plan.id !== assignmentId || plan.version !== version)
      throw new AssignmentEngineError('immutable', 'Only the latest Assignment version can be annotated');
    if (plan.status !== 'draft')
      throw new AssignmentEngineError('immutable', 'Signed-off Assignments cannot be annotated');
    return plan;
  }

  #save(plan: AssignmentPlan, annotations: AssignmentAnnotation[]): Promise<AssignmentPlan> {
    return this.#plans.saveDraft({ ...plan, annotations, updatedAt: this.#now() });
  }
}

/**
 * Returned and not thrown, so that the throw where it is used lets the compiler rule out a missing
 * list.
 */
function unknownAnnotation(id: string): AssignmentEngineError {
  return new AssignmentEngineError('not_found', `Annotation not found: ${id}`);
}
