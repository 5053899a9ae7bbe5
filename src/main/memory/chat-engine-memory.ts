/*
 * Decides after a completed turn whether the user's words hold something lasting, and turns a yes
 * into a proposal that waits for approval. A gate filters the turn first; then Verdane is asked,
 * and a small model if Verdane gives no answer. When nobody can decide, the turn is queued, and
 * the next turn that gets a decision also works through that queue. Decisions and direct requests
 * from agents meet in submitMemoryProposal, which checks scopes and duplicates. Threads can be
 * deleted at any await, so their existence is checked again before something is stored.
 */
import { errorText } from '../../lib/error-text.ts';
import { type MemoryDecision, validateStructuredMemoryProposal } from '../../lib/memory/memory-decision.ts';
import {
  MEMORY_AUDIENCE_SCOPES,
  memoryAudienceForContainer,
  memoryContextOf,
  memoryLocationForScopes,
  memoryOwnersOf,
  memoryScopesMatchContext,
} from '../../lib/memory/memory-scopes.ts';
import { modelKey } from '../../lib/providers/model-key.ts';
import { parseGeneratedJson } from '../../lib/planning/generated-json.ts';
import type { MessageReference } from '../../lib/types/agent-message.ts';
import type { AgentDriver, CheapModelAttempt } from '../../lib/types/driver.ts';
import {
  MEMORY_PROPOSAL_NOTICE,
  type MemoryCategory,
  type MemoryPriority,
  type MemoryScope,
} from '../../lib/types/memory.ts';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { APP_NAME } from '../../lib/brand.ts';
import { isAssistantSetupThread } from '../../lib/workspace/thread-roles.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import { EngineUnit } from '../chat/chat-engine/engine-unit.ts';
import { composeMemoryUserInput } from '../chat/chat-engine/pure/document-repair.ts';
import { askAside, endAsides } from '../chat/chat-engine/threads/asides.ts';
import { resolveAuxiliaryRoute } from '../chat/chat-engine/providers/assigned-route.ts';
import type { AppToasts } from '../system/app-toasts.ts';
import type { AuxiliaryUsage } from './auxiliary-usage.ts';
import { decisionPlaces, narrowMemoryDecisionScope } from './decision-scopes.ts';
import { memoryDecisionPrompt, MEMORY_RESPONSE_INSTRUCTION } from './memory-prompt.ts';
import type { MemoryService } from './memory-service.ts';
import { normalizeText } from './memory-text.ts';
import {
  buildMemoryDecisionQuestions,
  buildMemoryDecisionState,
  memorySpanCandidates,
  readMemoryDecision,
} from './verdane/memory-questions.ts';
import { estimateRequestTokens, type VerdaneDecisionService } from './verdane/verdane-decision-service.ts';
import { estimateVerdaneCost } from './verdane/verdane-protocol.ts';
import { recordAuxiliaryUsageEvent } from '../chat/chat-engine/events/usage-events.ts';

const MEMORY_DECISION_SEAM = 'memory-proposal';
/** How long an answer to whether the decision service can answer holds. */
const VERDANE_ANSWERABLE_TTL_MS = 60_000;
const CHEAP_MODEL_TIMEOUT_MS = 60_000;

interface Services {
  memory: MemoryService;
  verdane: VerdaneDecisionService;
  usage: AuxiliaryUsage;
  toasts: Pick<AppToasts, 'broadcastAppToast' | 'dismissAppToast'>;
}

/** What models are asked with, and on whose account. */
interface Asker {
  driver: AgentDriver;
  projectPath: string;
  /**
   * The provider in here limits which deferred turns may be retried, as their text must not reach
   * another provider.
   */
  settings: ThreadSettings;
}

interface DecidedTurn {
  userMessage: string;
  assistantResponse: string;
  previousUserMessage?: string;
  projectId: string;
  threadId: string;
  /** The user's. */
  messageId?: string;
  /**
   * Groups usage events: the message id for a fresh turn, 'deferred-' and the creation time for a
   * retried one.
   */
  parentTurnId: string;
}

export interface MemorySubmitInput {
  label: string;
  content: string;
  category: MemoryCategory;
  priority: MemoryPriority;
  scopes: MemoryScope[];
  /**
   * Set when the memory is meant for particular models, in the form harness/provider/model, such
   * as 'pi/local/small'.
   */
  modelKeys?: string[];
}

export type MemorySubmitResult = { message: string } & (
  | { status: 'memory_unavailable' | 'memory_disabled' }
  | { status: 'already_remembered'; memoryId: string; scopes: MemoryScope[] }
  | { status: 'already_pending' | 'pending_approval'; proposalId: string; scopes: MemoryScope[] }
);

/** After a turn: finds out whether the user said something that should last, and offers to remember it. */
export class ChatEngineMemory extends EngineUnit {
  readonly #memory: MemoryService;
  readonly #verdane: VerdaneDecisionService;
  readonly #usage: AuxiliaryUsage;
  readonly #toasts: Services['toasts'];
  /**
   * Undefined until the first check; afterwards the last result with the time it was asked for.
   */
  #verdaneAnswerable: { value: boolean; checkedAt: number } | undefined;

  constructor(host: ChatEngine, { memory, verdane, usage, toasts }: Services) {
    super(host);
    this.#memory = memory;
    this.#verdane = verdane;
    this.#usage = usage;
    this.#toasts = toasts;
  }

  /** What the agent of the thread is told of memory; empty where nothing is remembered. */
  async responseInstruction(thread: Thread): Promise<string> {
    if (isAssistantSetupThread(thread)) return '';
    return (await this.#memory.current(memoryOwnersOf(thread))).enabled ? MEMORY_RESPONSE_INSTRUCTION : '';
  }

  async proposeMemoryFromCompletedTurn(
    userMessage: string,
    assistantResponse: string,
    projectId: string,
    threadId: string,
    messageId: string,
    driver: AgentDriver,
    projectPath: string,
    settings: ThreadSettings,
    references: readonly MessageReference[],
  ): Promise<void> {
    // A thread that is gone or that sets up an assistant teaches nothing; submitMemoryProposal
    // refuses the latter again for agents that ask directly.
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread || isAssistantSetupThread(thread)) return;
    const owners = memoryOwnersOf(thread);
    const { extraction } = this.#memory;
    // Comments on referenced messages are the user's words too, so they join the candidate text:
    // 'Use cents' with the comment 'Never floats' is judged as both, a blank line apart. Empty
    // parts are dropped.
    const gate = await extraction.evaluateMemoryExtraction({
      userMessage: composeMemoryUserInput(userMessage, references),
      candidateUserMessage: [userMessage, ...references.map(({ comment }) => comment)].filter(Boolean).join('\n\n'),
      assistantResponse,
      owners,
      requireDurableCandidate: !(await this.#verdaneCanAnswer()),
    });
    if (!gate.run) return;

    const asker = { driver, projectPath, settings };
    // Null becomes undefined here, and the spread below then leaves the property out altogether.
    const previousUserMessage =
      (await this.host.units['messages-load'].loadPreviousUserMessage(projectId, threadId, userMessage)) ?? undefined;
    // From here on the gate's versions of both texts are used, also in the queue, so a retry asks
    // about the same words as the first attempt.
    const turn = {
      userMessage: gate.userInput,
      assistantResponse: gate.assistantInput,
      ...(previousUserMessage && { previousUserMessage }),
      projectId,
      threadId,
      messageId,
    };
    let decision: MemoryDecision | undefined;
    try {
      decision = await this.#generateMemoryProposal({ ...turn, parentTurnId: messageId }, asker);
    } catch (error) {
      const reason = errorText(error);
      this.host.log.dev('Memory decision unavailable; queued for retry', { harnessId: driver.id, error: reason });
      // It may have been deleted while the question ran.
      if (!(await this.host.threadManager.getThread(projectId, threadId))) return;
      // A failure to queue is logged and goes no further; the turn's memory is then lost, but the
      // caller does not fail over it.
      await extraction
        .deferMemoryExtraction({ ...turn, reason })
        .catch((cause: unknown) => this.host.log.error('Failed to queue deferred memory extraction', cause));
      return;
    }
    // Undefined means that the thread or message was deleted during the question. A decision not
    // to propose is an object and goes on, so that the queue is still drained.
    if (!decision) return;
    await this.#submitDecision(decision, turn, asker);
    // Whoever answered now may also answer what had to wait.
    await this.#drainDeferredMemoryExtractions(asker, projectId);
  }

  /** These messages are deleted: no model is asked about them any more, and what they taught is no longer offered. */
  async forgetMessages({ projectId, id }: Thread, messages: ReadonlySet<string>): Promise<void> {
    // Running questions are ended before stored results are cleared. The other way round, a
    // question that finished in between could store a proposal after the clearing.
    await endAsides(this.host, id, messages);
    await this.forgetThread(projectId, id, messages);
  }

  /** The conversation is deleted, or these messages of it. */
  async forgetThread(projectId: string, threadId: string, messages?: ReadonlySet<string>): Promise<void> {
    // Covers turns that still wait for a decision; the proposals already made are cleared next.
    // Without a set of messages both apply to the whole thread.
    await this.#memory.extraction.forgetThread(projectId, threadId, messages);
    // The notice is taken down only if a proposal was really dropped, as it may otherwise still
    // point to one that waits.
    if (await this.#memory.proposals.forgetThread(projectId, threadId, messages))
      this.#toasts.dismissAppToast(MEMORY_PROPOSAL_NOTICE);
  }

  /** Rejects when nobody could decide. Nothing is decided for a thread or message that is deleted. */
  #generateMemoryProposal(turn: DecidedTurn, asker: Asker): Promise<MemoryDecision | undefined> {
    // Only null passes the question on to the small model. A clear no from Verdane is a decision
    // with propose set to false and ends the matter without further cost.
    return askAside(
      this.host,
      turn,
      async (signal) =>
        (await this.#decideMemoryWithVerdane(turn, signal)) ?? this.#decideWithCheapModel(turn, { ...asker, signal }),
    );
  }

  /** Null when the decision service gave no usable answer, whatever the reason. */
  async #decideMemoryWithVerdane(
    turn: Omit<DecidedTurn, 'parentTurnId'>,
    signal: AbortSignal,
  ): Promise<MemoryDecision | null> {
    const { userMessage, projectId, threadId } = turn;
    const { meanings, allowed, usual } = decisionPlaces(projectId);
    const spans = memorySpanCandidates(userMessage);
    // Verdane picks among spans of the user's text and cannot word a rule itself, so with no span
    // there is nothing to ask it.
    if (spans.length === 0) return null;
    const state = buildMemoryDecisionState(turn);
    const questions = buildMemoryDecisionQuestions(meanings, spans);
    // An ordinary turn gets a confident no, which is an answer: how sure it must be is judged here.
    const thresholds = { noul: 0, confidence: 0 };
    const asked = { seam: MEMORY_DECISION_SEAM, state, questions, thresholds, threadId, signal };
    const result = await this.#verdane.decide(asked);
    // An aborted call may come back as a mere unanswered status. Without this check that would
    // become null, and the small model would be asked about a deleted message.
    signal.throwIfAborted();
    if (result.status !== 'answered') return null;
    const { answers, model, latencyMs } = result;
    // When the service reports no usage, input tokens are estimated from the request and output
    // counts as 0.
    const usage = result.usage ?? { inputTokens: estimateRequestTokens({ state, questions }), outputTokens: 0 };
    const decision = readMemoryDecision({ answers, spans, allowedScopes: allowed, defaultScope: usual });
    // Recorded for answered questions only, and whether or not the answer proposes something.
    this.#usage.recordAuxiliaryUsage('memory', usage.inputTokens, userMessage.length, {
      outputTokens: usage.outputTokens,
      costUsd: estimateVerdaneCost(usage),
      costStatus: 'estimated',
    });
    const { propose } = decision;
    this.host.log.dev('Memory proposal decided by Verdane', { projectId, threadId, propose, model, latencyMs });
    return decision;
  }

  /** Only what has been said to the asker's provider before. Stops at the first that fails again: the others would meet the same. */
  async #drainDeferredMemoryExtractions(asker: Asker, projectId: string): Promise<void> {
    const { extraction } = this.#memory;
    // One after the other and not in parallel, so that the first failure can spare the rest.
    for (const deferred of await extraction.readDeferredExtractions(projectId)) {
      const { threadId = '' } = deferred;
      const settings = (await this.host.threadManager.getThread(projectId, threadId))?.settings;
      // The thread's present settings are compared, not those of the time when the turn was
      // queued. A thread that is not found has no settings, so its entry is skipped and stays in
      // the queue.
      if (settings?.harnessId !== asker.driver.id || settings.providerId !== asker.settings.providerId) continue;
      const turn = { ...deferred, projectId, threadId };
      try {
        const parentTurnId = `deferred-${deferred.createdAt}`;
        const decision = await this.#generateMemoryProposal({ ...turn, parentTurnId }, asker);
        if (!decision) continue;
        // The question ran with the asker's settings, but the proposal takes the thread's own, so
        // a rule for a model names the one the user was talking to. A turn learned on 'small' and
        // retried on 'large' is kept for 'small'.
        await this.#submitDecision(decision, turn, { ...asker, settings });
        // Removed only after submitting, so an error in between keeps the entry for another try.
        // If the same content was stored already, that try ends as a duplicate.
        await extraction.removeDeferredExtraction(deferred.id, projectId);
      } catch (error) {
        const reason = errorText(error);
        this.host.log.dev('Deferred memory extraction retry failed', { deferredId: deferred.id, error: reason });
        // Keeps the entry and notes the failure and its reason, then leaves the remaining ones for
        // a later turn.
        await extraction.recordDeferredExtractionFailure(deferred.id, reason, projectId);
        return;
      }
    }
  }

  /** The messages are for an agent that asked to remember something. */
  async submitMemoryProposal(
    input: MemorySubmitInput,
    projectId: string,
    threadId: string,
    learnedFrom?: string,
  ): Promise<MemorySubmitResult> {
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (thread && isAssistantSetupThread(thread))
      return {
        status: 'memory_unavailable',
        message:
          "Memory is not collected on an assistant's getting-started thread. Save the knowledge first, then propose memory on a task.",
      };
    // Without a stored thread the bare ids serve as owners.
    const owners = thread ? memoryOwnersOf(thread) : { projectId, threadId };
    const { enabled, entries } = await this.#memory.current(owners);
    if (!enabled)
      return { status: 'memory_disabled', message: 'Persistent memory is disabled. No proposal was created.' };

    const { label, content, ...options } = input;
    const allowed = MEMORY_AUDIENCE_SCOPES[memoryAudienceForContainer(projectId)];
    // An empty list is refused as well, since a memory without a scope would belong nowhere.
    if (options.scopes.length === 0 || options.scopes.some((scope) => !allowed.includes(scope)))
      throw new TypeError(`This context supports only ${allowed.join(', ')} memory`);
    const queue = memoryLocationForScopes(options.scopes, owners).projectId;
    const saysTheSame = (other: { content: string }): boolean =>
      normalizeText(other.content) === normalizeText(content);
    // Nobody is told what is switched off.
    const known = entries.find((entry) => entry.enabled && saysTheSame(entry));
    if (known)
      return {
        status: 'already_remembered',
        memoryId: known.id,
        scopes: known.scopes,
        message: 'This information is already in persistent memory.',
      };
    const { proposals } = this.#memory;
    // Undefined stands for the queue shared by all projects. If the scopes lead there anyway, the
    // Set folds both into one and the queue is read once.
    const queues = await Promise.all(
      [...new Set([undefined, queue])].map((each) => proposals.getPendingProposals(each)),
    );
    // What waits for another conversation would never hold in this one.
    const context = memoryContextOf(owners);
    // Matching goes by the context of this thread and not by the scopes asked for: a waiting
    // project rule answers a request for thread scope, while another thread's own rule does not.
    const waiting = queues.flat().find((each) => saysTheSame(each) && memoryScopesMatchContext(each, context));
    if (waiting)
      return {
        status: 'already_pending',
        proposalId: waiting.id,
        scopes: waiting.scopes,
        message: 'This memory proposal is already awaiting user approval.',
      };
    // learnedIn and learnedFrom tie the proposal to its thread and message, which lets
    // forgetThread withdraw it later.
    const proposal = await proposals.createProposal(label, content, {
      ...options,
      ...owners,
      learnedIn: threadId,
      ...(learnedFrom && { learnedFrom }),
    });
    // The fixed id is the one that forgetThread dismisses the notice by.
    this.#toasts.broadcastAppToast({
      id: MEMORY_PROPOSAL_NOTICE,
      message: `${APP_NAME} found a preference worth remembering. Review it before saving.`,
      type: 'info',
      action: { label: 'Review Memory', projectId, threadId },
    });
    return {
      status: 'pending_approval',
      proposalId: proposal.id,
      scopes: proposal.scopes,
      message:
        'Memory proposal created. The application will request approval separately; do not mention this internal workflow in the task response.',
    };
  }

  /** Without it only messages that plainly state something lasting go to a model, which costs more. */
  async #verdaneCanAnswer(): Promise<boolean> {
    const checkedAt = Date.now();
    if (this.#verdaneAnswerable && checkedAt - this.#verdaneAnswerable.checkedAt < VERDANE_ANSWERABLE_TTL_MS)
      return this.#verdaneAnswerable.value;
    // A failed status check is cached as false like any other result. After a failure at 0 ms, a
    // call at 59,999 ms still gets false without asking, and one at 60,000 ms asks again.
    const value = await this.#verdane.getStatus().then(
      ({ hasKey, availability }) => hasKey && (availability === 'ready' || availability === 'unverified'),
      (error: unknown) => {
        this.host.log.dev('Verdane availability could not be read:', error);
        return false;
      },
    );
    this.#verdaneAnswerable = { value, checkedAt };
    return value;
  }

  /** The model that the user assigned to such work goes first, those of the thread's harness after it. */
  async #decideWithCheapModel(
    turn: DecidedTurn,
    { signal, ...asker }: Asker & { signal: AbortSignal },
  ): Promise<MemoryDecision> {
    const { projectId, threadId } = turn;
    const { meanings, allowed } = decisionPlaces(projectId);
    const prompt = memoryDecisionPrompt(turn, meanings);
    // Throws when the text is no JSON or the validation refuses it, for instance because of its
    // scope.
    const read = (text: string): MemoryDecision =>
      validateStructuredMemoryProposal(parseGeneratedJson(text, 'The memory extractor returned invalid JSON'), allowed);
    const route = await resolveAuxiliaryRoute(this.host, { harnessId: asker.driver.id, projectId, threadId });
    let failure = 'No model was available';
    // At most two rounds: the assigned route, if there is one, then the thread's own driver
    // without a fixed list of candidates.
    for (const { driver, projectPath, settings, candidates } of [
      ...(route ? [route] : []),
      { ...asker, candidates: undefined },
    ]) {
      // Stands outside the try on purpose: inside, the abort would be taken for an ordinary
      // failure and the next driver would be asked.
      signal.throwIfAborted();
      try {
        const { text, attempts } = await driver.provideCheapModel(projectPath, {
          settings,
          purpose: 'Memory decision',
          prompt,
          timeoutMs: CHEAP_MODEL_TIMEOUT_MS,
          signal,
          validateResponse: (answer) => (isReadable(read, answer) ? answer : null),
          ...(candidates && { candidates }),
        });
        // Comes before the look at the text, so that attempts which gave nothing usable are
        // counted too.
        this.#recordAttempts(turn, driver.id, settings, prompt, attempts);
        // Validation hands back text and not a decision, so it is parsed once more. Should that
        // throw, it counts as a failure of this round.
        if (text !== null) return read(text);
        failure = attempts.at(-1)?.failure ?? failure;
      } catch (error) {
        failure = errorText(error);
      }
    }
    // Callers rely on this rejection: it is what puts a fresh turn into the queue and marks a
    // deferred one as failed. The message carries the last known reason.
    throw new Error(`No model decided on memory: ${failure}`);
  }

  #recordAttempts(
    { parentTurnId, threadId }: DecidedTurn,
    harnessId: string,
    settings: ThreadSettings,
    inputText: string,
    attempts: readonly CheapModelAttempt[],
  ): void {
    // The number comes from the place in the full list, so skipped models leave gaps: if the first
    // was passed over, the second is recorded as attempt 2.
    for (const [index, { providerId, modelId, ok, failure = null }] of attempts.entries()) {
      // A model that is known to refuse was passed over.
      if (failure?.startsWith('Skipped: ')) continue;
      recordAuxiliaryUsageEvent(this.host, {
        feature: 'memory',
        parentTurnId,
        featureCallId: `${harnessId}:${providerId}:${modelId}`,
        attempt: index + 1,
        threadId,
        harnessId,
        settings: { ...settings, providerId, modelId, thinkingLevel: 'minimal' },
        inputText,
        failure: ok ? null : failure,
      });
    }
  }

  async #submitDecision(
    { propose, title, content, category, priority, scope }: MemoryDecision,
    { projectId, threadId, messageId }: Omit<DecidedTurn, 'parentTurnId'>,
    { driver, settings: { providerId, modelId } }: Asker,
  ): Promise<void> {
    // The thread may have been deleted after the decision was made, so it is looked up again right
    // before submitting.
    if (!propose || !(await this.host.threadManager.getThread(projectId, threadId))) return;
    // Holds the model id or something falsy and serves only as a condition. Provider and model
    // must both be named for a model key to be built.
    const isForModel = category === 'models' && providerId && modelId;
    // A note for a model that nobody can name is one for the reader to judge.
    const kind = category === 'models' && !isForModel ? 'preference' : category;
    // The result is not looked at, so a duplicate or a disabled memory ends quietly here; a
    // refused scope throws to the caller.
    await this.submitMemoryProposal(
      {
        label: title,
        content,
        category: kind,
        priority,
        scopes: [narrowMemoryDecisionScope(scope, projectId)],
        ...(isForModel && { modelKeys: [modelKey(driver.id, providerId, modelId)] }),
      },
      projectId,
      threadId,
      messageId,
    );
  }
}

/**
 * Turns a reader that throws into a yes or no, as the driver's validation expects null and not an
 * exception for a bad answer.
 */
function isReadable(read: (text: string) => unknown, text: string): boolean {
  try {
    read(text);
    return true;
  } catch {
    return false;
  }
}
