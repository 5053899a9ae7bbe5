import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { readTurnMessages } from '../turns/turn-rereads.ts';
import { recordTurnUsage } from './usage-events.ts';

interface BrokenOff {
  failure?: string;
  /** Where the engine no longer knows whose session it was. */
  driver?: AgentDriver;
}

/** What a turn has used by now, before its session ends without a last word. */
export async function recordBrokenOffTurn(
  host: ChatEngine,
  record: SessionRecord,
  { failure, driver }: BrokenOff,
): Promise<void> {
  const { projectId, threadId, activeTurnUserMessageId, activeTurnVantleId, ephemeral } = record;
  if (ephemeral || isRemoteVantleId(activeTurnVantleId) || !activeTurnUserMessageId) return;
  const turn = await readTurnMessages(host, record, activeTurnUserMessageId, driver);
  const thread = await host.threadManager.getThread(projectId, threadId);
  recordTurnUsage(host, record, thread, activeTurnUserMessageId, turn?.messages ?? [], failure);
}
