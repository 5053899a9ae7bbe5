/*
 * Has a model title a thread and writes the run to the usage ledger. The thread is checked before
 * the model is asked and again before the answer is stored, and the question goes through
 * askAside, so that endAsides can abort it. An auxiliary route is tried first if there is one,
 * then the thread's own harness; both go through #runTitle, which records usage whether the run
 * answered or threw. Beside this, the class reports what the running turn has changed and holds
 * the transfer preflight in the engine state.
 */
import { estimateTextTokens } from '../../../../lib/conversation/prompt-budget.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { isAssistantSetupThread } from '../../../../lib/workspace/thread-roles.ts';
import type { TurnCheckpointSummary } from '../../../../lib/types/checkpoint.ts';
import type { AgentDriver, TitleAttempt } from '../../../../lib/types/driver.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import type { TransferPreflight } from '../../../../lib/types/thread-transfer.ts';
import type { UsageEvent } from '../../../../lib/types/usage.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { askAside } from './asides.ts';
import { shouldRequestModelTitle } from './auto-title.ts';
import { resolveAuxiliaryRoute } from '../providers/assigned-route.ts';
import type { AssignedRoute } from '../providers/assigned-route.ts';
import { EngineUnit } from '../engine-unit.ts';
import { activeTurnChangeSummary } from '../changes/live-changes.ts';
import { NO_COST } from '../events/usage-events.ts';

export interface TitleRequest {
  projectId: string;
  threadId: string;
  /** What the thread runs on. */
  harnessId: string;
  /**
   * Used for the thread's own harness only; an auxiliary run takes the settings of its route.
   */
  settings: ThreadSettings;
  /** The thread's first. */
  message: string;
  /**
   * Becomes part of the ledger ids, so the rows of one turn's title stay recognizable.
   */
  parentTurnId: string;
  parentSessionId?: string;
}

/** One title run as the ledger tells of it. */
export interface TitleRun {
  /**
   * Empty when the driver reported none for this run; the ledger then gets one row made from the
   * fields below.
   */
  attempts: readonly TitleAttempt[];
  /** Tells an auxiliary run from the thread's own that follows it. */
  idPrefix: '' | 'aux';
  harnessId: string;
  providerId?: string;
  modelId?: string;
  threadId: string;
  parentTurnId: string;
  /**
   * Both token counts are estimated from the text, and reach the ledger only when there are no
   * attempts.
   */
  inputTokens: number;
  outputTokens: number;
  success: boolean;
  failure: string | null;
}

/** The titles threads get by themselves, and their way from one instance to another. */
export class ChatEngineThreadsTitle extends EngineUnit {
  /** Runs beside the thread's first turn. What the user named a thread stays; never fails for a title that could not be made. */
  async autoTitleThread(request: TitleRequest): Promise<void> {
    const { projectId, threadId, harnessId, message } = request;
    const { log, threadManager } = this.host;
    const ids = { projectId, threadId, harnessId };
    try {
      if (!isOpenToTitles(await threadManager.getThread(projectId, threadId))) return;
      if (!shouldRequestModelTitle(message)) {
        log.dev('Thread auto-title skipped: first message is already short enough', ids);
        return;
      }
      log.dev('Thread auto-title generation started', ids);
      // The request names no message, so this aside is about the whole thread. An abort makes the
      // answer undefined instead of an error.
      const title = await askAside(this.host, request, (signal) => this.#generateTitle(request, signal));
      if (!title) {
        log.dev('Thread auto-title generation returned no usable title', ids);
        return;
      }
      // The model may have taken a while: a thread that was named by hand or removed meanwhile
      // must not get the generated title.
      if (!isOpenToTitles(await threadManager.getThread(projectId, threadId))) return;
      // With 'auto' the thread stays open to titles; only 'manual' closes it.
      await threadManager.updateThread(projectId, threadId, { title, titleSource: 'auto' });
      log.dev('Thread auto-title generation applied', ids);
    } catch (error) {
      log.dev('Thread auto-title generation failed; keeping the fallback title', { ...ids, error: errorText(error) });
    }
  }

  /** The model assigned to such work goes first, the thread's own harness after it. */
  async #generateTitle(request: TitleRequest, signal: AbortSignal): Promise<string | null> {
    const { projectId, threadId, harnessId, settings, message, parentTurnId, parentSessionId } = request;
    const route = await resolveAuxiliaryRoute(this.host, { harnessId, projectId, threadId });
    const auxiliaryTitle = route && (await this.#titleOnAuxiliaryRoute(route, request, signal));
    if (auxiliaryTitle) return auxiliaryTitle;
    // An abort during the auxiliary run comes back from there as null, like any other failure.
    // Without this check the thread's own harness would be asked next for a title that nobody
    // wants.
    signal.throwIfAborted();
    const { driver, projectPath } = await this.host.units.turns.resolve(
      projectId,
      harnessId,
      threadId,
      settings.accountId,
    );
    const { providerId, modelId } = settings;
    return this.#runTitle(
      driver,
      message,
      { idPrefix: '', harnessId, providerId, modelId, threadId, parentTurnId },
      () =>
        driver.generateTitle(projectPath, {
          settings,
          message,
          signal,
          ...(parentSessionId !== undefined && { parentSessionId }),
        }),
    );
  }

  /**
   * Turns every failure into null, which sends the caller on to the thread's own harness. The
   * failed run has its ledger rows by then, as #runTitle records before it rethrows.
   */
  async #titleOnAuxiliaryRoute(
    route: AssignedRoute,
    { message, threadId, parentTurnId }: TitleRequest,
    signal: AbortSignal,
  ): Promise<string | null> {
    const { driver, projectPath, settings, candidates, harnessId, providerId, modelId } = route;
    try {
      // The await matters: a promise returned without it would reject outside this try, and the
      // fallback would be lost.
      return await this.#runTitle(
        driver,
        message,
        { idPrefix: 'aux', harnessId, providerId, modelId, threadId, parentTurnId },
        () => driver.generateTitle(projectPath, { settings, message, candidates, signal }),
      );
    } catch (error) {
      this.host.log.dev('Auxiliary agent could not title the thread; using the thread model:', {
        harnessId,
        modelId,
        error: errorText(error),
      });
      return null;
    }
  }

  /** One row for each model that was tried; the ids are stable, so none is counted twice. */
  #recordTitleAttemptRows(run: TitleRun): void {
    const { usageRepo } = this.host.state;
    // The empty prefix is filtered out. For turn t1 an auxiliary run gets title:t1:aux and the
    // thread's own run title:t1, so the two never share a row; a second attempt of the auxiliary
    // run is title:t1:aux:2.
    const id = ['title', run.parentTurnId, run.idPrefix].filter(Boolean).join(':');
    const shared = {
      threadId: run.threadId,
      parentTurnId: run.parentTurnId,
      feature: 'title',
      harnessId: run.harnessId,
      thinkingLevel: 'minimal',
      utilityId: null,
      toolFeeUsd: null,
      createdAt: Date.now(),
    } as const;
    for (const attempt of run.attempts)
      usageRepo.recordEvent({ ...shared, ...attemptFields(attempt), id: `${id}:${attempt.attempt}` });
    // Without attempts the run still leaves one row, under the id without a number, with estimated
    // tokens and no cost.
    if (run.attempts.length > 0) return;
    usageRepo.recordEvent({
      ...shared,
      ...NO_COST,
      id,
      featureCallId: 'auto-title',
      attempt: 1,
      providerId: run.providerId ?? null,
      modelId: run.modelId ?? null,
      rawProviderUsage: {},
      rawTotal: null,
      totalSemantics: 'unavailable',
      tokens: {
        uncachedInput: run.inputTokens,
        cachedInput: null,
        cacheWrite: null,
        output: run.outputTokens,
        reasoning: null,
      },
      success: run.success,
      retryCause: run.failure,
      durationMs: 0,
    });
  }

  /** What the thread's running turn has changed so far. */
  async activeTurnChangeSummary(projectId: string, threadId: string): Promise<TurnCheckpointSummary | null> {
    return activeTurnChangeSummary(
      this.host,
      validateEntityId(projectId, 'Project ID'),
      validateEntityId(threadId, 'Thread ID'),
    );
  }

  /** Answers how to take it away again; a later one stays. */
  attachThreadTransferPreflight(preflight: TransferPreflight): () => void {
    const { state } = this.host;
    state.threadTransferPreflight = preflight;
    return () => {
      // Compared by identity: if another preflight was attached since, a late call of this
      // function leaves that one in place.
      if (state.threadTransferPreflight === preflight) state.threadTransferPreflight = null;
    };
  }

  async #runTitle(
    driver: AgentDriver,
    message: string,
    run: Pick<TitleRun, 'idPrefix' | 'harnessId' | 'providerId' | 'modelId' | 'threadId' | 'parentTurnId'>,
    generate: () => Promise<string | null>,
  ): Promise<string | null> {
    // Taken before the run, to tell by identity afterwards whether the driver has set a new list.
    const earlierAttempts = driver.lastTitleAttempts;
    let title: string | null = null;
    let failure: string | null = null;
    try {
      title = await generate();
      // On the thread's own harness an empty answer is recorded as unsuccessful, but without a
      // failure text.
      if (!title && run.idPrefix === 'aux') failure = 'No usable title produced';
      return title;
    } catch (error) {
      failure = errorText(error);
      throw error;
    } finally {
      // A run without a title counts as an empty answer here, so the message is still accounted
      // for after an error.
      const [inputTokens, outputTokens] = [estimateTextTokens(message), estimateTextTokens(title ?? '')];
      this.host.state.memoryService?.recordAuxiliaryUsage('title', inputTokens, message.length, {
        outputTokens,
        costStatus: 'unavailable',
      });
      // A run that failed early leaves the attempts of the one before it.
      const attempts = driver.lastTitleAttempts === earlierAttempts ? [] : (driver.lastTitleAttempts ?? []);
      this.#recordTitleAttemptRows({
        ...run,
        attempts,
        inputTokens,
        outputTokens,
        success: Boolean(title) && failure === null,
        failure,
      });
    }
  }
}

function attemptFields({
  attempt,
  providerId,
  modelId,
  success,
  fallbackReason,
  usage,
}: TitleAttempt): Pick<
  UsageEvent,
  | 'attempt'
  | 'providerId'
  | 'modelId'
  | 'featureCallId'
  | 'rawProviderUsage'
  | 'tokens'
  | 'rawTotal'
  | 'totalSemantics'
  | 'success'
  | 'retryCause'
  | 'durationMs'
  | 'costStatus'
  | 'costUsd'
  | 'pricingProvenance'
> {
  // An attempt without usage gets null token counts, a duration of 0 and no cost.
  const { tokens, cost, costProvenance, durationMs = 0 } = usage ?? {};
  // The input total includes what was read from the cache, so that part is taken off: input 1200
  // with cacheRead 1000 gives 200 uncached and 1000 cached. A cost of 0 counts as known, provided
  // its provenance is there too.
  return {
    attempt,
    providerId,
    modelId,
    featureCallId: `auto-title:${providerId}:${modelId}`,
    rawProviderUsage: { ...tokens },
    tokens: {
      uncachedInput: tokens ? tokens.input - tokens.cacheRead : null,
      cachedInput: tokens?.cacheRead ?? null,
      cacheWrite: tokens?.cacheWrite ?? null,
      output: tokens?.output ?? null,
      reasoning: tokens?.reasoning ?? null,
    },
    rawTotal: tokens?.total ?? null,
    totalSemantics: tokens ? 'provider_defined' : 'unavailable',
    success,
    retryCause: fallbackReason,
    durationMs,
    ...(cost !== undefined && costProvenance
      ? { costStatus: 'known', costUsd: cost, pricingProvenance: costProvenance }
      : NO_COST),
  };
}

/**
 * Also false for a thread that no longer exists, so callers can pass on what getThread answers as
 * it is.
 */
function isOpenToTitles(thread: Thread | undefined): thread is Thread {
  return thread !== undefined && thread.titleSource !== 'manual' && !isAssistantSetupThread(thread);
}
