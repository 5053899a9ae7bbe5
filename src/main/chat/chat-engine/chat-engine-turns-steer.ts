/*
 * Refuses to steer a running turn, to hold a steer back or to take one back, whatever the
 * arguments. Flushing and clearing first look in the engine's shared held steers, so a session
 * without an entry passes through both.
 */
import type { AgentMessage, MessageReference, UserPresentation } from '../../../lib/types/agent-message.ts';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import type { ProjectPromptReference } from './engine-services.ts';
import type { HeldSteer } from './engine-state.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** Words of the user that join a running turn. */
export class ChatEngineTurnsSteer extends EngineUnit {
  async steerPrompt(
    _projectId: string, _threadId: string, _text: string, _attachments: readonly PromptAttachment[], _userMessageId?: string,
    _promptContext?: string, _promptReferences?: readonly MessageReference[], _projectReferences?: readonly ProjectPromptReference[],
    _presentation?: UserPresentation, _taskReferences?: readonly string[],
  ): Promise<AgentMessage> {
    throw notAvailable('Steering a running turn');
  }

  /**
   * Throws at the call itself, while the async methods here reject their promise.
   */
  trackHeldSteer(_rootSessionId: string, _steer: HeldSteer): void {
    throw notAvailable('Holding a steer back');
  }

  /** Nothing happens when none is held. */
  async flushHeldSteers(sessionId: string, _mode: 'mid-turn' | 'after-turn'): Promise<void> {
    // The key alone decides; the mode plays no part.
    if (this.host.state.heldSteers.has(sessionId)) throw notAvailable('Delivering a steer');
  }

  async discardSteer(_projectId: string, _threadId: string, _userMessageId: string): Promise<void> {
    throw notAvailable('Taking a steer back');
  }

  /** Its message stays in the conversation. */
  clearHeldSteers(sessionId: string): void {
    if (this.host.state.heldSteers.has(sessionId)) throw notAvailable('Letting go of a steer');
  }

  /**
   * Takes a single step up: if B is recorded as the parent of C, C gives B, without a look at B's
   * own entry. A session without an entry gives itself.
   */
  rootSessionIdForSteer(sessionId: string): string {
    return this.host.state.childSessionOwners.get(sessionId)?.parentSessionId ?? sessionId;
  }
}
