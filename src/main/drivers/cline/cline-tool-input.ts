import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { patchPaths } from '../../checkpoints/patch-paths.ts';

// Cline's tools take lists where those of other harnesses take one thing.

const PATH_KEYS = ['path', 'filePath', 'file_path', 'paths', 'files', 'file_paths'];

/** The files that a call reads or writes. */
export function clinePaths(tool: string, input: UnknownRecord): string[] {
  return tool === 'apply_patch' ? patchPaths(textOf(input, 'input') ?? '') : pathsIn(input);
}

function pathsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  if (Array.isArray(value)) return value.flatMap(pathsIn);
  return isRecord(value) ? PATH_KEYS.flatMap((key) => pathsIn(value[key])) : [];
}

/** A command is a line or a program with its arguments, alone or in a list. */
export function clineCommands(value: unknown): string[] {
  if (typeof value === 'string') return value.trim() ? [value.trim()] : [];
  if (Array.isArray(value)) return value.flatMap(clineCommands);
  if (!isRecord(value)) return [];
  const args = (listOf(value, 'args') ?? []).map((word) => ` '${String(word).replaceAll("'", String.raw`'\''`)}'`);
  const named = clineCommands([value['command'], value['cmd']]).map((line) => line + args.join(''));
  return [...clineCommands(value['commands']), ...named];
}

/** The input with what the call is about under the names that the rest of the app reads. */
export function withSharedFields(tool: string, input: UnknownRecord): UnknownRecord {
  const paths = clinePaths(tool, input);
  const [request] = (listOf(input, 'requests') ?? []).filter(isRecord);
  const shared: Readonly<Record<string, UnknownRecord>> = {
    run_commands: { command: clineCommands(input).join('\n') },
    search_codebase: { query: listOf(input, 'queries')?.join(', ') },
    fetch_web_content: { url: request?.['url'] },
    read_files: { path: paths[0] },
    apply_patch: paths.length === 1 ? { path: paths[0] } : { changes: paths.map((path) => ({ path })) },
  };
  return { ...input, ...withoutAbsent(shared[tool] ?? {}) };
}
