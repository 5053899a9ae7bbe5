import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** Conversations as the pages see them. */
export class ChatEngineMessagesLoad extends EngineUnit {
  async loadMessages(_projectId: string, _threadId: string): Promise<AgentMessage[]> {
    throw notAvailable('Loading a conversation');
  }

  /** The transcript of one child session. */
  async loadSessionMessages(_projectId: string, _threadId: string, _sessionId: string): Promise<AgentMessage[]> {
    throw notAvailable('Loading the conversation of a sub-agent');
  }

  /** The text of the user message before this one. */
  async loadPreviousUserMessage(_projectId: string, _threadId: string, _current: AgentMessage): Promise<string | null> {
    throw notAvailable('Loading an earlier message');
  }
}
