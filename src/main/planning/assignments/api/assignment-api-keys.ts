import { randomBytes } from 'node:crypto';
import type { AssignmentApiCapability } from '../../../../lib/types/planning/assignment.ts';
import type { AssignmentRepo } from '../../../database/repositories/assignment-repo.ts';

type KeyStore = Pick<
  AssignmentRepo,
  | 'loadApiCapabilities'
  | 'saveApiCapability'
  | 'removeApiCapability'
  | 'removeApiCapabilitiesForThread'
  | 'removeApiCapabilitiesForAssignment'
  | 'removeWorkerApiCapabilitiesForAssignment'
>;

/** The access keys of the Assignment API, one for each thread and task. They outlive the app, as the agents who know them do. */
export class AssignmentApiKeys {
  readonly #store: KeyStore;
  readonly #capabilities = new Map<string, AssignmentApiCapability>();

  constructor(store: KeyStore) {
    this.#store = store;
  }

  /** Takes the stored keys over. Those that are no longer good are forgotten and answered. */
  load(isCurrent: (capability: AssignmentApiCapability) => boolean): AssignmentApiCapability[] {
    const stale: AssignmentApiCapability[] = [];
    for (const [token, capability] of this.#store.loadApiCapabilities()) {
      if (isCurrent(capability)) {
        this.#capabilities.set(token, capability);
      } else {
        this.#store.removeApiCapability(token);
        stale.push(capability);
      }
    }
    return stale;
  }

  /** The thread's key, which is made when it has none. */
  tokenFor(capability: AssignmentApiCapability): string {
    const existing = this.#find(capability);
    if (existing !== undefined) return existing;
    const token = randomBytes(32).toString('hex');
    this.#store.saveApiCapability(token, capability);
    this.#capabilities.set(token, capability);
    return token;
  }

  has(capability: AssignmentApiCapability): boolean {
    return this.#find(capability) !== undefined;
  }

  capabilityOf(token: string): AssignmentApiCapability | undefined {
    return this.#capabilities.get(token);
  }

  revoke(token: string): void {
    this.#capabilities.delete(token);
    this.#store.removeApiCapability(token);
  }

  revokeThread(assignmentId: string, threadId: string): void {
    this.#forget((capability) => capability.assignmentId === assignmentId && capability.threadId === threadId);
    this.#store.removeApiCapabilitiesForThread(assignmentId, threadId);
  }

  /** The coordinator keeps its own for the audit. */
  revokeWorkers(assignmentId: string): void {
    this.#forget((capability) => capability.assignmentId === assignmentId && capability.role === 'worker');
    this.#store.removeWorkerApiCapabilitiesForAssignment(assignmentId);
  }

  revokeAll(assignmentId: string): void {
    this.#forget((capability) => capability.assignmentId === assignmentId);
    this.#store.removeApiCapabilitiesForAssignment(assignmentId);
  }

  /** The stored keys stay for the next run. */
  clear(): void {
    this.#capabilities.clear();
  }

  #find({ role, assignmentId, threadId, taskId }: AssignmentApiCapability): string | undefined {
    for (const [token, known] of this.#capabilities) {
      if (
        known.role === role &&
        known.assignmentId === assignmentId &&
        known.threadId === threadId &&
        known.taskId === taskId
      )
        return token;
    }
    return undefined;
  }

  #forget(matches: (capability: AssignmentApiCapability) => boolean): void {
    for (const [token, capability] of this.#capabilities) if (matches(capability)) this.#capabilities.delete(token);
  }
}
