/*
 * Turns the untyped input of an agent into a ScopeToolCall or throws a TypeError naming what is
 * wrong. One table of readers, FIELDS, decides which keys are accepted, in which order they are
 * checked and how each value is cleaned. Unknown keys are refused first, then the action is
 * checked, then the fields. Only single values are judged here; whether an action needs a field or
 * makes use of it is left to the code that runs it.
 */
import { APP_SCOPE_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import { ENVIRONMENT_MODES } from '../../lib/types/scope.ts';
import type { EnvironmentMode, SetupCommandSpec } from '../../lib/types/scope.ts';
import { SCOPE_MERGE_MODES } from '../../lib/types/scope-worktree.ts';
import type { ScopeMergeMode } from '../../lib/types/scope-worktree.ts';
import { isRecord } from '../../lib/validation.ts';

/**
 * Kept as its own list because its type is what the confirmation code accepts; the full list below
 * takes it in by spreading.
 */
export const DESTRUCTIVE_SCOPE_ACTIONS = ['detach_worktree', 'delete_scope', 'merge_into_project'] as const;
export type DestructiveScopeAction = (typeof DESTRUCTIVE_SCOPE_ACTIONS)[number];

/**
 * The refusal of an unknown action prints this list in this order.
 */
export const SCOPE_TOOL_ACTIONS = [
  'list',
  'status',
  'conflicts',
  'source_info',
  'detect_adoptable',
  'create',
  'rename',
  'pin',
  'unpin',
  'archive',
  'restore',
  'adopt',
  'repair',
  'retry_setup',
  'sync_from_main',
  'sync_to_main',
  'publish_branch',
  'open_pull_request',
  ...DESTRUCTIVE_SCOPE_ACTIONS,
] as const;
export type ScopeToolAction = (typeof SCOPE_TOOL_ACTIONS)[number];

const SYNC_STRATEGIES = ['merge', 'rebase', 'ff-only'] as const;
export type SyncStrategy = (typeof SYNC_STRATEGIES)[number];
const THREAD_DISPOSITIONS = ['move-to-default', 'delete'] as const;

/**
 * The limits count UTF-16 units after trimming, and a text of exactly the limit passes.
 */
const REFERENCE = 250;
const TITLE = 120;
const PATH = 4_096;
const BODY = 65_536;
const MAX_SETUP_COMMANDS = 20;

/** What an agent asks for. */
export interface ScopeToolCall {
  action: ScopeToolAction;
  scope?: string;
  title?: string;
  name?: string;
  baseBranch?: string;
  sourcePath?: string;
  branch?: string;
  remote?: string;
  head?: string;
  base?: string;
  body?: string;
  draft?: boolean;
  /**
   * Names the scope to merge into, by id or name like `scope`; the Default scope if left out.
   */
  target?: string;
  runSetup?: boolean;
  attachThread?: boolean;
  deleteBranch?: boolean;
  /**
   * Left out, a destructive action only describes what it would do.
   */
  confirm?: boolean;
  environmentMode?: EnvironmentMode;
  strategy?: SyncStrategy;
  mode?: ScopeMergeMode;
  threads?: (typeof THREAD_DISPOSITIONS)[number];
  setupCommands?: SetupCommandSpec[];
}

/**
 * The `-?` makes a reader compulsory for each optional field, so a field added to ScopeToolCall
 * does not compile until FIELDS can read it.
 */
type Readers = {
  [Field in Exclude<keyof ScopeToolCall, 'action'>]-?: (value: unknown, field: string) => ScopeToolCall[Field];
};

/** In the order in which problems are reported. */
const FIELDS: Readers = {
  scope: text(REFERENCE),
  title: text(TITLE),
  name: text(TITLE),
  baseBranch: text(REFERENCE),
  sourcePath: text(PATH),
  branch: text(REFERENCE),
  remote: text(REFERENCE),
  head: text(REFERENCE),
  base: text(REFERENCE),
  body: text(BODY),
  draft: flag,
  target: text(REFERENCE),
  runSetup: flag,
  attachThread: flag,
  deleteBranch: flag,
  confirm: flag,
  environmentMode: choice(ENVIRONMENT_MODES),
  strategy: choice(SYNC_STRATEGIES),
  mode: choice(SCOPE_MERGE_MODES),
  threads: choice(THREAD_DISPOSITIONS),
  setupCommands: readSetupCommands,
};

export const SCOPE_TOOL_INPUT_KEYS: readonly string[] = ['action', ...Object.keys(FIELDS)];

/** Refuses whatever it does not know: a mistyped request must not look like a different one that worked. */
export function parseScopeToolInput(input: Record<string, unknown>): ScopeToolCall {
  // Looks at keys, not values, so an unknown key is refused even when it holds null.
  const unknown = Object.keys(input).find((key) => !SCOPE_TOOL_INPUT_KEYS.includes(key));
  if (unknown !== undefined) throw new TypeError(`Unsupported ${APP_SCOPE_UTILITY_ID} input field: ${unknown}`);
  // An action that is not a string is treated like a blank one and reported as missing.
  const name = typeof input['action'] === 'string' ? input['action'].trim() : '';
  if (name === '') throw new TypeError('action is required');
  const action = SCOPE_TOOL_ACTIONS.find((candidate) => candidate === name);
  if (action === undefined)
    throw new TypeError(`Unsupported action “${name}”. Use one of: ${SCOPE_TOOL_ACTIONS.join(', ')}`);
  // Null counts as left out, and so does a text that is blank after trimming: `{ action: ' list ',
  // scope: '  ', title: null }` becomes just `{ action: 'list' }`. Absent fields get no key at
  // all, not one holding undefined.
  const fields = Object.entries(FIELDS).flatMap(([field, read]) => {
    const value = input[field] ?? undefined;
    const checked = value === undefined ? undefined : read(value, field);
    return checked === undefined ? [] : [[field, checked] as const];
  });
  return { action, ...Object.fromEntries(fields) };
}

function text(max: number): (value: unknown, field: string) => string | undefined {
  return (value, field) => {
    if (typeof value !== 'string') throw new TypeError(`${field} must be a string`);
    const trimmed = value.trim();
    if (trimmed.length > max) throw new TypeError(`${field} must be at most ${max} characters`);
    // A blank text becomes undefined, which makes the caller drop the field.
    return trimmed || undefined;
  };
}

/**
 * Nothing is converted: the string “yes” for `confirm` is an error, not a yes.
 */
function flag(value: unknown, field: string): boolean {
  if (typeof value !== 'boolean') throw new TypeError(`${field} must be true or false`);
  return value;
}

function choice<const Value>(values: readonly Value[]): (value: unknown, field: string) => Value {
  return (value, field) => {
    // Compared as it stands, without trimming or folding case, unlike the texts.
    const chosen = values.find((candidate) => candidate === value);
    if (chosen === undefined) throw new TypeError(`${field} must be one of: ${values.join(', ')}`);
    return chosen;
  };
}

function readSetupCommands(value: unknown): SetupCommandSpec[] {
  if (!Array.isArray(value)) throw new TypeError('setupCommands must be an array');
  if (value.length > MAX_SETUP_COMMANDS)
    throw new TypeError(`setupCommands must contain at most ${MAX_SETUP_COMMANDS} commands`);
  // `map` supplies the index for the messages, so entries are counted from 0.
  return value.map(readSetupCommand);
}

function readSetupCommand(value: unknown, index: number): SetupCommandSpec {
  const entry = `setupCommands entry ${index}`;
  if (!isRecord(value)) throw new TypeError(`${entry} must be an object`);
  // A key such as `cwd` is refused instead of dropped, since the command would otherwise run
  // differently from what was asked.
  const unknown = Object.keys(value).find((key) => key !== 'executable' && key !== 'args');
  if (unknown !== undefined) throw new TypeError(`${entry} has an unsupported field: ${unknown}`);
  // Null, missing and blank all end in the same “needs an executable”.
  const executable = value['executable'] == null ? undefined : text(PATH)(value['executable'], `${entry} executable`);
  if (executable === undefined) throw new TypeError(`${entry} needs an executable`);
  const args: unknown = value['args'] ?? [];
  if (!Array.isArray(args)) throw new TypeError(`${entry} args must be an array`);
  return {
    executable,
    args: args.map((argument: unknown, position) => {
      // Arguments are kept exactly as given, neither trimmed nor dropped when empty, because both
      // can matter to a command: `['ci', '']` stays two arguments.
      if (typeof argument !== 'string') throw new TypeError(`${entry} argument ${position} must be a string`);
      return argument;
    }),
  };
}
