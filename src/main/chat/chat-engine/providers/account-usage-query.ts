/*
 * Answers a usage query with a list of one reading or an empty one. It settles the provider,
 * account and environment first, then asks the remote side if a catalogued harness is not
 * available here, and otherwise reads through the local driver. A failed driver lookup gives an
 * empty list, whereas an invalid provider id or an account that cannot be resolved rejects.
 */
import { isReroruvCustomProviderId } from '../../../../lib/providers/custom-provider-id.ts';
import type { AccountUsageQuery, AccountUsageTelemetry } from '../../../../lib/types/providers/account-usage.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { findHarness } from '../../../agents/harness-catalog.ts';
import { isHarnessAvailableAsync } from '../../../agents/harness-availability.ts';
import { buildProcessEnvironmentAsync } from '../../../base/process-environment.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { discoveryWorkingDirectory } from './provider-discovery.ts';
import { readHarnessAccountUsage } from './account-usage-chain.ts';

/** One reading, or none. A quota belongs to an account, so any place that shows it may ask. */
export async function refreshAccountUsage(
  host: ChatEngine,
  query: AccountUsageQuery,
): Promise<AccountUsageTelemetry[]> {
  const { state, units } = host;
  // A missing provider falls back to the harness id; an empty string does not, and is turned away
  // by the next check.
  const { harnessId, providerId = harnessId, vantleId } = query;
  if (!harnessId || !providerId) return [];
  // It becomes an argument of an outside program.
  validateEntityId(providerId, 'Provider ID');
  const account = await state.accountRegistry.resolveForProvider(harnessId, providerId, query.accountId);
  const accountEnvironment = state.accountRegistry.environment(account);
  const accountId = account.id;
  // The account's variables are spread last, so they win over those of the process when
  // availability is checked.
  const environment = { ...(await buildProcessEnvironmentAsync()), ...accountEnvironment };
  if (findHarness(harnessId) && !(await isHarnessAvailableAsync(harnessId, environment, state.acpAgents))) {
    const remote = await state.vantleChat?.readAccountUsage({
      ...(vantleId && { vantleId }),
      harnessId,
      providerId,
      accountId,
    });
    return remote ? [remote] : [];
  }
  const driver = await units['providers-accounts'].driverForAccount(harnessId, accountId).catch(() => undefined);
  if (!driver) {
    host.log.dev(`On-demand account usage refresh: unknown harness "${harnessId}"`);
    return [];
  }
  const conversationSessionId = await conversationSession(host, query);
  // For a custom provider the reading is filed under the provider's id in place of the account's,
  // while the environment remains that of the resolved account.
  const reading = await readHarnessAccountUsage(host, {
    harnessId,
    providerId,
    driver,
    accountEnvironment,
    accountId: isReroruvCustomProviderId(providerId) ? providerId : accountId,
    projectPath: await discoveryWorkingDirectory(host),
    ...(conversationSessionId && { conversationSessionId }),
  });
  return reading ? [reading] : [];
}

/** A session never moves between harnesses. */
async function conversationSession(
  host: ChatEngine,
  { projectId, threadId, harnessId }: AccountUsageQuery,
): Promise<string | undefined> {
  if (!projectId || !threadId) return undefined;
  const thread = await host.threadManager.getThread(projectId, threadId).catch(() => undefined);
  // The harness that ran the session counts before the one in the settings. If the session ran on
  // A and the settings now say B, a query for B gets no session id.
  return (thread?.sessionHarnessId ?? thread?.settings?.harnessId) === harnessId ? thread?.sessionId : undefined;
}
