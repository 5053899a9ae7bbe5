import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import type { Readable, Writable } from 'node:stream';
import { errorText } from '../../../lib/error-text.ts';
import { powershellLiteral } from '../../../lib/commands/shell-words.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import type { SshProtection, VantleEntry } from '../../../lib/types/vantle.ts';
import { HOST_KEY_CHANGED } from '../../../lib/vantles/connection-refusals.ts';
import { resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { runProgram } from '../../base/run-program.ts';
import { changedHostKey } from './changed-host-key.ts';
import { CLIENT_FAILED, mayLackTrust, VantleConnectionError } from './connection-failure.ts';
import { makeControlFolder, multiplexControlPath } from './control-socket.ts';
import { cleanStaleCredentials, CredentialFolder } from './credential-folder.ts';
import { Greeting, marked, withoutGreeting } from './greeting.ts';
import { postQuantumKeyExchangeOptions } from './key-exchange.ts';
import { isHostKnown } from './known-hosts.ts';
import { remoteServiceCommand } from './remote-commands.ts';
import { isServiceMissing, remoteCommandIssue, withoutClientNotes } from './remote-failure.ts';
import { posixWords, sshQuote } from './remote-words.ts';
import { secretFileCommand } from './secret-file-command.ts';
import { type SshLaunch, withOptions } from './ssh-launch.ts';
import { inspectSshProtection } from './ssh-protection.ts';
import { openTunnel, type SshTunnel } from './ssh-tunnel.ts';
import {
  forgetRemoteShell,
  isWindowsShell,
  knownRemoteShell,
  remoteShell,
  windowsEncodedCommand,
} from './vantle-remote-shell.ts';

const DEFAULT_TIMEOUT_MS = 30_000;
const READ_TIMEOUT_MS = 20_000;
const DEFAULT_MAX_BYTES = 2_097_152;
const MAX_BYTES = 8_388_608;
const MAX_TIMEOUT_MS = 2 ** 31 - 1;
const SHARED_IDLE_SECONDS = 600;
/** What sudo and package managers say of a failure is read, whatever language the Vantle speaks. Not all shells set variables alike. */
const IN_ENGLISH = ['env', 'LC_ALL=C'];

/** Where the transport learns of Vantles and their secrets; the registry, or settings that are only tried. */
export interface VantleSource {
  readonly storage: { resolve(relativePath: string): string };
  readonly vault: { resolve(ref: string): Promise<string> };
  require(vantleId: string): Promise<VantleEntry>;
}

/** Lets the user decide about a host key that the client does not know. */
export interface HostTrust {
  verifyVantleHost(launch: SshLaunch, cwd: string, signal?: AbortSignal): Promise<void>;
}

export interface VantleSshOptions {
  trust: HostTrust;
  /** Ends all that the transport has begun. */
  signal?: AbortSignal;
  /** False for settings that are only tried: a shared connection would let a wrong password pass. */
  sharesConnections?: boolean;
}

export interface LaunchOptions {
  /** Absent for a login without a command. */
  command?: string;
  /** The caller reads what the command prints, and not what the login shell may print before it. */
  isAnswer?: boolean;
  /** With a terminal on the other side. */
  interactive?: boolean;
  /** Lends the Vantle the user's keys while the command runs. */
  forwardAgent?: boolean;
}

export interface ExecuteOptions {
  /** 0 for none. */
  timeoutMs?: number;
  maxBytes?: number;
  forwardAgent?: boolean;
  onOutput?: (text: string) => void;
  /** The time counts from the last output, so nobody waits behind this command. */
  renewsTime?: boolean;
  /** What people call a command that may take long: only others of its kind wait behind it. */
  task?: string;
}

export interface DuplexChannel {
  greeting?: SshLaunch['greeting'];
  child: ChildProcessByStdio<Writable, Readable, Readable>;
  dispose(): Promise<void>;
}

interface SecretFileOptions {
  /** Found out when absent. */
  windows?: boolean;
  timeoutMs?: number;
}

/** By the names of the client's configuration. */
type ClientSettings = Readonly<Record<string, string>>;

/** The Vantle's service was never installed there, or is gone. */
export class VantleServiceMissingError extends Error {
  override readonly name = 'VantleServiceMissingError';
}

/** The one road to remote Vantles: every command, channel and tunnel is a run of the user's own SSH client. */
export class VantleSsh {
  readonly #source: VantleSource;
  readonly #options: VantleSshOptions;
  /** A machine gets one command at a time, however many callers come back at once. */
  readonly #commands = new KeyedQueue();
  readonly #tasks = new Set<{ name: string }>();
  /** Vantles whose host keys the client accepts, or did not accept when it was last asked. */
  readonly #trusted = new Map<string, boolean>();
  /** Vantles to which there may be a shared connection. */
  readonly #reached = new Set<string>();
  #swept: Promise<void> | undefined;

  constructor(source: VantleSource, options: VantleSshOptions) {
    this.#source = source;
    this.#options = options;
  }

  /** Answers what the command printed; fails with a sentence for the user. */
  async execute(vantleId: string, command: string, input = '', options: ExecuteOptions = {}): Promise<string> {
    const { maxBytes = DEFAULT_MAX_BYTES } = options;
    if (!Number.isInteger(maxBytes) || maxBytes < 1 || maxBytes > MAX_BYTES)
      throw new TypeError('Invalid Vantle response limit.');
    const run = async (): Promise<string> => {
      await this.#cleanStaleCredentials();
      return this.#run(vantleId, command, input, { ...options, maxBytes });
    };
    if (options.renewsTime) return run();
    const { task } = options;
    if (task === undefined) return this.#commands.run(vantleId, run);
    const { name } = await this.#source.require(vantleId);
    return this.#commands.run(`${vantleId} tasks`, async () => {
      const underWay = { name: `${task} on ${name}` };
      this.#tasks.add(underWay);
      return run().finally(() => this.#tasks.delete(underWay));
    });
  }

  /** What would be cut off in the middle there, should the app end. */
  tasks(): string[] {
    return [...this.#tasks].map(({ name }) => name);
  }

  /** With sudo, which gets the login's password when it asks for one and the Vantle is reached with it. */
  async executeElevated(
    vantleId: string,
    argv: readonly string[],
    { authenticate, ...options }: Pick<ExecuteOptions, 'timeoutMs' | 'onOutput' | 'task'> & { authenticate: boolean },
  ): Promise<string> {
    const { connection, passwordRef } = await this.#source.require(vantleId);
    if (!authenticate || connection.authentication !== 'password' || passwordRef === undefined)
      return this.execute(vantleId, posixWords([...IN_ENGLISH, 'sudo', '-n', ...argv]), '', options);
    const password = await this.#source.vault.resolve(passwordRef);
    if (password === '' || /[\r\n\0]/.test(password))
      throw new Error('The Vantle login credential cannot authenticate sudo.');
    // The program itself reads nothing, so it never sees the password.
    const quiet = ['sh', '-c', 'exec "$@" </dev/null', 'sh'];
    const command = posixWords([...IN_ENGLISH, 'sudo', '-S', '-p', '', '--', ...quiet, ...argv]);
    return this.execute(vantleId, command, `${password}\n`, options);
  }

  /** A lasting run of the Vantle's service, beside the queue. The caller disposes it. */
  async duplex(vantleId: string, serviceArgs: readonly string[]): Promise<DuplexChannel> {
    if (serviceArgs.length === 0) throw new TypeError('A duplex channel needs a service mode.');
    const { signal } = this.#options;
    signal?.throwIfAborted();
    const command = remoteServiceCommand(await remoteShell(this, vantleId), serviceArgs);
    const launch = await this.prepare(vantleId, { command, isAnswer: true });
    const child = spawn(launch.executable, launch.args, {
      env: launch.env,
      stdio: ['pipe', 'pipe', 'pipe'],
      windowsHide: true,
    });
    child.stdin.on('error', () => undefined);
    try {
      await once(child, 'spawn');
    } catch (error) {
      await launch.dispose();
      throw error;
    }
    child.on('error', () => undefined);
    const kill = (): void => void child.kill('SIGKILL');
    signal?.addEventListener('abort', kill, { once: true });
    if (signal?.aborted) kill();
    let disposed: Promise<void> | undefined;
    return {
      child,
      ...(launch.greeting && { greeting: launch.greeting }),
      dispose: () => {
        if (disposed) return disposed;
        signal?.removeEventListener('abort', kill);
        child.stdin.end();
        child.kill('SIGTERM');
        return (disposed = launch.dispose());
      },
    };
  }

  /** After a Vantle's connection or secrets were changed: what was opened with the old ones is of no use. */
  async applySettings(vantleId: string): Promise<void> {
    forgetRemoteShell(this, vantleId);
    this.#trusted.delete(vantleId);
    await this.closeShared(vantleId);
  }

  /** For the app's end. */
  async closeAllShared(): Promise<void> {
    await Promise.allSettled([...this.#reached].map((vantleId) => this.closeShared(vantleId)));
  }

  /** Ends the connection that launches to a Vantle share. */
  async closeShared(vantleId: string): Promise<void> {
    const vantle = await this.#source.require(vantleId);
    const socket = this.#controlSocket(vantle);
    if (socket === undefined || !existsSync(socket)) return;
    const launch = await this.#compose(vantle, {}, { withCredentials: false });
    await runProgram(launch.executable, withOptions(launch, '-O', 'exit'), {
      env: launch.env,
      timeoutMs: DEFAULT_TIMEOUT_MS,
      maxBytes: DEFAULT_MAX_BYTES,
    });
  }

  /** A run of the client for a caller that starts it itself. The host is trusted by then. */
  async prepare(vantleId: string, options: LaunchOptions = {}): Promise<SshLaunch> {
    const vantle = await this.#source.require(vantleId);
    const { command, isAnswer = false } = options;
    const isMarked = isAnswer && command !== undefined && knownRemoteShell(this, vantleId) === 'posix';
    const launch = await this.#compose(vantle, isMarked ? { ...options, command: marked(command) } : options, {
      withCredentials: true,
    });
    if (isMarked) launch.greeting = new Greeting();
    try {
      await this.#settleTrust(vantleId, launch);
      this.#reached.add(vantleId);
      return launch;
    } catch (error) {
      await launch.dispose();
      throw error;
    }
  }

  /** Once for each transport. */
  #cleanStaleCredentials(): Promise<void> {
    this.#swept ??= cleanStaleCredentials(this.#source.storage.resolve('vantles/credentials'));
    return this.#swept;
  }

  /** A file below the home folder that only the user can read. */
  async putHomeSecretFile(
    vantleId: string,
    relativePath: string,
    contents: string,
    { windows, timeoutMs }: SecretFileOptions = {},
  ): Promise<void> {
    if (contents.includes('\0')) throw new TypeError('Secret values cannot contain null bytes.');
    const command = (onWindows: boolean) => secretFileCommand(onWindows, relativePath, Buffer.byteLength(contents));
    // Refuses a wrong path before the Vantle is asked for its shell.
    command(false);
    const onWindows = windows ?? isWindowsShell(await remoteShell(this, vantleId));
    await this.execute(vantleId, command(onWindows), contents, { ...(timeoutMs !== undefined && { timeoutMs }) });
  }

  /** The same for a file that lies in the home folder itself. */
  async putSecretFile(vantleId: string, name: string, contents: string, options?: SecretFileOptions): Promise<void> {
    if (!/^[\w.-]{1,120}$/.test(name)) throw new TypeError('Invalid remote secret path.');
    await this.putHomeSecretFile(vantleId, name, contents, options);
  }

  /** A small text file of the Vantle's own, from the home folder when the path is relative. Never for paths of pages. */
  async readFile(vantleId: string, path: string, timeoutMs = READ_TIMEOUT_MS): Promise<string> {
    if (!/^[\w./-]{1,256}$/.test(path)) throw new TypeError('Invalid remote path.');
    const command = isWindowsShell(await remoteShell(this, vantleId))
      ? windowsEncodedCommand(`Get-Content -LiteralPath ${powershellLiteral(path)} -Raw`)
      : `cat -- ${sshQuote(path)}`;
    return this.execute(vantleId, command, '', { timeoutMs });
  }

  /** A local port that leads to one on the Vantle's loopback. */
  async tunnel(vantleId: string, remotePort: number): Promise<SshTunnel> {
    if (!Number.isInteger(remotePort) || remotePort < 1 || remotePort > 65_535)
      throw new Error('Choose a valid development-server port.');
    await this.#cleanStaleCredentials();
    // Fails here when the Vantle is out of reach.
    await remoteShell(this, vantleId);
    return openTunnel(remotePort, () => this.prepare(vantleId));
  }

  async inspectProtection(vantleId: string): Promise<SshProtection> {
    return inspectSshProtection(await this.prepare(vantleId, { command: 'exit' }), this.#options.signal);
  }

  async #run(
    vantleId: string,
    command: string,
    input: string,
    options: ExecuteOptions & { maxBytes: number },
    isSecondTry = false,
  ): Promise<string> {
    const { timeoutMs = DEFAULT_TIMEOUT_MS, renewsTime = false, maxBytes, forwardAgent = false, onOutput } = options;
    const { signal } = this.#options;
    const launch = await this.prepare(vantleId, { command, forwardAgent, isAnswer: true });
    const reader = () => {
      const [decoder, greeting] = [new TextDecoder(), launch.greeting && new Greeting()];
      return (chunk: Buffer): string => {
        const text = decoder.decode(chunk, { stream: true });
        return greeting?.after(text) ?? text;
      };
    };
    const read = { stdout: reader(), stderr: reader() };
    const result = await runProgram(launch.executable, launch.args, {
      env: launch.env,
      input,
      timeoutMs: timeoutMs === 0 ? MAX_TIMEOUT_MS : timeoutMs,
      renewsTime,
      maxBytes,
      ...(signal && { signal }),
      ...(onOutput && { onOutput: (chunk, output) => onOutput(read[output](chunk)) }),
    }).finally(launch.dispose);
    const stderr = withoutClientNotes(result.stderr.toString());
    switch (result.end) {
      case 'exit':
        break;
      case 'timeout':
        throw VantleConnectionError.timedOut();
      case 'cancelled':
        throw signal?.reason ?? new Error('Connection cancelled.');
      case 'limit':
        throw new Error('The Vantle answered with more than the app takes.');
      case 'failed':
        throw result.error ?? new Error('The SSH client could not start.');
    }
    if (result.code === 0) return withoutGreeting(result.stdout.toString());
    if (result.code === CLIENT_FAILED) {
      const changedKey = await changedHostKey(result.stderr.toString(), launch.env);
      if (changedKey !== undefined) throw new VantleConnectionError(`${HOST_KEY_CHANGED} ${changedKey}`);
      if (mayLackTrust(stderr)) {
        this.#trusted.set(vantleId, false);
        // A host that was too slow to be asked about, or stands on the way to the known one. Nothing has run there yet.
        if (!isSecondTry) return this.#run(vantleId, command, input, options, true);
      }
      const { connection } = await this.#source.require(vantleId);
      throw VantleConnectionError.of(stderr, process.platform, connection.host);
    }
    const issue = remoteCommandIssue(stderr);
    throw isServiceMissing(stderr) ? new VantleServiceMissingError(issue) : new Error(issue);
  }

  async #compose(
    vantle: VantleEntry,
    { command, interactive = false, forwardAgent = false }: LaunchOptions,
    { withCredentials }: { withCredentials: boolean },
  ): Promise<SshLaunch> {
    const { host, port, user, allowClassicalKeyExchange = false } = vantle.connection;
    const env = await buildProcessEnvironmentAsync();
    const executable = await resolveExecutablePathAsync('ssh', env);
    if (executable === undefined)
      throw new Error('This computer has no SSH client. Install OpenSSH, then restart Reroruv.');
    const settings = {
      StrictHostKeyChecking: 'yes',
      ConnectTimeout: '15',
      ServerAliveInterval: '15',
      ServerAliveCountMax: '3',
      ForwardAgent: forwardAgent ? 'yes' : 'no',
      // A shared connection that was opened without the agent refuses to forward it later.
      ...(forwardAgent ? UNSHARED : await this.#sharing(vantle)),
      Port: String(port),
      ...(user !== undefined && { User: user }),
    };
    const protection = await postQuantumKeyExchangeOptions(executable, env, allowClassicalKeyExchange);
    const login = withCredentials
      ? await this.#login(vantle)
      : { settings: {}, env: {}, dispose: async () => undefined };
    return {
      executable,
      args: [
        ...words({ ...settings, ...login.settings }),
        ...protection,
        interactive ? '-tt' : '-T',
        '--',
        host,
        ...(command === undefined ? [] : [command]),
      ],
      env: { ...env, ...login.env },
      dispose: login.dispose,
    };
  }

  async #login(vantle: VantleEntry): Promise<Pick<SshLaunch, 'env' | 'dispose'> & { settings: ClientSettings }> {
    const { authentication, identityFile = '' } = vantle.connection;
    const { privateKeyRef, passphraseRef, passwordRef } = vantle;
    const { vault, storage } = this.#source;
    const withKey = authentication === 'identity' || authentication === 'vault';
    const answerRef = authentication === 'password' ? passwordRef : withKey ? passphraseRef : undefined;
    const answer = answerRef === undefined ? undefined : await vault.resolve(answerRef);
    const key =
      authentication === 'vault' && privateKeyRef !== undefined ? await vault.resolve(privateKeyRef) : undefined;
    const folder =
      answer === undefined && key === undefined
        ? undefined
        : await CredentialFolder.make(storage.resolve('vantles/credentials'));
    try {
      const file = key === undefined ? identityFile.replace(/^~(?=\/)/, homedir()) : await folder?.addKey(key);
      return {
        settings: {
          ...(answer === undefined ? { BatchMode: 'yes' } : { NumberOfPasswordPrompts: '1' }),
          ...(authentication === 'password' && PASSWORD_ONLY),
          ...(withKey && file !== undefined && { IdentitiesOnly: 'yes', IdentityFile: filePath(file) }),
        },
        env: answer === undefined ? {} : ((await folder?.addAnswer(answer)) ?? {}),
        dispose: async () => folder?.remove(),
      };
    } catch (error) {
      await folder?.remove();
      throw error;
    }
  }

  async #sharing(vantle: VantleEntry): Promise<ClientSettings> {
    const socket = this.#controlSocket(vantle);
    if (socket === undefined || !(await makeControlFolder(socket))) return UNSHARED;
    return { ControlMaster: 'auto', ControlPersist: String(SHARED_IDLE_SECONDS), ControlPath: filePath(socket) };
  }

  /** Undefined where connections are not shared; the client of Windows cannot. */
  #controlSocket(vantle: VantleEntry): string | undefined {
    const shares = this.#options.sharesConnections !== false && process.platform !== 'win32';
    return shares ? multiplexControlPath(this.#source.storage, vantle) : undefined;
  }

  /** The client asks nobody when it knows a key of the host, except that it may be none of those the host has now. */
  async #settleTrust(vantleId: string, launch: SshLaunch): Promise<void> {
    const isTrusted = this.#trusted.get(vantleId);
    if (isTrusted) return;
    if (isTrusted === false || !(await isHostKnown(launch))) {
      const folder = this.#source.storage.resolve('vantles/host-trust');
      await this.#options.trust.verifyVantleHost(launch, folder, this.#options.signal).catch((error: unknown) => {
        // The launch itself refuses that key, too, and its end tells both fingerprints.
        if (errorText(error) !== HOST_KEY_CHANGED) throw error;
      });
      // A host that could not be reached asked nothing, and is asked again.
      if (!(await isHostKnown(launch))) return;
    }
    this.#trusted.set(vantleId, true);
  }
}

const UNSHARED: ClientSettings = { ControlMaster: 'no', ControlPath: 'none' };
const PASSWORD_ONLY: ClientSettings = {
  PubkeyAuthentication: 'no',
  PreferredAuthentications: 'password,keyboard-interactive',
};

function words(settings: ClientSettings): string[] {
  return Object.entries(settings).flatMap(([name, value]) => ['-o', `${name}=${value}`]);
}

/** The client splits the value at blanks, and reads percent signs as marks of its own. */
function filePath(path: string): string {
  return `"${path.replaceAll('%', '%%')}"`;
}
