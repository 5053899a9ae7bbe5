import { powershellLiteral } from '../../../../lib/commands/shell-words.ts';
import { APP_SLUG } from '../../../../lib/brand.ts';
import type { PackageManager, SetupPlatform, VantleAgentScript } from '../../../../lib/types/vantle-setup.ts';
import type { VantleAgentScriptRequest } from '../../../../lib/types/vantle.ts';
import { VANTLE_SERVICE_FILE, vantleDataRoot } from '../../../../lib/vantles/layout.ts';
import { serviceBundleRevision } from '../../service-bundle.ts';
import { PACKAGE_MANAGER_PROBES } from '../machine/capabilities.ts';
import { NODE_DOWNLOADS, planNodeInstall, type PlannedCommand } from '../plan/install-plans.ts';
import { VANTLE_AGENT_KIND } from './agent-descriptor.ts';
import { AGENT_DESCRIPTOR_PROGRAM, AGENT_VERIFY_PROGRAM } from './agent-programs.ts';

const MARKER = 'RERORUV_VANTLE_SERVICE_BUNDLE';
const DESCRIPTOR_FILE = 'agent-registration.json';
const READY =
  'The Vantle is ready. Paste this registration code into Reroruv -> Settings -> Vantles -> Register agent.';
const WITHOUT_IDENTITY = 'No dedicated identity was requested; register the Vantle with the account you already use.';

export interface AgentScriptInput extends VantleAgentScriptRequest {
  service: string;
  serviceRevision: string;
  protocolVersion: number;
}

/** An installer for a machine that the app need not reach. It carries all it needs and takes no argument. */
export function buildVantleAgentScript(input: AgentScriptInput): VantleAgentScript {
  const { platform, identity, bootstrapNode, service, serviceRevision } = input;
  if (service.includes(MARKER))
    throw new Error('The Vantle service bundle cannot be embedded: it contains the script marker.');
  const isWindows = platform === 'win32';
  if (isWindows && /^'@/m.test(service))
    throw new Error('The Vantle service bundle cannot be embedded in a PowerShell here-string.');
  if (serviceBundleRevision(service) !== serviceRevision)
    throw new Error('The Vantle service bundle does not match the revision it was hashed as.');
  return {
    filename: `${APP_SLUG}-vantle-agent.${isWindows ? 'ps1' : 'sh'}`,
    content: isWindows ? windowsScript(input) : posixScript(input),
    platform,
    serviceRevision,
    identity,
    bootstrapNode,
  };
}

/** Always in quotes, also where a shell needs none. */
function quoted(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}

function posixScript(input: AgentScriptInput): string {
  const { platform, identity, bootstrapNode, service, serviceRevision, protocolVersion } = input;
  return `#!/bin/sh
# Reroruv Vantle agent for ${platform === 'darwin' ? 'macOS' : 'Linux'}. Run it on the machine that shall become a Vantle.
set -eu
SERVICE_REVISION=${quoted(serviceRevision)}
PROTOCOL_VERSION=${quoted(String(protocolVersion))}
BOOTSTRAP_NODE=${quoted(bootstrapNode ? '1' : '0')}
IDENTITY_ENABLED=${quoted(identity ? '1' : '0')}
MIN_NODE_VERSION='22'
DATA_ROOT="\${RERORUV_VANTLE_DATA_ROOT:-$HOME${vantleDataRoot('/')}}"
PORT="\${RERORUV_AGENT_PORT:-22}"

say() { printf '%s\\n' "$*"; }
fail() { printf 'Vantle agent: %s\\n' "$*" >&2; exit 1; }
run_elevated() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi; }
node_ok() {
  command -v node >/dev/null 2>&1 || return 1
  [ "$(node -p 'process.versions.node.split(".")[0]' 2>/dev/null || echo 0)" -ge "$MIN_NODE_VERSION" ]
}
install_node() {
${bootstrapNode ? posixNodeInstall(platform) : "  fail 'Node.js 22+ is required. Install it and run this script again.'"}
}

say 'Reroruv Vantle agent (${platform})'
if ! node_ok; then
  if [ "$BOOTSTRAP_NODE" = 1 ]; then
    say "Node.js $MIN_NODE_VERSION+ was not found; installing it."
    install_node
    # Version managers and Homebrew put it where this shell has not looked yet.
    for folder in "$HOME"/.nvm/versions/node/v2[2-9]*/bin /opt/homebrew/opt/node@22/bin /usr/local/opt/node@22/bin; do
      if [ -x "$folder/node" ]; then PATH="$folder:$PATH"; fi
    done
    export PATH
    hash -r
  fi
  node_ok || fail 'Node.js 22+ is required. Install it and run this script again.'
fi

umask 077
mkdir -p "$DATA_ROOT"
chmod 700 "$DATA_ROOT"
STAGED="$DATA_ROOT/service.$$.next"
SERVICE="$DATA_ROOT/${VANTLE_SERVICE_FILE}"
trap 'rm -f "$STAGED"' EXIT
cat > "$STAGED" <<'${MARKER}'
${service.replace(/\n$/, '')}
${MARKER}
TDL_AGENT_SERVICE_FILE="$STAGED" TDL_AGENT_REVISION="$SERVICE_REVISION" node --input-type=module <<'RERORUV_VERIFY_PROGRAM'
${AGENT_VERIFY_PROGRAM}
RERORUV_VERIFY_PROGRAM
chmod 600 "$STAGED"
mv -f "$STAGED" "$SERVICE"
say 'Service bundle installed.'

if [ "$IDENTITY_ENABLED" = 1 ]; then
  KEY="$HOME/.ssh/${VANTLE_AGENT_KIND}"
  AUTHORIZED="$HOME/.ssh/authorized_keys"
  mkdir -p "$HOME/.ssh"
  chmod 700 "$HOME/.ssh"
  if [ ! -f "$KEY" ]; then
    command -v ssh-keygen >/dev/null 2>&1 || fail 'OpenSSH (ssh-keygen) is required to provision the agent identity.'
    ssh-keygen -t ed25519 -N '' -C '${VANTLE_AGENT_KIND}' -f "$KEY" >/dev/null
  fi
  chmod 600 "$KEY"
  [ -f "$AUTHORIZED" ] || : > "$AUTHORIZED"
  chmod 600 "$AUTHORIZED"
  if ! grep -qF "$(cat "$KEY.pub")" "$AUTHORIZED"; then
    # The last line may lack its end, and would swallow the new key.
    if [ -s "$AUTHORIZED" ] && [ -n "$(tail -c 1 "$AUTHORIZED")" ]; then printf '\\n' >> "$AUTHORIZED"; fi
    cat "$KEY.pub" >> "$AUTHORIZED"
  fi
else
  say '${WITHOUT_IDENTITY}'
fi

say 'Starting the durable Vantle service.'
TDL_AGENT_REVISION="$SERVICE_REVISION"
TDL_AGENT_PROTOCOL="$PROTOCOL_VERSION"
TDL_AGENT_DATA_ROOT="$DATA_ROOT"
TDL_AGENT_IDENTITY="$IDENTITY_ENABLED"
TDL_AGENT_PORT="$PORT"
TDL_AGENT_USER="$(id -un 2>/dev/null || whoami)"
TDL_AGENT_DESCRIPTOR_FILE="$DATA_ROOT/${DESCRIPTOR_FILE}"
export TDL_AGENT_REVISION TDL_AGENT_PROTOCOL TDL_AGENT_DATA_ROOT TDL_AGENT_IDENTITY TDL_AGENT_PORT TDL_AGENT_USER TDL_AGENT_DESCRIPTOR_FILE
TDL_AGENT_SERVICE_FILE="$SERVICE" RERORUV_VANTLE_REVISION="$SERVICE_REVISION" node "$SERVICE" ensure >/dev/null || fail 'The durable Vantle service did not start. Check the Node.js runtime on this machine.'
say 'Assembling the registration descriptor.'
CODE="$(node --input-type=module <<'RERORUV_DESCRIPTOR_PROGRAM'
${AGENT_DESCRIPTOR_PROGRAM}
RERORUV_DESCRIPTOR_PROGRAM
)"
say ''
say '${READY}'
say "A copy is saved at $DATA_ROOT/${DESCRIPTOR_FILE} (owner-readable only)."
say ''
say "$CODE"
`;
}

function posixNodeInstall(platform: SetupPlatform): string {
  const managers: readonly PackageManager[] =
    platform === 'darwin' ? ['brew'] : ['apt', 'dnf', 'yum', 'pacman', 'brew'];
  const run = ({ command, args, elevated }: PlannedCommand): string =>
    `${elevated ? 'run_elevated ' : ''}${[command, ...args].map(quoted).join(' ')}`;
  const steps = (manager: PackageManager): string[] => {
    const { commands, detail } = planNodeInstall(platform, 'x64', manager, 'sudo');
    return commands.length > 0 ? commands.map(run) : [`fail ${quoted(detail)}`];
  };
  const tries = PACKAGE_MANAGER_PROBES.filter(({ manager }) => managers.includes(manager)).map(
    ({ manager, command }) =>
      `  if command -v ${command} >/dev/null 2>&1; then\n    ${[...steps(manager), 'return 0'].join('\n    ')}\n  fi`,
  );
  const last =
    platform === 'darwin'
      ? ["fail 'Homebrew is not installed. Install Node.js 22+ or Homebrew, then run this script again.'"]
      : steps('unknown');
  return [...tries, ...last.map((line) => `  ${line}`)].join('\n');
}

function windowsScript(input: AgentScriptInput): string {
  const { identity, bootstrapNode, service, serviceRevision, protocolVersion } = input;
  const folder = vantleDataRoot('\\').replace(/^\\+/, '');
  return `# Reroruv Vantle agent for Windows. Run it in PowerShell on the machine that shall become a Vantle.
$ErrorActionPreference = 'Stop'
$revision = ${powershellLiteral(serviceRevision)}
$dataRoot = if ($env:RERORUV_VANTLE_DATA_ROOT) { $env:RERORUV_VANTLE_DATA_ROOT } else { Join-Path $env:USERPROFILE ${powershellLiteral(folder)} }
$port = if ($env:RERORUV_AGENT_PORT) { $env:RERORUV_AGENT_PORT } else { '22' }
$plain = New-Object System.Text.UTF8Encoding $false

function Test-Node {
  if (-not (Get-Command node -ErrorAction SilentlyContinue)) { return $false }
  return [int](& node -p 'process.versions.node.split(String.fromCharCode(46))[0]') -ge 22
}
function Install-Node {
${bootstrapNode ? windowsNodeInstall() : "  throw 'Node.js 22+ is required. Install it and run this script again.'"}
}
function Invoke-Program($text) {
  $file = Join-Path $dataRoot ([guid]::NewGuid().ToString() + '.mjs')
  [System.IO.File]::WriteAllText($file, $text, $plain)
  try {
    & node $file
    if ($LASTEXITCODE -ne 0) { throw 'Vantle agent: a step failed. See the line above.' }
  } finally { Remove-Item -LiteralPath $file -Force }
}

Write-Output 'Reroruv Vantle agent (win32)'
if (-not (Test-Node)) {
  Install-Node
  $env:Path = [Environment]::GetEnvironmentVariable('Path', 'Machine') + ';' + [Environment]::GetEnvironmentVariable('Path', 'User')
  if (-not (Test-Node)) { throw 'Node.js 22+ is required. Install it and run this script again.' }
}

New-Item -ItemType Directory -Force -Path $dataRoot | Out-Null
$staged = Join-Path $dataRoot "service.$PID.next"
$serviceFile = Join-Path $dataRoot '${VANTLE_SERVICE_FILE}'
$service = @'
${service.replace(/\n$/, '')}
'@
try {
  [System.IO.File]::WriteAllText($staged, ($service -replace "\`r\`n", "\`n") + "\`n", $plain)
  $env:TDL_AGENT_SERVICE_FILE = $staged
  $env:TDL_AGENT_REVISION = $revision
  Invoke-Program @'
${AGENT_VERIFY_PROGRAM}
'@
  Move-Item -LiteralPath $staged -Destination $serviceFile -Force
} finally { Remove-Item -LiteralPath $staged -Force -ErrorAction SilentlyContinue }
Write-Output 'Service bundle installed.'

${identity ? WINDOWS_IDENTITY : `Write-Output ${powershellLiteral(WITHOUT_IDENTITY)}`}

Write-Output 'Starting the durable Vantle service.'
$env:TDL_AGENT_SERVICE_FILE = $serviceFile
$env:TDL_AGENT_PROTOCOL = '${protocolVersion}'
$env:TDL_AGENT_DATA_ROOT = $dataRoot
$env:TDL_AGENT_IDENTITY = '${identity ? 1 : 0}'
$env:TDL_AGENT_PORT = $port
$env:TDL_AGENT_USER = $env:USERNAME
$env:TDL_AGENT_DESCRIPTOR_FILE = Join-Path $dataRoot '${DESCRIPTOR_FILE}'
$env:RERORUV_VANTLE_REVISION = $revision
& node $serviceFile ensure | Out-Null
if ($LASTEXITCODE -ne 0) { throw 'The durable Vantle service did not start. Check the Node.js runtime on this machine.' }
Write-Output 'Assembling the registration descriptor.'
$code = Invoke-Program @'
${AGENT_DESCRIPTOR_PROGRAM}
'@
Write-Output ''
Write-Output ${powershellLiteral(READY)}
Write-Output "A copy is saved at $env:TDL_AGENT_DESCRIPTOR_FILE (owner-readable only)."
Write-Output ''
Write-Output $code
`;
}

/** The server of Windows reads the keys of administrators from a file of its own. */
const WINDOWS_IDENTITY = `$folder = Join-Path $env:USERPROFILE '.ssh'
$key = Join-Path $folder '${VANTLE_AGENT_KIND}'
New-Item -ItemType Directory -Force -Path $folder | Out-Null
if (-not (Test-Path -LiteralPath $key)) {
  if (-not (Get-Command ssh-keygen -ErrorAction SilentlyContinue)) { throw 'OpenSSH (ssh-keygen) is required to provision the agent identity.' }
  & cmd /d /c "ssh-keygen -q -t ed25519 -N """" -C ${VANTLE_AGENT_KIND} -f ""$key"""
  if ($LASTEXITCODE -ne 0) { throw 'The agent identity could not be made.' }
}
$public = (Get-Content -LiteralPath "$key.pub" -Raw).Trim()
$isAdministrator = ([Security.Principal.WindowsPrincipal][Security.Principal.WindowsIdentity]::GetCurrent()).IsInRole([Security.Principal.WindowsBuiltInRole]::Administrator)
$authorized = if ($isAdministrator) { Join-Path $env:ProgramData 'ssh\\administrators_authorized_keys' } else { Join-Path $folder 'authorized_keys' }
$known = if (Test-Path -LiteralPath $authorized) { [System.IO.File]::ReadAllText($authorized) } else { '' }
if (-not $known.Contains($public)) {
  if ($known -and -not $known.EndsWith("\`n")) { $known += "\`n" }
  [System.IO.File]::WriteAllText($authorized, $known + $public + "\`n", $plain)
  if ($isAdministrator) { & icacls $authorized /inheritance:r /grant '*S-1-5-32-544:F' /grant '*S-1-5-18:F' | Out-Null }
}`;

function windowsNodeInstall(): string {
  const managers: readonly PackageManager[] = ['winget', 'choco', 'scoop'];
  const tries = PACKAGE_MANAGER_PROBES.filter(({ manager }) => managers.includes(manager)).flatMap(
    ({ manager, command }) => {
      const [first] = planNodeInstall('win32', 'x64', manager, 'none').commands;
      if (!first) return [];
      const agreed = manager === 'winget' ? ['--accept-source-agreements', '--accept-package-agreements'] : [];
      const words = [first.command, ...first.args, ...agreed].map(powershellLiteral).join(' ');
      return [`  if (Get-Command ${command} -ErrorAction SilentlyContinue) { & ${words}; return }`];
    },
  );
  const none = `No supported package manager was found. Install Node.js 22+ from ${NODE_DOWNLOADS}, then run this script again.`;
  return [...tries, `  throw ${powershellLiteral(none)}`].join('\n');
}
