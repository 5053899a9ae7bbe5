/*
 * Prepares the launch description of a terminal whose program is the SSH client, for a thread's
 * Vantle or for a bare shell in the home folder. A thread's request is first checked here and
 * turned into a folder, an optional script and the variables of its account; then both kinds of
 * terminal take the same last step. That step builds the remote command, prepares the SSH
 * connection and puts typed variables in a file on the Vantle, so the file is in place before the
 * caller can open the terminal. The returned launch belongs to the caller, who must call its
 * `dispose`.
 */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import type { TerminalLaunch } from '../../../lib/types/terminal.ts';
import { VANTLE_VARIABLES_FOLDER } from '../../../lib/vantles/layout.ts';
import { isRemoteVantleId } from '../../../lib/vantles/vantle.ts';
import { accountOfThread } from '../../../lib/workspace/thread-account.ts';
import { remoteTerminalCommand, terminalVariables } from '../ssh/remote-commands.ts';
import { detectRemoteShell } from '../ssh/vantle-remote-shell.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';
import type { VantleAccounts } from './vantle-accounts.ts';
import type { VantleService } from './vantle-service.ts';
import { type PlacedThread, type Projects, resolveVantleThreadRoot } from './vantle-thread-root.ts';

const MAX_VARIABLES = 100;
/**
 * Counted in UTF-16 units, not bytes; a value of exactly 32,768 still passes.
 */
const MAX_VALUE_CHARS = 32_768;
const MAX_SCRIPT_CHARS = 100_000;

/**
 * The service takes this folder as a root, with `~/`, while the remote command gets the same
 * folder without it. Both must name one place, or the command would look for a file that was
 * written elsewhere.
 */
const VARIABLES_ROOT = `~/${VANTLE_VARIABLES_FOLDER}`;

type Variables = Record<string, string>;

interface LaunchRequest {
  root?: string | undefined;
  script?: string | undefined;
  /**
   * Goes into the remote command as it is, whereas `variables` reach that command only as the path
   * of a file.
   */
  environment: Variables;
  /** What the user typed, which may be secret. */
  variables?: Variables;
}

export interface VantleTerminalParts {
  ssh: VantleSsh;
  storage: { resolve(relativePath: string): string };
  /**
   * `probe` and `clone` are not called in this class, but `resolveVantleThreadRoot` needs them
   * when it is handed this service.
   */
  service: Pick<VantleService, 'probe' | 'workspace' | 'clone' | 'putFile'>;
  accounts: Pick<VantleAccounts, 'sync'>;
  accountRegistry: {
    resolveForProvider(harnessId: string, providerId?: string, accountId?: string): Promise<HarnessAccount>;
  };
  nameOf(vantleId: string): Promise<string>;
  threadCreation: { awaitReady(threadId: string): Promise<void> };
  threads: { getThread(projectId: string, threadId: string): Promise<PlacedThread | undefined> };
  projects: Projects;
}

export interface ThreadTerminalRequest {
  projectId: string;
  threadId: string;
  /** Below the checkout. */
  directory?: string;
  /** Absent for a terminal that the user types in. */
  script?: string;
  variables?: Variables;
}

/** Prepares terminals on Vantles: each is a run of the SSH client in a terminal of this computer. */
export class VantleTerminals {
  readonly #parts: VantleTerminalParts;

  constructor(parts: VantleTerminalParts) {
    this.#parts = parts;
  }

  /** In the thread's checkout; undefined when the thread works on this computer. */
  async threadLaunch(request: ThreadTerminalRequest): Promise<TerminalLaunch | undefined> {
    const { projectId, threadId, directory, script, variables = {} } = request;
    const { threadCreation, threads } = this.#parts;
    // Must come before the thread is read, as its settings decide where the terminal goes.
    await threadCreation.awaitReady(threadId);
    const thread = await threads.getThread(projectId, threadId);
    // Catches a thread that does not exist as well as one that belongs to another project.
    if (thread?.projectId !== projectId) throw new Error('This terminal thread is unavailable.');
    const vantleId = thread.settings?.vantleId;
    if (!isRemoteVantleId(vantleId)) return undefined;
    requireVariables(variables);
    // Only an absent script means a terminal to type in, so a blank one is refused instead of
    // opening a shell by surprise.
    if (script !== undefined && (!script.trim() || script.length > MAX_SCRIPT_CHARS || script.includes('\0')))
      throw new Error('Action script is invalid.');
    const bound = thread.settings?.vantlePath || undefined;
    const isKnown = script === undefined && !directory && !bound?.startsWith('~');
    const root = isKnown ? bound : await this.#folderOf(thread, vantleId, directory);
    // Only a script gets the account's variables; a terminal that the user types in starts without
    // them.
    const account = script === undefined ? {} : await this.#accountOf(thread, vantleId);
    return this.#launch(vantleId, { root, script, environment: account, variables });
  }

  /** The user's shell in the home folder. */
  shellLaunch(vantleId: string): Promise<TerminalLaunch> {
    return this.#launch(vantleId, { environment: {} });
  }

  /**
   * Resolving the root may create or clone the checkout first, so this can take long.
   */
  async #folderOf(thread: PlacedThread, vantleId: string, directory = ''): Promise<string> {
    const { service, projects } = this.#parts;
    const { root } = await resolveVantleThreadRoot(service, thread, projects);
    if (directory === '') return root;
    const { file } = await service.workspace(vantleId, { operation: 'stat', root, path: directory });
    if (file.kind !== 'directory') throw new Error('Choose a directory inside the Vantle workspace.');
    // The path comes from the service's answer, not from the request: `packages/app` below
    // `/home/u/repo` gives `/home/u/repo/packages/app`, and an empty path stands for the root
    // itself.
    return file.path === '' ? root : `${root}/${file.path}`;
  }

  /**
   * What the sync of the account to the Vantle answers becomes the environment of the script.
   */
  async #accountOf(thread: PlacedThread, vantleId: string): Promise<Variables> {
    const { accounts, accountRegistry } = this.#parts;
    const { settings = {} } = thread;
    const { harnessId = DEFAULT_AGENT_ID, providerId } = settings;
    const account = await accountRegistry.resolveForProvider(harnessId, providerId, accountOfThread(thread, settings));
    return accounts.sync(vantleId, account);
  }

  async #launch(
    vantleId: string,
    { root, script, environment, variables = {} }: LaunchRequest,
  ): Promise<TerminalLaunch> {
    const { ssh, storage, service, nameOf } = this.#parts;
    const vantleName = await nameOf(vantleId);
    // Asked anew each time: a Vantle that is out of reach says so here, and not in a terminal.
    const shell = await detectRemoteShell(ssh, vantleId);
    // A fresh name for each launch keeps terminals that open at the same time from sharing or
    // removing each other's variables.
    const name = randomUUID();
    const hasVariables = Object.keys(variables).length > 0;
    const variablesFile = hasVariables ? `${VANTLE_VARIABLES_FOLDER}/${name}` : undefined;
    const command = remoteTerminalCommand({ shell, root, environment, variablesFile, script });
    // From here on there is something to dispose of, hence the `try` that follows at once.
    const launch = await ssh.prepare(vantleId, { command, interactive: script === undefined, forwardAgent: true });
    try {
      if (hasVariables) {
        // The folder has to exist before `putFile` stages its first chunk in it.
        await service.workspace(vantleId, { operation: 'ensure', root: VARIABLES_ROOT });
        await service.putFile(vantleId, VARIABLES_ROOT, name, Buffer.from(terminalVariables(shell, variables)));
      }
      const localCwd = storage.resolve('vantles/terminals');
      await mkdir(localCwd, { recursive: true, mode: 0o700 });
      const { executable, args, env } = launch;
      const dispose = async (): Promise<void> => {
        await launch.dispose();
        if (!hasVariables) return;
        // It is there still when the terminal was never opened.
        const left = { operation: 'remove', root: VARIABLES_ROOT, path: name } as const;
        // Not awaited, and a failure is ignored: closing a terminal must not hang or fail because
        // the Vantle is out of reach or the file is already gone.
        service.workspace(vantleId, left).catch(() => undefined);
      };
      return { vantleId, vantleName, executable, args, environment: env, localCwd, remoteCwd: root ?? '~', dispose };
    } catch (error) {
      // The caller never receives this launch, so nobody else could release it.
      await launch.dispose();
      throw error;
    }
  }
}

/**
 * Throws on the first broken rule. `PATH_2` is a valid name, `2PATH` and `MY-VAR` are not; an
 * empty value is allowed. Values are tested for being strings at run time too, whatever their
 * declared type says.
 */
function requireVariables(variables: Variables): void {
  const entries = Object.entries(variables);
  if (entries.length > MAX_VARIABLES) throw new Error('An action has too many variables.');
  const isValid = ([name, value]: [string, unknown]): boolean =>
    /^[A-Za-z_]\w*$/.test(name) &&
    typeof value === 'string' &&
    value.length <= MAX_VALUE_CHARS &&
    !value.includes('\0');
  if (!entries.every(isValid)) throw new Error('An action variable is invalid.');
}
