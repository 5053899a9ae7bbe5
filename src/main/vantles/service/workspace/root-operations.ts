/*
 * Carries out one request against a checkout. `run` checks the input, looks for the channel among
 * the file channels and then among the git channels, and calls it with the decoded arguments. Git
 * handlers are gathered by letting the app's registration functions write into a map. They run
 * with the identity in `process.env` and with known failures reworded; as that environment belongs
 * to the whole process, one `run` must end before the next begins.
 */
import { isRecord, validateEntityId } from '../../../../lib/validation.ts';
import { runsAtCheckout } from '../../../../lib/vantles/root-channels.ts';
import { VANTLE_UNSUPPORTED_WORKSPACE_OPERATION } from '../../../../lib/vantles/service-refusals.ts';
import { GitRefusal } from '../../../git/engine/git-failures.ts';
import { GitService } from '../../../git/engine/git-service.ts';
import type { TrustedIpcMain } from '../../../ipc/trusted-ipc-main.ts';
import { registerGitChangeHandlers } from '../../../source-control/git-change-handlers.ts';
import type { GitHandlerContext } from '../../../source-control/git-handler-context.ts';
import { registerGitOperations } from '../../../source-control/git-operation-handlers.ts';
import { registerGitRemoteOperations } from '../../../source-control/git-remote-handlers.ts';
import { describeGitFailure } from './git-command.ts';
import { vantleGitEnvironment } from './git-environment.ts';
import { MachineTrash } from './machine-trash.ts';
import { projectFileChannels, type RootChannel } from './project-file-channels.ts';
import { vantleSyncPeers } from './sync-peers.ts';
import { workspaceRoot } from './workspace-paths.ts';

const MAX_ARGUMENTS = 32;

/** Runs the app's own file and git channels against checkouts on this machine. */
export class RootOperations {
  /**
   * Kept across requests, while the channel tables are built anew for each one because they are
   * bound to its root.
   */
  readonly #git = new GitService();
  readonly #trash: MachineTrash;

  constructor(trash: string) {
    this.#trash = new MachineTrash(trash);
  }

  async run(input: unknown): Promise<unknown> {
    const {
      root: folder,
      projectId,
      channel,
      arguments: encoded,
      localIdentityFile,
      peers,
    } = isRecord(input) ? input : {};
    // Input that is no record arrives here as undefined fields, so these checks refuse it rather
    // than the destructuring.
    const root = workspaceRoot(folder);
    const project = validateEntityId(projectId, 'Project ID');
    const args = decodeArguments(encoded);
    const name = String(channel);
    // Asked before any table is built, so a handler that the registration functions happen to
    // bring along stays out of reach unless its name is listed.
    if (!runsAtCheckout(name)) throw new Error(VANTLE_UNSUPPORTED_WORKSPACE_OPERATION);
    const fileChannel = ownEntry(projectFileChannels(root, project, this.#trash), name);
    if (fileChannel !== undefined) return fileChannel(...args);
    const gitChannel = gitChannels({
      gitService: this.#git,
      syncPeers: vantleSyncPeers(root, project, peers, this.#git),
      // Whichever project a handler asks for, it gets the checkout of this request.
      resolveProjectPath: () => Promise.resolve(root),
      resolveGitToken: () => Promise.resolve(undefined),
      // The app keeps the threads, and asks for the branch itself.
      refreshThreadBranches: () => Promise.resolve(),
    }).get(name);
    // A listed name may still have no handler in either table. This is settled before the
    // environment is touched.
    if (gitChannel === undefined) throw new Error(VANTLE_UNSUPPORTED_WORKSPACE_OPERATION);
    return withEnvironment(await vantleGitEnvironment(localIdentityFile), () =>
      inWordsOfTheMachine(() => gitChannel(project, ...args)),
    );
  }
}

function gitChannels(context: Omit<GitHandlerContext, 'ipc'>): ReadonlyMap<string, RootChannel> {
  const channels = new Map<string, RootChannel>();
  const ipc: Pick<TrustedIpcMain, 'handle'> = {
    // The handlers read nothing from the event.
    handle: (channel, handler) => {
      // Puts an empty place where the event would be, so the project ID and the arguments land in
      // the handler's usual positions.
      channels.set(channel, (...args) => Reflect.apply(handler, undefined, [undefined, ...args]));
    },
  };
  // All three fill the same map; a name registered twice would keep the later handler.
  for (const register of [registerGitChangeHandlers, registerGitOperations, registerGitRemoteOperations])
    register({ ...context, ipc });
  return channels;
}

/** Git's own text seldom says that it speaks of another machine. Failures come thrown or as a value. */
async function inWordsOfTheMachine(operation: () => unknown): Promise<unknown> {
  try {
    // Awaited inside the block, so that a rejected promise reaches the catch as well.
    const answer = await operation();
    if (!isRecord(answer) || answer['ok'] !== false || typeof answer['error'] !== 'string') return answer;
    const sentence = describeGitFailure(answer['error']);
    // Both fields change. An error of "fatal: No space left on device" becomes "The Vantle has no
    // disk space available for this checkout." in `error` and in `detail`; a text without a match
    // passes as it was.
    return sentence === undefined ? answer : { ...answer, error: sentence, detail: sentence };
  } catch (error) {
    // A `GitRefusal` goes on unchanged and keeps its class. Other errors with a known text are
    // wrapped, with the original as the cause.
    const sentence =
      error instanceof Error && !(error instanceof GitRefusal) ? describeGitFailure(error.message) : undefined;
    throw sentence === undefined ? error : new Error(sentence, { cause: error });
  }
}

/** Requests run one after another, so that git may take their identity from this process. */
async function withEnvironment<T>(variables: Readonly<Record<string, string>>, job: () => Promise<T>): Promise<T> {
  // Taken before the assignment; undefined records that a variable was not set.
  const before = Object.keys(variables).map((name) => [name, process.env[name]] as const);
  Object.assign(process.env, variables);
  try {
    // Without the `await`, the old values would return while git was still to be started.
    return await job();
  } finally {
    for (const [name, value] of before) {
      // Assigning undefined would store the text "undefined", and git would then try to run a
      // command of that name as its SSH.
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
  }
}

function decodeArguments(encoded: unknown): unknown[] {
  if (!Array.isArray(encoded) || encoded.length > MAX_ARGUMENTS) throw new Error('Invalid workspace arguments.');
  // Places are kept, since the handlers read arguments by position: a present "a" followed by an
  // entry that is not present gives "a" and undefined. JSON has no undefined of its own.
  return encoded.map((entry: unknown) => (isRecord(entry) && entry['present'] === true ? entry['value'] : undefined));
}

function ownEntry<T>(table: Readonly<Record<string, T>>, name: string): T | undefined {
  // A plain lookup would also find inherited members, so a name such as `toString` would yield a
  // function that is no channel.
  return Object.hasOwn(table, name) ? table[name] : undefined;
}
