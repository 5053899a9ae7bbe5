/*
 * Asks cheap models to sum up one thread, account after account, until one returns text that isn't
 * blank. The thread's own settings supply harness and model unless an auxiliary route replaces
 * them, and the prompt is cut to the window of the model about to answer. A failed account leaves
 * its reason behind and the loop moves on; the last known reason ends up in
 * SearchSummaryUnavailableError. An abort is no such failure: it is thrown on and ends the loop.
 */
import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { CheapModelRequest, ModelCandidate } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import { resolveAuxiliaryRoute } from '../providers/assigned-route.ts';
import type { ChatEngine } from '../chat-engine.ts';

const TIMEOUT_MS = 45_000;
const OUTPUT_RESERVE_TOKENS = 4_096;
/**
 * The whole prompt budget when no window is known; the output reserve is not taken off it.
 */
const UNKNOWN_MODEL_INPUT_TOKENS = 1_024;

/** No account on this machine can write summaries now; later one may. */
export class SearchSummaryUnavailableError extends Error {
  override readonly name = 'SearchSummaryUnavailableError';
}

export interface SearchSummaryRequest {
  projectId: string;
  threadId: string;
  prompt: string;
  signal: AbortSignal;
  /** The prompt within so many tokens. */
  fitPrompt(prompt: string, availableInputTokens: number): string;
  /** The usable summary of a model's answer, or null. */
  validateSummary(text: string): string | null;
}

/** Has a cheap model sum up a thread for the search index. Every account that may serve the model is tried in turn. */
export async function summarizeSearchThread(host: ChatEngine, request: SearchSummaryRequest): Promise<string> {
  const { projectId, threadId, signal } = request;
  signal.throwIfAborted();
  const thread = await host.threadManager.getThreadViaWorker(projectId, threadId);
  const own = thread?.settings;
  // A plain Error, so a caller can tell missing settings from accounts that could not answer.
  if (!own) throw new Error('The thread model settings are unavailable for search summarization.');
  const route = await resolveAuxiliaryRoute(host, {
    harnessId: own.harnessId ?? DEFAULT_AGENT_ID,
    projectId,
    threadId,
  });
  const base = route?.settings ?? own;
  const harnessId = route?.harnessId ?? own.harnessId ?? DEFAULT_AGENT_ID;
  const accounts = await host.units['providers-accounts'].summaryAccountIds(
    harnessId,
    base.providerId ?? '',
    base.modelId ?? '',
    base.accountId,
  );

  let failure = '';
  // An empty account list still gives one round, with accountId undefined.
  for (const [index, accountId] of (accounts.length > 0 ? accounts : [undefined]).entries()) {
    signal.throwIfAborted();
    const settings: ThreadSettings = {
      ...base,
      accountId,
      thinkingLevel: 'minimal',
      permissionLevel: 'auto_review',
      assignmentMode: false,
      loopMode: false,
    };
    // The first account's driver knows its own cheapest models; the others must serve the thread's.
    const candidates = route?.candidates ?? (index === 0 ? undefined : selectedModel(settings));
    try {
      const driver = await host.units['providers-accounts'].driverForAccount(harnessId, accountId);
      const { projectPath } = route ?? (await host.units.turns.resolve(projectId, harnessId, threadId, accountId));
      const { text, attempts } = await driver.provideCheapModel(
        projectPath,
        cheapModelRequest(host, request, settings, candidates),
      );
      // The abort may come while the driver works; a late answer must not be returned then.
      signal.throwIfAborted();
      if (text?.trim()) return text;
      failure = attempts.at(-1)?.failure ?? failure;
    } catch (error) {
      // A call that failed because of the abort must not lead to a try with the next account.
      signal.throwIfAborted();
      failure = errorText(error);
    }
    host.log.dev('Search summary account could not answer; trying the next one', { harnessId, accountId, failure });
  }
  throw new SearchSummaryUnavailableError(
    ['No account could summarize this thread for search.', failure].filter(Boolean).join(' '),
  );
}

function cheapModelRequest(
  host: ChatEngine,
  { projectId, prompt, signal, fitPrompt, validateSummary }: SearchSummaryRequest,
  settings: ThreadSettings,
  candidates: ModelCandidate[] | undefined,
): CheapModelRequest {
  return {
    settings,
    purpose: 'Thread search summary',
    prompt,
    timeoutMs: TIMEOUT_MS,
    signal,
    validateResponse: validateSummary,
    ...(candidates && { candidates }),
    // Worked out per model, since candidates can differ in window. The smaller known window
    // counts: 8,192 and 6,000 leave 6,000 - 4,096 = 1,904 tokens for the prompt, and a window of
    // 3,000 leaves 0, not a negative number.
    preparePrompt: ({ providerId, modelId }) => {
      const isSelected = providerId === settings.providerId && modelId === settings.modelId;
      const windows = [
        host.units.transcripts.modelContextWindow(projectId, providerId, modelId),
        isSelected ? settings.contextWindow : undefined,
      ];
      const known = windows.filter((window) => window !== undefined);
      return fitPrompt(
        prompt,
        known.length === 0 ? UNKNOWN_MODEL_INPUT_TOKENS : Math.max(0, Math.min(...known) - OUTPUT_RESERVE_TOKENS),
      );
    },
  };
}

/**
 * An empty list is not the same as undefined: it is truthy, so cheapModelRequest still passes it
 * on as candidates, while undefined leaves the key out.
 */
function selectedModel({ providerId, modelId }: ThreadSettings): ModelCandidate[] {
  return providerId && modelId ? [{ providerId, modelId }] : [];
}
