import type { ProviderCatalog } from '../../lib/types/provider-catalog.ts';
import { executableFinder } from '../base/executable-path.ts';
import { bundledPiRuntime } from '../drivers/harness-runtime.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import type { AcpAgentSource } from './acp-agent-source.ts';
import { findHarness } from './harness-catalog.ts';

/** Whether the harness, or the agent the user added, can run on this machine now. Starts nothing. */
export async function isHarnessAvailableAsync(
  harnessId: string,
  environment: Record<string, string>,
  acpAgents: AcpAgentSource,
  findProgram = executableFinder(environment),
): Promise<boolean> {
  const isAdded = acpAgents.isAcpAgentId(harnessId);
  const agent = isAdded ? await acpAgents.findAcpAgent(harnessId) : undefined;
  if (isAdded && !agent?.enabled) return false;
  const harness = findHarness(harnessId);
  const commands = agent ? [agent.command] : harness ? [harness.command, ...(harness.commandAliases ?? [])] : [];
  for (const command of commands) {
    if ((await bundledPiRuntime(command)) || (await findProgram(command))) return true;
  }
  return false;
}

/** Those of the harnesses that can run on this machine now. */
export async function availableHarnesses(
  harnessIds: Iterable<string>,
  acpAgents: AcpAgentSource,
): Promise<ReadonlySet<string>> {
  const environment = await buildProcessEnvironmentAsync();
  const findProgram = executableFinder(environment);
  const ids = [...new Set(harnessIds)];
  const available = await Promise.all(
    ids.map((id) => isHarnessAvailableAsync(id, environment, acpAgents, findProgram)),
  );
  return new Set(ids.filter((_, index) => available[index]));
}

/** What can be chosen now: a harness may have been removed since its models were listed. */
export async function filterInstalledProviderCatalogs(
  catalogs: readonly ProviderCatalog[],
  acpAgents: AcpAgentSource,
): Promise<ProviderCatalog[]> {
  const available = await availableHarnesses(
    catalogs.map(({ harnessId }) => harnessId),
    acpAgents,
  );
  return catalogs.filter(({ harnessId }) => available.has(harnessId));
}
