import { lstatSync } from 'node:fs';
import { posix } from 'node:path';
import { agentCreationTargets, shellCreationTargets } from '../../../../lib/commands/shell-targets.ts';
import { isMissing } from '../../../../lib/error-code.ts';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { ToolPart } from '../../../../lib/types/agent-message.ts';
import type { EngineState } from '../engine-state.ts';

const MAX_NEW_FOLDERS = 16;

/**
 * Notes what a tool call makes. It looks at once, while the call has not run yet: what existed before is the user's, however
 * the call changes it.
 */
export function trackToolCreations(
  { pendingToolCreations, agentCreatedFiles }: EngineState,
  sessionId: string,
  { callID, tool, state }: ToolPart,
  projectPath: string,
): void {
  const key = `${sessionId}:${callID}`;
  if (state.status === 'pending' || state.status === 'running') {
    if (pendingToolCreations.has(key)) return;
    const created = agentCreationTargets(tool, state.input, projectPath).flatMap(newPaths);
    if (created.length > 0) pendingToolCreations.set(key, [...new Set(created)]);
    return;
  }
  const created = pendingToolCreations.get(key) ?? [];
  pendingToolCreations.delete(key);
  if (state.status !== 'completed' || created.length === 0) return;
  const known = agentCreatedFiles.get(sessionId) ?? new Set();
  created.forEach((path) => known.add(path));
  agentCreatedFiles.set(sessionId, known);
}

/** The commands of a call that asks tell in which folder they run; the call itself may not. */
export function trackAskedCreations(
  { pendingToolCreations }: EngineState,
  { sessionId, tool }: PermissionRequest,
  commands: readonly string[],
  projectPath: string,
): void {
  if (!tool || commands.length === 0) return;
  const created = commands.flatMap((command) => shellCreationTargets(command, projectPath)).flatMap(newPaths);
  pendingToolCreations.set(`${sessionId}:${tool.callID}`, [...new Set(created)]);
}

export function dropSessionCreations(
  { pendingToolCreations, agentCreatedFiles }: EngineState,
  sessionId: string,
): void {
  agentCreatedFiles.delete(sessionId);
  for (const key of pendingToolCreations.keys()) if (key.startsWith(`${sessionId}:`)) pendingToolCreations.delete(key);
}

/** The path and the folders above it that do not exist yet. */
function newPaths(target: string): string[] {
  const paths: string[] = [];
  for (let path = target; isNew(path) && paths.length <= MAX_NEW_FOLDERS; path = posix.dirname(path)) {
    paths.push(path);
    if (posix.dirname(path) === path) break;
  }
  return paths;
}

/** A broken link is there too, and so may be what can't be looked at. */
function isNew(path: string): boolean {
  try {
    lstatSync(path);
    return false;
  } catch (error) {
    return isMissing(error);
  }
}
