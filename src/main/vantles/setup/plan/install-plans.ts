import type { PackageManager, PreflightReport, VantlePrivilege } from '../../../../lib/types/vantle-setup.ts';
import { vantleHarnessIdForCommand } from '../../../../lib/vantles/harness-commands.ts';
import { harnessSelfUpdateArgs } from '../../../agents/harness-update-service.ts';
import { type InstallChannel, preferredHarnessInstallChannel } from '../../../agents/install-channels.ts';

export const NODE_DOWNLOADS = 'https://nodejs.org/en/download';
const NVM_INSTALLER = 'https://raw.githubusercontent.com/nvm-sh/nvm/v0.40.3/install.sh';
/** Of that script, which runs only when it is this one. */
const NVM_INSTALLER_DIGEST =
  process.env['RERORUV_NVM_INSTALLER_SHA256'] ?? '2d8359a64a3cb07c02389ad88ceecd43f2fa469c06104f92f98df5b6f315275f';

/** Every command that set-up may send to a Vantle is made here. */
export interface PlannedCommand {
  command: string;
  args: string[];
  /** Through sudo; never on Windows. */
  elevated: boolean;
}

export interface NodeInstallPlan {
  method: Exclude<PackageManager, 'unknown' | 'zypper'> | 'nvm' | 'manual';
  elevated: boolean;
  detail: string;
  /** None when the user has to do it. */
  commands: PlannedCommand[];
}

const SYSTEM_MANAGERS: readonly PackageManager[] = ['apt', 'dnf', 'yum', 'pacman', 'zypper'];

const command = (line: string, elevated = false): PlannedCommand => {
  const [program = '', ...args] = line.split(' ');
  return { command: program, args, elevated };
};

export function planNodeInstall(
  platform: string,
  architecture: string,
  packageManager: PackageManager,
  privilege: VantlePrivilege,
): NodeInstallPlan {
  const isFree = privilege === 'root' || privilege === 'passwordless-sudo';
  const asUser = (method: NodeInstallPlan['method'], detail: string, line: string): NodeInstallPlan => ({
    method,
    elevated: false,
    detail,
    commands: [command(line)],
  });
  const asRoot = (method: NodeInstallPlan['method'], detail: string, planned: PlannedCommand): NodeInstallPlan => ({
    method,
    elevated: privilege !== 'root',
    detail: isFree ? detail : `${detail} requires elevation on this Vantle.`,
    commands: [{ ...planned, elevated: privilege !== 'root' }],
  });
  const byHand = (detail: string): NodeInstallPlan => ({ method: 'manual', elevated: false, detail, commands: [] });
  const viaBrew = () => asUser('brew', 'Installs Node.js 22 through Homebrew.', 'brew install node@22');

  switch (platform) {
    case 'darwin':
      return packageManager === 'brew'
        ? viaBrew()
        : byHand(`Install the official Node.js 22 package from ${NODE_DOWNLOADS}, then run setup again.`);
    case 'win32':
      switch (packageManager) {
        case 'winget':
          return asUser(
            'winget',
            'Installs the Node.js LTS package through winget.',
            'winget install --id OpenJS.NodeJS.LTS -e',
          );
        case 'choco':
          return asUser('choco', 'Installs Node.js LTS through Chocolatey.', 'choco install nodejs-lts -y');
        case 'scoop':
          return asUser('scoop', 'Installs Node.js LTS through Scoop.', 'scoop install nodejs-lts');
        default:
          return byHand(`Install the official Node.js 22 installer from ${NODE_DOWNLOADS}, then run setup again.`);
      }
    case 'linux':
      switch (packageManager) {
        case 'apt':
          return asRoot('apt', 'Adds the NodeSource 22.x repository and installs Node.js 22.', script(...APT_NODE));
        case 'dnf':
        case 'yum':
          return asRoot(
            packageManager,
            `Adds the NodeSource 22.x repository and installs Node.js 22 through ${packageManager}.`,
            script(...RPM_NODE, `${packageManager} install -y nodejs`, 'node --version'),
          );
        case 'pacman':
          return asRoot('pacman', 'Installs Node.js through pacman.', command('pacman -S --noconfirm nodejs npm'));
        case 'brew':
          return viaBrew();
        default:
          return {
            method: 'nvm',
            elevated: false,
            detail: `Installs Node.js 22 through nvm for the ${architecture === 'arm64' ? 'arm64' : 'x64'} user account, without touching system packages.`,
            commands: [script(...NVM_NODE)],
          };
      }
    default:
      return byHand('Install Node.js 22 or later on this Vantle, then run setup again.');
  }
}

// The package managers check every package against the key. A script of the vendor's would run unchecked, as root.
const APT_NODE = [
  'apt-get update',
  'apt-get install -y ca-certificates curl',
  'mkdir -p /etc/apt/keyrings',
  'curl -fsSL -o /etc/apt/keyrings/nodesource.asc https://deb.nodesource.com/gpgkey/nodesource-repo.gpg.key',
  'chmod 644 /etc/apt/keyrings/nodesource.asc',
  'echo "deb [signed-by=/etc/apt/keyrings/nodesource.asc] https://deb.nodesource.com/node_22.x nodistro main" > /etc/apt/sources.list.d/nodesource.list',
  'apt-get update',
  'apt-get install -y nodejs',
  'node --version',
];
const RPM_NODE = [
  `printf '%s\\n' '[nodesource-nodejs]' 'name=Node.js 22' 'baseurl=https://rpm.nodesource.com/pub_22.x/nodistro/nodejs/$basearch' 'enabled=1' 'gpgcheck=1' 'gpgkey=https://rpm.nodesource.com/gpgkey/ns-operations-public.key' 'module_hotfixes=1' > /etc/yum.repos.d/nodesource-nodejs.repo`,
];
const NVM_NODE = [
  'installer="$(mktemp)"',
  'trap \'rm -f "$installer"\' EXIT',
  `curl -fsSL -o "$installer" ${NVM_INSTALLER}`,
  `digest="$( (sha256sum "$installer" 2>/dev/null || shasum -a 256 "$installer") | cut -d " " -f 1)"`,
  `[ "$digest" = ${NVM_INSTALLER_DIGEST} ] || { echo "The installer of nvm is not the one that was expected (error)." >&2; exit 1; }`,
  'bash "$installer"',
  // It counts unset variables and failed commands as its own business.
  'set +eu',
  '. "$HOME/.nvm/nvm.sh"',
  'nvm install 22 && nvm alias default 22 && node --version',
];

function script(...statements: string[]): PlannedCommand {
  return { command: 'sh', args: ['-c', ['set -eu', ...statements].join('; ')], elevated: false };
}

export function packageCommands(
  manager: PackageManager,
  privilege: VantlePrivilege,
): { commands: PlannedCommand[]; notice?: string } {
  const [notice, ...lines] = PACKAGE_UPGRADES[manager] ?? [];
  return {
    commands: lines.map((line) => managed(manager, privilege, line)),
    ...(notice !== undefined && notice !== '' && { notice }),
  };
}

const RELEASE_NOTICE =
  'Only packages are upgraded. Reroruv never upgrades the operating-system release and never reboots the Vantle.';
/** The notice, then the commands. */
const PACKAGE_UPGRADES: Partial<Record<PackageManager, string[]>> = {
  apt: [`apt-get upgrade, not dist-upgrade. ${RELEASE_NOTICE}`, 'apt-get update', 'apt-get upgrade -y'],
  dnf: [RELEASE_NOTICE, 'dnf upgrade -y'],
  yum: [RELEASE_NOTICE, 'yum update -y'],
  pacman: [RELEASE_NOTICE, 'pacman -Syu --noconfirm'],
  zypper: [
    `zypper updates installed packages only. ${RELEASE_NOTICE}`,
    'zypper --non-interactive refresh',
    'zypper --non-interactive update -y',
  ],
  brew: [`Homebrew upgrades formulae only. ${RELEASE_NOTICE}`, 'brew update', 'brew upgrade'],
  winget: [
    `winget upgrades packages only. ${RELEASE_NOTICE}`,
    'winget upgrade --all --accept-source-agreements --disable-interactivity',
  ],
  choco: [`Chocolatey upgrades packages only. ${RELEASE_NOTICE}`, 'choco upgrade all -y'],
  scoop: ['', 'scoop update', 'scoop update *'],
};

export function toolInstallCommands(
  tool: 'git' | 'curl',
  platform: string,
  manager: PackageManager,
  privilege: VantlePrivilege,
): PlannedCommand[] {
  const line = installLine(manager, tool);
  if (line !== undefined) return [managed(manager, privilege, line)];
  return platform === 'linux' && tool === 'curl' && privilege === 'root' ? [command('apt-get install -y curl')] : [];
}

function installLine(manager: PackageManager, tool: 'git' | 'curl'): string | undefined {
  const isGit = tool === 'git';
  switch (manager) {
    case 'winget':
      return `winget install --id ${isGit ? 'Git.Git' : 'cURL.cURL'} -e --accept-source-agreements`;
    case 'choco':
      return `choco install ${isGit ? 'git.install' : 'curl'} -y`;
    case 'brew':
    case 'scoop':
      return `${manager} install ${tool}`;
    default:
      return systemInstallLine(manager, tool);
  }
}

function systemInstallLine(manager: PackageManager, name: string): string | undefined {
  switch (manager) {
    case 'apt':
      return `apt-get install -y ${name}`;
    case 'dnf':
    case 'yum':
      return `${manager} install -y ${name}`;
    case 'pacman':
      return `pacman -S --noconfirm ${name}`;
    case 'zypper':
      return `zypper --non-interactive install -y ${name}`;
    default:
      return undefined;
  }
}

/** Where there is Node.js without it. */
export function npmInstallCommands(manager: PackageManager, privilege: VantlePrivilege): PlannedCommand[] {
  const lines: Partial<Record<PackageManager, string>> = {
    brew: 'brew install node@22',
    winget: 'winget install --id OpenJS.NodeJS.LTS -e',
    choco: 'choco install nodejs-lts -y',
    scoop: 'scoop install nodejs-lts',
  };
  const line = lines[manager] ?? systemInstallLine(manager, 'npm');
  return line === undefined ? [] : [managed(manager, privilege, line)];
}

function managed(manager: PackageManager, privilege: VantlePrivilege, line: string): PlannedCommand {
  return command(line, SYSTEM_MANAGERS.includes(manager) && privilege !== 'root');
}

export interface HarnessInstallPlan {
  commands: PlannedCommand[];
  channel?: InstallChannel;
  skippedReason?: string;
}

/** By the ways that the harness's maker documents, as on this computer. */
export function harnessInstallCommands({
  command: program,
  platform,
  installedVersion,
  shouldInstall,
  shouldUpdate,
}: {
  command: string;
  platform: PreflightReport['platform'];
  installedVersion: string | undefined;
  shouldInstall: boolean;
  shouldUpdate: boolean;
}): HarnessInstallPlan {
  const harnessId = vantleHarnessIdForCommand(program);
  if (harnessId === undefined) return { commands: [], skippedReason: 'not a registered harness' };
  if (!shouldInstall && !shouldUpdate) return { commands: [], skippedReason: 'not selected for this setup' };
  const channel = preferredHarnessInstallChannel(harnessId, platform);
  if (!channel)
    return {
      commands: [],
      skippedReason: 'no one-command documented install channel for this platform',
    };
  const planned = (name: string, args: readonly string[]): HarnessInstallPlan => ({
    commands: [{ command: name, args: [...args], elevated: false }],
    channel,
  });
  if (installedVersion !== undefined) {
    if (!shouldUpdate) return { commands: [], channel, skippedReason: `already installed (${installedVersion})` };
    const update = harnessSelfUpdateArgs(harnessId);
    if (update) return planned(program, update);
  }
  return planned(channel.command, channel.args);
}
