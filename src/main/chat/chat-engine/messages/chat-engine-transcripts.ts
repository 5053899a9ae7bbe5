import { computePromptBudget } from '../../../../lib/conversation/prompt-budget.ts';
import { lastContextUsed } from '../../../../lib/conversation/turn-usage.ts';
import type { CatalogModel } from '../../../../lib/types/provider-catalog.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { finishCheckpoint } from '../changes/checkpoint-finish.ts';
import { EngineUnit } from '../engine-unit.ts';
import { buildHistoryRecap } from '../prompts/history-recap-builder.ts';

/** What a harness is told of an earlier conversation, and the end of a turn's checkpoint. */
export class ChatEngineTranscripts extends EngineUnit {
  /** Empty when the harness needs none. */
  buildHistoryRecap(
    projectId: string,
    threadId: string,
    driverId: string,
    maxInputTokens?: number,
    currentMessageId?: string,
  ): Promise<string> {
    return buildHistoryRecap(this.host, projectId, threadId, driverId, maxInputTokens, currentMessageId);
  }

  /** Never rejects; a checkpoint that could not be finished stays open. */
  finishCheckpoint(
    sessionId: string,
    record: SessionRecord | undefined,
    status: 'completed' | 'failed',
    failure?: string,
  ): Promise<void> {
    return finishCheckpoint(this.host, sessionId, record, status, failure);
  }

  /** In tokens; nothing for a model that no catalog lists. */
  modelContextWindow(projectId: string, providerId?: string, modelId?: string): number | undefined {
    return this.#catalogModel(projectId, providerId, modelId)?.contextWindow;
  }

  /** What a prompt for the model may hold, in tokens. The user may have chosen another window than the catalog's. */
  selectedModelInputBudget(projectId: string, providerId?: string, modelId?: string, chosenWindow?: number): number {
    const { contextWindow: listedWindow = 0, maxOutputTokens } =
      this.#catalogModel(projectId, providerId, modelId) ?? {};
    const contextWindow = chosenWindow ?? listedWindow;
    // Some catalogs give the whole window as a model's output.
    const outputTokens =
      maxOutputTokens !== undefined && maxOutputTokens < contextWindow / 2 ? maxOutputTokens : undefined;
    return computePromptBudget({ contextWindow, outputTokens }).availableInputTokens;
  }

  /** As last known of the thread's work with this provider, in tokens. Never rejects. */
  async lastSessionContextUsed(
    projectId: string,
    threadId: string,
    harnessId: string,
    providerId: string,
  ): Promise<number | undefined> {
    const { threadManager } = this.host;
    const usage = (await threadManager.getThread(projectId, threadId).catch(() => undefined))?.contextUsage;
    if (usage?.harnessId === harnessId && usage.providerId === providerId && usage.contextUsed)
      return usage.contextUsed;
    const messages = await threadManager.loadMessageRecords(projectId, threadId).catch(() => []);
    return lastContextUsed(
      messages.filter(
        (message) =>
          message.role === 'assistant' &&
          (message.harnessId ?? harnessId) === harnessId &&
          (message.providerId ?? providerId) === providerId,
      ),
    );
  }

  #catalogModel(
    projectId: string,
    providerId: string | undefined,
    modelId: string | undefined,
  ): CatalogModel | undefined {
    if (!providerId || !modelId) return undefined;
    const models = (this.host.state.providerCache.get(projectId) ?? []).flatMap((catalog) => catalog.models);
    return models.find((model) => model.providerId === providerId && model.id === modelId);
  }
}
