/*
 * Lists what an agent can name when it sets a thread to work: projects, assistants, machines,
 * accounts, providers and models. The sources are read side by side, accounts that are hidden are
 * dropped, and the model catalogs are then grouped by harness. A harness id in the input narrows
 * the harness list but leaves the rest of the answer as it is.
 */
import { assistantIsBuiltin } from '../../../lib/assistants/assistant.ts';
import { modelSelectionFromThreadSettings } from '../../../lib/assistants/thread-settings.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import { ASSISTANT_SPACE_ID } from '../../../lib/types/thread.ts';
import { accountForNewThreads } from '../../../lib/workspace/thread-account.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { findHarness } from '../../agents/harness-catalog.ts';
import type { ToolContext } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import { assistantCanDelegate } from '../delegations/orvo-delegations.ts';
import { readAccountCapacity } from './account-capacity.ts';
import { givenText, type OrchestrationServices, vantleNamed } from './orchestration-services.ts';
import { refreshAccountUsage } from '../../chat/chat-engine/providers/account-usage-query.ts';

/** Everything that a dispatch may name. The shortest lists come first: a long answer is shortened. */
export async function listTargets(
  services: OrchestrationServices,
  input: UnknownRecord,
  { projectId, threadId, permissionLevel }: ToolContext,
): Promise<UnknownRecord> {
  const { chatEngine, projectManager, accounts, assistants, listVantles } = services;
  // None of these reads depends on another, so they run together. If one fails, the whole call
  // fails.
  const [catalogs, allAccounts, own, vantles, thread, config] = await Promise.all([
    chatEngine.units['providers-catalog'].listProviders(projectId),
    accounts.list(),
    projectManager.getProject(projectId),
    listVantles?.() ?? [],
    chatEngine.threadManager.getThread(projectId, threadId),
    chatEngine.storage.getConfig(),
  ]);
  const harnessId = givenText(input, 'harnessId');
  // Filtered once, so that hidden accounts appear neither in the capacities nor under a harness.
  const visible = allAccounts.filter(({ hidden }) => !hidden);
  const projects = projectManager.listProjects();
  // The caller's own project may be missing from the list, and is added so that work can be
  // dispatched where the caller is. The assistants' space stays out, because it can be named only
  // together with an assistant.
  if (own && own.id !== ASSISTANT_SPACE_ID && !projects.some(({ id }) => id === own.id)) projects.push(own);
  // This computer leads the machines, so that list has an entry even when no other machine exists.
  // Capacity is read only when the configuration turns the probes on, and covers the visible
  // accounts of other harnesses too. An unknown harness id gives an empty harness list, not an
  // error.
  return {
    here: { projectId, threadId, permissionLevel, model: modelSelectionFromThreadSettings(thread?.settings) ?? null },
    projects: projects.map(({ id, name, path }) => ({ id, name, path })),
    assistants: assistants
      .listAssistants()
      .filter((assistant) => !assistantIsBuiltin(assistant))
      .map(describeAssistant),
    vantles: [await vantleNamed(listVantles), ...vantles.map(({ id, name }) => ({ id, name }))],
    ...(config.capacityProbes && {
      capacity: await readAccountCapacity(visible, (query) => refreshAccountUsage(chatEngine, query)),
    }),
    harnesses: [...Map.groupBy(catalogs, (catalog) => catalog.harnessId)]
      .filter(([id]) => !harnessId || id === harnessId)
      .map(([id, own]) => describeHarness(id, own, visible)),
  };
}

/**
 * One that cannot take work stays listed with the reason. A dispatch applies the same check, so
 * the agent learns here what would be refused there.
 */
function describeAssistant(assistant: Assistant): UnknownRecord {
  const { id, name, description } = assistant;
  const ability = assistantCanDelegate(assistant);
  return {
    id,
    name,
    ...(description && { description }),
    projectId: ASSISTANT_SPACE_ID,
    ...(!ability.ok && { unavailable: ability.reason }),
  };
}

function describeHarness(
  id: string,
  catalogs: readonly ProviderCatalog[],
  accounts: readonly HarnessAccount[],
): UnknownRecord {
  const own = accounts.filter(({ harnessId }) => harnessId === id);
  // The default is chosen per provider, not per harness: with accounts a and b at one provider and
  // c at another, either a or b is marked, and c is judged by itself. The comparison is by
  // identity, so the chosen account has to be the very object from this list.
  const isDefault = (account: HarnessAccount) =>
    accountForNewThreads(own.filter(({ providerId }) => providerId === account.providerId)) === account;
  // A harness that the catalog does not know goes by its id. Thinking levels are left out for a
  // model without presets, so a missing field means there is nothing to choose.
  return {
    id,
    name: findHarness(id)?.name ?? id,
    accounts: own.map((account) => ({
      id: account.id,
      label: account.label,
      providerId: account.providerId,
      ...(isDefault(account) && { isDefault: true }),
    })),
    providers: catalogs.map(({ id: providerId, name, models }) => ({
      id: providerId,
      name,
      models: models.map(({ id: modelId, name: modelName, thinkingPresets = [] }) => ({
        id: modelId,
        name: modelName,
        ...(thinkingPresets.length > 0 && { thinkingLevels: thinkingPresets.map((preset) => preset.id) }),
      })),
    })),
  };
}
