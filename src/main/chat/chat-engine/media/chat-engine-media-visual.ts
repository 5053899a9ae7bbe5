/*
 * Manages the descriptions of images that run as sessions of their own beside a thread's session.
 * It can abort them, remember which model a thread chose for them, and list the cards that wait
 * for the user's decision. All of this lives in maps on the engine's state, so the class itself
 * holds nothing. Only the chosen model is also written to the thread's settings, in the
 * background.
 */
import type { ImageDescriptorCard } from '../../../../lib/types/tools/image-descriptor.ts';
import type { ThreadModelSelection } from '../../../../lib/types/thread.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { rejectCompletionWaiter } from '../turns/completion-waiters.ts';
import { EngineUnit } from '../engine-unit.ts';
import { decisionsOf, settleImageDescriptorDecision } from './image-descriptor-cards.ts';
import type { ImageDescriptorSession } from './vision-calls.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';

/** Gives models that cannot see a description of images. */
export class ChatEngineMediaVisual extends EngineUnit {
  /** Stops every description for the session, or for the thread. */
  async abortImageDescriptorWork(sessionId: string, threadId?: string): Promise<void> {
    // The open cards are settled before the running sessions are aborted, so no decision stays
    // pending for work that is being stopped.
    this.clearPendingImageDescriptorDecisionsForSession(sessionId);
    // The sessions are aborted side by side. Each abort catches its driver's failure, so one that
    // fails does not hide the others.
    await Promise.all(
      [...this.host.state.imageDescriptorSessions.values()]
        .filter(
          (session) =>
            session.parentSessionId === sessionId || session.sessionId === sessionId || session.threadId === threadId,
        )
        .map((session) => this.#abortImageDescriptorSession(session)),
    );
  }

  /**
   * Ends one description session in two steps: whoever waits for its result is released, then the
   * driver is told to stop.
   */
  async #abortImageDescriptorSession({
    sessionId,
    driverId,
    accountId,
    projectPath,
    isolated,
  }: ImageDescriptorSession): Promise<void> {
    // Rejected before the abort is awaited, so the waiting caller goes on even when the driver
    // takes long or fails. If no driver is found for the account, this rejection is all that
    // happens.
    rejectCompletionWaiter(this.host, sessionId, 'The image descriptor was cancelled');
    try {
      await driverForRuntime(this.host, driverId, accountId)?.abort(projectPath, sessionId, isolated);
    } catch (error) {
      this.host.log.dev('Image descriptor session abort was incomplete:', error);
    }
  }

  /**
   * Looks only in memory. A choice that is just in the thread's settings is not found here.
   */
  rememberedSelection(threadId: string): ThreadModelSelection | undefined {
    return this.host.state.imageDescriptorSelections.get(threadId);
  }

  rememberSelection(projectId: string, threadId: string, selection: ThreadModelSelection): void {
    // The map is set at once, so a read right after this call already sees the new choice while
    // the settings are still being written.
    this.host.state.imageDescriptorSelections.set(threadId, selection);
    void this.#persistImageDescriptorSelection(projectId, threadId, selection);
  }

  /** Never rejects. */
  async #persistImageDescriptorSelection(
    projectId: string,
    threadId: string,
    selection: ThreadModelSelection,
  ): Promise<void> {
    try {
      // The settings are read afresh and spread, so only imageDescriptor is replaced and the other
      // values stay. For a thread that no longer exists nothing is written.
      const settings = (await this.host.threadManager.getThread(projectId, threadId))?.settings;
      if (settings)
        await this.host.threadManager.updateSettings(projectId, threadId, { ...settings, imageDescriptor: selection });
    } catch (error) {
      this.host.log.dev('Image descriptor selection persistence failed:', error);
    }
  }

  /**
   * Settles the decisions that decisionsOf finds for the session, so that nothing goes on waiting
   * for an answer to them.
   */
  clearPendingImageDescriptorDecisionsForSession(sessionId: string): void {
    for (const decision of decisionsOf(this.host, sessionId)) settleImageDescriptorDecision(this.host, decision);
  }

  /** The cards that a thread shows. */
  listImageDescriptorErrors(projectId: string, threadId: string): ImageDescriptorCard[] {
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    // A card is matched by the thread it is shown in, its surfaceThreadId, and the project must
    // fit as well.
    return [...this.host.state.pendingImageDescriptorDecisions.values()]
      .map(({ request }) => request)
      .filter((request) => request.projectId === projectId && request.surfaceThreadId === threadId);
  }
}
