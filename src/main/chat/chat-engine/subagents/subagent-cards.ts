import type { AgentMessage, MessageRole, SubagentPart } from '../../../../lib/types/agent-message.ts';
import type { HandedOffWorker } from '../../../../lib/types/thread-transfer.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';

/** For a sub-agent whose harness cannot tell what it said. */
export function messagesFromCard(sessionId: string, { activity }: SubagentPart): AgentMessage[] {
  const { prompt, output, error, time } = activity;
  // Returns a list of one message or none, so that a missing or empty text drops out when the
  // lists are joined. Ids are built from the session id and a fixed name, so the same card gives
  // the same ids each time.
  const message = (role: MessageRole, name: string, text: string | undefined): AgentMessage[] => {
    const id = `${sessionId}:fallback-${name}`;
    if (!text) return [];
    const parts = [{ id: `${id}-text`, messageID: id, type: 'text', text } as const];
    const { start: createdAt = Date.now(), end: completedAt = Date.now() } = time ?? {};
    return [{ id, role, visibility: 'subagent_trace', parts, createdAt, ...(role === 'assistant' && { completedAt }) }];
  };
  // Output and error can both be there: 'Half done' and 'Gone' give 'Half done', a blank line and
  // 'Sub-agent error: Gone'. With neither, the report is empty and no assistant message is made.
  const report = [output, error && `Sub-agent error: ${error}`].filter(Boolean).join('\n\n');
  return [...message('user', 'prompt', prompt), ...message('assistant', 'output', report)];
}

/**
 * Takes the first id that is present, from the agent's own down to the part's, which is always
 * there. A card with callID 'call' and childSessionId 'child' but no agentId is known as 'call'.
 */
export function subagentId({ id, callID, activity }: SubagentPart): string {
  return activity.agentId ?? callID ?? activity.childSessionId ?? id;
}

/** One entry for each worker, in the order of the cards. One that has reported is never opened again. */
export function runningWorkers(cards: readonly SubagentPart[]): HandedOffWorker[] {
  // A Map keeps the order of insertion, and a worker already in it is skipped, so the first
  // running card of a worker gives both its place and its details.
  const workers = new Map<string, HandedOffWorker>();
  for (const card of cards) {
    const { activity } = card;
    const { sessionFile, childSessionId, modelId, thinkingLevel, prompt } = activity;
    const agentId = subagentId(card);
    if (activity.status !== 'running' || activity.assignmentDraft || workers.has(agentId)) continue;
    workers.set(
      agentId,
      withoutAbsent({
        agentId,
        label: activity.description || activity.agent,
        kind: activity.pawn ? 'pawn' : 'nested',
        sessionFile,
        childSessionId,
        modelId,
        thinkingLevel,
        prompt,
      }),
    );
  }
  return [...workers.values()];
}

const MOVED = 'This thread was moved to another app instance mid-turn';

/** What the agent of a moved thread cannot find out itself: which workers still run, and that the others did not fail. */
export function handedOffWorkersNote(
  workers: readonly HandedOffWorker[],
  { pawnsResumed }: { pawnsResumed: boolean },
): string {
  const cameAlong = workers.filter(isResumableWorker);
  // A pawn that was resumed is in neither list, so the note does not mention it. Without
  // pawnsResumed, a pawn counts as stopped.
  const stopped = workers.filter((worker) => !isResumableWorker(worker) && !(worker.kind === 'pawn' && pawnsResumed));
  const blocks: string[][] = [];
  if (cameAlong.length > 0) {
    const [came, wait, them] =
      cameAlong.length === 1
        ? ['1 nested worker came with it. Its session was handed off and resumed here, so it is', 'the worker', 'it']
        : [
            `${cameAlong.length} nested workers came with it. Their sessions were handed off and resumed here, so they are`,
            'the workers',
            'them',
          ];
    blocks.push([
      `${MOVED}, and ${came} still running and not stopped:`,
      ...cameAlong.map(rosterLine),
      `Go on by waiting for ${wait} to report, or read ${them} with \`tdl_agent_status\` and \`tdl_agent_output\`. Do not spawn ${them} again.`,
    ]);
  }
  if (stopped.length > 0) {
    const count = `${stopped.length} ${stopped.length === 1 ? 'worker' : 'workers'}`;
    // The move is explained once: if the first block has done so, the second only refers back to
    // it.
    const move = cameAlong.length > 0 ? 'The same move' : `${MOVED}. The move`;
    blocks.push([
      `${move} stopped ${count} that could not come along. That is no failure of their work:`,
      ...stopped.map(rosterLine),
      'Read what they already changed in the repository before you go on, then spawn the unfinished work again with `tdl_spawn_agent`, or with `tdl_pawn_agent` for a thread of its own. Do not report these workers as failed.',
    ]);
  }
  // Lines within a block are joined by one break and blocks by a blank line. Without workers to
  // name, the result is an empty string.
  return blocks.map((lines) => lines.join('\n')).join('\n\n');
}

const MAX_NAMED_WORKERS = 20;

/** The agent whose app was closed would wait for sub-agents that ended with it. Empty without any. */
export function interruptedSubagentsNote(workers: readonly HandedOffWorker[]): string {
  const nested = workers.filter(({ kind }) => kind === 'nested');
  if (nested.length === 0) return '';
  // With 23 nested workers this is 3, so 20 are named and '- and 3 more' follows. With 20 or fewer
  // it is zero or negative and that line is left out.
  const unnamed = nested.length - MAX_NAMED_WORKERS;
  return [
    `The app closed while it was running ${nested.length} ${nested.length === 1 ? 'sub-agent' : 'sub-agents'}, which ended without reporting. Their work is not in progress and will produce no result.`,
    ...nested.slice(0, MAX_NAMED_WORKERS).map(rosterLine),
    ...(unnamed > 0 ? [`- and ${unnamed} more`] : []),
    'Before you do their work yourself, call `tdl_orchestrate_targets` to see which connected account still has capacity, and spawn the work again on an account and model that has some. When none has, do the work yourself on the model that this thread already uses.',
  ].join('\n');
}

/** Only a worker with a session file of its own can be opened again elsewhere. */
export function isResumableWorker({ kind, sessionFile }: HandedOffWorker): boolean {
  return kind === 'nested' && sessionFile !== undefined;
}

function rosterLine({ label, agentId }: HandedOffWorker): string {
  return `- ${label} (${agentId})`;
}
