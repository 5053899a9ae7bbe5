import { AssignmentEngineError, invalidTransition } from '../../../lib/assignment/assignment-error.ts';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { AssignmentRepo } from '../../database/repositories/assignment-repo.ts';
import type { AssignmentArtifactWriter } from './assignment-artifact-writer.ts';

/** The stored plans with their Markdown. Whatever changes a plan saves it here. */
export class AssignmentPlans {
  readonly #repo: Pick<AssignmentRepo, 'getActive' | 'getLatest' | 'save'>;
  readonly #artifacts: Pick<AssignmentArtifactWriter, 'requireFolder' | 'writeMarkdown' | 'mirrorMarkdown'>;
  readonly #transaction: (job: () => void) => void;
  readonly #onChange: (plan: AssignmentPlan) => void;

  constructor(
    repo: Pick<AssignmentRepo, 'getActive' | 'getLatest' | 'save'>,
    artifacts: Pick<AssignmentArtifactWriter, 'requireFolder' | 'writeMarkdown' | 'mirrorMarkdown'>,
    transaction: (job: () => void) => void,
    onChange: (plan: AssignmentPlan) => void,
  ) {
    this.#repo = repo;
    this.#artifacts = artifacts;
    this.#transaction = transaction;
    this.#onChange = onChange;
  }

  /** The current plan of a coordinator. */
  requireActive(projectId: string, coordinatorThreadId: string): AssignmentPlan {
    return found(this.#repo.getActive(projectId, coordinatorThreadId), 'Assignment not found');
  }

  /** The newest version. */
  require(assignmentId: string): AssignmentPlan {
    return found(this.#repo.getLatest(assignmentId), 'Assignment not found');
  }

  /** An unsigned version; the coordinator keeps the one it approved last. */
  saveDraft(plan: AssignmentPlan): Promise<AssignmentPlan> {
    return this.#save(plan);
  }

  /** A signed-off version in its new state. */
  saveSigned(plan: AssignmentPlan): Promise<AssignmentPlan> {
    return this.#save(plan, plan.version);
  }

  /**
   * Writes the Markdown first: nothing is signed off that the user cannot read. `link` runs in the transaction that
   * stores the plan. A plan that was signed off meanwhile is answered as it is.
   */
  async saveSignOff(draft: AssignmentPlan, signed: AssignmentPlan, link: () => void): Promise<AssignmentPlan> {
    await this.#artifacts.writeMarkdown(signed);
    const current = this.requireActive(draft.projectId, draft.coordinatorThreadId);
    if (current.status !== 'draft') return current;
    if (current.version !== draft.version || current.updatedAt !== draft.updatedAt) {
      throw changedMeanwhile();
    }
    this.#transaction(() => {
      this.#repo.save(signed, signed.version);
      link();
    });
    this.#onChange(signed);
    return signed;
  }

  async #save(plan: AssignmentPlan, approvedVersion?: number): Promise<AssignmentPlan> {
    const place = this.#artifacts.requireFolder(plan);
    this.#repo.save(plan, approvedVersion);
    await this.#artifacts.mirrorMarkdown(place, plan);
    this.#onChange(plan);
    return plan;
  }
}

export const changedMeanwhile = () =>
  invalidTransition('The Assignment was changed while it was signed off. Read it again and sign it off then.');

export function requireTask({ content: { tasks } }: AssignmentPlan, taskId: string): AssignmentTask {
  return found(
    tasks.find(({ id }) => id === taskId),
    `Assignment task not found: ${taskId}`,
  );
}

export function withTask(plan: AssignmentPlan, task: AssignmentTask): AssignmentTask[] {
  return plan.content.tasks.map((each) => (each.id === task.id ? task : each));
}

function found<T>(record: T | undefined, message: string): T {
  if (record === undefined) throw new AssignmentEngineError('not_found', message);
  return record;
}
