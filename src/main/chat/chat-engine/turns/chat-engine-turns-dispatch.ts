import { isUsageResetWaitIssue } from '../../../../lib/providers/provider-issue.ts';
import type { AgentDriver, PromptAttachment } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import { legacyHarnessAccountId } from '../../../agents/harness-account-registry.ts';
import type { ExecutionScope, PromptMode } from '../../prompt-assembler/prompt-assembler.ts';
import { getBehaviorPrompt } from '../prompts/behavior-prompt.ts';
import { EngineUnit } from '../engine-unit.ts';
import { describePromptAttachments } from '../media/image-evidence.ts';

export type { ExecutionScope, PromptMode } from '../../prompt-assembler/prompt-assembler.ts';

/** What a turn is told besides the user's words. */
export class ChatEngineTurnsDispatch extends EngineUnit {
  /** The driver of an account that is in use already; makes none. */
  driverForRuntime(harnessId: string, accountId?: string): AgentDriver | undefined {
    return !accountId || accountId.startsWith(legacyHarnessAccountId(harnessId))
      ? this.host.drivers.get(harnessId)
      : this.host.state.accountDrivers.get(accountId);
  }

  /** Never fails. The key pairs the prompt with the usage of its turn. */
  getBehaviorPrompt(
    projectId: string,
    threadId: string,
    projectPath: string,
    mode: PromptMode,
    settings?: ThreadSettings,
    scope: ExecutionScope = 'project-thread',
    attributionKey?: string,
  ): Promise<string> {
    return getBehaviorPrompt(this.host, { projectId, threadId, projectPath, mode, settings, scope, attributionKey });
  }

  /** Empty when no attachment is an image. */
  describePromptAttachments(
    attachments: readonly PromptAttachment[],
    projectId: string,
    threadId: string,
    projectPath: string,
    sessionId: string,
  ): Promise<string> {
    return describePromptAttachments(this.host, attachments, { projectId, threadId, projectPath, sessionId });
  }

  /** While it waits, what else ends the session's turn is no failure. */
  isAutomaticRetryWaitActive(sessionId: string): boolean {
    const status = this.host.sessionStatuses.get(sessionId);
    return (
      status?.state === 'waiting' &&
      status.issue !== undefined &&
      (status.issue.kind === 'network' || isUsageResetWaitIssue(status.issue))
    );
  }
}
