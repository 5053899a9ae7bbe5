/*
 * Asks the user for secrets on behalf of an agent and reports the outcome back. A request becomes
 * a card in the questions unit, and its caller waits on a promise whose resolver sits on the card
 * as settleSecret. Submitted answers and drafts left on an expired card go through one settlement
 * step, which talks to the vault first and resolves the card afterwards. If the asking turn can no
 * longer take the result, a new turn is begun with a prompt that names the secrets without their
 * values.
 */
import { randomUUID } from 'node:crypto';
import {
  deriveAppEnvironmentVariable,
  isAppOwnedEnvironmentVariable,
  validateTargetEnvironmentVariable,
} from '../../../../lib/secrets/secret-names.ts';
import type { AgentQuestion } from '../../../../lib/types/agent-message.ts';
import type {
  PendingQuestion,
  ResolvedSecret,
  SecretResolution,
  UtilitySuggestionContext,
} from '../../../../lib/types/pending-question.ts';
import { assertRecord, validateBoundedString, validateEntityId } from '../../../../lib/validation.ts';
import { validateSecretSubmissions } from '../../../ipc/validation/card-answers.ts';
import type { SecretSubmission } from '../../../ipc/validation/card-answers.ts';
import { autoAnswerEntries } from './card-services.ts';
import { reportAutoAnswer, sideChatOf } from './card-thread.ts';
import { EngineUnit } from '../engine-unit.ts';
import { notAvailable } from '../not-available.ts';
import { awaitInactiveResumeIdleFinalization } from '../turns/idle-signals.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';
import { touchUserActivity } from './card-timer.ts';

const MAX_SECRETS = 20;
/** What pages and harnesses see in place of a value. */
const PLACEHOLDER_ANSWER = 'Saved in the vault';
/**
 * Appears only in the report of an expired card, where it marks the questions that had a draft.
 */
const PARTIAL_ANSWER = 'Filled in';
const OPENING = 'Your previous turn ended while waiting for the user to resolve a secret request.';
/**
 * Replaces the dismissed text when isUnanswered is set. Both cases have the status 'dismissed',
 * and the model should not hear that the user refused when nobody was there.
 */
const UNANSWERED =
  'Nobody answered the request in time. Continue without those secrets, and ask again only if one is essential.';
const OUTCOMES: Readonly<Record<SecretResolution['status'], string>> = {
  dismissed: 'The user dismissed the request. Continue without those secrets, and ask again only if one is essential.',
  alternative:
    'The user answered with an alternative. Its free text is omitted here to keep this prompt free of possible secret values. Use the available references below, adapt around unresolved names, and do not ask for resolved secrets again.',
  set: 'The user resolved the request. Secret values remain in the encrypted vault and are not included here. Use the available references below, never print or expose their values, and do not ask for resolved secrets again.',
};

/** Secrets that agents ask the user for. Values go to the vault and to nobody else. */
export class ChatEngineSecrets extends EngineUnit {
  /** Shows the card and waits for it, however long the user takes. */
  async requestUtilitySecrets(input: unknown, context: UtilitySuggestionContext): Promise<SecretResolution> {
    const { projectId, threadId, projectPath, sessionId, harnessId } = context;
    const { questions: cards, 'questions-ask': questions } = this.host.units;
    // The random id keeps two requests of one session apart; registerPendingQuestion would
    // otherwise hand back the first card when the questions match.
    const request = { sessionId, requestId: `tdl-secret-${randomUUID()}`, questions: secretQuestions(input) };
    const timeoutMs = await cards.pendingQuestionTimeoutMs();
    const card = cards.registerPendingQuestion(harnessId, projectId, threadId, projectPath, request, timeoutMs);
    const { promise, resolve } = Promise.withResolvers<SecretResolution>();
    // No await stands between registering the card and this line, so the countdown cannot expire
    // it before the resolver is there. Its presence also tells the settling code that a caller
    // waits here.
    card.settleSecret = resolve;
    await questions.raiseCard(card);
    const resolution = await promise;
    // Looked up only after the wait, because the session's record may have changed while the card
    // was open.
    const driver = driverForRuntime(this.host, harnessId, this.host.sessionRegistry.get(sessionId)?.accountId);
    // The harness dropped the call when its turn ended, so the answer would reach nobody.
    const isLost =
      card.resumeSecretAfterSettlement && driver && !questions.questionAnswerCanReachLiveTurn(card, driver);
    // The thread beside a side chat did not ask, so no turn is begun for it.
    if (isLost && !sideChatOf(this.host, sessionId)) {
      await this.#resumeAfterInactiveSecretRequest(card, resolution);
    }
    return resolution;
  }

  async answerSecret(projectId: string, threadId: string, requestId: string, submissions: unknown): Promise<void> {
    touchUserActivity(this.host);
    validateEntityId(projectId, 'Project ID');
    validateEntityId(threadId, 'Thread ID');
    const card = this.host.units.questions.requirePendingQuestion(
      projectId,
      threadId,
      validateBoundedString(requestId, 'Question request ID', 1, 256),
    );
    await this.#settleSecretSubmissions(card, validateSecretSubmissions(submissions, card.request.questions));
  }

  /** Everything is stored before the card closes; should the vault fail, the card stays. */
  async #settleSecretSubmissions(card: PendingQuestion, submissions: readonly SecretSubmission[]): Promise<void> {
    const { agentSecrets } = this.host.state;
    // Checked before the card is touched, so a missing vault leaves it unresolved.
    if (!agentSecrets) throw notAvailable('Saving a secret');
    const secrets: ResolvedSecret[] = [];
    const instructions: string[] = [];
    const unresolved: string[] = [];
    for (const submission of submissions) {
      // Matched by id and not by position, since an expired card passes on only the drafts that
      // were filled in.
      const question = card.request.questions.find(({ secretId }) => secretId === submission.secretId);
      const environmentVariable = question?.secretEnvironmentVariable;
      if (!question || !environmentVariable) continue;
      const target = {
        secretId: submission.secretId,
        environmentVariable,
        label: question.header ?? question.prompt,
        threadId: card.request.threadId,
        ...(question.secretUtilityId && { utilityId: question.secretUtilityId }),
      };
      if ('value' in submission) {
        // Secrets are stored one after another, and a failure leaves the loop before the card is
        // resolved.
        secrets.push(await agentSecrets.store({ ...target, value: submission.value }));
        continue;
      }
      const instruction = validateBoundedString(submission.alternative, 'Alternative instruction', 1, 20_000);
      instructions.push(instruction);
      // The instruction may lead to a secret that is already stored. If none is found, only the
      // variable's name is kept, as unresolved.
      const found = await agentSecrets.reuse({ ...target, instruction });
      if (found) secrets.push(found);
      else unresolved.push(environmentVariable);
    }
    // One alternative outweighs any number of values: two values and one alternative give
    // 'alternative', with both stored secrets still listed. An empty submission gives 'dismissed'.
    const status = instructions.length > 0 ? 'alternative' : secrets.length > 0 ? 'set' : 'dismissed';
    const resolution: SecretResolution = {
      status,
      secrets,
      ...(instructions.length > 0 && { alternative: instructions.join('\n\n') }),
      ...(unresolved.length > 0 && { unresolved }),
    };
    // Must precede the resolution below, since requestUtilitySecrets reads the flag as soon as its
    // promise resolves.
    card.resumeSecretAfterSettlement = true;
    // These answers are broadcast to the pages, so they hold the same fixed text for each
    // question, whether a value, an alternative or nothing was submitted for it.
    const placeholders = card.request.questions.map(() => [PLACEHOLDER_ANSWER]);
    const { questions, 'questions-ask': asked } = this.host.units;
    // A harness that asked by itself learns that there is an answer, and nothing of it.
    if (!card.settleSecret) return asked.deliverAnswer(card, 'answered', placeholders);
    // The resolver runs as the delivery step. Closing the card then calls settleSecret again with
    // a dismissed result, which has no effect because a promise keeps its first resolution.
    await questions.resolvePendingQuestion(card, 'answered', placeholders, async () => card.settleSecret?.(resolution));
  }

  /** Keeps what the user had filled in before they left; false when that was nothing. */
  async settleExpiredSecretDrafts(card: PendingQuestion): Promise<boolean> {
    if (!this.host.units.questions.isCurrent(card)) return false;
    const { requestId, projectId, threadId, questions, secretDrafts = [] } = card.request;
    const submissions = questions.map(({ secretId }, index): SecretSubmission | undefined => {
      // Drafts belong to questions by position; a question without one yields an empty object and
      // thus no submission.
      const { value, alternative, alternativeMode } = secretDrafts[index] ?? {};
      if (!secretId) return undefined;
      // In this mode a value typed earlier is ignored, and an alternative of blanks alone counts
      // as nothing.
      if (alternativeMode) return alternative?.trim() ? { secretId, alternative: alternative.trim() } : undefined;
      // The value is passed on untrimmed, as blanks can be part of a secret; an empty one counts
      // as not filled in.
      return value ? { secretId, value } : undefined;
    });
    // The gaps stay in submissions so that the report lines up with the questions. If only the
    // second of three has a draft, the report gets [[], ['Filled in'], []] and the vault one
    // submission.
    const filled = submissions.filter((submission) => submission !== undefined);
    if (filled.length === 0) return false;
    const entries = autoAnswerEntries(
      questions,
      submissions.map((submission) => (submission ? [PARTIAL_ANSWER] : [])),
    );
    await reportAutoAnswer(this.host, {
      id: requestId,
      kind: 'secret',
      outcome: 'expired',
      projectId,
      threadId,
      entries,
      at: Date.now(),
    });
    await this.#settleSecretSubmissions(card, filled);
    return true;
  }

  /** Names only: the prompt reaches a model. */
  async #resumeAfterInactiveSecretRequest(
    card: PendingQuestion,
    { status, isUnanswered, secrets, unresolved }: SecretResolution,
  ): Promise<void> {
    const { questions } = this.host.units;
    await awaitInactiveResumeIdleFinalization(this.host, card);
    // The fields are picked one by one so that nothing else a resolved secret holds slips into the
    // prompt. The alternative's text is left out too, and an undefined unresolved list vanishes
    // from the JSON.
    const references = JSON.stringify({
      status,
      secrets: secrets.map(({ environmentVariable, boundUtilityId, reusedFrom }) => ({
        environmentVariable,
        boundUtilityId,
        reusedFrom,
      })),
      unresolvedEnvironmentVariables: unresolved,
    });
    await questions.sendDecision(
      card,
      [OPENING, isUnanswered ? UNANSWERED : OUTCOMES[status], references].join('\n\n'),
    );
  }
}

/** One question for each secret the agent names. */
function secretQuestions(input: unknown): AgentQuestion[] {
  const { secrets } = assertRecord(input, 'Secret request');
  // An empty list is refused as well, since its card would have nothing to ask.
  if (!Array.isArray(secrets) || secrets.length === 0 || secrets.length > MAX_SECRETS) {
    throw new TypeError(`A secret request must name 1 to ${MAX_SECRETS} secrets`);
  }
  return secrets.map((entry: unknown, index) => {
    // Counted from 1, so a bad first entry is reported as "Secret 1 title".
    const label = `Secret ${index + 1}`;
    const {
      title: given,
      description,
      environment_variable: variable,
      utility_id: utilityId,
    } = assertRecord(entry, label);
    const title = validateBoundedString(given, `${label} title`, 1, 120);
    // Takes the first eight hex digits in upper case, so a UUID beginning 3f2b8c1a- gives
    // 3F2B8C1A. The id ties a submission to its question and goes into deriving a variable name
    // when the agent chose none.
    const secretId = randomUUID().replaceAll('-', '').slice(0, 8).toUpperCase();
    return {
      prompt: title,
      secretRequest: true,
      secretId,
      custom: true,
      secretEnvironmentVariable:
        variable === undefined ? deriveAppEnvironmentVariable(secretId, title) : chosenVariable(variable, label),
      ...(description !== undefined && {
        description: validateBoundedString(description, `${label} description`, 0, 2_000),
      }),
      ...(utilityId !== undefined && { secretUtilityId: validateEntityId(utilityId, `${label} utility ID`) }),
    };
  });
}

/** An agent's own name must not pass for one of the app's. */
function chosenVariable(value: unknown, label: string): string {
  // The length is bounded to 1 to 160 characters before the name itself is checked, and the
  // reserved check below sees the validated name.
  const name = validateTargetEnvironmentVariable(validateBoundedString(value, `${label} environment variable`, 1, 160));
  if (isAppOwnedEnvironmentVariable(name)) throw new TypeError(`Environment variable is reserved by the app: ${name}`);
  return name;
}
