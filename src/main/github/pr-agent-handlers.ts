/*
 * Serves the channels through which agents work on pull requests: the review brief, the stored
 * assignments with their reports, and the drafting of a title and description. Arguments are
 * validated here, and `checkouts` turns the project into the folder that the assignment functions
 * and the Git evidence need. Drafting gathers that evidence, runs it as a virtual task on the chat
 * engine and reads the draft out of the response.
 */
import { DEFAULT_AGENT_ID } from '../../lib/agents.ts';
import { harnessFailureIssue } from '../../lib/providers/provider-issue.ts';
import type { PrComposeOutcome } from '../../lib/types/source-control/pull-request.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import { validateEntityId } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import {
  validatePrAgentAssignmentInput,
  validatePrComposeInput,
  validatePrNumbers,
  validatePullNumber,
} from '../ipc/validation/pull-request.ts';
import { validateThreadSettings } from '../ipc/validation/thread-input.ts';
import { createPrAgentAssignment, listPrAgentReports, summarizePrAgentAssignments } from './pr-agent-assignments.ts';
import { PR_COMPOSE_TASK, prComposePrompt, prComposeResponse } from './pr-compose.ts';
import type { Checkouts } from './pr-handlers.ts';
import { runVirtualTask } from '../chat/chat-engine/side-chats/virtual-task.ts';

/** What agents do for pull requests. None of it speaks to GitHub. */
export function registerPrAgentHandlers(
  ipc: Pick<TrustedIpcMain, 'handle'>,
  checkouts: Checkouts,
  engine: ChatEngine,
  reviewBrief: () => Promise<string>,
): void {
  ipc.handle('pr:reviewBrief', reviewBrief);

  ipc.handle('pr:agentReports', async (_event, projectId, pullNumber) =>
    listPrAgentReports(await checkouts.resolve(projectId), validatePullNumber(pullNumber)),
  );

  ipc.handle('pr:agentAssignments', async (_event, projectId, numbers) =>
    summarizePrAgentAssignments(await checkouts.resolve(projectId), validatePrNumbers(numbers)),
  );

  ipc.handle('pr:createAgentAssignment', async (_event, projectId, pullNumber, threadId, input) =>
    createPrAgentAssignment(
      await checkouts.resolve(projectId),
      validatePullNumber(pullNumber),
      validateEntityId(threadId, 'Thread ID'),
      validatePrAgentAssignmentInput(input),
    ),
  );

  // The checks stand before the `try`, so a malformed call rejects. What goes wrong from there on,
  // from resolving the folder to reading the draft, comes back as a `failed` outcome that the
  // caller has to look at.
  ipc.handle(
    'pr:composeWithAgent',
    async (_event, project, scope, task, requested, request): Promise<PrComposeOutcome> => {
      const projectId = validateEntityId(project, 'Project ID');
      const scopeBucketId = validateEntityId(scope, 'Scope bucket ID');
      const taskId = validateEntityId(task, 'Virtual task ID');
      const settings = composeSettings(validateThreadSettings(requested));
      const input = validatePrComposeInput(request);
      try {
        // The scope takes part in choosing the folder, so the evidence comes from the checkout
        // that the scope names.
        const context = await checkouts.git.pullRequestComposeContext(
          await checkouts.resolve(projectId, scopeBucketId),
          input,
        );
        const title = `Compose PR: ${input.head} to ${input.base}`;
        const response = await runVirtualTask(
          engine,
          projectId,
          taskId,
          settings,
          title,
          prComposePrompt(input, context),
          PR_COMPOSE_TASK,
        );
        // `prComposeResponse` throws when it finds no draft or an empty title, so such an answer
        // ends in the `catch` as well. The task's id goes back with the draft.
        return { status: 'completed', report: { ...prComposeResponse(response), taskId } };
      } catch (error) {
        Logger.dev('PR compose agent failed', error);
        // The issue is reported for the harness that was chosen, or for the default agent where
        // the settings name none.
        return { status: 'failed', issue: harnessFailureIssue(error, settings.harnessId ?? DEFAULT_AGENT_ID) };
      }
    },
  );
}

/** The choice of the model, and none of the rights or modes of the thread it was taken from. */
function composeSettings({ harnessId, providerId, modelId, thinkingLevel }: ThreadSettings): ThreadSettings {
  // An unset choice is left out as a key and not passed on as `undefined`. The fixed values below
  // hold whatever the requested settings said: with `loopMode: true` in the request, the task
  // still gets `false`.
  return {
    ...(harnessId && { harnessId }),
    ...(providerId && { providerId }),
    ...(modelId && { modelId }),
    ...(thinkingLevel && { thinkingLevel }),
    inferenceMode: 'normal',
    permissionLevel: 'auto_review',
    assignmentMode: false,
    loopMode: false,
    fileSystemMode: false,
  };
}
