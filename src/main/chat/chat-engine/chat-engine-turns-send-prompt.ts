/*
 * Defines the entry through which a prompt becomes a turn, with everything that may accompany the
 * text. Left out, the lists are empty, the origin is the user and the prompt is not marked
 * visible. The call rejects with an error from notAvailable.
 */
import type { AgentMessage, MessageReference, UserPresentation } from '../../../lib/types/agent-message.ts';
import type { PromptAttachment } from '../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { DispatchOrigin } from './chat-engine-messages-write.ts';
import type { ProjectPromptReference } from './engine-services.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

export type SpecAction = 'implement';

/** Makes a turn of a prompt. */
export class ChatEngineTurnsSendPrompt extends EngineUnit {
  /** Resolves with the user's message once the harness has accepted the turn. */
  async sendPrompt(
    _projectId: string, _threadId: string, _settings: ThreadSettings, _text: string, _attachments: readonly PromptAttachment[] = [],
    _specAction?: SpecAction, _userMessageId?: string, _promptContext?: string, _promptReferences: readonly MessageReference[] = [],
    _projectReferences: readonly ProjectPromptReference[] = [], _origin: DispatchOrigin = 'user', _presentation?: UserPresentation,
    _taskReferences: readonly string[] = [], _visiblePrompt = false,
  ): Promise<AgentMessage> {
    // Thrown before anything is stored or handed to a driver, so a rejected call leaves no message
    // behind.
    throw notAvailable('Sending a prompt');
  }
}
