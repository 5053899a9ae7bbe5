import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { DocumentTurnKind, StartingTurn } from '../../chat/chat-engine/workflows/document-turns.ts';

/** The first prompt of a thread that chose nothing but an Achievement: its turn implements, and the loop goes on from its end. */
export class AchievementTurns implements DocumentTurnKind {
  readonly #host: ChatEngine;

  constructor(host: ChatEngine) {
    this.#host = host;
  }

  async begin({ thread: { projectId, id } }: StartingTurn): Promise<undefined> {
    const { engineeringLifecycle, threadManager } = this.#host;
    const state = engineeringLifecycle.get(projectId, id);
    if (state?.selection !== 'achievement' || state.activeStage || state.humanGate) return;
    engineeringLifecycle.start(projectId, id, 'achievement');
    const settings = (await threadManager.getThread(projectId, id))?.settings;
    if (settings) await threadManager.updateSettings(projectId, id, { ...settings, loopMode: true });
  }

  async end(): Promise<boolean> {
    return false;
  }
}
