/*
 * Turns the untyped argument lists of terminal requests into typed objects, or throws at the first
 * value that can't be used. The readers take their arguments by position and share the checks for
 * IDs, place and size. Environment and variables are passed on unchecked as unknown, so whoever
 * uses them must filter them first.
 */
import { validateBoundedInteger, validateEntityId } from '../../lib/validation.ts';

export interface TerminalSize {
  cols: number;
  rows: number;
}

export interface ShellRequest extends TerminalSize {
  id: string;
  projectId: string;
  /**
   * Empty when the request names no thread.
   */
  threadId: string;
  scopeBucketId?: string;
  /** Below the project's or the scope's folder. */
  directory?: string;
}

export interface CommandRequest extends TerminalSize {
  id: string;
  command: string;
  args: string[];
  /**
   * Left out when no positive number was given.
   */
  idleTimeoutMs?: number;
  environment: unknown;
}

export interface ActionRequest extends TerminalSize {
  id: string;
  projectId: string;
  threadId: string;
  script: string;
  variables: unknown;
  scopeBucketId?: string;
}

export interface VantleRequest extends TerminalSize {
  id: string;
  vantleId: string;
}

const MAX_SCRIPT_CHARS = 100_000;
const MAX_ARGUMENTS = 256;
const MAX_ARGUMENT_CHARS = 100_000;
const MAX_SIDE = 1_000;
/**
 * One day.
 */
const MAX_IDLE_TIMEOUT_MS = 86_400_000;

export function readTerminalId(value: unknown): string {
  // The u flag counts code points, so an emoji is one of the 256 characters. Whitespace and
  // control characters are refused anywhere in the ID.
  if (typeof value !== 'string' || !/^[^\s\p{Cc}]{1,256}$/u.test(value)) throw new TypeError('Terminal ID is invalid');
  return value;
}

/** Nothing for what no terminal can have. A hidden one has no room at all for a moment. */
export function readSize(cols: unknown, rows: unknown): TerminalSize | undefined {
  // NaN would pass through the clamping below unchanged, so it has to be stopped here.
  if (typeof cols !== 'number' || typeof rows !== 'number' || !Number.isFinite(cols) || !Number.isFinite(rows))
    return undefined;
  // Rounds down, then clamps: 80.9 becomes 80, 0 becomes 1 and 5,000 becomes 1,000.
  const side = (length: number): number => Math.min(Math.max(Math.floor(length), 1), MAX_SIDE);
  return { cols: side(cols), rows: side(rows) };
}

export function readShellRequest([
  id,
  projectId,
  threadId,
  cols,
  rows,
  scopeBucketId,
  directory,
]: readonly unknown[]): ShellRequest {
  // Null counts as left out, like undefined. Whether the folder exists or lies inside the base is
  // not checked here.
  if (directory !== undefined && directory !== null && typeof directory !== 'string')
    throw new TypeError('Terminal directory is invalid');
  return {
    ...readPlace(id, projectId, threadId, scopeBucketId),
    ...requireSize(cols, rows),
    ...(typeof directory === 'string' && { directory }),
  };
}

/** A page that only wants to see its action again names no script. */
export function readActionRequest([
  id,
  projectId,
  threadId,
  script,
  variables,
  cols,
  rows,
  scopeBucketId,
]: readonly unknown[]): ActionRequest {
  // An empty script passes, since it stands for a page that only wants its action back.
  if (typeof script !== 'string' || script.length > MAX_SCRIPT_CHARS || script.includes('\0'))
    throw new Error('Action script is invalid');
  return { ...readPlace(id, projectId, threadId, scopeBucketId), ...requireSize(cols, rows), script, variables };
}

export function readCommandRequest([
  id,
  command,
  args,
  cols,
  rows,
  idleTimeoutMs,
  environment,
]: readonly unknown[]): CommandRequest {
  // Trimming serves this test alone; the command is passed on with its spaces.
  if (typeof command !== 'string' || command.trim() === '' || command.includes('\0'))
    throw new TypeError('Terminal command is invalid');
  // Zero, a negative number or another type means no timeout rather than an error. A positive
  // number must still pass the check for an integer from 1 to the maximum.
  const timed = typeof idleTimeoutMs === 'number' && idleTimeoutMs > 0;
  return {
    id: readTerminalId(id),
    command,
    args: readArguments(args),
    ...requireSize(cols, rows),
    environment,
    ...(timed && { idleTimeoutMs: validateBoundedInteger(idleTimeoutMs, 'Idle timeout', 1, MAX_IDLE_TIMEOUT_MS) }),
  };
}

export function readVantleRequest([id, vantleId, cols, rows]: readonly unknown[]): VantleRequest {
  return { id: readTerminalId(id), vantleId: validateEntityId(vantleId, 'Vantle ID'), ...requireSize(cols, rows) };
}

function readPlace(
  id: unknown,
  projectId: unknown,
  threadId: unknown,
  scopeBucketId: unknown,
): Pick<ShellRequest, 'id' | 'projectId' | 'threadId' | 'scopeBucketId'> {
  // An empty, null or missing thread ID becomes '', while an empty scope ID leaves its key out
  // altogether. Project ID has no such way round and must be valid.
  return {
    id: readTerminalId(id),
    projectId: validateEntityId(projectId, 'Project ID'),
    threadId: threadId ? validateEntityId(threadId, 'Thread ID') : '',
    ...(scopeBucketId ? { scopeBucketId: validateEntityId(scopeBucketId, 'Scope ID') } : {}),
  };
}

/**
 * For requests that can't go on without a size, where readSize alone leaves the choice to its
 * caller.
 */
function requireSize(cols: unknown, rows: unknown): TerminalSize {
  const size = readSize(cols, rows);
  if (!size) throw new TypeError('Terminal size must be two numbers, columns and rows');
  return size;
}

/** Kept as they are, spaces at the ends included. */
function readArguments(value: unknown): string[] {
  const isUsable =
    Array.isArray(value) &&
    value.length <= MAX_ARGUMENTS &&
    value.every(
      (argument): argument is string =>
        typeof argument === 'string' && argument.length <= MAX_ARGUMENT_CHARS && !argument.includes('\0'),
    );
  if (!isUsable) throw new TypeError('Terminal command arguments are invalid');
  // A copy, so later changes to the caller's array don't reach the checked arguments.
  return [...value];
}
