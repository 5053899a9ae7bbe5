import type { CatalogModel, ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { acpArray, type AcpNewSessionResult, acpRecord, acpString } from './acp-protocol.ts';

/** Stands for the model the agent chooses itself. */
const DEFAULT_MODEL_ID = 'default';

/** What the agent offered for a new session: it has no other list of its models. */
export function acpProviderCatalog(
  result: AcpNewSessionResult,
  agentName: string,
  providerId: string,
): ProviderCatalog[] {
  const offered = acpArray(result.models?.['availableModels']).map((entry) => modelOf(entry, 'modelId'));
  const configured = offered.length > 0 ? [] : configuredModels(result).map((entry) => modelOf(entry, 'value'));
  const found = [...offered, ...configured].flatMap((model) => model ?? []);
  const listed = found.length > 0 ? found : [{ id: DEFAULT_MODEL_ID, name: 'Agent default' }];
  const models = listed.map(({ id, name }): CatalogModel => ({
    id,
    providerId,
    name,
    reasoning: false,
    attachment: false,
    toolcall: true,
  }));
  return [{ id: providerId, name: agentName, harnessId: providerId, models, supportsAttachments: false }];
}

/** Whether the agent can be told to use it. */
export function isSelectableModel(modelId: string | undefined): modelId is string {
  return Boolean(modelId) && !modelId?.startsWith(DEFAULT_MODEL_ID);
}

/** Newer agents list their models as one of the session's options. */
export function acpModelOption(configOptions: unknown): UnknownRecord | undefined {
  return acpArray(configOptions)
    .map(acpRecord)
    .find((option) => option?.['category'] === 'model');
}

/** They may come in groups. */
function configuredModels({ configOptions }: AcpNewSessionResult): readonly unknown[] {
  return acpArray(acpModelOption(configOptions)?.['options']).flatMap((entry) => {
    const group = acpRecord(entry)?.['options'];
    return Array.isArray(group) ? group : [entry];
  });
}

function modelOf(value: unknown, idField: string): { id: string; name: string } | undefined {
  const entry = acpRecord(value);
  const id = acpString(entry?.[idField]);
  return id ? { id, name: acpString(entry?.['name']) || id } : undefined;
}
