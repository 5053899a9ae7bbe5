import { isContinuableFinishReasonError } from '../../../../lib/providers/provider-issue.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { EngineUnit } from '../engine-unit.ts';
import { isStopped } from '../turns/stops.ts';

const MAX_ATTEMPTS = 3;
const CAPACITY_REFUSAL =
  /\b(?:at|over|insufficient|no) capacity\b|capacity (?:constraints?|exceeded|reached)|\bmodel is (?:currently )?busy\b/i;

/** A model without room for a request is no problem of the user's: the turn is continued instead of failed, up to three times in a row. */
export class ChatEngineCapacityContinue extends EngineUnit {
  /** True when a continuation is owed and the failure stays unseen. */
  claim(driverId: string, sessionId: string, error: string): boolean {
    const { host } = this;
    const record = host.sessionRegistry.get(sessionId);
    if (!isCapacityError(error) || !record || record.ephemeral || host.state.childSessions.has(sessionId)) return false;
    if (isStopped(this.host, sessionId)) return false;
    const { attempts = 0, owed } = host.state.capacityContinues.get(sessionId) ?? {};
    if (owed) return true;
    const { projectId, threadId } = record;
    if (attempts >= MAX_ATTEMPTS) {
      host.log.info('Capacity continue budget exhausted; surfacing the provider failure', {
        projectId,
        threadId,
        harnessId: driverId,
        attempts,
      });
      return false;
    }
    host.state.capacityContinues.set(sessionId, {
      attempts: attempts + 1,
      owed: error.trim() || 'The model was at capacity.',
    });
    host.log.info('Capacity failure claimed; a continuation is owed', {
      projectId,
      threadId,
      harnessId: driverId,
      attempt: attempts + 1,
      maxAttempts: MAX_ATTEMPTS,
    });
    return true;
  }

  owed(sessionId: string): string | undefined {
    return this.host.state.capacityContinues.get(sessionId)?.owed;
  }

  /** Spent attempts stay spent until the provider serves a turn again. */
  clearOwed(sessionId: string): void {
    const record = this.host.state.capacityContinues.get(sessionId);
    if (record?.owed) this.host.state.capacityContinues.set(sessionId, { attempts: record.attempts });
  }

  succeed(sessionId: string): void {
    this.#clear(sessionId);
  }

  #clear(sessionId: string): void {
    this.host.state.capacityContinues.delete(sessionId);
  }

  /** Changes the list: a message that held nothing but the refusal goes, any other loses its error. */
  stripCapacityContinueErrors(messages: AgentMessage[]): void {
    for (let index = messages.length - 1; index >= 0; index -= 1) {
      const message = messages[index];
      if (message?.role !== 'assistant' || !message.error || !isCapacityError(message.error)) continue;
      delete message.error;
      if (!hasContent(message)) messages.splice(index, 1);
    }
  }
}

function isCapacityError(error: string): boolean {
  return CAPACITY_REFUSAL.test(error) || isContinuableFinishReasonError(error);
}

function hasContent({ parts }: AgentMessage): boolean {
  return parts.some(
    (part) => part.type === 'tool' || ((part.type === 'text' || part.type === 'reasoning') && part.text.trim() !== ''),
  );
}
