import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFile, chmod, chown, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { userInfo } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { freePort } from './free-port.ts';
import { sshServerProgram } from './ssh-server-program.ts';

const run = promisify(execFile);

/** Only root may give a machine its own network, users and processes. Without, it shares this one's. */
export const hasOwnUsers = userInfo().uid === 0;
const USER = { name: 'ada', id: 4321, password: 'open sesame' };
const PASSWORD_HASH =
  '$6$secondmachine$0FIZEvU7YTgL9HuybDykpqCXg.CDgH87uz3w1oO22mrZZ9EypNQVp22RGDQ21eNxVE4.OKgLtJSpYnIWnAJZN0';
/** Empty on every system, and hidden by the machine's own folders. */
const PLACE = '/srv';

interface SecondMachineOptions {
  /** Further folders with programs, in front of the system's. */
  programs?: readonly string[];
}

/** A machine that is reached over SSH: a real server, behind a cable that can be cut. */
export class SecondMachine {
  readonly host = '127.0.0.1';
  readonly user = hasOwnUsers ? USER.name : userInfo().username;
  /** Absent where the machine has no user of its own. */
  readonly password = hasOwnUsers ? USER.password : undefined;
  /** The home folder as the machine names it. Without users of its own, commands start elsewhere. */
  readonly home: string;
  /** The home folder as tests reach it. */
  readonly homeFolder: string;
  /** A private key that opens the machine. */
  readonly identityFile: string;
  /**
   * Holds an `ssh` that keeps to this machine's own settings and known hosts. First on the search path, it stands for
   * the user's client.
   */
  readonly clientFolder: string;
  readonly #folder: string;
  readonly #server: ChildProcess;
  readonly #cable: Cable;
  readonly #lent: Server[] = [];
  /** Where the server listens on the machine's own loopback. */
  readonly innerPort: number;

  private constructor(folder: string, server: ChildProcess, cable: Cable, innerPort: number) {
    this.innerPort = innerPort;
    this.#folder = folder;
    this.#server = server;
    this.#cable = cable;
    this.homeFolder = join(folder, 'home');
    this.home = hasOwnUsers ? `${PLACE}/${USER.name}` : this.homeFolder;
    this.identityFile = join(folder, 'identity');
    this.clientFolder = join(folder, 'client');
  }

  /** The folder is empty and stays the machine's own. */
  static async start(folder: string, { programs = [] }: SecondMachineOptions = {}): Promise<SecondMachine> {
    const path = [...programs, hasOwnUsers ? `${PLACE}/bin` : dirname(process.execPath), '/usr/bin', '/bin'];
    await mkdir(join(folder, 'home'));
    await makeKeys(folder);
    await makeClient(folder);
    const far = hasOwnUsers ? { path: join(folder, 'cable') } : { host: '127.0.0.1', port: await freePort() };
    await writeFile(join(folder, 'sshd_config'), serverSettings(folder, path, far.port ?? 22));
    const server = hasOwnUsers ? await startApart(folder) : await startBeside(folder);
    await untilListening(server);
    return new SecondMachine(folder, server, await Cable.lay(far), far.port ?? 22);
  }

  get port(): number {
    return this.#cable.port;
  }

  /** As if the user had been here before. */
  async trustHost(): Promise<void> {
    const key = await readFile(join(this.#folder, 'host_key.pub'), 'utf8');
    await writeFile(join(this.#folder, 'known_hosts'), `[${this.host}]:${this.port} ${key}`);
  }

  /** The client remembers another key than the machine has. */
  async rememberOtherHostKey(): Promise<void> {
    const key = await readFile(`${this.identityFile}.pub`, 'utf8');
    await writeFile(join(this.#folder, 'known_hosts'), `[${this.host}]:${this.port} ${key}`);
  }

  /**
   * Gives the client the machine under another name, reached by way of the machine itself. The client knows the key
   * behind that name, and not the one on the way.
   */
  async hideBehindItself(name: string): Promise<void> {
    const way = `${this.user}@${this.host}:${this.port}`;
    const settings = [
      `Host ${name}`,
      `  HostName 127.0.0.1`,
      `  HostKeyAlias ${name}`,
      `  ProxyJump ${way}`,
      `Host *`,
      `  IdentityFile ${this.identityFile}\n`,
    ];
    await appendFile(join(this.#folder, 'ssh_config'), settings.join('\n'));
    const key = await readFile(join(this.#folder, 'host_key.pub'), 'utf8');
    await writeFile(join(this.#folder, 'known_hosts'), `${name} ${key}`);
  }

  /** Lets a further key in. */
  async allowKey(publicKey: string): Promise<void> {
    await appendFile(join(this.#folder, 'authorized_keys'), publicKey);
  }

  async forgetHostKey(): Promise<void> {
    await rm(join(this.#folder, 'known_hosts'), { force: true });
  }

  knownHosts(): Promise<string> {
    return readFile(join(this.#folder, 'known_hosts'), 'utf8').catch(() => '');
  }

  /** Makes a server of this computer answer on the machine's own loopback, whatever becomes of the cable. */
  async lend(port: number): Promise<void> {
    if (!hasOwnUsers) return;
    const path = join(this.#folder, `lent-${port}`);
    const server = createServer({ allowHalfOpen: true }, (far) => {
      const near = connect({ host: '127.0.0.1', port, allowHalfOpen: true });
      far.pipe(near).pipe(far);
      far.on('error', () => near.destroy());
      near.on('error', () => far.destroy());
    });
    await once(server.listen(path), 'listening');
    await chmod(path, 0o666);
    this.#lent.push(server);
    await this.run(`node ${this.#folder}/far-end.mjs ${path} lent ${port}`);
  }

  /** Lets its user run a command, as from another computer. Answers what that printed. */
  async run(command: string): Promise<string> {
    const login = ['-p', String(this.port), '-i', this.identityFile, `${this.user}@${this.host}`];
    return (await run(join(this.clientFolder, 'ssh'), [...login, command])).stdout;
  }

  /** Nothing arrives any more and nobody is told, until `mendCable`. What runs on the machine lives on. */
  cutCable(): void {
    this.#cable.cut();
  }

  mendCable(): void {
    this.#cable.mend();
  }

  /** Both ends hear that their connections are gone; new ones can be made at once. */
  breakConnections(): void {
    this.#cable.break();
  }

  async stop(): Promise<void> {
    this.#cable.remove();
    for (const server of this.#lent) server.close();
    if (this.#server.exitCode !== null || this.#server.signalCode !== null) return;
    const ended = once(this.#server, 'exit');
    // In a process space of its own, all that runs there ends with it.
    this.#server.kill(hasOwnUsers ? 'SIGKILL' : 'SIGTERM');
    await ended;
  }
}

async function makeKeys(folder: string): Promise<void> {
  const make = (name: string) =>
    run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', name, '-f', join(folder, name)]);
  await Promise.all([make('host_key'), make('identity')]);
  await writeFile(join(folder, 'authorized_keys'), await readFile(join(folder, 'identity.pub')), { mode: 0o644 });
}

async function makeClient(folder: string): Promise<void> {
  const settings = join(folder, 'ssh_config');
  await writeFile(settings, `UserKnownHostsFile ${folder}/known_hosts\nGlobalKnownHostsFile /dev/null\n`);
  await mkdir(join(folder, 'client'));
  const { stdout } = await run('sh', ['-c', 'command -v ssh']);
  const program = join(folder, 'client/ssh');
  await writeFile(program, `#!/bin/sh\nexec ${stdout.trim()} -F '${settings}' "$@"\n`);
  await chmod(program, 0o755);
}

function serverSettings(folder: string, path: readonly string[], port: number): string {
  return [
    'ListenAddress 127.0.0.1',
    `Port ${port}`,
    `HostKey ${folder}/host_key`,
    'PidFile none',
    'UsePAM no',
    'StrictModes no',
    // Tests log in more often than people.
    'MaxStartups 100',
    `AuthorizedKeysFile ${folder}/authorized_keys${hasOwnUsers ? ' .ssh/authorized_keys' : ''}`,
    `SetEnv PATH=${path.join(delimiter)}${hasOwnUsers ? '' : ` HOME=${folder}/home`}`,
  ].join('\n');
}

async function startBeside(folder: string): Promise<ChildProcess> {
  const { path, libraries } = await sshServerProgram();
  return spawn(path, ['-D', '-e', '-f', join(folder, 'sshd_config')], {
    env: { ...process.env, LD_LIBRARY_PATH: libraries },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
}

async function startApart(folder: string): Promise<ChildProcess> {
  const { path, libraries } = await sshServerProgram();
  const home = `${PLACE}/${USER.name}`;
  await chown(join(folder, 'home'), USER.id, USER.id);
  // The server reads the keys as the user.
  await chmod(folder, 0o711);
  await Promise.all([
    writeFile(
      join(folder, 'passwd'),
      [
        'root:x:0:0:root:/root:/bin/sh',
        'sshd:x:4320:65534::/run/sshd:/usr/sbin/nologin',
        `${USER.name}:x:${USER.id}:${USER.id}::${home}:/bin/bash`,
        'nobody:x:65534:65534:nobody:/:/usr/sbin/nologin\n',
      ].join('\n'),
    ),
    writeFile(join(folder, 'group'), `root:x:0:\ntty:x:5:\n${USER.name}:x:${USER.id}:\nnogroup:x:65534:\n`),
    writeFile(join(folder, 'shadow'), `root:*:1::::::\nsshd:*:1::::::\n${USER.name}:${PASSWORD_HASH}:1::::::\n`, {
      mode: 0o600,
    }),
    writeFile(join(folder, 'far-end.mjs'), FAR_END),
  ]);
  const script = [
    'set -e',
    `mount -t tmpfs -o mode=755 tmpfs ${PLACE}`,
    `mkdir ${PLACE}/bin ${home}`,
    `touch ${PLACE}/bin/node`,
    `mount --bind "$NODE" ${PLACE}/bin/node`,
    `mount --bind "$FOLDER/home" ${home}`,
    'for file in passwd group shadow; do mount --bind "$FOLDER/$file" "/etc/$file"; done',
    'mount -t tmpfs -o mode=755 tmpfs /run',
    'mkdir /run/sshd',
    'hostname second-machine',
    'ip link set lo up',
    `${PLACE}/bin/node "$FOLDER/far-end.mjs" "$FOLDER/cable"`,
    'LD_LIBRARY_PATH="$LIBRARIES" exec "$SSHD" -D -e -f "$FOLDER/sshd_config"',
  ];
  const apart = ['--net', '--mount', '--uts', '--pid', '--fork', '--kill-child', '--mount-proc'];
  return spawn('unshare', [...apart, 'sh', '-c', script.join('\n')], {
    env: { PATH: process.env['PATH'], NODE: process.execPath, FOLDER: folder, SSHD: path, LIBRARIES: libraries },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
}

/**
 * The machine's network is its own, but a socket in a folder is reached from both sides: behind one is the machine's SSH
 * server, behind the others are servers of this computer.
 */
const FAR_END = `
import { spawn } from 'node:child_process';
import { connect, createServer } from 'node:net';
const [, script, path, role = 'cable', port = 22, isRelay] = process.argv;
if (isRelay) {
  const inner = { host: '127.0.0.1', port: Number(port) };
  const [entrance, exit] = role === 'cable' ? [{ path }, inner] : [inner, { path }];
  const server = createServer({ allowHalfOpen: true }, (near) => {
    const far = connect({ ...exit, allowHalfOpen: true });
    near.pipe(far).pipe(near);
    near.on('error', () => far.destroy());
    far.on('error', () => near.destroy());
  });
  server.listen(entrance, () => process.send('ready'));
} else {
  const relay = spawn(process.execPath, [script, path, role, port, 'relay'], { detached: true, stdio: ['ignore', 'ignore', 'ignore', 'ipc'] });
  relay.once('message', () => process.exit());
}
`;

async function untilListening(server: ChildProcess): Promise<void> {
  if (!server.stderr) throw new Error('The SSH server cannot be heard.');
  const said: string[] = [];
  for await (const line of createInterface(server.stderr)) {
    said.push(line);
    if (line.includes('listening')) break;
  }
  if (!said.at(-1)?.includes('listening')) throw new Error(`The SSH server did not start:\n${said.join('\n')}`);
  // Unread, what it goes on to say would fill the pipe and stop it.
  server.stderr.resume();
}

type FarEnd = { path: string; port?: undefined } | { host: string; port: number };

/** Carries connections to the machine. */
class Cable {
  readonly port: number;
  readonly #server: Server;
  readonly #sockets = new Set<Socket>();
  #isCut = false;

  private constructor(server: Server, end: FarEnd) {
    this.#server = server;
    this.port = (server.address() as AddressInfo).port;
    server.on('connection', (near) => this.#carry(near, connect(end)));
  }

  static async lay(end: FarEnd): Promise<Cable> {
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    return new Cable(server, end);
  }

  cut(): void {
    this.#isCut = true;
    for (const socket of this.#sockets) socket.pause();
  }

  mend(): void {
    this.#isCut = false;
    for (const socket of this.#sockets) socket.resume();
  }

  break(): void {
    for (const socket of this.#sockets) socket.destroy();
  }

  remove(): void {
    this.#server.close();
    this.break();
  }

  #carry(near: Socket, far: Socket): void {
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      this.#sockets.add(from);
      from.on('data', (data: Buffer) => {
        if (!to.write(data)) from.pause();
      });
      to.on('drain', () => {
        if (!this.#isCut) from.resume();
      });
      from.on('end', () => to.end());
      from.on('error', () => to.destroy());
      from.on('close', () => {
        this.#sockets.delete(from);
        to.destroySoon();
      });
      if (this.#isCut) from.pause();
    }
  }
}
