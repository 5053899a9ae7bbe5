/*
 * Works out the command that installs or removes a harness and prepares it for a terminal. The
 * detection row steers this: its status tells whether the request makes sense, its execution
 * target whether the command is meant for this machine or a WSL distribution, and its resolved
 * path how the harness was installed. install picks a documented channel and adapts npm to a
 * missing Node.js or a separate folder; uninstall goes from the path to the method to the removal
 * command. Both end in #handoff, which fits the arguments to the place where they will run.
 */
import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { posixWord, powershellLiteral } from '../../lib/commands/shell-words.ts';
import type { HarnessInstallInfo } from '../../lib/types/providers/harness-install.ts';
import type {
  HarnessDetectionRow,
  HarnessDescriptor,
  InstallMethod,
  TerminalHandoff,
} from '../../lib/types/harness.ts';
import { resolveExecutablePathAsync } from '../base/executable-path.ts';
import {
  prepareTerminalCommandHandoff,
  prepareWslTerminalHandoff,
  type TerminalCommand,
} from '../drivers/harness-terminal.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { findHarness } from './harness-catalog.ts';
import {
  documentedInstallMethods,
  harnessUninstallCommand,
  preferredHarnessInstallChannel,
} from './install-channels.ts';
import { npmPrefixOf, ownNpmPrefix } from './npm-prefix.ts';

const NODE_WINGET_PACKAGE = 'OpenJS.NodeJS.LTS';
const NODE_DOWNLOADS = 'https://nodejs.org/en/download';
/**
 * Tried from top to bottom against a lowercased path, so the markers have to be lowercase too.
 * "/opt/homebrew/lib/node_modules/x" fits both rows and counts as npm.
 */
const PATH_MARKERS: readonly (readonly [method: InstallMethod, markers: readonly string[]])[] = [
  // Node itself may come from Homebrew, so its packages are told first.
  ['npm', ['node_modules', '.npm-global', 'nvm/versions', 'pnpm']],
  ['brew', ['cellar', 'homebrew']],
];

/**
 * Only the detection has to be given; the rest defaults to this machine.
 */
export interface HarnessInstallOptions {
  detection: { getAll(): HarnessDetectionRow[] };
  platform?: NodeJS.Platform;
  isOnPath?: (command: string) => Promise<boolean>;
  prepare?: (command: string, args: readonly string[]) => Promise<TerminalCommand>;
  /** Where npm has to install when it may not write to its common folder. */
  npmPrefix?: () => Promise<string | undefined>;
}

/** Finds the documented command that installs or removes a harness. The page runs it in a terminal, where the user sees what happens. */
export class HarnessInstallService {
  readonly #detection: HarnessInstallOptions['detection'];
  /**
   * The system the app runs on, which differs from that of a harness inside WSL.
   */
  readonly #platform: NodeJS.Platform;
  readonly #isOnPath: (command: string) => Promise<boolean>;
  readonly #prepare: (command: string, args: readonly string[]) => Promise<TerminalCommand>;
  readonly #npmPrefix: () => Promise<string | undefined>;

  constructor({
    detection,
    platform = process.platform,
    isOnPath = isInstalled,
    prepare = prepareTerminalCommandHandoff,
    npmPrefix = ownNpmPrefix,
  }: HarnessInstallOptions) {
    this.#detection = detection;
    this.#platform = platform;
    this.#isOnPath = isOnPath;
    this.#prepare = prepare;
    this.#npmPrefix = npmPrefix;
  }

  register(ipc: Pick<TrustedIpcMain, 'handle'>): void {
    ipc.handle('harnessInstall:getInfo', (_event, id) => this.getInfo(requireHarnessId(id)));
    ipc.handle('harnessInstall:handoff', (_event, id) => this.install(requireHarnessId(id)));
    ipc.handle('harnessUninstall:handoff', (_event, id) => this.uninstall(requireHarnessId(id)));
  }

  getInfo(harnessId: string): HarnessInstallInfo {
    requireHarness(harnessId);
    const row = this.#row(harnessId);
    // A harness inside WSL needs the Linux methods, even though the app itself runs on Windows.
    const platform = row?.executionTarget?.kind === 'wsl' ? 'linux' : this.#platform;
    const pageUrl = agentRecord(harnessId)?.installation?.pageUrl;
    if (pageUrl === undefined) throw new Error(`No install page is configured for harness: ${harnessId}`);
    // The list is copied, so the answer does not share the documented one. detectedMethod is left
    // out unless the harness is available.
    return {
      harnessId,
      pageUrl,
      methods: [...documentedInstallMethods(harnessId, platform)],
      ...(row?.status === 'available' && { detectedMethod: this.#methodOf(row) }),
    };
  }

  async install(harnessId: string): Promise<TerminalHandoff> {
    const { name } = requireHarness(harnessId);
    const row = this.#row(harnessId);
    // A harness without a detection row passes this and the next check, and is then installed on
    // this machine.
    if (row?.status === 'available') throw new Error(`${name} is already installed.`);
    if (row?.executionTarget?.kind === 'bundled')
      throw new Error(`${name} is bundled with Reroruv and needs no install.`);
    const isInLinux = row?.executionTarget?.kind === 'wsl';
    const channel = preferredHarnessInstallChannel(harnessId, isInLinux ? 'linux' : this.#platform);
    if (!channel)
      throw new Error(
        `No one-click install is documented for ${name} on this platform   use the install page instead.`,
      );
    const { method, command, args } = channel;
    // Not asked for WSL, because the search path of this machine says nothing about the
    // distribution.
    const needsNode = method === 'npm' && !isInLinux && !(await this.#isOnPath('node'));
    // The bootstrap installs the package itself, so it needs the name alone. This relies on npm
    // channels having the package as their last argument.
    const run = needsNode ? await this.#withNodeBootstrap(name, args.at(-1)) : { command, args };
    // Asked only if Node.js was found here: before the bootstrap there may be no npm to have a
    // folder, and a distribution has its own.
    const prefix = method === 'npm' && !needsNode && !isInLinux ? await this.#npmPrefix() : undefined;
    // Puts the option before the package: "install -g pkg" becomes "install -g --prefix
    // /some/folder pkg". A new array is built, so the channel's own list stays as it is.
    if (prefix !== undefined) run.args = [...args.slice(0, -1), '--prefix', prefix, ...args.slice(-1)];
    return { kind: 'terminal', ...(await this.#handoff(row, run.command, run.args)), title: `Install ${name}`, method };
  }

  async uninstall(harnessId: string): Promise<TerminalHandoff> {
    const { name } = requireHarness(harnessId);
    const row = this.#row(harnessId);
    // Unlike install, this needs a row, since the method is read from the path in it.
    if (!row || row.status === 'not_found') throw new Error(`${name} is not installed   nothing to uninstall.`);
    if (row.executionTarget?.kind === 'bundled')
      throw new Error(`${name} is bundled with Reroruv   it cannot be uninstalled separately.`);
    // Found, though it may not run any more: reason enough to remove it.
    if (row.resolvedPath === undefined || row.status === 'checking' || row.status === 'idle') {
      // Without a path, #methodOf could only fall back on the first documented method, which may
      // not be the one that was used.
      throw new Error(`${name} has not been probed yet   check it in Settings, Harnesses, then uninstall.`);
    }
    const method = this.#methodOf(row);
    const removal = harnessUninstallCommand(harnessId, method);
    if (!removal) throw new Error(`No documented uninstall command exists for ${name} (${method} install).`);
    // Taken from where the program lies, so that npm looks in the folder that holds it. Without
    // the option, a global uninstall would search npm's configured folder and miss the package.
    const prefix = method === 'npm' ? await npmPrefixOf(row.resolvedPath) : undefined;
    const args = prefix?.isOwn ? [...removal.args, '--prefix', prefix.path] : removal.args;
    return {
      kind: 'terminal',
      ...(await this.#handoff(row, removal.command, args)),
      title: `Uninstall ${name}`,
      method,
    };
  }

  /** In the Linux distribution where the harness is, if it is in one. */
  #handoff(row: HarnessDetectionRow | undefined, command: string, args: readonly string[]): Promise<TerminalCommand> {
    // The default for a missing row as well. Arguments that start with the home sign are expanded
    // here, with this user's home folder.
    if (row?.executionTarget?.kind !== 'wsl') return this.#prepare(command, args.map(withHome));
    // sh takes the command as one text after -c, so each word is quoted before they are joined.
    // The -l makes it a login shell, which reads the user's profile and the search path set there.
    return prepareWslTerminalHandoff(row.executionTarget.distribution, 'sh', [
      '-lc',
      [command, ...args].map(linuxWord).join(' '),
    ]);
  }

  #row(harnessId: string): HarnessDetectionRow | undefined {
    // Looked up on each call, so a changed status counts at once.
    return this.#detection.getAll().find(({ id }) => id === harnessId);
  }

  /** Where a program lies tells how it came there. */
  #methodOf({ id, resolvedPath, executionTarget }: HarnessDetectionRow): InstallMethod {
    // Comes before the path is looked at, as a bundled program was not put there by a package
    // manager.
    if (executionTarget?.kind === 'bundled') return 'bundled';
    // Searches the path as found and the file it leads to. "/usr/local/bin/x" tells nothing, but
    // its target "/usr/local/lib/node_modules/x/cli.js" tells npm. The line break keeps a marker
    // from matching across the two.
    const path = resolvedPath === undefined ? '' : `${resolvedPath}\n${linkTarget(resolvedPath)}`.toLowerCase();
    const known = PATH_MARKERS.find(([, markers]) => markers.some((marker) => path.includes(marker)))?.[0];
    if (known) return known;
    if (this.#platform === 'win32' && path.includes('windowsapps')) return 'winget';
    return documentedInstallMethods(id, this.#platform)[0] ?? 'native';
  }

  async #withNodeBootstrap(name: string, npmPackage: string | undefined): Promise<{ command: string; args: string[] }> {
    if (npmPackage === undefined) throw new Error(`No npm package is configured for ${name}.`);
    if (this.#platform === 'win32' && (await this.#isOnPath('winget')))
      return encodedPowershell(nodeInstallScript(name, npmPackage));
    if (this.#platform === 'darwin' && (await this.#isOnPath('brew'))) {
      // npm runs only if brew has succeeded.
      return { command: 'sh', args: ['-lc', `brew install node && npm install -g ${npmPackage}`] };
    }
    // Reached on Linux, and on Windows or macOS when winget or brew is not found.
    throw new Error(
      `${name} installs via npm, but Node.js was not found on this machine. Install Node.js from ${NODE_DOWNLOADS} and try again.`,
    );
  }
}

/**
 * Checks the form only; whether the harness exists is left to requireHarness.
 */
export function requireHarnessId(value: unknown): string {
  if (typeof value !== 'string' || value.trim() === '' || value.length > 256)
    throw new TypeError('Harness ID is invalid');
  return value.trim();
}

function requireHarness(harnessId: string): HarnessDescriptor {
  const harness = findHarness(harnessId);
  if (!harness) throw new Error(`Unknown harness: ${harnessId}`);
  return harness;
}

async function isInstalled(command: string): Promise<boolean> {
  return (await resolveExecutablePathAsync(command, await buildProcessEnvironmentAsync())) !== undefined;
}

/** Package managers put only a link on the search path. */
function linkTarget(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    // A broken link or a folder that may not be read makes realpathSync throw. The path as found
    // is then still good enough to search for markers.
    return path;
  }
}

function withHome(arg: string): string {
  // Only the sign itself goes, so "~/.tools" becomes the home folder followed by "/.tools".
  // "~other" stays as it is.
  return arg === '~' || arg.startsWith('~/') ? homedir() + arg.slice(1) : arg;
}

/** The home folder is that of the distribution's user. */
function linuxWord(text: string): string {
  // Quoting the whole word would keep the shell from expanding the home folder, so "$HOME" stands
  // outside the quoted rest: "~/.tools" becomes "$HOME"/ and then the word for ".tools".
  return text.startsWith('~/') ? `"$HOME"/${posixWord(text.slice(2))}` : posixWord(text);
}

/** The new Node.js is on the search path of later processes only, so it is read afresh. */
function nodeInstallScript(name: string, npmPackage: string): string {
  // The Stop preference sends errors of PowerShell's own commands to the catch block. A failing
  // program such as winget does not throw, so its exit code is tested by hand, and npm's becomes
  // that of the script. Names are put in as quoted literals, so that a quote in one cannot end the
  // text.
  return [
    "$ErrorActionPreference = 'Stop'",
    'try {',
    "Write-Host 'Installing Node.js LTS. Approve the Windows permission dialog if it appears.'",
    `& winget install --id ${NODE_WINGET_PACKAGE} --exact --source winget --accept-source-agreements --accept-package-agreements --disable-interactivity --silent`,
    "if ($LASTEXITCODE -ne 0) { throw ('Node.js installation failed with exit code ' + $LASTEXITCODE) }",
    "$machinePath = [Environment]::GetEnvironmentVariable('Path', 'Machine')",
    "$userPath = [Environment]::GetEnvironmentVariable('Path', 'User')",
    "$env:Path = $env:Path + ';' + $machinePath + ';' + $userPath",
    '$npm = (Get-Command npm.cmd -ErrorAction Stop).Source',
    `Write-Host ${powershellLiteral(`Installing ${name}...`)}`,
    `& $npm install -g ${powershellLiteral(npmPackage)} --loglevel info`,
    'exit $LASTEXITCODE',
    '} catch {',
    'Write-Host $_.Exception.Message',
    'exit 1',
    '}',
  ].join('\n');
}

function encodedPowershell(script: string): { command: string; args: string[] } {
  // PowerShell expects this argument as Base64 of UTF-16LE text. In that form the quotes and line
  // breaks of the script need no escaping on the command line.
  return {
    command: 'powershell',
    args: ['-NoProfile', '-NonInteractive', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
  };
}
