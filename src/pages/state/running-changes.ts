import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { CheckpointChangeSummary, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { firstText, kindOf, within } from '../conversation/tools.ts';
import { countLines } from '../diff/diff-lines.ts';

/** A turn that writes more files than this is read when it has ended. */
const MOST_FILES = 60;

/** What the running turn has changed so far: what the app has seen, or else what the agent's own tools wrote. */
export async function readRunningTurn(api: PageApi, active: TurnCheckpointSummary, written: readonly string[]): Promise<TurnCheckpointSummary> {
  const seen = await api.invoke('checkpoint:activeSummary', active.projectId, active.threadId);
  const paths = seen?.changes.map(({ path }) => path) ?? written;
  const changes = await Promise.all(paths.slice(0, MOST_FILES).map(path => readChange(api, active, path)));
  return { ...active, changes: changes.filter(change => change !== undefined) };
}

async function readChange(api: PageApi, active: TurnCheckpointSummary, path: string): Promise<CheckpointChangeSummary | undefined> {
  const diff = await api.invoke('checkpoint:liveDiff', active.projectId, active.threadId, active.id, path).catch(() => undefined);
  if (!diff || (!diff.binary && !diff.contentUnavailable && diff.before === diff.after)) return undefined;
  return { path, kind: diff.kind, binary: diff.binary, ...(!diff.binary && countLines(diff)) };
}

/** The files that tools of the last turn say they wrote. */
export function writtenPaths(messages: readonly AgentMessage[], folder: string): string[] {
  const asked = messages.findLastIndex(message => message.role === 'user' && message.origin === 'user');
  const paths = messages.slice(asked + 1).flatMap(message => message.parts).flatMap(part => {
    if (part.type !== 'tool' || !['edit', 'write'].includes(kindOf(part.tool)) || part.state.status !== 'completed') return [];
    const path = within(firstText(part.state.input, 'file_path', 'filePath', 'path', 'notebook_path'), folder);
    return path && !path.startsWith('/') ? [path] : [];
  });
  return [...new Set(paths)].sort();
}
