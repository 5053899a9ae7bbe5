import {
  isAppOwnedEnvironmentVariable,
  isReservedEnvironmentName,
  SECRET_ENVIRONMENT_VARIABLE_PATTERN,
} from '../../lib/secrets/secret-names.ts';
import type { AcpAgent } from '../../lib/types/harness.ts';
import { isRecord } from '../../lib/validation.ts';
import { listHarnesses } from '../agents/harness-catalog.ts';
import { acpCommandName, acpUpdateCommandFor } from '../agents/acp-agent-rules.ts';
import { OWNED_PROCESS_MARKER, OWNED_SESSION_MARKER } from '../base/process-ownership.ts';

/** What the app's own hand-offs start besides the agents: installers, git for a clone, and the local model servers. */
const TOOLS = ['npm', 'brew', 'winget', 'sh', 'powershell', 'wsl', 'git', 'llama-server', 'mlx_lm.server'];

/** Some agents keep their credentials below these. */
const CREDENTIAL_FOLDERS = /^XDG_(?:CONFIG|DATA|STATE|CACHE)_HOME$/;

const COMMANDS: ReadonlySet<string> = new Set([
  ...TOOLS,
  ...listHarnesses().flatMap(({ command, commandAliases = [] }) => [command, ...commandAliases]),
]);

export function isAllowedHarnessCommand(
  command: string,
  agents: readonly Pick<AcpAgent, 'command' | 'updateCommand'>[],
): boolean {
  const name = acpCommandName(command);
  if (name === '') return false;
  return (
    COMMANDS.has(name) ||
    agents.some((agent) => {
      const [updater = ''] = (acpUpdateCommandFor(agent) ?? '').trim().split(/\s+/);
      return acpCommandName(agent.command) === name || acpCommandName(updater) === name;
    })
  );
}

/** Where an account keeps its credentials may be said, but not which code a program loads. */
export function commandEnvironment(value: unknown): Record<string, string> {
  return Object.fromEntries(
    variablesOf(value).filter(
      ([name]) =>
        CREDENTIAL_FOLDERS.test(name) ||
        (!isReservedEnvironmentName(name) &&
          !isAppOwnedEnvironmentVariable(name) &&
          name !== OWNED_PROCESS_MARKER &&
          name !== OWNED_SESSION_MARKER),
    ),
  );
}

/** Leaves out what no process could be given. */
export function variablesOf(value: unknown): [name: string, value: string][] {
  return Object.entries(isRecord(value) ? value : {}).filter(
    (entry): entry is [string, string] =>
      SECRET_ENVIRONMENT_VARIABLE_PATTERN.test(entry[0]) && typeof entry[1] === 'string' && !entry[1].includes('\0'),
  );
}
