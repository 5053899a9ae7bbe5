/*
 * Limits how often and with how much text a model is asked to extract memories, and queues the
 * turns for which none could be asked. An evaluation passes through the memory switch, the
 * candidate check, the debounce, the hourly window and the token budget, and the first that
 * refuses names the reason. Debounce times and windows live in the memory of this process, while
 * deferred turns go through queues kept per project. Deferred items leave by success, by too many
 * failures, by age, by overflow or with their conversation.
 */
import { estimateTextTokens } from '../../lib/conversation/prompt-budget.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { MemoryEntry, MemoryOwners } from '../../lib/types/memory.ts';
import { isRecord } from '../../lib/validation.ts';
import type { Log } from '../base/logger.ts';
import {
  detectMemoryCandidates,
  isBareFeatureRequest,
  isTrivialUserTurn,
  MAX_USER_CANDIDATE_CHARACTERS,
  type MemoryCandidate,
} from './memory-candidates.ts';
import type { MemoryStorage } from './memory-files.ts';
import { MemoryQueues } from './memory-queues.ts';
import { newMemoryId, normalizeText } from './memory-text.ts';

const MINUTE = 60_000;
/**
 * Turns the tokens left over into a length for cutting the response.
 */
const CHARACTERS_PER_TOKEN = 4;
const MAX_REASON_LENGTH = 200;

export const MEMORY_EXTRACTION_LIMITS = {
  cheapModelTokenBudget: 2_000,
  debounceMs: 15_000,
  maxExtractionsPerWindow: 12,
  extractionWindowMs: 60 * MINUTE,
  maxUserCandidateCharacters: MAX_USER_CANDIDATE_CHARACTERS,
  maxAssistantCandidateCharacters: 4_000,
  maxPreviousUserCharacters: 2_000,
};

const MEMORY_DEFERRED_EXTRACTION_LIMITS = { expiryMs: 3 * 24 * 60 * MINUTE, maxEntries: 20, maxAttempts: 3 };

export interface MemoryExtractionInput {
  /** What the model would read. */
  userMessage: string;
  /** What is searched for something lasting, when that is less. */
  candidateUserMessage?: string;
  assistantResponse: string;
  /** Where the turn ran. */
  owners: MemoryOwners;
  /** False leaves it to the model whether something is meant to last. */
  requireDurableCandidate?: boolean;
  now?: number;
}

export interface MemoryExtractionDecision {
  /**
   * When false, both inputs are empty and the token count is zero, but candidates may still be
   * filled.
   */
  run: boolean;
  candidates: MemoryCandidate[];
  /**
   * "none" goes with a run. "debounced" covers both a turn that comes too soon and a full window.
   */
  reason: 'none' | 'no-candidate' | 'debounced' | 'over-budget';
  userInput: string;
  assistantInput: string;
  inputTokens: number;
}

/** What could not be decided, since no model answered. */
export interface DeferredMemoryExtraction {
  id: string;
  projectId?: string;
  threadId?: string;
  /** The user's. */
  messageId?: string;
  userMessage: string;
  assistantResponse: string;
  previousUserMessage?: string;
  reason: string;
  createdAt: number;
  attempts: number;
  lastError?: string;
  lastAttemptAt?: number;
}

type DeferredInput = Pick<
  DeferredMemoryExtraction,
  'userMessage' | 'assistantResponse' | 'previousUserMessage' | 'reason' | 'projectId' | 'threadId' | 'messageId'
>;

type ReadMemory = (owners: MemoryOwners) => Promise<{ enabled: boolean; entries: readonly MemoryEntry[] }>;

/** Decides which turns are worth a model's look, and keeps the cases of which no model could be asked. */
export class MemoryExtraction {
  readonly #readMemory: ReadMemory;
  readonly #queues: MemoryQueues<DeferredMemoryExtraction>;
  /** By project and thread. */
  readonly #lastExtractionAt = new Map<string, number>();
  /**
   * Forgetting a thread clears its last time but not its window, so deleting messages does not
   * refill the allowance.
   */
  readonly #windows = new Map<string, { startedAt: number; count: number }>();

  constructor(storage: MemoryStorage, readMemory: ReadMemory, log: Log) {
    this.#readMemory = readMemory;
    // Stored items that fail the shape check are mapped to undefined instead of being passed on as
    // they are.
    this.#queues = new MemoryQueues(
      storage,
      'memory-deferred.json',
      (stored) => (isDeferred(stored) ? stored : undefined),
      log,
    );
  }

  async evaluateMemoryExtraction(input: MemoryExtractionInput): Promise<MemoryExtractionDecision> {
    const { userMessage, owners, requireDurableCandidate = true, now = Date.now() } = input;
    const { candidateUserMessage = userMessage } = input;
    const memory = await this.#readMemory(owners);
    // Memory that is switched off is reported like a turn without a candidate, and nothing is
    // detected.
    if (!memory.enabled) return skipped('no-candidate', []);
    const candidates = detectMemoryCandidates({
      userMessage: candidateUserMessage,
      existingEntries: memory.entries,
      projectId: owners.projectId,
    });
    // When the model is to judge, a missing candidate does not stop the turn; only trivial turns
    // and bare feature requests are left out.
    const isWorthAsking = requireDurableCandidate
      ? candidates.length > 0
      : !isTrivialUserTurn(candidateUserMessage) && !isBareFeatureRequest(candidateUserMessage);
    if (!isWorthAsking) return skipped('no-candidate', candidates);

    // Nothing is awaited from here to the recording of the run, so two overlapping turns of one
    // thread cannot both pass the debounce.
    const limits = readMemoryExtractionLimits();
    const context = contextOf(owners);
    const last = this.#lastExtractionAt.get(context);
    if (last !== undefined && now - last < limits.debounceMs) return skipped('debounced', candidates);
    let window = this.#windows.get(context);
    // The window is fixed, not sliding. With the default of 12, runs used up within the first half
    // hour block the thread until 60 minutes after the window's start.
    if (!window || now - window.startedAt >= limits.extractionWindowMs) window = { startedAt: now, count: 0 };
    this.#windows.set(context, window);
    if (window.count >= limits.maxExtractionsPerWindow) return skipped('debounced', candidates);

    const userInput = cutText(userMessage, limits.maxUserCandidateCharacters);
    const userTokens = estimateTextTokens(userInput);
    // The user's words have priority: if they alone exceed the budget the turn is skipped, not cut
    // down further.
    if (userTokens > limits.cheapModelTokenBudget) return skipped('over-budget', candidates);
    // With the default 2,000 tokens, a message of 1,500 leaves room for 2,000 characters of the
    // response; one of 500 would leave 6,000, which the fixed limit cuts to 4,000.
    const room = (limits.cheapModelTokenBudget - userTokens) * CHARACTERS_PER_TOKEN;
    const assistantInput = cutText(input.assistantResponse, Math.min(limits.maxAssistantCandidateCharacters, room));
    // Recorded only once the turn is cleared to run, so refused turns neither restart the debounce
    // nor use up the window.
    this.#lastExtractionAt.set(context, now);
    window.count += 1;
    const inputTokens = userTokens + estimateTextTokens(assistantInput);
    return { run: true, candidates, reason: 'none', userInput, assistantInput, inputTokens };
  }

  /** The same message waits only once. */
  async deferMemoryExtraction({ reason, previousUserMessage, ...input }: DeferredInput): Promise<void> {
    const text = normalizeText(input.userMessage);
    await this.#queues.of(input.projectId).update((queue) => {
      // Compares the user's text alone, across the threads of the project. The item already
      // waiting keeps its own response, reason and age.
      if (queue.some(({ userMessage }) => normalizeText(userMessage) === text)) return undefined;
      const now = Date.now();
      const item: DeferredMemoryExtraction = {
        id: newMemoryId('deferred', text, now, queue),
        ...input,
        ...(previousUserMessage && {
          previousUserMessage: cutText(previousUserMessage, MEMORY_EXTRACTION_LIMITS.maxPreviousUserCharacters),
        }),
        reason: cutText(reason, MAX_REASON_LENGTH),
        createdAt: now,
        attempts: 0,
      };
      // The new item goes last, so the slice drops the oldest: a 21st item pushes out the first.
      return [...queue, item]
        .filter(({ createdAt }) => now - createdAt < MEMORY_DEFERRED_EXTRACTION_LIMITS.expiryMs)
        .slice(-MEMORY_DEFERRED_EXTRACTION_LIMITS.maxEntries);
    });
  }

  /** Those that may still be tried, the oldest first. */
  async readDeferredExtractions(projectId?: string): Promise<DeferredMemoryExtraction[]> {
    const now = Date.now();
    const { expiryMs, maxAttempts } = MEMORY_DEFERRED_EXTRACTION_LIMITS;
    const isLive = ({ createdAt, attempts }: DeferredMemoryExtraction): boolean =>
      now - createdAt < expiryMs && attempts < maxAttempts;
    const queue = this.#queues.of(projectId);
    const items = await queue.read();
    // Writes only if something has to go. The filter runs again on the queue handed to the update,
    // which may have changed since the read.
    return items.every(isLive) ? items : queue.update((stored) => stored.filter(isLive));
  }

  /** Gives a case up after its last attempt. */
  async recordDeferredExtractionFailure(id: string, error: string, projectId?: string): Promise<void> {
    await this.#queues.of(projectId).update((queue) => {
      // The item may have been removed in the meantime; a late failure then changes nothing.
      if (!queue.some((item) => item.id === id)) return undefined;
      return queue.flatMap((item) => {
        if (item.id !== id) return [item];
        const attempts = item.attempts + 1;
        // With a limit of 3, attempts go from 0 to 1 to 2, and the third failure drops the item
        // instead of storing a 3.
        if (attempts >= MEMORY_DEFERRED_EXTRACTION_LIMITS.maxAttempts) return [];
        return [{ ...item, attempts, lastError: cutText(error, MAX_REASON_LENGTH), lastAttemptAt: Date.now() }];
      });
    });
  }

  /** Its conversation is deleted, or these messages of it. */
  async forgetThread(projectId: string, threadId: string, messages?: ReadonlySet<string>): Promise<void> {
    // What is written in their place is looked at however soon it comes.
    this.#lastExtractionAt.delete(contextOf({ projectId, threadId }));
    const queue = this.#queues.of(projectId);
    // Without a set of messages, whatever belongs to the thread goes; with one, only items whose
    // message is in it.
    const isKept = (item: DeferredMemoryExtraction): boolean =>
      item.threadId !== threadId || (messages !== undefined && !messages.has(item.messageId ?? ''));
    // Reads first, so that deleting a thread with nothing waiting causes no update.
    if (!(await queue.read()).every(isKept)) await queue.update((stored) => stored.filter(isKept));
  }

  async removeDeferredExtraction(id: string, projectId?: string): Promise<void> {
    await this.#queues
      .of(projectId)
      .update((queue) => (queue.some((item) => item.id === id) ? queue.filter((item) => item.id !== id) : undefined));
  }
}

/** Read at each use, so that a launch can be tuned without a build. */
export function readMemoryExtractionLimits(
  environment: NodeJS.ProcessEnv = process.env,
): typeof MEMORY_EXTRACTION_LIMITS {
  const given = (name: string, otherwise: number): number => {
    const text = environment[name] ?? '';
    // Accepts plain digits above zero. "0", "-5", "1.5" and "1e3" all leave the default in place.
    return /^\d+$/.test(text) && Number(text) > 0 ? Number(text) : otherwise;
  };
  const { cheapModelTokenBudget, debounceMs, maxExtractionsPerWindow } = MEMORY_EXTRACTION_LIMITS;
  return {
    ...MEMORY_EXTRACTION_LIMITS,
    cheapModelTokenBudget: given('RERORUV_MEMORY_TOKEN_BUDGET', cheapModelTokenBudget),
    debounceMs: given('RERORUV_MEMORY_DEBOUNCE_MS', debounceMs),
    maxExtractionsPerWindow: given('RERORUV_MEMORY_MAX_PER_WINDOW', maxExtractionsPerWindow),
  };
}

/**
 * A missing id becomes an empty part, so turns without a thread share one debounce and one window
 * per project.
 */
const contextOf = ({ projectId = '', threadId = '' }: MemoryOwners): string => `${projectId}:${threadId}`;

function skipped(reason: MemoryExtractionDecision['reason'], candidates: MemoryCandidate[]): MemoryExtractionDecision {
  return { run: false, candidates, reason, userInput: '', assistantInput: '', inputTokens: 0 };
}

function isDeferred(value: unknown): value is DeferredMemoryExtraction {
  if (!isRecord(value)) return false;
  // Covers the fields that the queue logic relies on; the optional ones are not checked.
  const texts = ['id', 'userMessage', 'assistantResponse'].every((key) => typeof value[key] === 'string');
  return texts && typeof value['createdAt'] === 'number' && typeof value['attempts'] === 'number';
}
