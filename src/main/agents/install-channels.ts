import type { InstallMethod } from '../../lib/types/harness.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import type { ByPlatform, Commands } from '../drivers/installation.ts';

/** What a maker documents for a system. */
export interface InstallChannel {
  method: InstallMethod;
  pageUrl: string;
  command: string;
  args: string[];
}

/** On Windows npm comes last, since it needs Node.js. */
const METHOD_PREFERENCE: ByPlatform<readonly InstallMethod[]> = {
  win32: ['winget', 'native', 'npm'],
  darwin: ['brew', 'npm'],
  linux: ['npm'],
};

function commandsOn(harnessId: string, platform: string): Commands {
  return agentRecord(harnessId)?.installation?.commands[platform] ?? {};
}

/** The methods a maker documents, its own installer first. */
export function documentedInstallMethods(harnessId: string, platform: string): readonly InstallMethod[] {
  return (['native', 'winget', 'npm', 'brew'] as const).filter((method) => commandsOn(harnessId, platform)[method]);
}

export function npmPackageOf(harnessId: string): string | undefined {
  return commandsOn(harnessId, 'linux').npm?.at(-1);
}

/** Every way to install the harness there, the best first; nothing when its maker documents none. */
export function harnessInstallChannels(harnessId: string, platform: string): InstallChannel[] | undefined {
  const { pageUrl = '' } = agentRecord(harnessId)?.installation ?? {};
  const documented = documentedInstallMethods(harnessId, platform);
  if (documented.length === 0) return undefined;
  const preferred = (METHOD_PREFERENCE[platform] ?? ['npm']).filter((method) => documented.includes(method));
  return [...new Set([...preferred, ...documented])].flatMap((method): InstallChannel[] => {
    const [command, ...args] = commandsOn(harnessId, platform)[method] ?? [];
    return command === undefined ? [] : [{ method, pageUrl, command, args }];
  });
}

/** The one to take when nobody is there to choose. */
export function preferredHarnessInstallChannel(harnessId: string, platform: string): InstallChannel | undefined {
  return harnessInstallChannels(harnessId, platform)?.[0];
}

/** A package manager removes what it installed, by the same words. */
export function harnessUninstallCommand(
  harnessId: string,
  method: InstallMethod,
): { command: string; args: string[] } | undefined {
  const { uninstall, commands = {} } = agentRecord(harnessId)?.installation ?? {};
  const installing = method === 'native' ? undefined : Object.values(commands).find((ways) => ways?.[method])?.[method];
  const [command, ...args] =
    uninstall?.[method] ?? installing?.map((word) => (word === 'install' ? 'uninstall' : word)) ?? [];
  return command === undefined ? undefined : { command, args };
}
