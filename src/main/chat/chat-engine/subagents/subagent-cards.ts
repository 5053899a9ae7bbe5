import type { AgentMessage, MessageRole, SubagentPart } from '../../../../lib/types/agent-message.ts';
import type { HandedOffWorker } from '../../../../lib/types/thread-transfer.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';

/** For a sub-agent whose harness cannot tell what it said. */
export function messagesFromCard(sessionId: string, { activity }: SubagentPart): AgentMessage[] {
  const { prompt, output, error, time } = activity;
  const message = (role: MessageRole, name: string, text: string | undefined): AgentMessage[] => {
    const id = `${sessionId}:fallback-${name}`;
    if (!text) return [];
    const parts = [{ id: `${id}-text`, messageID: id, type: 'text', text } as const];
    return [{ id, role, visibility: 'subagent_trace', parts, createdAt: time?.start ?? Date.now() }];
  };
  const report = [output, error && `Sub-agent error: ${error}`].filter(Boolean).join('\n\n');
  return [...message('user', 'prompt', prompt), ...message('assistant', 'output', report)];
}

export function runningWorkers(cards: readonly SubagentPart[]): HandedOffWorker[] {
  return cards
    .filter(({ activity }) => activity.status === 'running')
    .map(({ id, callID, activity }) => {
      const { sessionFile, childSessionId, modelId, thinkingLevel, prompt } = activity;
      return withoutAbsent({
        agentId: activity.agentId ?? callID ?? childSessionId ?? id,
        label: activity.description || activity.agent,
        kind: activity.pawn ? 'pawn' : 'nested',
        sessionFile,
        childSessionId,
        modelId,
        thinkingLevel,
        prompt,
      });
    });
}

/** What the agent of a moved thread cannot find out itself: which workers still run. Empty when none came along. */
export function handedOffWorkersNote(workers: readonly HandedOffWorker[]): string {
  const resumed = workers.filter(({ kind, sessionFile }) => kind === 'nested' && sessionFile);
  if (resumed.length === 0) return '';
  const these = resumed.length === 1 ? 'this worker' : `these ${resumed.length} workers`;
  return [
    `This thread was moved to another app instance mid-turn, and ${these} came along and went on working:`,
    ...resumed.map(({ label, agentId }) => `- ${label} (${agentId})`),
    'Wait for their reports, or read them with `tdl_agent_status` and `tdl_agent_output`. Do not spawn them again.',
  ].join('\n');
}
