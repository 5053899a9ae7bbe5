import type { ScopeConfirmationRequest } from '../../lib/types/scope-worktree.ts';
import type { AutoAnswerReport } from '../../lib/types/auto-answer.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { EventTarget } from '../ipc/renderer-delivery.ts';

export interface ScopeConfirmationOptions {
  windows: { all(): readonly { contents: EventTarget }[] };
  /** Keeps what was declined in the user's place for them to see. */
  recordAutoAnswer: (report: AutoAnswerReport) => void | Promise<void>;
}

/** Asks the user in every window whether an agent may do something to a scope; the first answer counts. */
export class ScopeConfirmations {
  readonly #options: ScopeConfirmationOptions;
  readonly #pending = new Map<string, (approved: boolean) => void>();

  constructor(options: ScopeConfirmationOptions) {
    this.#options = options;
  }

  /** No window to ask in, and no answer in time, mean no. */
  requestScopeConfirmation(request: ScopeConfirmationRequest): Promise<boolean> {
    const pages = this.#options.windows
      .all()
      .map(({ contents }) => contents)
      .filter((contents) => !contents.isDestroyed() && !contents.isCrashed());
    if (pages.length === 0) return Promise.resolve(false);
    return new Promise((resolve) => {
      const timer = setTimeout(
        () => {
          this.answer(request.requestId, false);
          this.#recordExpiry(request);
        },
        Math.max(0, request.expiresAt - Date.now()),
      );
      this.#pending.set(request.requestId, (approved) => {
        clearTimeout(timer);
        resolve(approved);
      });
      for (const page of pages) sendToRenderer(page, 'scope:agentConfirmation', request);
    });
  }

  answer(requestId: string, approved: boolean): void {
    const settle = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    settle?.(approved);
  }

  #recordExpiry({ requestId, projectId, threadId, summary }: ScopeConfirmationRequest): void {
    void this.#options.recordAutoAnswer({
      id: requestId,
      kind: 'scope-confirmation',
      outcome: 'expired',
      projectId,
      threadId,
      at: Date.now(),
      entries: [{ prompt: summary, options: ['Confirm', 'Cancel'], picked: 'Cancel' }],
    });
  }
}
