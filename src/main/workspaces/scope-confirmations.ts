import { randomUUID } from 'node:crypto';
import type { AutoAnswerReport } from '../../lib/types/auto-answer.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import type { Project } from '../../lib/types/project.ts';
import type { ScopeConfirmationRequest } from '../../lib/types/scope-worktree.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { EventTarget } from '../ipc/renderer-delivery.ts';

/** The work goes on without the programs when nobody is there. */
const PROGRAMS_TIMEOUT_MS = 120_000;

export interface ScopeConfirmationOptions {
  windows: { all(): readonly { contents: EventTarget }[] };
  /** Keeps what was declined in the user's place for them to see. */
  recordAutoAnswer: (report: AutoAnswerReport) => void | Promise<void>;
}

/** Asks the user in every window; the first answer counts. */
export class ScopeConfirmations {
  readonly #options: ScopeConfirmationOptions;
  readonly #pending = new Map<string, (approved: boolean) => void>();

  constructor(options: ScopeConfirmationOptions) {
    this.#options = options;
  }

  /** Whether an agent may do something to a scope. */
  requestScopeConfirmation(request: ScopeConfirmationRequest): Promise<boolean> {
    return this.#ask(
      request,
      (page) => sendToRenderer(page, 'scope:agentConfirmation', request),
      () => this.#recordExpiry(request),
    );
  }

  /** Whether what a project's own files name may run. */
  requestPrograms({ name }: Project, programs: readonly ProjectProgram[]): Promise<boolean> {
    const request = { requestId: randomUUID(), expiresAt: Date.now() + PROGRAMS_TIMEOUT_MS };
    return this.#ask(request, (page) =>
      sendToRenderer(page, 'scope:askPrograms', { ...request, projectName: name, programs: [...programs] }),
    );
  }

  answer(requestId: string, approved: boolean): void {
    const settle = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    settle?.(approved);
  }

  /** No window to ask in, and no answer in time, mean no. */
  #ask(
    { requestId, expiresAt }: Pick<ScopeConfirmationRequest, 'requestId' | 'expiresAt'>,
    send: (page: EventTarget) => void,
    onExpiry?: () => void,
  ): Promise<boolean> {
    const pages = this.#options.windows
      .all()
      .map(({ contents }) => contents)
      .filter((contents) => !contents.isDestroyed() && !contents.isCrashed());
    if (pages.length === 0) return Promise.resolve(false);
    return new Promise((resolve) => {
      const timer = setTimeout(
        () => {
          this.answer(requestId, false);
          onExpiry?.();
        },
        Math.max(0, expiresAt - Date.now()),
      );
      this.#pending.set(requestId, (approved) => {
        clearTimeout(timer);
        resolve(approved);
      });
      for (const page of pages) send(page);
    });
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
