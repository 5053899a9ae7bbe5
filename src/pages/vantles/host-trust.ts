/*
 * Keeps the open questions of one workspace in the order in which they arrive, and sends back the
 * answers. A question leaves the list when it is answered here or when the other side reports it
 * closed.
 */
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { VantleHostTrustRequest } from '../../lib/types/vantle.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';

/** Questions of the SSH client about machines that it does not know, asked one at a time. */
class HostTrust {
  readonly questions = new Store<readonly VantleHostTrustRequest[]>([]);
  readonly #api: PageApi;

  constructor(api: PageApi) {
    this.#api = api;
    api.on('vantle:hostTrust:request', (question) => this.questions.update((asked) => [...asked, question]));
    api.on('vantle:hostTrust:closed', (requestId) => this.#close(requestId));
  }

  answer(requestId: string, approved: boolean): void {
    // Removed before the answer is sent, so the next question can show without waiting for the
    // call.
    this.#close(requestId);
    void this.#api.invoke('vantle:hostTrust:respond', requestId, approved).catch(() => undefined);
  }

  /**
   * Harmless for an id that is already gone, as when a closing report follows an answer.
   */
  #close(requestId: string): void {
    this.questions.update((asked) => asked.filter((question) => question.requestId !== requestId));
  }
}

export const hostTrustOf = perWorkspace(({ api }) => new HostTrust(api));
