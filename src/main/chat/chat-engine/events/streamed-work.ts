import { mergeParts, withoutEndedCalls } from '../../../../lib/conversation/agent-part-merge.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { groupStreamPartsIntoMessages } from '../../../threads/turn-stream.ts';
import type { StreamedMessage } from '../../../threads/turn-stream.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { readWholeTurnStream, unansweredSinceTs } from '../messages/turn-stream-cache.ts';
import { isAgentsWork } from '../turns/turn-boundaries.ts';

const RECENT_ROWS = 60;

/**
 * Makes stored messages of what a turn streamed when it was cut short before its harness's transcript was copied. Never
 * rejects.
 */
export async function persistStreamedTurnWork(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  sessionId: string | null,
): Promise<void> {
  if (sessionId !== null && host.sessionStatuses.get(sessionId)?.state === 'working') return;
  try {
    const thread = await host.threadManager.getThreadViaWorker(projectId, threadId);
    if (!thread) return;
    const startTs = await unansweredSinceTs(host, projectId, threadId);
    const { messages: stored } = await host.threadManager.loadMessagePage(projectId, threadId, undefined, RECENT_ROWS);
    const answer = stored.findLast((message) => isAnswer(message) && message.createdAt >= (startTs ?? -Infinity));
    const { parts, startedTs } = await readWholeTurnStream(host, projectId, threadId, startTs);
    const streamed = groupStreamPartsIntoMessages(parts, startedTs);
    const rebuilt = rebuildMessages({
      stored,
      answer,
      streamed,
      startTs,
      provenance: provenanceOf(thread, sessionId === null ? undefined : host.state.sessionModelIds.get(sessionId)),
    });
    if (rebuilt.length === 0) return;
    const { applied } = await host.threadManager.upsertMessages(projectId, threadId, rebuilt, sessionId ?? undefined);
    if (applied > 0)
      host.log.info('Recovered streamed turn work into the transcript', {
        projectId,
        threadId,
        messages: rebuilt.length,
      });
  } catch (error) {
    host.log.error('Recovering streamed turn work failed', {
      projectId,
      threadId,
      error: errorText(error),
    });
  }
}

interface Rebuild {
  /** The newest stored messages, oldest first. */
  stored: readonly AgentMessage[];
  /** The newest of the harness's since the work began, if there is one. */
  answer: AgentMessage | undefined;
  streamed: readonly StreamedMessage[];
  startTs: number | undefined;
  provenance: Partial<AgentMessage>;
}

/**
 * A turn that has a stored answer keeps it as it is. Only what began to stream after that answer is added; and what was
 * copied while it was still being written gets the rest of its words.
 */
function rebuildMessages({ stored, answer, streamed, startTs = 0, provenance }: Rebuild): AgentMessage[] {
  const known = new Map(stored.map((message) => [message.id, message]));
  const isLogged = streamed.some(({ id }) => id !== undefined && id === answer?.id);
  const coveredUntil = answer && (answer.completedAt ?? (isLogged ? answer.createdAt : Infinity));
  const rebuilt: AgentMessage[] = [];
  let previous = answer?.createdAt ?? -Infinity;
  for (const { id = `streamed-${streamedPartId(streamed)}`, parts, startedAt = -Infinity } of streamed) {
    const half = known.get(id);
    if (half && half.completedAt === undefined && isAnswer(half))
      rebuilt.push({ ...half, parts: mergeParts(half.parts, withoutEndedCalls(parts, half.parts)) });
    if (half || (coveredUntil !== undefined && startedAt <= coveredUntil)) continue;
    previous = Math.max(startedAt, previous + 1, startTs);
    rebuilt.push({
      id,
      role: 'assistant',
      origin: 'harness',
      visibility: 'conversation',
      parts,
      createdAt: previous,
      ...provenance,
    });
  }
  return rebuilt;
}

/** Parts that name no message form one group, which its first part identifies. */
function streamedPartId(streamed: readonly StreamedMessage[]): string {
  return streamed.find(({ id }) => id === undefined)?.parts[0]?.id ?? '';
}

function isAnswer(message: AgentMessage): boolean {
  const { origin, parts } = message;
  return isAgentsWork(message) && origin !== 'compaction' && !(parts.length > 0 && parts.every(isNote));
}

/** Also the app's own card of an agent that it has set to work. */
const isNote = (part: AgentPart): boolean =>
  part.type === 'compaction' ||
  (part.type === 'subagent' && Boolean(part.activity.pawn || part.activity.assignmentDraft));

function provenanceOf(
  thread: Thread,
  dispatched: { providerId?: string; modelId?: string; thinkingLevel?: string } | undefined,
): Partial<AgentMessage> {
  const { providerId, modelId, thinkingLevel } = dispatched ?? settingsOfTurn(thread) ?? {};
  return withoutAbsent({
    harnessId: thread.sessionHarnessId ?? thread.settings?.harnessId,
    providerId,
    modelId,
    thinkingLevel,
    accountId: thread.sessionAccountId,
  });
}
