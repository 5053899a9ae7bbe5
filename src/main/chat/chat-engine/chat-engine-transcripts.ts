import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import { finishCheckpoint } from './checkpoint-finish.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** What a harness is told of an earlier conversation, and the end of a turn's checkpoint. */
export class ChatEngineTranscripts extends EngineUnit {
  /** Empty when the harness needs none. */
  async buildHistoryRecap(
    _projectId: string, _threadId: string, _driverId: string, _maxInputTokens?: number, _currentMessageId?: string,
  ): Promise<string> {
    throw notAvailable('Recapping a conversation');
  }

  /** Given once per session. */
  takePrefilledHistoryPointer(_sessionId: string, _threadId: string, _threadTitle: string): string {
    throw notAvailable('Recapping a conversation');
  }

  /** Nothing when the harness cannot tell. */
  async probeNativeHistory(_driver: AgentDriver, _projectPath: string, _sessionId: string): Promise<boolean | undefined> {
    throw notAvailable('Asking a harness for its history');
  }

  /** Carries a conversation that a new session could not take over into a thread of its own. Never rejects. */
  async rescueUnreplayableHistory(_projectId: string, _threadId: string, _driverId: string): Promise<void> {
    throw notAvailable('Rescuing a conversation');
  }

  /** Never rejects; a checkpoint that could not be finished stays open. */
  finishCheckpoint(sessionId: string, record: SessionRecord | undefined, status: 'completed' | 'failed', failure?: string): Promise<void> {
    return finishCheckpoint(this.host, sessionId, record, status, failure);
  }

  modelContextWindow(projectId: string, providerId?: string, modelId?: string): number | undefined {
    const catalog = this.host.state.providerCache.get(projectId)?.find(({ id }) => id === providerId);
    return catalog?.models.find(({ id }) => id === modelId)?.contextWindow;
  }

  /** In tokens. Never rejects. */
  async lastSessionContextUsed(_projectId: string, _threadId: string, _harnessId: string, _providerId: string): Promise<number | undefined> {
    return undefined;
  }
}
