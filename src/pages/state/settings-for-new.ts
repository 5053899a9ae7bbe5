import { isReroruvCustomProviderId } from '../../lib/providers/custom-provider-id.ts';
import type { HarnessDetectionRow } from '../../lib/types/harness.ts';
import type { ProviderCatalog } from '../../lib/types/provider-catalog.ts';
import { ASSISTANT_SPACE_ID, type Thread, type ThreadSettings } from '../../lib/types/thread.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { dispatcherOf } from '../../lib/workspace/dispatch-chain.ts';
import { isAssistantRunThread } from '../../lib/workspace/thread-roles.ts';
import { providersOf } from '../providers/providers.ts';
import { type Catalogs, findModel, selectModel } from './catalogs.ts';
import type { Workspace } from './workspace.ts';

/**
 * A new thread goes on with what the user used last, in this project if possible, unless they chose a model for all.
 * Whose account it takes is chosen among the accounts. Rights were given for one project, and never to an assistant.
 */
export function settingsForNew(workspace: Workspace, projectId: string): ThreadSettings | undefined {
  const { agentDefaults } = workspace.settings.config.get() ?? {};
  const { syncFromThreadChanges = true, seniorEngineer: preferred } = agentDefaults ?? {};
  const seniorEngineer = preferred && !isGone(workspace, preferred) ? preferred : undefined;
  const last = [...workspace.threads.all.get().values()]
    .filter((thread) => isOfUser(thread) && thread.settings?.modelId && !isGone(workspace, thread.settings))
    .sort(
      (a, b) =>
        Number(b.projectId === projectId) - Number(a.projectId === projectId) || b.lastActivity - a.lastActivity,
    )[0];
  const used = last?.settings;
  const chosen = syncFromThreadChanges ? (used ?? seniorEngineer) : (seniorEngineer ?? used);
  if (!chosen) return firstOffer(workspace);
  const { harnessId, providerId, modelId, thinkingLevel, inferenceMode, contextWindow } = chosen;
  const settings: { [Key in keyof ThreadSettings]: ThreadSettings[Key] | undefined } = {
    harnessId,
    providerId,
    modelId,
    thinkingLevel,
    inferenceMode,
    contextWindow,
  };
  if (last?.projectId === projectId && projectId !== ASSISTANT_SPACE_ID && used?.permissionLevel !== 'vantle_mode')
    settings.permissionLevel = used?.permissionLevel;
  return withoutAbsent(settings);
}

/** Agents and schedules choose model and rights for the threads that they begin, and for no others. */
const isOfUser = (thread: Thread): boolean => !dispatcherOf(thread) && !isAssistantRunThread(thread);

/** A model of an agent that is installed. */
function firstOffer({ harnesses, catalogs }: Workspace): ThreadSettings | undefined {
  const rows = harnesses.rows.get() ?? [];
  const installed = rows.filter((row) => row.status === 'available').map((row) => row.id);
  const catalog = firstReady(
    catalogs.list.get().filter(({ harnessId }) => installed.includes(harnessId)),
    rows,
  );
  return catalog?.models[0] && selectModel(catalog, catalog.models[0], {});
}

/** The first that has models, if possible one that needs no sign-in before. */
export function firstReady(catalogs: Catalogs, rows: readonly HarnessDetectionRow[]): ProviderCatalog | undefined {
  return catalogs.find((each) => isReady(each, rows)) ?? catalogs.find((each) => each.models.length);
}

/** Whether a message can go there at once. A provider added by its address has its own key. */
export function isReady(
  { id, harnessId, catalogStatus, models }: ProviderCatalog,
  rows: readonly HarnessDetectionRow[],
): boolean {
  const isSignedOut = rows.find((row) => row.id === harnessId)?.signIn?.state === 'unauthenticated';
  return models.length > 0 && catalogStatus !== 'unavailable' && (isReroruvCustomProviderId(id) || !isSignedOut);
}

/** Whether the agent was uninstalled, removed or switched off since, or no longer offers the model. */
export function isGone(workspace: Workspace, settings: ThreadSettings): boolean {
  const { harnesses, catalogs } = workspace;
  const rows = harnesses.rows.get() ?? [];
  const row = rows.find(({ id }) => id === settings.harnessId);
  if (row && (row.status === 'not_found' || row.enabled === false)) return true;
  const list = catalogs.list.get();
  const own = list.filter(({ harnessId }) => harnessId === settings.harnessId);
  // Without a provider an agent offers nothing. It is left only for one that needs none.
  const hasNobody = row?.signIn?.accounts.length === 0 && !mayBeAdded(workspace, settings);
  if (!own.length) return row ? hasNobody && list.some((each) => isReady(each, rows)) : list.length > 0;
  return own.every(({ catalogStatus }) => catalogStatus !== 'unavailable') && !findModel(own, settings);
}

/** Whether its provider is still there that was added by its address: right after the start, an agent may be slow to list it. */
function mayBeAdded(workspace: Workspace, { harnessId, providerId = '' }: ThreadSettings): boolean {
  const added = providersOf(workspace).list.get()?.value;
  return (
    isReroruvCustomProviderId(providerId) &&
    (!added || added.some((each) => each.enabled && each.harnessId === harnessId && each.id === providerId))
  );
}
