import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import { isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import type { AgentDriver, ModelCandidate } from '../../../../lib/types/driver.ts';
import type { ThreadSettings } from '../../../../lib/types/thread.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { AppToasts } from '../../../system/app-toasts.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { clearCompletionWaiter, SummaryFailedError } from '../turns/completion-waiters.ts';
import { recallReturn } from '../threads/thread-session.ts';
import type { TurnRuntime } from '../threads/thread-session.ts';
import { resolveThreadPlan } from '../threads/thread-paths.ts';
import { waitForSessionCompletion } from './session-completion.ts';
import { sessionRuntime } from './session-registry.ts';
import { publishWorkingNote, setSessionStatus } from './shown-status.ts';
import { probeNativeHistory } from '../prompts/history-recap-builder.ts';
import { recordSettledTurn } from '../utilities/tool-usage.ts';

/** A model reads its whole context before it says a word of the summary. */
const COMPACTION_SILENCE_MS = 600_000;
const SWITCH_THRESHOLD = 0.8;
const RECENT_MESSAGES = 100;
const NOTE = 'Summarising the conversation for the agent';

export type CompactionDecision = { shouldCompact: false } | { shouldCompact: true; reason: string };

/** Without both figures nobody can say whether the conversation fits the new model. */
export function decideModelSwitchCompaction(contextWindow?: number, contextUsed?: number): CompactionDecision {
  if (!isAmount(contextWindow) || !isAmount(contextUsed) || contextUsed < Math.round(contextWindow * SWITCH_THRESHOLD))
    return { shouldCompact: false };
  return {
    shouldCompact: true,
    reason: `native usage (${contextUsed} tokens) fills >=80% of the new model's ${contextWindow}-token window`,
  };
}

function isAmount(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0;
}

/** The user asks for it. */
export async function compactSession(host: ChatEngine, projectId: string, threadId: string): Promise<void> {
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread?.sessionId) throw new Error('No active session for this thread');
  const { sessionId, settings } = thread;
  const running = host.state.activeCompactions.get(sessionId);
  if (running) return running;
  if (!settings) throw new Error('Select a model before compacting this thread');
  const { harnessId, accountId } = sessionRuntime(host, thread, sessionId);
  const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
  if (!canCompact(driver)) throw new Error(`${driver.name} does not support manual compaction`);
  // It may only have been made ready for the next turn. Its summary would stand for what others have done since.
  await recallReturn(host, threadId, sessionId, { driver, driverId: harnessId, projectPath });
  const isBehind = host.state.parkedSessionReplay.has(sessionId);
  if (isBehind || (await probeNativeHistory(host, driver, projectPath, sessionId)) === false)
    throw new Error(
      `Nothing was summarised: ${driver.name} hears the newest messages only together with your next one.`,
    );
  const recent = async () =>
    (await host.threadManager.loadMessagePage(projectId, threadId, undefined, RECENT_MESSAGES)).messages;
  const known = new Set((await recent()).map(({ id }) => id));
  // The summary, or why there is none, stands in the conversation like any other message, and was paid like one.
  const keep = async () => {
    await host.units.turns.keepSaidBetweenTurns(sessionId);
    const added = (await recent()).filter(({ id }) => !known.has(id));
    recordSettledTurn(host, { sessionId, threadId }, thread, undefined, added);
  };
  // The models of the agent that was chosen for the next turn are unknown to this one.
  const isChosen = (settings.harnessId ?? DEFAULT_AGENT_ID) === harnessId;
  const model = (isChosen ? settings : settingsOfTurn(thread)) ?? settings;
  await whileCompacting(host, sessionId, async () => {
    try {
      await compact(host, driver, projectPath, sessionId, model);
    } catch (error) {
      // A turn for whose sake it was refused has its own end.
      if (!isThreadBusyStatus(thread.status) && !host.sessionRegistry.get(sessionId)?.activeTurnId) await keep();
      throw error;
    }
    await keep();
  });
}

/** Before a session goes on with a model whose window the conversation would fill. Never rejects: the turn then goes on without it. */
export async function maybeAutoCompactOnModelSwitch(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  sessionId: string,
  { driver, projectPath }: Pick<TurnRuntime, 'driver' | 'projectPath'>,
  settings: ThreadSettings,
): Promise<void> {
  const { state, units, sessionStatuses, log } = host;
  const { providerId, modelId } = settings;
  const status = sessionStatuses.get(sessionId)?.state;
  if (!canCompact(driver) || state.activeCompactions.has(sessionId) || status === 'working' || status === 'waiting')
    return;
  const previous = await lastSessionModel(host, projectId, threadId, sessionId, driver.id);
  if (!previous || (previous.providerId === providerId && previous.modelId === modelId)) return;
  const contextWindow = units.transcripts.modelContextWindow(projectId, providerId, modelId);
  if (contextWindow === undefined) return;
  const contextUsed = await units.transcripts.lastSessionContextUsed(
    projectId,
    threadId,
    driver.id,
    previous.providerId,
  );
  const decision = decideModelSwitchCompaction(contextWindow, contextUsed);
  // What the thread said elsewhere is not in a session that has only begun.
  if (!decision.shouldCompact || (await probeNativeHistory(host, driver, projectPath, sessionId)) === false) return;

  const ids = { projectId, threadId, sessionId };
  try {
    await whileCompacting(host, sessionId, () => compact(host, driver, projectPath, sessionId, settings));
    const message = `Auto-compacted the thread's context before switching to ${modelId}.`;
    new AppToasts(state.windows).broadcastAppToast({ type: 'info', message });
    log.dev('Auto-compacted native session on model switch', {
      ...ids,
      from: `${previous.providerId}/${previous.modelId}`,
      to: `${providerId}/${modelId}`,
      contextUsed,
      contextWindow,
      reason: decision.reason,
    });
  } catch (error) {
    log.error('Auto-compaction on model switch failed (resuming without it):', {
      ...ids,
      error: errorText(error),
    });
  }
}

/** The model of the session's last turn. After a restart, or a time with others, the stored conversation tells it. */
async function lastSessionModel(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  sessionId: string,
  harnessId: string,
): Promise<ModelCandidate | null> {
  const { sessionModelIds } = host.state;
  const { providerId, modelId } = sessionModelIds.get(sessionId) ?? {};
  if (providerId && modelId) return { providerId, modelId };
  const recent = await host.threadManager
    .loadMessagePage(projectId, threadId, undefined, RECENT_MESSAGES)
    .catch(() => undefined);
  const answer = recent?.messages.findLast(
    (message) =>
      message.role === 'assistant' &&
      (message.harnessId ?? harnessId) === harnessId &&
      message.providerId &&
      message.modelId,
  );
  if (!answer?.providerId || !answer.modelId) return null;
  const model = { providerId: answer.providerId, modelId: answer.modelId };
  sessionModelIds.set(sessionId, model);
  return model;
}

/** What a driver builds a context from when the conversation can no longer be summarised. Never rejects. */
export async function publishCompactionFallback(
  host: ChatEngine,
  threadId: string,
  sessionId: string,
  { driver, projectPath }: Pick<TurnRuntime, 'driver' | 'projectPath'>,
): Promise<void> {
  if (!driver.publishCompactionContext) return;
  try {
    await driver.publishCompactionContext(projectPath, sessionId, await resolveThreadPlan(host, projectPath, threadId));
  } catch (error) {
    host.log.dev('Compaction fallback context publish failed:', error);
  }
}

type CompactingDriver = AgentDriver & Required<Pick<AgentDriver, 'compactSession'>>;

function canCompact(driver: AgentDriver): driver is CompactingDriver {
  return driver.capabilities.compaction === true && driver.compactSession !== undefined;
}

/** The session's next turn waits for it. */
function whileCompacting(host: ChatEngine, sessionId: string, run: () => Promise<void>): Promise<void> {
  const { activeCompactions } = host.state;
  const running = Promise.resolve()
    .then(run)
    .finally(() => activeCompactions.delete(sessionId));
  activeCompactions.set(sessionId, running);
  return running;
}

/** Drivers may answer as soon as their harness has begun, and the next prompt would cut it off. */
async function compact(
  host: ChatEngine,
  driver: CompactingDriver,
  projectPath: string,
  sessionId: string,
  settings: ThreadSettings,
): Promise<void> {
  publishWorkingNote(host, sessionId, NOTE);
  const ended = waitForSessionCompletion(host, sessionId, { timeoutMs: COMPACTION_SILENCE_MS, label: 'Compaction' });
  let failure: SummaryFailedError | undefined;
  ended.catch((error: unknown) => {
    if (error instanceof SummaryFailedError) failure = error;
  });
  try {
    await driver.compactSession(projectPath, sessionId, settings).catch((error: unknown) => {
      // The driver may only know that there is none.
      throw failure ?? error;
    });
    if (await driver.isSessionBusy?.(projectPath, sessionId)) await ended;
    if (failure) throw failure;
    host.state.harnessManifest
      .confirm(driver.id, 'manualCompaction', true)
      .catch((error: unknown) => host.log.dev('What a harness can do could not be recorded:', error));
  } finally {
    clearCompletionWaiter(host, sessionId);
    if (host.sessionStatuses.get(sessionId)?.note === NOTE) setSessionStatus(host, sessionId, { state: 'idle' });
  }
}
