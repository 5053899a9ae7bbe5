/*
 * Looks through a batch of agent events for parts that ask the user something and adds a request
 * directly behind each. The request id is a hash that comes out the same for every snapshot of a
 * call, so the caller has to pass the same `seen` set with each batch, or a card would be raised
 * again.
 */
import { createHash } from 'node:crypto';
import { normalizeAgentQuestions, permissionPatterns } from '../../lib/conversation/agent-questions.ts';
import { isPermissionToolName, isQuestionToolName } from '../../lib/conversation/tool-names.ts';
import type { AgentEvent } from '../../lib/types/agent-event.ts';
import type { QuestionPart, ToolPart } from '../../lib/types/agent-message.ts';

/**
 * Turns the tool calls by which a harness asks for an answer or an approval into requests, each behind the event that
 * carried it. A call is reported in many snapshots and raises its card once, which `seen` remembers.
 */
export function normalizeCliInteractionEvents(
  driverId: string,
  seen: Set<string>,
  sessionId: string,
  events: readonly AgentEvent[],
): AgentEvent[] {
  // Tests and records in one step: `seen.add` returns the set, which is truthy, so the first call
  // gives true and later ones false.
  const isNew = (kind: 'question' | 'permission', requestId: string) => {
    const key = JSON.stringify([kind, sessionId, requestId]);
    return !seen.has(key) && Boolean(seen.add(key));
  };

  const promoteQuestion = (part: QuestionPart): AgentEvent[] => {
    const callID = part.callID ?? part.id;
    // The kind `question` here and `interaction` in `promoteTool` keep the ids apart where a
    // question part and a tool call share a call id.
    const requestId = requestIdOf(driverId, 'question', sessionId, callID);
    if (!isNew('question', requestId)) return [];
    const questions = [{ ...part.question, requestId }];
    return [{ type: 'question.asked', sessionId, requestId, questions, tool: { messageID: part.messageID, callID } }];
  };

  const promoteTool = (part: ToolPart): AgentEvent[] => {
    const { status, input } = part.state;
    // A finished call has nothing left to answer, and is not recorded in `seen` either.
    if (status !== 'pending' && status !== 'running') return [];
    const callID = part.callID || part.id;
    const requestId = requestIdOf(driverId, 'interaction', sessionId, callID);
    const tool = { messageID: part.messageID, callID };
    if (isQuestionToolName(part.tool)) {
      if (!isNew('question', requestId)) return [];
      return [{ type: 'question.asked', sessionId, requestId, questions: normalizeAgentQuestions(input), tool }];
    }
    // The name is tested first, so an ordinary tool call never enters `seen`.
    if (!isPermissionToolName(part.tool) || !isNew('permission', requestId)) return [];
    const permission = {
      id: requestId,
      sessionId,
      permission: part.tool,
      patterns: permissionPatterns(input),
      metadata: { tool: part.tool, input },
    };
    return [{ type: 'permission.asked', sessionId, permission }];
  };

  return events.flatMap((event) => {
    // Such an event passes on even if its id is known; recording it only keeps a promoted request
    // with the same id from following.
    if (event.type === 'question.asked') isNew('question', event.requestId);
    if (event.type !== 'message.part.updated') return [event];
    if (event.part.type === 'question') return [event, ...promoteQuestion(event.part)];
    return event.part.type === 'tool' ? [event, ...promoteTool(event.part)] : [event];
  });
}

/** The same call always gives the same id. */
function requestIdOf(driverId: string, kind: string, sessionId: string, callId: string): string {
  const digest = createHash('sha256')
    .update(JSON.stringify([driverId, kind, sessionId, callId]))
    .digest('hex');
  // 32 hex digits keep 128 of the digest's 256 bits.
  return `${kind}-${digest.slice(0, 32)}`;
}
