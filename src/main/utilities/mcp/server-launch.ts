import { join } from 'node:path';
import { getConfigRoot } from '../../base/config-root.ts';
import { commandRequiresShell, resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { ensureDir } from '../../base/stored-files.ts';
import { prepareNativeInvocation } from '../../drivers/harness-runtime.ts';

/** Every server starts here: in a project, its `.npmrc` and its packages would decide what `npx` runs. */
export async function mcpWorkingFolder(): Promise<string> {
  const folder = join(getConfigRoot(), 'utilities', 'mcp-cwd');
  await ensureDir(folder);
  return folder;
}

/** On Windows `npx` is a batch file, which cannot be started without a shell. */
export async function serverInvocation(
  command: string,
  args: readonly string[],
  environment: Record<string, string>,
): Promise<{ command: string; args: readonly string[] }> {
  const executable = process.platform === 'win32' ? await resolveExecutablePathAsync(command, environment) : undefined;
  if (executable === undefined || !commandRequiresShell(executable)) return { command, args };
  return prepareNativeInvocation({ command, executable }, args, environment);
}
