import type { AgentEvent, PartDeltaEvent, PartUpdatedEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, MessageReference, UserPresentation } from '../../../lib/types/agent-message.ts';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { ProjectPromptReference } from './engine-services.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

export type DispatchOrigin = 'user' | 'internal';
export type TurnStreamOwner = Pick<SessionRecord, 'projectId' | 'threadId'> & Partial<Pick<SessionRecord, 'activeTurnId' | 'lastTurnId'>>;

/** What the engine writes down of a conversation while it runs. */
export class ChatEngineMessagesWrite extends EngineUnit {
  /** Stored before any harness sees it; a message already stored under the id is answered as it is. */
  async persistOutboundMessage(
    _projectId: string, _threadId: string, _messageId: string, _displayText: string, _transportText: string,
    _attachments: readonly PromptAttachment[], _references: readonly MessageReference[], _projectReferences: readonly ProjectPromptReference[],
    _presentation?: UserPresentation, _dispatchOrigin: DispatchOrigin = 'user', _visiblePrompt = false,
  ): Promise<AgentMessage> {
    throw notAvailable('Storing a message');
  }

  /** Resolves once the line is in the log. */
  async persistTurnStreamEvent(_owner: TurnStreamOwner, _event: PartUpdatedEvent | PartDeltaEvent): Promise<void> {
    throw notAvailable('Logging a turn');
  }

  /** Makes messages of what an interrupted turn streamed. Never rejects. */
  async persistStreamedTurnWork(_projectId: string, _threadId: string, _sessionId: string | null): Promise<void> {
    throw notAvailable('Keeping the work of an interrupted turn');
  }

  /** Drops the message and everything after it. */
  async truncateMessages(_projectId: string, _threadId: string, _messageId: string): Promise<void> {
    throw notAvailable('Truncating a conversation');
  }

  /** One line of identifiers in the day's log. Never rejects. */
  async recordDriverEvent(_driverId: string, _event: AgentEvent): Promise<void> {}

  /** Replaces the record of an earlier end of the same turn. */
  recordMessageUsageEvent(
    _threadId: string, _thread: Thread | undefined, _parentTurnId: string | undefined, _message: AgentMessage,
    _responses: readonly AgentMessage[], _failure?: string,
  ): void {}
}
