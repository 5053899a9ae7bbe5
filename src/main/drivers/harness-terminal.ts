/*
 * Turns a command name and its arguments into the executable and argument list that a terminal is
 * to run. Harness commands go through `resolveHarnessRuntime`, whose result decides the form of
 * the invocation; other commands are looked up in the environment from
 * `buildProcessEnvironmentAsync`. Both ways throw when nothing is found, so a caller never gets an
 * unresolved name.
 */
import { win32 } from 'node:path';
import { commandRequiresShell, resolveExecutablePathAsync } from '../base/executable-path.ts';
import { isFile } from '../base/stored-files.ts';
import { isWslRuntime, prepareNativeInvocation, resolveHarnessRuntime } from './harness-runtime.ts';
import type { HarnessRuntime } from './harness-runtime.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { inside, windowsLinux } from './wsl-runtime.ts';

export interface TerminalCommand {
  command: string;
  args: string[];
}

/** A harness's own command for the app's terminal, where the user can answer it. */
export async function prepareHarnessTerminalHandoff(
  command: string,
  args: readonly string[],
): Promise<TerminalCommand & { runtime: HarnessRuntime }> {
  const runtime = await resolveHarnessRuntime(command);
  if (!runtime) throw new Error(`${command} was not found on Windows or in any WSL distribution`);
  if (runtime.target.kind === 'bundled')
    throw new Error(`${command} is bundled with Reroruv   there is no CLI install to hand off to`);
  // What starts here is `runtime.executable`; the harness's own path inside the distribution
  // travels in the arguments that `inside` builds.
  if (isWslRuntime(runtime))
    return {
      command: runtime.executable,
      args: inside(runtime.target.distribution, runtime.resolvedPath, ...args),
      runtime,
    };
  // Without a need for a shell the arguments pass through as they are, and the process environment
  // is built only for the case below.
  if (!commandRequiresShell(runtime.executable)) return { command: runtime.executable, args: [...args], runtime };
  return { ...(await prepareNativeInvocation(runtime, args, await buildProcessEnvironmentAsync())), runtime };
}

/** A documented one-shot command, such as an installer's, for the app's terminal. */
export async function prepareTerminalCommandHandoff(
  command: string,
  args: readonly string[],
): Promise<TerminalCommand> {
  const executable = await resolveTerminalExecutable(command, await buildProcessEnvironmentAsync());
  if (executable === undefined) throw new Error(`${command} was not found. Install it, then try again.`);
  return { command: executable, args: [...args] };
}

/** A command inside a Linux distribution of Windows. */
export function prepareWslTerminalHandoff(
  distribution: string,
  command: string,
  args: readonly string[],
): Promise<TerminalCommand> {
  return windowsLinux.prepareWslTerminalHandoff(distribution, command, args);
}

export async function resolveTerminalExecutable(
  command: string,
  env: Record<string, string>,
  platform: NodeJS.Platform = process.platform,
): Promise<string | undefined> {
  const found = await resolveExecutablePathAsync(command, env, platform);
  // Only a bare `powershell` or `powershell.exe`, in any case, gets the fallback; `pwsh` or a full
  // path stays not found.
  if (found !== undefined || platform !== 'win32' || !/^powershell(?:\.exe)?$/i.test(command)) return found;
  const builtIn = win32.join(env['SystemRoot'] ?? 'C:\\Windows', 'System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  // Checking the file keeps a guessed path from being returned as found: the caller then throws
  // its own error.
  return (await isFile(builtIn)) ? builtIn : undefined;
}
