import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { powershellLiteral } from '../../../lib/commands/shell-words.ts';
import { sshQuote } from './remote-words.ts';
import { windowsEncodedCommand } from './vantle-remote-shell.ts';

const SEGMENT = String.raw`(?!\.{1,2}(?:/|$))[\w.-]+`;
const HOME_PATH = new RegExp(`^${SEGMENT}(?:/${SEGMENT})*$`);

/**
 * Puts what comes on standard input into a file below the home folder that only the user can read. Nobody ever reads
 * half of it: it gets its name when all `bytes` have arrived.
 */
export function secretFileCommand(windows: boolean, relativePath: string, bytes: number): string {
  if (!HOME_PATH.test(relativePath)) throw new TypeError('Invalid remote home-relative path.');
  const name = posix.basename(relativePath);
  const folder = posix.dirname(relativePath);
  const suffix = `.${randomUUID()}.next`;
  return windows
    ? windowsEncodedCommand(windowsScript(folder, name, suffix))
    : `sh -c ${sshQuote(posixScript(folder, relativePath, suffix, bytes))}`;
}

function posixScript(folder: string, path: string, suffix: string, bytes: number): string {
  return [
    'set -eu',
    'umask 077',
    `target="$HOME"/${sshQuote(path)}`,
    `staged="$target"${suffix}`,
    // The home folder itself stays as it is.
    ...(folder === '.' ? [] : [`folder="$HOME"/${sshQuote(folder)}`, 'mkdir -p "$folder"', 'chmod 700 "$folder"']),
    'trap \'rm -f "$staged"\' EXIT',
    'cat > "$staged"',
    `[ "$(wc -c < "$staged")" -eq ${bytes} ]`,
    'chmod 600 "$staged"',
    'mv -f "$staged" "$target"',
  ].join('\n');
}

function windowsScript(folder: string, name: string, suffix: string): string {
  return [
    "$ErrorActionPreference = 'Stop'",
    `$folder = Join-Path $env:USERPROFILE ${powershellLiteral(folder.replaceAll('/', '\\'))}`,
    ...(folder === '.' ? [] : OWN_FOLDER),
    '$reader = New-Object System.IO.StreamReader([Console]::OpenStandardInput(), (New-Object System.Text.UTF8Encoding($false)))',
    '$content = $reader.ReadToEnd()',
    `$target = Join-Path $folder ${powershellLiteral(name)}`,
    `$staged = $target + ${powershellLiteral(suffix)}`,
    '[System.IO.File]::WriteAllText($staged, $content, (New-Object System.Text.UTF8Encoding($false)))',
    'Move-Item -LiteralPath $staged -Destination $target -Force',
  ].join('\n');
}

/** The SSH server runs as the system, and must still read the keys that let the user in. */
const OWN_FOLDER = [
  '[void](New-Item -ItemType Directory -Force -Path $folder)',
  '$access = New-Object System.Security.AccessControl.DirectorySecurity',
  '$access.SetAccessRuleProtection($true, $false)',
  "$system = New-Object System.Security.Principal.SecurityIdentifier 'S-1-5-18'",
  'foreach ($who in @([System.Security.Principal.WindowsIdentity]::GetCurrent().User, $system)) {',
  "  $access.AddAccessRule((New-Object System.Security.AccessControl.FileSystemAccessRule($who, 'FullControl', 'ContainerInherit,ObjectInherit', 'None', 'Allow')))",
  '}',
  'Set-Acl -LiteralPath $folder -AclObject $access',
];
