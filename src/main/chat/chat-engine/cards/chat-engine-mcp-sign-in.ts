import { randomUUID } from 'node:crypto';
import type { McpSignInTarget } from '../../../../lib/types/agent-message.ts';
import type {
  McpSignInOutcome,
  PendingQuestion,
  UtilitySuggestionContext,
} from '../../../../lib/types/pending-question.ts';
import { mcpSignInQuestion } from '../../../utilities/mcp-sign-in-question.ts';
import { stopCountdown } from './card-timer.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** What a page answers once the sign-in is done. */
export const MCP_SIGNED_IN_ANSWER = 'signed_in';

/**
 * For a server of tools that wants the user to sign in before it answers a turn. The card only waits: the page signs in as it
 * does everywhere else.
 */
export async function requestMcpSignIn(
  host: ChatEngine,
  target: McpSignInTarget,
  context: UtilitySuggestionContext,
): Promise<McpSignInOutcome> {
  const { projectId, threadId, projectPath, sessionId, harnessId } = context;
  const { questions: cards, 'questions-ask': questions } = host.units;
  const request = { sessionId, requestId: `tdl-signin-${randomUUID()}`, questions: [mcpSignInQuestion(target)] };
  const timeoutMs = await cards.pendingQuestionTimeoutMs();
  const card = cards.registerPendingQuestion(harnessId, projectId, threadId, projectPath, request, timeoutMs);
  const { promise, resolve } = Promise.withResolvers<McpSignInOutcome>();
  card.settleMcpSignIn = resolve;
  await questions.raiseCard(card);
  return promise;
}

/** An abandoned card leaves no open sign-in behind. */
export async function expireMcpSignInQuestion(host: ChatEngine, card: PendingQuestion): Promise<void> {
  const { questions } = host.units;
  if (!questions.isCurrent(card)) return;
  stopCountdown(card);
  for (const { mcpSignIn } of card.request.questions) {
    if (!mcpSignIn) continue;
    host.state.mcpOAuth
      ?.cancel(mcpSignIn.utilityId)
      .catch((error: unknown) => host.log.dev('MCP sign-in cancel failed:', error));
  }
  questions.finalizePendingQuestion(card.request.requestId, 'timed_out');
}
