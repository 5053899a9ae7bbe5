export type ShellFamily = 'cmd' | 'powershell' | 'fish' | 'posix';

export function actionShellFamily(shell: string): ShellFamily {
  const name = (shell.split(/[\\/]/).at(-1) ?? '').toLowerCase().replace(/\.(?:exe|cmd|bat)$/, '');
  if (name === 'cmd' || name === 'fish') return name;
  return name === 'powershell' || name === 'pwsh' ? 'powershell' : 'posix';
}

/** Left alone, a shell goes on behind a line that failed, and a broken build would still be deployed. */
export function failFastActionScript(script: string, family: ShellFamily): string {
  if (script.trim() === '') return script;
  switch (family) {
    case 'posix':
      return failFastPosix(script.replace(/\r\n?/g, '\n'));
    case 'powershell':
      return failFastPowershell(script);
    case 'cmd':
      return chained(script);
    case 'fish':
      return script;
  }
}

function failFastPosix(script: string): string {
  return /^set\s+-[a-zA-Z]*e/.test(firstLine(script, /^[#!]/)) ? script : `set -e\n${script}`;
}

function failFastPowershell(script: string): string {
  if (/^\$ErrorActionPreference\s*=\s*(['"])Stop\1/i.test(firstLine(script, /^#/))) return script;
  return [
    "$ErrorActionPreference = 'Stop'",
    'if (Get-Variable PSNativeCommandUseErrorActionPreference -ErrorAction SilentlyContinue) { $PSNativeCommandUseErrorActionPreference = $true }',
    script,
  ].join('\n');
}

/** This shell has no setting for it. */
function chained(script: string): string {
  const lines = script
    .split(/\r\n?|\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !/^@?(?:rem\b|::)/i.test(line));
  return lines.length === 0 ? script : lines.join(' && ');
}

function firstLine(script: string, comment: RegExp): string {
  return (
    script
      .split(/\r\n?|\n/)
      .map((line) => line.trim())
      .find((line) => line !== '' && !comment.test(line)) ?? ''
  );
}
