import type { ProviderCatalog } from '../../lib/types/provider-catalog.ts';
import { resolveExecutablePathAsync } from '../drivers/executable-path.ts';
import { bundledPiRuntime } from '../drivers/harness-runtime.ts';
import { buildProcessEnvironmentAsync } from '../drivers/process-environment.ts';
import type { AcpAgentSource } from '../providers/provider-connection.ts';
import { findHarness } from './harness-catalog.ts';

/** Whether the harness, or the agent the user added, can run on this machine now. Starts nothing. */
export async function isHarnessAvailableAsync(harnessId: string, environment: Record<string, string>, acpAgents?: AcpAgentSource): Promise<boolean> {
  const isAdded = acpAgents?.isAcpAgentId(harnessId);
  const agent = isAdded ? await acpAgents?.findAcpAgent(harnessId) : undefined;
  if (isAdded && !agent?.enabled) return false;
  const harness = findHarness(harnessId);
  const commands = agent ? [agent.command] : harness ? [harness.command, ...harness.commandAliases ?? []] : [];
  for (const command of commands) {
    if (await bundledPiRuntime(command) || await resolveExecutablePathAsync(command, environment)) return true;
  }
  return false;
}

/** What can be chosen now: a harness may have been removed since its models were listed. */
export async function filterInstalledProviderCatalogs(catalogs: readonly ProviderCatalog[], acpAgents?: AcpAgentSource): Promise<ProviderCatalog[]> {
  const environment = await buildProcessEnvironmentAsync();
  const harnessIds = [...new Set(catalogs.map(({ harnessId }) => harnessId))];
  const available = await Promise.all(harnessIds.map((id) => isHarnessAvailableAsync(id, environment, acpAgents)));
  return catalogs.filter(({ harnessId }) => available[harnessIds.indexOf(harnessId)]);
}
