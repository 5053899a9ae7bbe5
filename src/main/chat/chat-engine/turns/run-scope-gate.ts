/*
 * Decides before a run whether a thread of the assistant's space that is bound to a project has a
 * root to work in. The inspection turns the lookup of that root into a verdict, and the guard acts
 * on it: it returns quietly, or hands the reason to the caller's callback and then throws an error
 * with the same reason. A failure that carries no health category passes through as it came and
 * parks nothing.
 */
import { ASSISTANT_SPACE_ID } from '../../../../lib/types/thread.ts';
import type { Thread, ThreadParkReason } from '../../../../lib/types/thread.ts';
import type { ChatEngineOptions } from '../chat-engine.ts';

export type ScopeVerdict = { action: 'proceed'; root?: string } | ({ action: 'park' } & ThreadParkReason);

/** A task's run was refused; the thread shows why and how to repair it. */
export class RunScopeParkedError extends Error {
  override readonly name = 'RunScopeParkedError';
  readonly reason: ThreadParkReason;

  constructor(reason: ThreadParkReason) {
    super(reason.message);
    this.reason = reason;
  }
}

/** An assistant's task that belongs to a project runs in its checkout, or not at all. */
export class RunScopeGate {
  readonly #scopeRoots: ChatEngineOptions['scopeRoots'];

  constructor(scopeRoots: ChatEngineOptions['scopeRoots']) {
    this.#scopeRoots = scopeRoots;
  }

  async #inspect({ projectId: container, boundScope }: Thread): Promise<ScopeVerdict> {
    // Neither a thread of another space nor an unbound one has its root looked up.
    if (container !== ASSISTANT_SPACE_ID || !boundScope) return { action: 'proceed' };
    const { projectId, scopeBucketId } = boundScope;
    const park = (message: string, category = 'repository-unavailable'): ScopeVerdict => ({
      action: 'park',
      category,
      message,
      projectId,
      scopeBucketId,
    });
    try {
      const root = await this.#scopeRoots.resolveCompatibilityRoot(projectId, scopeBucketId, true);
      // An empty answer parks under the default category, 'repository-unavailable'; a failed
      // lookup brings its own.
      return root ? { action: 'proceed', root } : park('This task is bound to a project that has no usable checkout.');
    } catch (error) {
      const category = healthCategory(error);
      if (category === undefined) throw error;
      return park((error as Error).message, category);
    }
  }

  async guard(thread: Thread, park: (reason: ThreadParkReason) => Promise<unknown>): Promise<void> {
    const verdict = await this.#inspect(thread);
    if (verdict.action === 'proceed') return;
    const { action: _action, ...reason } = verdict;
    // Awaited first: if parking itself fails, the caller gets that failure and not a
    // RunScopeParkedError.
    await park(reason);
    throw new RunScopeParkedError(reason);
  }
}

/** Set on the failure of an unhealthy checkout. */
function healthCategory(error: unknown): string | undefined {
  // An error with health { category: 'x' } gives 'x'; a null health or a category that is no
  // string gives undefined, so #inspect rethrows.
  if (!(error instanceof Error) || !('health' in error)) return undefined;
  const { health } = error;
  return typeof health === 'object' && health !== null && 'category' in health && typeof health.category === 'string'
    ? health.category
    : undefined;
}
