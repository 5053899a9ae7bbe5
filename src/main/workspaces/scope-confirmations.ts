import { randomUUID } from 'node:crypto';
import type { AutoAnswerReport } from '../../lib/types/auto-answer.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import type { Project } from '../../lib/types/project.ts';
import type { ConfirmationRequest, ScopeConfirmationRequest } from '../../lib/types/scope-worktree.ts';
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
  readonly #pending = new Map<string, { request: ConfirmationRequest; settle(approved: boolean): void }>();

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
  requestPrograms(
    { name }: Pick<Project, 'name'>,
    programs: readonly ProjectProgram[],
    isNeeded = false,
  ): Promise<boolean> {
    const request = {
      requestId: randomUUID(),
      expiresAt: Date.now() + PROGRAMS_TIMEOUT_MS,
      projectName: name,
      programs: [...programs],
      isNeeded,
    };
    return this.#ask(request, (page) => sendToRenderer(page, 'scope:askPrograms', request));
  }

  /** For a page that has loaded since they were asked. */
  open(): ConfirmationRequest[] {
    return [...this.#pending.values()].map(({ request }) => request);
  }

  answer(requestId: string, approved: boolean): void {
    const pending = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    pending?.settle(approved);
  }

  /** No window to ask in, and no answer in time, mean no. */
  #ask(request: ConfirmationRequest, send: (page: EventTarget) => void, onExpiry?: () => void): Promise<boolean> {
    const pages = this.#options.windows
      .all()
      .map(({ contents }) => contents)
      .filter((contents) => !contents.isDestroyed() && !contents.isCrashed());
    if (pages.length === 0) return Promise.resolve(false);
    const { requestId, expiresAt } = request;
    return new Promise((resolve) => {
      const timer = setTimeout(
        () => {
          this.answer(requestId, false);
          onExpiry?.();
        },
        Math.max(0, expiresAt - Date.now()),
      );
      const settle = (approved: boolean): void => {
        clearTimeout(timer);
        resolve(approved);
      };
      this.#pending.set(requestId, { request, settle });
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
