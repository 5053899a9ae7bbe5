import { invalidTransition } from '../../../lib/assignment/assignment-error.ts';
import type { AssignmentTask, AssignmentTaskResult } from '../../../lib/types/planning/assignment.ts';
import type { AssignmentOperationName, AssignmentRepo } from '../../database/repositories/assignment-repo.ts';

type Operations = Pick<
  AssignmentRepo,
  'getOperation' | 'claimOperation' | 'completeOperation' | 'releaseOperation' | 'forgetOperation'
>;

/** An operation that takes effect once for its key, also when another instance is asked again. */
export class AssignmentOperation {
  readonly #repo: Operations;
  readonly #key: readonly [key: string, assignmentId: string, name: AssignmentOperationName];

  constructor(repo: Operations, name: AssignmentOperationName, assignmentId: string, key: string) {
    this.#repo = repo;
    this.#key = [key, assignmentId, name];
  }

  /** What it did, when it was done before. */
  done(): AssignmentTaskResult | undefined {
    const result = this.#repo.getOperation<AssignmentTaskResult>(...this.#key);
    return result && { ...result, idempotent: true };
  }

  /** What was done under the key is no answer any more. */
  forget(): void {
    this.#repo.forgetOperation(...this.#key);
  }

  /** After a failure it may be tried again under the same key. */
  async run(
    work: () => Promise<Omit<AssignmentTaskResult, 'idempotent'>>,
    refusal = 'Assignment operation is in progress',
  ): Promise<AssignmentTaskResult> {
    if (!this.#repo.claimOperation(...this.#key)) throw invalidTransition(refusal);
    try {
      const result = { ...(await work()), idempotent: false };
      this.#repo.completeOperation(...this.#key, result);
      return result;
    } catch (error) {
      this.#repo.releaseOperation(...this.#key);
      throw error;
    }
  }
}

/** A task may run several times, and an agent may repeat an operation id in each run. */
export function taskOperationKey(operationId: string, { id, startedAt = 0 }: AssignmentTask): string {
  return JSON.stringify([operationId, id, startedAt]);
}
