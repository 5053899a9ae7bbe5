import type { ExpertDecisionInput, ExpertState } from '../../lib/types/expert.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** Whether a thread's session may hand work to the experts is asked once, before its first message goes. */
class ExpertQuestions {
  /** By thread. */
  readonly open = new Store<ReadonlyMap<string, ExpertState>>(new Map());
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  /** Answers whether a question stands now, for which the message has to wait. */
  async raise({ projectId, id }: Thread): Promise<boolean> {
    // Without an answer the experts may be used, so a question that can't be asked holds up nothing.
    const state = await this.#workspace.api.invoke('experts:state', projectId, id).catch(() => null);
    if (!state || state.experts.length === 0 || isAnswered(state)) return false;
    this.open.update((open) => new Map(open).set(id, state));
    return true;
  }

  async answer(thread: Thread, decision: ExpertDecisionInput): Promise<void> {
    const { api, notices, outbox } = this.#workspace;
    const done = await notices.attempt(() => api.invoke('experts:decide', thread.projectId, thread.id, decision));
    if (!done) return;
    this.open.update((open) => new Map([...open].filter(([id]) => id !== thread.id)));
    await outbox.send(thread);
  }
}

/** Other experts than the ones that were asked about are another question. */
function isAnswered({ decision, signature }: ExpertState): boolean {
  return decision !== null && (decision.silent || decision.signature === signature);
}

export const expertQuestionsOf = perWorkspace((workspace) => new ExpertQuestions(workspace));
