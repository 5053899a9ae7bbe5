/*
 * Rebuilds a permission that OpenCode asks for, by its kind, from the asked patterns, the metadata
 * and the input of the tool call. Each branch starts from the same identifying fields and sets its
 * own patterns and metadata; without a call, the input counts as empty.
 */
import { resolve } from 'node:path';
import type { PermissionRequest } from '../../../lib/types/agent-event.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import { fromProject } from '../permissions/command-place.ts';
import type { AskedPermission, ToolCall, Turn } from './turns.ts';
import { recordsIn } from './wire.ts';

/**
 * The request as the permission policy needs it. OpenCode names the pieces of a command without what joins them, paths
 * from the root of its repository, and a search by what is searched for.
 */
export function permissionRequestOf(
  { sessionId, projectPath, root }: Pick<Turn, 'sessionId' | 'projectPath' | 'root'>,
  { id, permission, patterns, metadata, tool }: AskedPermission,
  call: ToolCall | undefined,
): PermissionRequest {
  const request = { id, sessionId, permission, ...(tool && { tool }) };
  const input = call?.input ?? {};
  switch (permission) {
    case 'bash':
    case 'shell': {
      const written = textOf(metadata, 'command') ?? textOf(input, 'command');
      // With no whole command to be found, the separate pieces go on as they were asked.
      if (written === undefined) return { ...request, patterns, metadata };
      const command = fromProject(written, textOf(input, 'workdir'), projectPath);
      return { ...request, patterns: [command], metadata: { input: { ...input, command } } };
    }
    case 'read':
    case 'edit': {
      const files = recordsIn(metadata['files']);
      // A move is judged by its target too; files without one add nothing.
      const moved = files.flatMap((file) => textOf(file, 'movePath') ?? []);
      // With root `/repo`, `src/a.ts` becomes `/repo/src/a.ts`, while an absolute path stays as it
      // is.
      const paths = [...patterns, ...moved].map((path) => resolve(root, path));
      return {
        ...request,
        permission: files.some((file) => file['type'] === 'delete') ? 'delete' : permission,
        patterns: [...new Set(paths)],
        metadata: { input },
      };
    }
    case 'glob':
    case 'grep':
      // Without a path, the empty string resolves to the project folder itself.
      return { ...request, patterns: [resolve(projectPath, textOf(input, 'path') ?? '')], metadata: { input } };
    case 'task':
    case 'subagent':
      return { ...request, permission: 'task', patterns: [], metadata: { description: input['description'] } };
    default:
      // Metadata comes last, so an `input` of its own replaces the call's.
      return { ...request, patterns: patterns.filter((each) => each !== '*'), metadata: { input, ...metadata } };
  }
}
