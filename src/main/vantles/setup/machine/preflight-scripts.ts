/*
 * Gathers facts about a remote machine with one of two scripts, POSIX sh or PowerShell, chosen by
 * the machine's shell. Both print the same line format under largely the same keys, so one parser
 * can read either. The harness commands and the POSIX package managers are filled in when the
 * module loads, and the scripts stay fixed from then on. Both finish with exit 0, so a probe that
 * fails on the way leaves an empty or fallback value and does not fail the whole run.
 */
import { VANTLE_HARNESS_COMMANDS } from '../../../../lib/vantles/harness-commands.ts';
import { VANTLE_HARNESS_PATH } from '../../ssh/remote-commands.ts';
import { sshQuote } from '../../ssh/remote-words.ts';
import { isWindowsShell, type RemoteShell, windowsEncodedCommand } from '../../ssh/vantle-remote-shell.ts';
import { PACKAGE_MANAGER_PROBES } from './capabilities.ts';

/** The service that lets the user in. */
export const WINDOWS_SSHD_SERVICE = 'sshd';

/** One fact a line: its key, a tab and its value, whatever the tool behind it printed. */
export function preflightCommand(shell: RemoteShell): string {
  // The POSIX script is quoted into a single word for sh -c, so it is read by sh even where the
  // login shell is another one.
  return isWindowsShell(shell)
    ? windowsEncodedCommand(POWERSHELL_PREFLIGHT)
    : `${VANTLE_HARNESS_PATH} sh -c ${sshQuote(POSIX_PREFLIGHT)}`;
}

/**
 * Keeps the order of the probe list, and that order is the preference: the script settles on the
 * first command it finds. The Windows managers are left out because the PowerShell script looks
 * for them itself.
 */
const POSIX_MANAGERS = PACKAGE_MANAGER_PROBES.filter(
  ({ manager }) => !['winget', 'scoop', 'choco'].includes(manager),
).map(({ command }) => command);

/**
 * clean turns tabs and line breaks into spaces and cuts at 512, so no tool's output can break the
 * line format. first reads one line, feeds the tool /dev/null so that it cannot wait for input,
 * and stops it after 20 seconds where timeout exists. Privilege is tried from strongest to
 * weakest, so the first match is the best one. A zone link that leads elsewhere falls back on
 * /etc/timezone. apt-get only simulates its upgrade, and dnf and yum read their cache. A harness
 * without version output is marked 'broken'. Backslashes are doubled for the template literal.
 */
const POSIX_PREFLIGHT = `
clean() { printf %s "$1" | tr '\\t\\r\\n' '   ' | cut -c1-512; }
field() { printf '%s\\t%s\\n' "$1" "$(clean "$2")"; }
first() {
  if command -v timeout >/dev/null 2>&1; then timeout 20 "$@" </dev/null 2>/dev/null | head -n 1
  else "$@" </dev/null 2>/dev/null | head -n 1; fi
}
system=$(uname -s 2>/dev/null || echo unknown)
field os.uname "$system"
if [ "$(id -u 2>/dev/null)" = 0 ]; then field privilege root
elif sudo -n true >/dev/null 2>&1; then field privilege passwordless-sudo
elif command -v sudo >/dev/null 2>&1; then field privilege sudo
else field privilege none; fi
field os.arch "$(uname -m 2>/dev/null)"
if [ "$system" = Darwin ]; then
  field os.name macOS
  field os.version "$(sw_vers -productVersion 2>/dev/null)"
elif [ -r /etc/os-release ]; then
  field os.name "$(. /etc/os-release; printf %s "\${PRETTY_NAME:-$NAME}")"
  field os.version "$(. /etc/os-release; printf %s "\${VERSION_ID:-}")"
fi
field user.name "$(id -un 2>/dev/null)"
zone=$(readlink -f /etc/localtime 2>/dev/null || readlink /etc/localtime 2>/dev/null)
case "$zone" in */zoneinfo/*) zone=\${zone##*/zoneinfo/} ;; *) zone=$(cat /etc/timezone 2>/dev/null) ;; esac
field timezone.current "$zone"
if [ "$system" = Darwin ] && [ -x /usr/sbin/systemsetup ]; then field timezone.method systemsetup
elif [ -d /run/systemd/system ] && command -v timedatectl >/dev/null 2>&1; then field timezone.method timedatectl
elif [ -d /usr/share/zoneinfo ]; then field timezone.method zoneinfo
else field timezone.method unsupported; fi
manager=
for candidate in ${POSIX_MANAGERS.join(' ')}; do
  if [ -z "$manager" ] && command -v "$candidate" >/dev/null 2>&1; then manager=$candidate; fi
done
[ -n "$manager" ] && field packageManager "$manager"
for tool in git curl node npm; do
  path=$(command -v "$tool" 2>/dev/null)
  if [ -n "$path" ]; then
    field "$tool" present
    field "$tool.path" "$path"
    field "$tool.version" "$(first "$path" --version)"
  else field "$tool" absent; fi
done
if [ -e /var/run/reboot-required ]; then field reboot.required true; else field reboot.required false; fi
case "$manager" in
  apt-get) field os.updates "$(apt-get -s -o Debug::NoLocking=true upgrade 2>/dev/null | grep -c '^Inst ')" ;;
  dnf|yum) field os.updates "$("$manager" -q -C list updates 2>/dev/null | grep -c '^[^ ]*[.][^ ]*  *[0-9]')" ;;
  pacman) field os.updates "$(pacman -Qu 2>/dev/null | grep -c .)" ;;
  zypper) field os.updates "$(zypper -q --no-refresh list-updates 2>/dev/null | grep -c '^v ')" ;;
  *) field os.updates 0 ;;
esac
for harness in ${VANTLE_HARNESS_COMMANDS.join(' ')}; do
  path=$(command -v "$harness" 2>/dev/null)
  if [ -n "$path" ]; then
    version=$(first "$path" --version)
    field harness "$harness|$path|\${version:-broken}"
  else field harness "$harness|"; fi
done
exit 0
`;

/**
 * Errors are silenced, so a failed query yields an empty value and the script goes on. An
 * administrator counts as 'root' and anyone else as 'none', as no sudo is tried here. Find accepts
 * applications only, so an alias of the same name is not taken for the tool. Updates are not
 * counted, and the key is sent as 0. A harness without version output leaves its third part empty,
 * where the POSIX script writes 'broken'. Backticks are escaped for the template literal and reach
 * PowerShell as its own tab and newline escapes.
 */
const POWERSHELL_PREFLIGHT = `
$ErrorActionPreference = 'SilentlyContinue'
$ProgressPreference = 'SilentlyContinue'
function Field($key, $value) {
  $text = ([string]$value -replace '[\\t\\r\\n]', ' ').Trim()
  if ($text.Length -gt 512) { $text = $text.Substring(0, 512) }
  [Console]::Out.Write("$key\`t$text\`n")
}
function Find($command) { Get-Command $command -CommandType Application | Select-Object -First 1 }
function First($path) { & $path --version 2>$null | Select-Object -First 1 }
function Tool($key, $command) {
  $found = Find $command
  if (-not $found) { Field $key 'absent'; return }
  Field $key 'present'
  Field "$key.path" $found.Source
  Field "$key.version" (First $found.Source)
}
$identity = New-Object Security.Principal.WindowsPrincipal ([Security.Principal.WindowsIdentity]::GetCurrent())
if ($identity.IsInRole([Security.Principal.WindowsBuiltInRole]::Administrator)) { Field 'privilege' 'root' } else { Field 'privilege' 'none' }
Field 'os.name' "$($PSVersionTable.PSEdition) $env:OS"
Field 'os.uname' 'Windows_NT'
Field 'os.arch' $env:PROCESSOR_ARCHITECTURE
Field 'os.version' (Get-CimInstance Win32_OperatingSystem).Version
Field 'user.name' $env:USERNAME
Field 'timezone.current' (Get-TimeZone).Id
Field 'timezone.method' 'powershell'
foreach ($manager in 'winget', 'choco', 'scoop') {
  if (Get-Command $manager) { Field 'packageManager' $manager; break }
}
Tool 'git' 'git'
Tool 'curl' 'curl.exe'
Tool 'node' 'node'
Tool 'npm' 'npm'
$pending = (Get-Item 'HKLM:\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Component Based Servicing\\RebootPending') -or (Test-Path 'HKLM:\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\WindowsUpdate\\Auto Update\\RebootRequired')
if ($pending) { Field 'reboot.required' 'true' } else { Field 'reboot.required' 'false' }
$server = Get-Service -Name '${WINDOWS_SSHD_SERVICE}'
if (-not $server) { Field 'sshd.startAtBoot' 'absent' }
elseif ($server.StartType -eq 'Automatic') { Field 'sshd.startAtBoot' 'true' }
else { Field 'sshd.startAtBoot' 'false' }
Field 'os.updates' '0'
foreach ($harness in ${VANTLE_HARNESS_COMMANDS.map((command) => `'${command}'`).join(', ')}) {
  $found = Find $harness
  if ($found) { Field 'harness' "$harness|$($found.Source)|$(First $found.Source)" } else { Field 'harness' "$harness|" }
}
exit 0
`;
