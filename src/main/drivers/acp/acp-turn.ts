import { setTimeout as sleep } from 'node:timers/promises';
import type { ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { AgentEvent, MessageCompletedEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { acpUsage } from './acp-prompts.ts';
import { acpRecord } from './acp-protocol.ts';
import type { AcpProcess, AcpSessionBinding } from './acp-session-binding.ts';
import { AcpTurnFold } from './acp-turn-fold.ts';

/** The engine watches over silent turns; this only ends what nobody watches any more. */
const TURN_TIMEOUT_MS = 24 * 60 * 60_000;
const CALL_INPUT_WAIT_MS = 250;

export interface TurnFailure {
  error: string;
  rawError?: string;
  issue?: ProviderIssue;
}

export interface AcpTurnOptions {
  harnessId: string;
  projectPath: string;
  sessionId: string;
  /** Its place among the turns of the session. */
  number: number;
  /** A small job, of which the engine hears nothing. */
  isAuxiliary?: boolean;
  emit(event: AgentEvent): void;
}

/** From a prompt to the agent's last answer, with the prompts that join in between. */
export class AcpTurn {
  readonly sessionId: string;
  readonly projectPath: string;
  readonly isAuxiliary: boolean;
  readonly fold: AcpTurnFold;
  /** Settles once the agent has a session for it, or won't. */
  opening: Promise<AcpSessionBinding> | undefined;
  /** Set once the agent has the prompt. */
  process: AcpProcess | undefined;
  /** Prompts that the agent has not answered. */
  pending = 1;
  lastResult: unknown;
  /** What the agent's session had cost before; undefined when nobody knows. */
  costBefore: number | undefined = 0;
  cancelledByApp = false;
  /** The agent's answer to the latest prompt. */
  #answer: Promise<unknown> | undefined;
  readonly #ended = Promise.withResolvers<void>();

  constructor({ harnessId, projectPath, sessionId, number, isAuxiliary = false, emit }: AcpTurnOptions) {
    this.sessionId = sessionId;
    this.projectPath = projectPath;
    this.isAuxiliary = isAuxiliary;
    this.fold = new AcpTurnFold({
      id: `acp:${sessionId}:${number}`,
      harnessId,
      onPart: (part) => {
        if (!isAuxiliary) emit({ type: 'message.part.updated', sessionId, part });
      },
      onDelta: ({ id: partId, messageID: messageId }, field, delta) => {
        if (!isAuxiliary) emit({ type: 'message.part.delta', sessionId, messageId, partId, field, delta });
      },
    });
  }

  /** Hands the agent a prompt and answers its answer. An agent that takes one at a time gets the next when it has answered. */
  prompt(
    { process: { transport }, acpSessionId, unheard }: AcpSessionBinding,
    blocks: UnknownRecord[],
  ): Promise<unknown> {
    const send = () => transport.prompt(acpSessionId, [...unheard.splice(0), ...blocks], TURN_TIMEOUT_MS);
    const before = this.#answer;
    this.#answer =
      before && transport.takesOnePrompt
        ? before.then((result) => {
            if (!this.cancelledByApp) return send();
            unheard.push(...blocks);
            return result;
          })
        : send();
    return this.#answer;
  }

  /** Some agents ask first and tell a moment later what about: nobody should decide on a name alone. */
  async inputOfCall(callID: string, asked: UnknownRecord = {}): Promise<UnknownRecord> {
    if (Object.keys(asked).length > 0) return asked;
    for (const limit = Date.now() + CALL_INPUT_WAIT_MS; !this.fold.inputOf(callID) && Date.now() < limit;)
      await sleep(10);
    return this.fold.inputOf(callID) ?? asked;
  }

  /** Its messages, the last with the price of them all: an agent tells only that of its whole session. */
  get messages(): AgentMessage[] {
    const { messages, sessionCostUsd } = this.fold;
    const last = messages.at(-1);
    if (!last || !sessionCostUsd) return messages;
    last.sessionCostUsd = sessionCostUsd;
    if (this.costBefore === undefined || sessionCostUsd === this.costBefore) return messages;
    // One that was started anew may count anew.
    last.cost = sessionCostUsd - (sessionCostUsd > this.costBefore ? this.costBefore : 0);
    last.costProvenance = { source: 'provider', currency: 'USD', capturedAt: Date.now() };
    return messages;
  }

  /** What closes its last message. */
  completedEvent(failure: TurnFailure | undefined, result: unknown): MessageCompletedEvent {
    const { contextWindow, contextUsed } = this.fold;
    const usage = acpRecord(acpRecord(result)?.['usage']);
    return {
      type: 'message.completed',
      sessionId: this.sessionId,
      messageId: this.fold.messageId,
      ...failure,
      ...(usage && acpUsage(usage)),
      ...(contextWindow > 0 && { contextWindow }),
      ...(contextUsed > 0 && { contextUsed }),
    };
  }

  /** Tells those who wait for its end. */
  end(): void {
    this.#ended.resolve();
  }

  async endsWithin(ms: number): Promise<boolean> {
    const limit = new AbortController();
    const ended = await Promise.race([
      this.#ended.promise.then(() => true),
      sleep(ms, false, { signal: limit.signal }).catch(() => false),
    ]);
    limit.abort();
    return ended;
  }
}
