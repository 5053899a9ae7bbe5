import { normalizedToolName } from '../../../../lib/conversation/tool-names.ts';
import type { AgentMessage, ToolPart } from '../../../../lib/types/agent-message.ts';
import type { ToolSource } from '../../../../lib/types/checkpoint.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { mapConcurrent } from '../../../../lib/async/work-queue.ts';
import { MAX_SOURCES_PER_PATH } from '../../../checkpoints/transcript-evidence.ts';
import { changedPathsFromTool, fileChangeSource } from '../../../checkpoints/write-targets.ts';
import { UNBOUNDED_MUTATING_TOOLS } from '../../../../lib/conversation/tool-names.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { liveChange } from './live-changes.ts';

const FILES_AT_ONCE = 8;

/**
 * Credits a call that has ended with the files its input names, and with those that its patterns match of the ones that it found.
 * Answers all of them, also those that are not the turn's.
 */
export function recordToolChangeSources(
  record: SessionRecord,
  part: ToolPart,
  found: readonly string[] = [],
): string[] {
  const source = fileChangeSource(part);
  if (!source || record.watch?.runs.get(part.callID ?? part.id)?.wroteNothing) return [];
  const isUnbounded = UNBOUNDED_MUTATING_TOOLS.has(normalizedToolName(part.tool));
  if (isUnbounded) record.unboundedToolObserved = true;
  const paths = changedPathsFromTool(record.projectPath, part, found);
  for (const path of paths) {
    addSources(record, path, [source]);
    (record.changedPaths ??= new Set()).add(path);
    (record.namedPaths ??= new Set()).add(path);
    // A call that was refused must not take the file from whoever did write it.
    if (!isUnbounded && source.status === 'completed') (record.preciseChangedPaths ??= new Map()).set(path, Date.now());
  }
  return paths;
}

/** Some harnesses report their calls only once the turn is over, and an event may be lost: the conversation has them all. */
export function reassertTurnToolEvidence(record: SessionRecord, messages: readonly AgentMessage[]): void {
  const { activeTurnUserMessageId } = record;
  const prompt =
    activeTurnUserMessageId === undefined ? -1 : messages.findLastIndex(({ id }) => id === activeTurnUserMessageId);
  for (const { role, parts } of messages.slice(prompt + 1)) {
    if (role !== 'assistant') continue;
    for (const part of parts) if (part.type === 'tool') recordToolChangeSources(record, part);
  }
}

export function absorbTranscriptEvidence(
  record: SessionRecord,
  evidence: ReadonlyMap<string, readonly ToolSource[]>,
): void {
  for (const [path, sources] of evidence) {
    if (addSources(record, path, sources)) (record.changedPaths ??= new Set()).add(path);
  }
}

/** Without those that are known or were ruled out. Whether the path has any now. */
export function addSources(record: SessionRecord, path: string, sources: readonly ToolSource[]): boolean {
  const known = record.changeSources?.get(path) ?? [];
  const rejected = record.rejectedChangeSources?.get(path);
  const added = sources.filter(
    ({ toolPartId }) => !rejected?.has(toolPartId) && !known.some((each) => each.toolPartId === toolPartId),
  );
  if (added.length > 0)
    (record.changeSources ??= new Map()).set(path, [...known, ...added].slice(-MAX_SOURCES_PER_PATH));
  return known.length + added.length > 0;
}

/** Forgets claims on files that are as the turn found them, and has the windows show the rest. */
export async function scanLivePathsAfterTool(host: ChatEngine, record: SessionRecord): Promise<void> {
  const { activeTurnId, projectId, threadId, sessionId, changedPaths, preciseChangedPaths } = record;
  if (activeTurnId === undefined || !changedPaths) return;
  const startedAt = Date.now();
  const paths = [...changedPaths];
  const checkpoint = paths.length > 0 && (await host.checkpointManager.getActive(projectId, threadId, paths));
  if (!checkpoint || checkpoint.id !== activeTurnId) return;
  const { projectRoot, files, skippedFiles } = checkpoint.before;
  const isUnchanged = async (path: string) =>
    !skippedFiles?.includes(path) && !(await liveChange(projectRoot, path, files[path]));
  const unchanged = await mapConcurrent(paths, FILES_AT_ONCE, async (path) =>
    (await isUnchanged(path)) ? [path] : [],
  );
  if (record.activeTurnId !== activeTurnId) return;
  for (const path of unchanged.flat()) {
    // Written again while the files were read.
    if ((preciseChangedPaths?.get(path) ?? 0) >= startedAt) continue;
    changedPaths.delete(path);
    preciseChangedPaths?.delete(path);
  }
  host.broadcast({ type: 'checkpoint.liveUpdated', sessionId, projectId, threadId });
}
