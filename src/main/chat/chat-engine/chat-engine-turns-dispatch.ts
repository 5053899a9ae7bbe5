import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { AgentDriver, PromptAttachment } from '../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

export type PromptMode = 'chat' | 'implement' | 'brainstorm';
export type ExecutionScope = 'project-thread' | 'assistant' | 'inbox-chat' | 'file-system-chat';

/** What a turn is told besides the user's words. */
export class ChatEngineTurnsDispatch extends EngineUnit {
  /** The driver of an account that is in use already. */
  driverForRuntime(harnessId: string, accountId?: string): AgentDriver | undefined {
    return (accountId ? this.host.state.accountDrivers.get(accountId) : undefined) ?? this.host.drivers.get(harnessId);
  }

  /** Never fails. The key pairs the prompt with the usage of its turn. */
  async getBehaviorPrompt(
    _projectId: string, _threadId: string, _projectPath: string, _mode: PromptMode, _settings?: ThreadSettings,
    _scope: ExecutionScope = 'project-thread', _attributionKey?: string,
  ): Promise<string> {
    throw notAvailable('The system prompt');
  }

  /** Empty when no attachment is an image. */
  async describePromptAttachments(
    _attachments: readonly PromptAttachment[], _projectId: string, _threadId: string, _projectPath: string, _sessionId: string,
  ): Promise<string> {
    throw notAvailable('Describing images');
  }

  /** Hands the text over, with news about moved work folders in front of it. */
  async deliverWorkPrompt(
    _projectId: string, _threadId: string, _message: AgentMessage, _text: string, _deliver: (text: string) => Promise<void>,
  ): Promise<void> {
    throw notAvailable('Handing a prompt to a harness');
  }

  async deriveUsageResetRetryAt(_record: SessionRecord, _driver: AgentDriver): Promise<number | undefined> {
    throw notAvailable('The time of a usage reset');
  }

  isAutomaticRetryWaitActive(_sessionId: string): boolean {
    throw notAvailable('Retrying by itself');
  }
}
