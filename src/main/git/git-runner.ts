import { devNull } from 'node:os';
import { stripVTControlCharacters } from 'node:util';
import { gitCommandIndex } from '../../lib/commands/git-options.ts';
import { errorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { runProgram } from '../base/run-program.ts';
import { ownConfigurationOf } from './git-folder.ts';

export type GitSetting = readonly [key: string, value: string];

export interface RepositorySettings {
  own: GitSetting[];
  trusted: Map<string, string>;
}

export interface GitRunOptions {
  /**
   * The user asked for this command, so the repository's hooks, filters and helpers run as they would in a terminal.
   * Any other command runs no program that the repository names: opening a folder must not run its code.
   */
  asked?: boolean;
  /** The user has agreed to these programs already. */
  isAllowed?: boolean;
  timeoutMs?: number;
  /** Ends the fixed time: every word of git's, such as its progress, begins it anew. */
  onProgress?: () => void;
  maxBytes?: number;
  signal?: AbortSignal;
  input?: string;
  env?: Readonly<Record<string, string>>;
  /** For this command alone. They travel in the environment, which other users can't read. */
  config?: readonly GitSetting[];
  /** Lets the reads of one operation share one look at the repository's configuration. */
  guard?: () => Promise<RepositoryGuard>;
}

/**
 * Asks the user before a command that they asked for runs what the repository's own `.git` names: a clone never brings
 * that, but an archive does. Set where there is a window to ask in.
 */
export const programsQuestion: {
  ask?: (directory: string) => Promise<boolean>;
  /** Whether the user has said yes for good. Asks nobody. */
  isAllowed?: (directory: string) => Promise<boolean>;
} = {};

/** What undoes the repository's own programs, or the failure to find that out. */
export type RepositoryGuard = { config: GitSetting[]; transports: string } | GitRun;

export type GitRun = Awaited<ReturnType<typeof runProgram>>;

const TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/** Set when the app was started from a hook; they would point every command at that repository. */
const INHERITED_REPOSITORY = ['GIT_DIR', 'GIT_WORK_TREE', 'GIT_INDEX_FILE', 'GIT_COMMON_DIR', 'GIT_PREFIX'];

export const NO_PROGRAMS: readonly GitSetting[] = [
  ['core.fsmonitor', ''],
  ['core.hooksPath', devNull],
  ['log.showSignature', 'false'],
  ['maintenance.auto', 'false'],
  ['gc.auto', '0'],
];
/** The app writes and reads messages in UTF-8, whatever the user's terminal is set to. */
const MESSAGES_IN_UTF8: readonly GitSetting[] = [
  ['i18n.commitEncoding', 'UTF-8'],
  ['i18n.logOutputEncoding', 'UTF-8'],
];
/** A submodule has a configuration of its own, so git must not start inside it. */
const NO_SUBMODULES = '--ignore-submodules=dirty';
const NO_DIFF_PROGRAMS = ['--no-ext-diff', '--no-textconv'];
const NO_PROGRAM_OPTIONS: Readonly<Record<string, readonly string[]>> = {
  status: [NO_SUBMODULES],
  diff: [...NO_DIFF_PROGRAMS, NO_SUBMODULES, '--submodule=short'],
  log: NO_DIFF_PROGRAMS,
  show: NO_DIFF_PROGRAMS,
  fetch: ['--no-recurse-submodules'],
};
/** These read no file's content and start no program, so they need no look at the repository's configuration first. */
const READS_NO_CONTENT = new Set([
  'check-ignore',
  'config',
  'for-each-ref',
  'init',
  'log',
  'ls-files',
  'merge-base',
  'reflog',
  'remote',
  'rev-list',
  'rev-parse',
  'symbolic-ref',
  'worktree list',
  'worktree move',
  'worktree prune',
  'worktree repair',
  'worktree unlock',
]);
export const FILTER_KEY = /^(filter|lfs\.extension)\..+\.(clean|smudge|process|required)$/s;
/** Any read can reach a remote, too: a partial clone fetches what it lacks. */
export const TRANSPORT_KEY =
  /^(core\.(sshcommand|askpass|gitproxy|alternaterefscommand)|credential\.(.+\.)?helper|remote\..+\.uploadpack)$/s;
export const INCLUDE_KEY = /^include(if)?\./;
const PLAIN_TRANSPORTS = 'file:git:http:https:ssh';

/** A git command that did not succeed; its message is git's own text. */
export class GitCommandError extends Error {
  readonly run: GitRun;

  constructor(args: readonly string[], run: GitRun) {
    super(failureText(args, run), { cause: run.error });
    this.run = run;
  }

  get isGitMissing(): boolean {
    return errorCode(this.run.error) === 'ENOENT';
  }
}

/** Every git command of the app starts here. Never rejects. */
export async function runGitProgram(
  directory: string,
  args: readonly string[],
  options: GitRunOptions = {},
): Promise<GitRun> {
  const at = gitCommandIndex(args);
  const command = args[at] ?? '';
  const isPlain = READS_NO_CONTENT.has(command) || READS_NO_CONTENT.has(`${command} ${args[at + 1]}`);
  if (options.asked) {
    const question = isPlain || options.isAllowed ? undefined : programsQuestion.ask?.(directory);
    const answer = await question?.catch(errorText);
    if (answer === false) return refusal("This project's own commands were not allowed, so git has not begun");
    return typeof answer === 'string' ? refusal(answer) : start(directory, args, options);
  }
  const guard = isPlain ? { config: [], transports: '' } : await (options.guard?.() ?? guardOf(directory));
  if ('end' in guard) return guard;
  return start(directory, args.toSpliced(at + 1, 0, ...(NO_PROGRAM_OPTIONS[command] ?? [])), {
    ...options,
    // The user's own git commands must not wait for ours.
    env: { ...options.env, GIT_ALLOW_PROTOCOL: guard.transports, GIT_OPTIONAL_LOCKS: '0' },
    config: [...(options.config ?? []), ...NO_PROGRAMS, ...guard.config],
  });
}

/** What git printed. Fails with a `GitCommandError`. */
export async function gitOutput(directory: string, args: readonly string[], options?: GitRunOptions): Promise<Buffer> {
  const run = await runGitProgram(directory, args, options);
  if (!hasSucceeded(run)) throw new GitCommandError(args, run);
  return run.stdout;
}

export async function gitText(directory: string, args: readonly string[], options?: GitRunOptions): Promise<string> {
  return (await gitOutput(directory, args, options)).toString('utf8');
}

export function hasSucceeded({ end, code }: GitRun): boolean {
  return end === 'exit' && code === 0;
}

/** By folder, the words of a configuration that names no program, and includes none that might. */
const harmless = new Map<string, string>();

/**
 * Undoes the programs that the repository's own configuration names; the user's and the system's stay. So do filters that the
 * user has allowed: without them, git takes each file that was checked out through one for changed.
 */
export async function guardOf(directory: string): Promise<RepositoryGuard> {
  const configuration = await ownConfigurationOf(directory);
  if (configuration !== undefined && harmless.get(directory) === configuration)
    return { config: [], transports: PLAIN_TRANSPORTS };
  const run = await listSettings(directory);
  if (!hasSucceeded(run)) return run;
  const { own, trusted } = settingsIn(run);
  const keys = new Set(own.map(([key]) => key));
  const isHarmless = keys
    .values()
    .every((key) => ![FILTER_KEY, TRANSPORT_KEY, INCLUDE_KEY].some((each) => each.test(key)));
  if (configuration !== undefined && isHarmless) harmless.set(directory, configuration);
  const filters = [...keys].filter((key) => FILTER_KEY.test(key));
  if (filters.some((key) => key.includes('\uFFFD'))) {
    // Such a name can't be written into the environment, so its filter can't be undone.
    return refusal('A filter of this repository has an unreadable name');
  }
  const areAllowed = filters.length > 0 && (await programsQuestion.isAllowed?.(directory).catch(() => false));
  return {
    config: areAllowed ? [] : filters.map((key) => [key, trusted.get(key) ?? '']),
    transports: keys.values().some((key) => TRANSPORT_KEY.test(key)) ? '' : PLAIN_TRANSPORTS,
  };
}

/** What the repository's own configuration sets, in its order, and what the user's and the system's do. */
export async function settingsOf(directory: string): Promise<RepositorySettings> {
  const run = await listSettings(directory);
  if (!hasSucceeded(run)) throw new GitCommandError(['config'], run);
  return settingsIn(run);
}

function listSettings(directory: string): Promise<GitRun> {
  return start(directory, ['config', '--list', '--show-scope', '-z'], {});
}

function settingsIn({ stdout }: GitRun): RepositorySettings {
  const own: GitSetting[] = [];
  const trusted = new Map<string, string>();
  const fields = stdout.toString('utf8').split('\0').values();
  for (const scope of fields) {
    const [key = '', ...value] = (fields.next().value ?? '').split('\n');
    const text = value.length === 0 ? 'true' : value.join('\n');
    if (scope === 'local' || scope === 'worktree') own.push([key, text]);
    else trusted.set(key, text);
  }
  return { own, trusted };
}

async function start(directory: string, args: readonly string[], options: GitRunOptions): Promise<GitRun> {
  const env: Record<string, string> = await buildProcessEnvironmentAsync();
  for (const name of INHERITED_REPOSITORY) delete env[name];
  // Git's messages are matched in English, and nobody is there to answer a prompt or close an editor.
  Object.assign(env, { LANGUAGE: 'en', LC_MESSAGES: 'C', GIT_TERMINAL_PROMPT: '0', GIT_EDITOR: ':' }, options.env);
  return runProgram('git', ['-C', directory, ...args], {
    env: withGitSettings(env, [...MESSAGES_IN_UTF8, ...(options.config ?? [])]),
    timeoutMs: options.timeoutMs ?? TIMEOUT_MS,
    maxBytes: options.maxBytes ?? MAX_OUTPUT_BYTES,
    ...(options.input !== undefined && { input: options.input }),
    ...(options.signal && { signal: options.signal }),
    ...(options.onProgress && { renewsTime: true, onOutput: options.onProgress }),
  });
}

/** For whatever git is started in the environment. The settings that are counted there reach none of before 2.31. */
export function withGitSettings<Environment extends NodeJS.ProcessEnv>(
  env: Environment,
  settings: readonly GitSetting[],
): Environment & { GIT_CONFIG_PARAMETERS: string } {
  const quoted = (text: string): string => `'${text.replaceAll("'", String.raw`'\''`)}'`;
  // An older git can't read the form for a key with a "=", and refuses to start.
  const words = settings.map(([key, value]) =>
    key.includes('=') ? `${quoted(key)}=${quoted(value)}` : quoted(`${key}=${value}`),
  );
  return { ...env, GIT_CONFIG_PARAMETERS: [env['GIT_CONFIG_PARAMETERS'], ...words].filter(Boolean).join(' ') };
}

/** As git itself ends where it has done nothing; after 1, a part may be done. */
function refusal(reason: string): GitRun {
  return { end: 'exit', code: 128, signal: null, stdout: Buffer.alloc(0), stderr: Buffer.from(reason) };
}

/** What git and the repository's hooks said, without the colours in which many hooks print. */
export function failureWords({ stdout, stderr }: GitRun): string {
  // A merge prints what it begins to the one, and why it stopped to the other.
  const words = [stderr, stdout].map((bytes) => stripVTControlCharacters(bytes.toString('utf8')).trim());
  return words.filter(Boolean).join('\n');
}

function failureText(args: readonly string[], run: GitRun): string {
  const { end, code, signal, error } = run;
  const command = `git ${args[gitCommandIndex(args)]}`;
  if (error) return error.message;
  if (end === 'timeout') return `${command} took too long and was stopped`;
  if (end === 'limit') return `${command} printed more than can be read`;
  return failureWords(run) || `${command} ended with ${signal ?? `exit code ${code}`}`;
}
