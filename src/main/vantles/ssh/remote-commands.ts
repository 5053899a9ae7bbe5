import { powershellLiteral } from '../../../lib/commands/shell-words.ts';
import { failFastActionScript } from '../../../lib/commands/action-shell.ts';
import { VANTLE_NPM_PREFIX, VANTLE_SERVICE_FILE, vantleDataRoot } from '../../../lib/vantles/layout.ts';
import { cmdLine, posixAssignments, posixWords, requireVariableName, sshQuote } from './remote-words.ts';
import { isWindowsShell, type RemoteShell, windowsEncodedCommand } from './vantle-remote-shell.ts';

type Environment = Readonly<Record<string, string>>;

/** Below the home folder, whatever that is. */
const POSIX_SERVICE = `"$HOME${vantleDataRoot('/')}/${VANTLE_SERVICE_FILE}"`;
const WINDOWS_SERVICE = `${vantleDataRoot('%USERPROFILE%')}\\${VANTLE_SERVICE_FILE}`;

/** A current Node.js of a version manager, which a shell without a user does not know of. */
const FOLDERS_WITH_NODE = [
  'for folder in "$HOME"/.nvm/versions/node/v2[2-9].*/bin "$HOME"/.nvm/versions/node/v[3-9][0-9].*/bin',
  '/opt/homebrew/opt/node@2[2-9]/bin /usr/local/opt/node@2[2-9]/bin;',
  'do [ -x "$folder/node" ] && printf %s: "$folder"; done',
].join(' ');

/**
 * Precedes a command of a POSIX shell that runs Node.js or a harness: the programs that the app installed come first.
 * The patterns are for `sh`, as some login shells fail on one without a match.
 */
export const VANTLE_HARNESS_PATH = `export PATH="$HOME/${VANTLE_NPM_PREFIX}/bin:$(sh -c ${sshQuote(FOLDERS_WITH_NODE)})$PATH:$HOME/.local/bin:/opt/homebrew/bin:/usr/local/bin";`;

/** Stands before a POSIX command that may run npm: harnesses go where the user may write. */
export const VANTLE_NPM_ENV = `npm_config_prefix="$HOME/${VANTLE_NPM_PREFIX}"`;

const NODE_REQUIRED = 'Node.js 22 or later is required on this Vantle';
/** The diagnosis of failures knows these lines. */
const NODE_CHECK = [
  'found="$(node --version 2>/dev/null)"',
  `case "$found" in v2[2-9].*|v[3-9][0-9].*) ;; "") echo "${NODE_REQUIRED}" >&2; exit 1;; *) echo "${NODE_REQUIRED} (found $found)" >&2; exit 1;; esac`,
].join('; ');
const WITH_NODE = `${VANTLE_HARNESS_PATH} ${NODE_CHECK}`;

/** Runs the Vantle's service, whose request comes on standard input. */
export function remoteServiceCommand(
  shell: RemoteShell,
  args: readonly string[],
  { environment = {} }: { environment?: Environment } = {},
): string {
  if (!isWindowsShell(shell))
    return `${WITH_NODE}; ${[...posixAssignments(environment), 'node', POSIX_SERVICE, ...args.map(sshQuote)].join(' ')}`;
  const assignments = Object.entries(environment).map(([name, value]) => {
    if (/[\0"]/.test(value)) throw new TypeError('Invalid remote environment assignment.');
    return `set "${requireVariableName(name)}=${value}"`;
  });
  const run = `node "${WINDOWS_SERVICE}" ${cmdLine(args)}`.trim();
  const line = [...assignments, run].join(' && ');
  // Not PowerShell: it takes a second to start, with every request. Where it is the shell, it would take the quotes away.
  if (shell === 'powershell') return `cmd /d /s /c ${powershellLiteral(line)}`;
  return assignments.length === 0 ? `cmd /d /s /c ${line}` : `cmd /d /s /c "${line}"`;
}

/** Takes the service file on standard input, starts it and answers what its probe says. */
export function remoteInstallServiceCommand(shell: RemoteShell, revision: string, uuid: string): string {
  return isWindowsShell(shell)
    ? `node -e "${windowsInstallProgram(revision)}"`
    : `${WITH_NODE}; node -e ${sshQuote(installProgram(revision, `service-${uuid}.next`))}`;
}

export function windowsInstallProgram(revision: string): string {
  return installProgram(revision, 'service.next');
}

/** One line without double quotes, so that every shell can carry it. */
function installProgram(revision: string, staged: string): string {
  if (!/^[0-9a-f]{64}$/.test(revision)) throw new TypeError('Invalid service revision.');
  const folders = vantleDataRoot('/').split('/').filter(Boolean);
  return [
    "const fs=require('fs'),path=require('path'),chunks=[]",
    `const folder=path.join(require('os').homedir(),${folders.map((name) => `'${name}'`).join(',')})`,
    `const staged=path.join(folder,'${staged}'),target=path.join(folder,'${VANTLE_SERVICE_FILE}')`,
    "process.stdin.on('data',(chunk)=>chunks.push(chunk))",
    `process.stdin.on('end',()=>{${[
      'const bytes=Buffer.concat(chunks)',
      `if(require('crypto').createHash('sha256').update(bytes).digest('hex')!=='${revision}'){console.error('The Vantle service failed its integrity check after it was written.');process.exit(3)}`,
      'fs.mkdirSync(folder,{recursive:true,mode:448})',
      // What a full disk leaves of it must not keep that full, nor a loss of power leave it empty.
      'try{fs.writeFileSync(staged,bytes,{mode:384,flush:true});fs.renameSync(staged,target)}catch(error){fs.rmSync(staged,{force:true});throw error}',
      `const env=Object.assign({},process.env,{RERORUV_VANTLE_REVISION:'${revision}'})`,
      "const run=require('child_process').spawnSync(process.execPath,[target,'ensure'],{stdio:['ignore','inherit','inherit'],env,windowsHide:true})",
      'process.exit(run.status===null?1:run.status)',
    ].join(';')}})`,
  ].join(';');
}

interface ArgvOptions {
  /** With sudo, which must not ask; Windows has none. */
  elevated?: boolean;
  /** Stands before the command of a POSIX shell, and ends with a blank. */
  prefix?: string;
}

export function remoteArgvCommand(
  shell: RemoteShell,
  argv: readonly string[],
  { elevated = false, prefix = '' }: ArgvOptions = {},
): string {
  if (argv.length === 0 || argv.some((word) => word.includes('\0'))) throw new TypeError('Invalid remote command.');
  if (isWindowsShell(shell)) return windowsEncodedCommand(`& cmd /d /s /c ${powershellLiteral(cmdLine(argv))}`);
  return prefix + posixWords(elevated ? ['sudo', '-n', ...argv] : argv);
}

const POSIX_FACTS = `set -eu
hostname
uname -s
uname -m
getconf _NPROCESSORS_ONLN 2>/dev/null || echo 0
if [ -r /proc/meminfo ]; then awk '/^MemTotal:/ { printf "%.0f\\n", $2 * 1024 }' /proc/meminfo
else sysctl -n hw.memsize 2>/dev/null || echo 0; fi
df -Pk "$HOME" | awk 'NR == 2 { printf "%.0f\\n%.0f\\n", $2 * 1024, $4 * 1024 }'
if command -v node >/dev/null 2>&1; then node --version; else echo not-installed; fi
if [ -r /proc/uptime ]; then awk '{ printf "%.0f\\n", $1 }' /proc/uptime
else
  booted=$(sysctl -n kern.boottime 2>/dev/null | sed -n 's/^{ sec = \\([0-9]*\\),.*/\\1/p')
  if [ -n "$booted" ]; then echo $(($(date +%s) - booted)); else echo 0; fi
fi`;

const WINDOWS_FACTS = `$ErrorActionPreference = 'SilentlyContinue'
$ProgressPreference = 'SilentlyContinue'
$drive = New-Object System.IO.DriveInfo ([System.IO.Path]::GetPathRoot($env:USERPROFILE))
$memory = (Get-CimInstance Win32_ComputerSystem).TotalPhysicalMemory
$node = 'not-installed'
if (Get-Command node) { $node = (& node --version) }
$uptime = 0
$booted = (Get-CimInstance Win32_OperatingSystem).LastBootUpTime
if ($booted) { $uptime = [long]((Get-Date) - $booted).TotalSeconds }
$facts = @([System.Net.Dns]::GetHostName(), 'Windows_NT', $env:PROCESSOR_ARCHITECTURE, [int]$env:NUMBER_OF_PROCESSORS, [long]$memory, [long]$drive.TotalSize, [long]$drive.AvailableFreeSpace, $node, $uptime)
[Console]::Out.Write(($facts -join "\`n") + "\`n")`;

/**
 * Prints nine lines: host name, system, architecture, processors, memory, disk size, free disk, version of Node.js,
 * seconds since the start.
 */
export function connectionInspectCommand(shell: RemoteShell): string {
  return isWindowsShell(shell)
    ? windowsEncodedCommand(WINDOWS_FACTS)
    : `${VANTLE_HARNESS_PATH} sh -c ${sshQuote(POSIX_FACTS)}`;
}

const WITH_VARIABLES = `sh -c ${sshQuote('. "$0"; rm -f "$0"; exec "$@"')}`;

interface TerminalCommand {
  shell: RemoteShell;
  /** The home folder when absent; it may begin with `~`. */
  root?: string | undefined;
  environment: Environment;
  /** Below the home folder, with the text of `terminalVariables`. It is read once. */
  variablesFile?: string | undefined;
  /** Absent for a terminal that the user types in. */
  script?: string | undefined;
}

/** Variables that may be secret: every user of a machine can read the arguments of its processes. */
export function terminalVariables(shell: RemoteShell, variables: Environment): string {
  const line = isWindowsShell(shell)
    ? ([name, value]: [string, string]) => `$env:${requireVariableName(name)} = ${powershellLiteral(value)}\n`
    : ([name, value]: [string, string]) => `export ${requireVariableName(name)}=${sshQuote(value)}\n`;
  return Object.entries(variables).map(line).join('');
}

export function remoteTerminalCommand({ shell, root, environment, variablesFile, script }: TerminalCommand): string {
  if (!isWindowsShell(shell)) {
    const login = script === undefined ? '-l' : `-lc ${sshQuote(failFastActionScript(script, 'posix'))}`;
    const variables = variablesFile === undefined ? [] : [WITH_VARIABLES, `"$HOME"/${sshQuote(variablesFile)}`];
    const words = ['exec env', ...posixAssignments(environment), ...variables, '"${SHELL:-/bin/sh}"', login];
    return `${VANTLE_HARNESS_PATH} cd ${posixFolder(root)} && ${words.join(' ')}`;
  }
  const lines = [
    ...Object.entries(environment).map(
      ([name, value]) => `$env:${requireVariableName(name)} = ${powershellLiteral(value)}`,
    ),
    ...(variablesFile === undefined
      ? []
      : [
          `$variables = Join-Path $env:USERPROFILE ${powershellLiteral(variablesFile.replaceAll('/', '\\'))}`,
          'Invoke-Expression ([System.IO.File]::ReadAllText($variables))',
          'Remove-Item -LiteralPath $variables',
        ]),
    ...(root === undefined ? [] : [`Set-Location -LiteralPath ${powershellLiteral(root)}`]),
    // Its last line may end with a comment.
    script === undefined ? '' : `& { ${failFastActionScript(script, 'powershell')}\n}`,
  ];
  return windowsEncodedCommand(lines.join('\n'), script === undefined);
}

function posixFolder(root = '~'): string {
  return /^~(?:\/|$)/.test(root) ? `"$HOME"${root.length > 1 ? sshQuote(root.slice(1)) : ''}` : sshQuote(root);
}
