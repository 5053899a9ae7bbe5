/*
 * Puts a card before the user that asks whether a capability may be installed, and holds the
 * caller until the card is settled. The decision goes back to the caller as the return value.
 * Where the turn that asked can no longer take it, the agent is first told in words, once the
 * ended turn has gone idle, and only then does the caller get its result.
 */
import { randomUUID } from 'node:crypto';
import { utilitySuggestionQuestion } from '../../../../lib/gateway/utility-suggestion.ts';
import type { UtilitySuggestionEntry } from '../../../../lib/types/agent-message.ts';
import type {
  PendingQuestion,
  UtilitySuggestionContext,
  UtilitySuggestionResolution,
} from '../../../../lib/types/pending-question.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { awaitInactiveResumeIdleFinalization } from '../turns/idle-signals.ts';

const OPENING = 'Your previous turn ended while waiting for the user to resolve a capability suggestion.';

/** Only asks: whoever called installs, and only after a yes. */
export async function requestUtilitySuggestion(
  host: ChatEngine,
  entry: UtilitySuggestionEntry,
  { projectId, threadId, projectPath, sessionId, harnessId }: UtilitySuggestionContext,
): Promise<UtilitySuggestionResolution> {
  const { questions: cards, 'questions-ask': questions, turns } = host.units;
  const request = {
    sessionId,
    requestId: `tdl-suggest-${randomUUID()}`,
    questions: [utilitySuggestionQuestion(entry)],
  };
  const timeoutMs = await cards.pendingQuestionTimeoutMs();
  const card = cards.registerPendingQuestion(harnessId, projectId, threadId, projectPath, request, timeoutMs);
  const { promise, resolve } = Promise.withResolvers<UtilitySuggestionResolution>();
  // Set before the card is raised, so that an answer given while raising is still under way finds
  // its resolver. The wait below ends through this function alone.
  card.settleUtilitySuggestion = resolve;
  await questions.raiseCard(card);
  const resolution = await promise;
  // Looked up after the wait, since the session may have lost its driver while the user was
  // thinking. Without one the answer is only returned.
  const driver = turns.sessionDriver(sessionId);
  // The harness dropped the call when its turn ended, so the answer would reach nobody.
  if (card.resumeUtilitySuggestionAfterSettlement && driver && !questions.questionAnswerCanReachLiveTurn(card, driver))
    // A yes counts also where the agent can't be told of it.
    await resumeAfterInactiveUtilitySuggestion(host, card, entry, resolution).catch((error: unknown) =>
      host.log.error('An agent was not told of the answer to its suggestion:', error),
    );
  return resolution;
}

async function resumeAfterInactiveUtilitySuggestion(
  host: ChatEngine,
  card: PendingQuestion,
  { name }: UtilitySuggestionEntry,
  { decision, answer }: UtilitySuggestionResolution,
): Promise<void> {
  await awaitInactiveResumeIdleFinalization(host, card);
  // The decision picks one of the four texts, so another kind of decision needs an entry here. The
  // user's own words enter only the text for an alternative.
  const outcome = {
    accepted: `The user accepted "${name}". The app is installing it now; search for it before relying on it, then continue the original request.`,
    alternative: `The user did not accept or decline "${name}"; they answered in their own words, and nothing was installed. Their answer is below. Follow it, and only re-propose the capability if it is still the right answer.\n\nUser answer: ${answer}`,
    declined: `The user declined "${name}". Do not install it and do not claim it is available. Continue without it, or say plainly what is missing.`,
    unanswered: `Nobody answered in time whether "${name}" may be installed, so it is not. Continue without it, or say plainly what is missing.`,
  }[decision];
  await host.units.questions.sendDecision(card, `${OPENING}\n\n${outcome}`);
}
