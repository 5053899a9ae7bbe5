import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { withTimeout } from '../../../../lib/async/timing.ts';
import { preserveMirrorReasoningStamps, preserveMirrorToolStamps } from '../../../../lib/conversation/turn-usage.ts';
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentMessage, SubagentPart } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionStatus } from '../../../../lib/types/session.ts';
import type { HandedOffWorker } from '../../../../lib/types/thread-transfer.ts';
import { stampAccount, stampHarnessId } from '../../../drivers/message-stamps.ts';
import { EngineUnit } from '../engine-unit.ts';
import { isOver } from '../events/driver-event-parts.ts';
import { recordAssistantUsageEvent } from '../events/usage-events.ts';
import { mergeAgentMessages, restoreMirrorAccount } from '../messages/chat-engine-message-merge.ts';
import { rootRecordOf } from '../sessions/session-registry.ts';
import { setSessionStatus } from '../sessions/session-status.ts';
import { resolveThreadPath } from '../threads/thread-paths.ts';
import { applyObservedTimes } from '../turns/turn-rereads.ts';
import { messagesFromCard, runningWorkers } from './subagent-cards.ts';
import { maskMessages } from '../../../base/secret-masks.ts';

const LOAD_TIMEOUT_MS = 15_000;
const NOT_OF_THREAD = 'Sub-agent session does not belong to this thread';

/** A session that a harness started for one of its sub-agents, and where it is reached. */
interface ChildSession {
  sessionId: string;
  projectId: string;
  threadId: string;
  projectPath: string;
  driverId: string;
  accountId: string | undefined;
  parentSessionId: string | undefined;
  card: SubagentPart;
}

/** The sub-agents inside a harness: whose they are, what they said and spent, and how one is stopped. */
export class ChatEngineSubagents extends EngineUnit {
  /** One capture of a child at a time, so that the last one always sees its end. */
  readonly #captures = new KeyedQueue();

  /** A child is known from the first card that names it. */
  observeChildSession(event: AgentEvent): void {
    const { state } = this.host;
    if (event.type === 'session.idle' || event.type === 'session.error') return this.#captureEnded(event.sessionId);
    if (event.type !== 'message.part.updated' || event.part.type !== 'subagent') return;
    const { childSessionId, status } = event.part.activity;
    // A child of a child belongs to the root too.
    const root = rootRecordOf(this.host, event.sessionId);
    if (!childSessionId || !root || this.host.sessionRegistry.has(childSessionId)) return;
    const { projectId, threadId, sessionId: parentSessionId } = root;
    state.childSessionOwners.set(childSessionId, { projectId, threadId, parentSessionId });
    state.childSessionCards.set(childSessionId, event.part);
    if (isOver(status)) this.#captureEnded(childSessionId);
  }

  /** From the harness while the child works, else as it was stored; at the least what its card says. */
  async loadSessionMessages(projectId: string, threadId: string, sessionId: string): Promise<AgentMessage[]> {
    const child = await this.#resolve(projectId, threadId, sessionId);
    await this.#captures.settled(sessionId);
    const isWorking = this.#isWorking(sessionId);
    const stored = isWorking ? [] : await this.host.threadManager.loadSubagentMessages(projectId, threadId, sessionId);
    const messages = stored.length > 0 ? stored : await this.#capture(child, isWorking);
    return messages.length > 0 ? messages : messagesFromCard(sessionId, child.card);
  }

  async getChildSessionStatus(projectId: string, threadId: string, sessionId: string): Promise<SessionStatus | null> {
    await this.#resolve(projectId, threadId, sessionId);
    return this.host.sessionStatuses.get(sessionId) ?? null;
  }

  /** The parent's run goes on. */
  async abortChildSession(projectId: string, threadId: string, sessionId: string): Promise<void> {
    this.host.units.messages.touchUserActivity();
    const child = await this.#resolve(projectId, threadId, sessionId);
    const driver = this.#driverOf(child);
    if (!driver) throw new Error(`Harness driver is unavailable: ${child.driverId}`);
    if (!driver.abortSubagent) throw new Error(`${driver.name} cannot stop one sub-agent. Stop the turn instead.`);
    await this.#stop(child, driver);
  }

  /** A thread that is stopped must not leave its workers changing files. Never fails. */
  async stopThreadChildSessions(projectId: string, threadId: string): Promise<void> {
    await Promise.all(
      this.#workingFor(projectId, threadId).map((child) =>
        this.#stop(child, this.#driverOf(child)).catch((error: unknown) =>
          this.host.log.dev('Sub-agent stop was incomplete:', error),
        ),
      ),
    );
  }

  runningWorkersOf(projectId: string, threadId: string): HandedOffWorker[] {
    return runningWorkers(this.#workingFor(projectId, threadId).map(({ card }) => card));
  }

  async #stop({ sessionId, parentSessionId, projectPath }: ChildSession, driver: AgentDriver | undefined) {
    const { state, units } = this.host;
    state.userAbortedSessions.add(sessionId);
    try {
      if (parentSessionId) await driver?.abortSubagent?.(projectPath, parentSessionId, sessionId);
    } finally {
      units.questions.clearPendingQuestionsForSession(sessionId);
      units.permissions.clearPendingPermissionsForSession(sessionId);
      setSessionStatus(this.host, sessionId, { state: 'idle' });
    }
  }

  #captureEnded(sessionId: string): void {
    const child = this.#tracked(sessionId);
    if (child) void this.#capture(child, false);
  }

  /** Stores what the harness holds of the child, and what that cost. Never fails: what is stored stays. */
  #capture(child: ChildSession, waitForFlush: boolean): Promise<AgentMessage[]> {
    const { threadManager, log } = this.host;
    const { projectId, threadId, sessionId } = child;
    return this.#captures.run(sessionId, async () => {
      let stored: AgentMessage[] = [];
      try {
        stored = await threadManager.loadSubagentMessages(projectId, threadId, sessionId);
        const loaded = await this.#load(child, waitForFlush);
        if (loaded.length === 0) return stored;
        preserveMirrorReasoningStamps(stored, loaded);
        preserveMirrorToolStamps(stored, loaded);
        const merged = restoreMirrorAccount(mergeAgentMessages(stored, loaded), stored);
        await threadManager.saveSubagentMessages(projectId, threadId, sessionId, merged);
        this.#recordUsage(child, merged);
        return merged;
      } catch (error) {
        log.dev('Sub-agent transcript capture unavailable:', error);
        return stored;
      }
    });
  }

  async #load(child: ChildSession, waitForFlush: boolean): Promise<AgentMessage[]> {
    const { sessionId, projectPath, driverId, accountId } = child;
    const driver = await this.host.units['providers-accounts'].driverForAccount(driverId, accountId);
    await this.host.state.agentSecrets?.loadSecretMasks(child.threadId);
    const loading =
      driver.loadSubagentMessages?.(projectPath, sessionId, { waitForFlush }) ??
      driver.loadMessages(projectPath, sessionId);
    const slow = 'The provider took too long to load the sub-agent transcript';
    const messages = stampHarnessId(
      maskMessages(child.threadId, await withTimeout(loading, LOAD_TIMEOUT_MS, slow)),
      driverId,
    );
    const account = await this.host.state.accountRegistry?.resolve(driverId, accountId);
    const stamped = account ? stampAccount(messages, account.id, account.label) : messages;
    applyObservedTimes(this.host, sessionId, stamped);
    return stamped;
  }

  /** The ledger passes over what it knows already, so an answer is recorded only once it is whole. */
  #recordUsage({ projectId, threadId, sessionId, parentSessionId = '' }: ChildSession, messages: AgentMessage[]): void {
    const parentTurnId = this.host.sessionRegistry.get(parentSessionId)?.activeTurnUserMessageId ?? sessionId;
    for (const message of messages) {
      if (message.role !== 'assistant' || !message.normalizedUsage || message.completedAt === undefined) continue;
      const spent = { projectId, threadId, parentTurnId, featureCallId: message.id, message };
      recordAssistantUsageEvent(this.host, { ...spent, idPrefix: 'subagent', feature: 'subagent' });
    }
  }

  /** A child of an earlier launch is known by the stored card alone. */
  async #resolve(projectId: string, threadId: string, sessionId: string): Promise<ChildSession> {
    const tracked = this.#tracked(sessionId);
    if (tracked?.projectId === projectId && tracked.threadId === threadId) return tracked;
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (!thread) throw new Error(`Thread not found: ${threadId}`);
    const card = (await this.host.threadManager.loadMessageRecords(projectId, threadId))
      .flatMap(({ parts, transportParts = [] }) => [...parts, ...transportParts])
      .filter((part) => part.type === 'subagent')
      .find(({ activity }) => activity.childSessionId === sessionId);
    if (!card) throw new Error(NOT_OF_THREAD);
    const { sessionHarnessId, settings, sessionAccountId, sessionId: parentSessionId } = thread;
    const driverId = card.activity.harnessId ?? sessionHarnessId ?? settings?.harnessId ?? 'pi';
    const accountId = driverId === sessionHarnessId ? sessionAccountId : undefined;
    const projectPath = await resolveThreadPath(this.host, projectId, threadId);
    return { sessionId, projectId, threadId, projectPath, driverId, accountId, parentSessionId, card };
  }

  #tracked(sessionId: string): ChildSession | undefined {
    const card = this.host.state.childSessionCards.get(sessionId);
    const root = rootRecordOf(this.host, sessionId);
    if (!card || !root) return undefined;
    const { projectId, threadId, projectPath, driverId, accountId, sessionId: parentSessionId } = root;
    return { sessionId, projectId, threadId, projectPath, driverId, accountId, parentSessionId, card };
  }

  #workingFor(projectId: string, threadId: string): ChildSession[] {
    return [...this.host.state.childSessionCards.keys()]
      .flatMap((sessionId) => (this.#isWorking(sessionId) && this.#tracked(sessionId)) || [])
      .filter((child) => child.projectId === projectId && child.threadId === threadId);
  }

  #isWorking(sessionId: string): boolean {
    const card = this.host.state.childSessionCards.get(sessionId);
    return card !== undefined && !isOver(card.activity.status);
  }

  #driverOf({ driverId, accountId }: ChildSession): AgentDriver | undefined {
    return this.host.units['turns-dispatch'].driverForRuntime(driverId, accountId);
  }
}
