/*
 * Answers a page's requests to list, change, copy and query custom providers. Each request is
 * parsed or its ids validated before a provider is looked up or changed. A new key goes either to
 * the vault, with only its reference in the provider's record, or straight to the provider service
 * where the harness has a catalog of its own. Changes save a new key first and drop the old one
 * last, so a failure between leaves the stored provider with a working reference.
 */
import { findAgent } from '../../lib/agents.ts';
import {
  hasNativeProviderCatalog,
  validateProviderHarnessId,
  validateProviderId,
} from '../../lib/providers/base-url-provider-rules.ts';
import { serializeProviderClipboard } from '../../lib/formats/provider-clipboard.ts';
import type { BaseUrlProvider, EndpointRequest } from '../../lib/types/providers/base-url-provider.ts';
import { Logger } from '../base/logger.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { SecretsService } from '../secrets/secrets-service.ts';
import { type BaseUrlProviderService, providerNotFound } from '../providers/base-url/base-url-provider-service.ts';
import type { CustomProviderUsageClient } from '../providers/base-url/custom-provider-usage-client.ts';
import type { ModelDiscovery } from '../providers/base-url/model-discovery.ts';
import {
  parseCopyClipboardRequest,
  parseCreateRequest,
  parseFetchModelsRequest,
  parseUpdateRequest,
  parseUsagePreviewRequest,
} from './provider-requests.ts';

export interface BaseUrlProviderIpcOptions {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  providers: BaseUrlProviderService;
  vault: Pick<SecretsService, 'save' | 'resolve' | 'remove'>;
  discovery: ModelDiscovery;
  usage: CustomProviderUsageClient;
  writeClipboard: (text: string) => Promise<void>;
  /**
   * Has to report failure through its promise: a synchronous throw would fail a call whose change
   * is already stored.
   */
  onProvidersChanged: () => Promise<void>;
}

/** The provider editor's way to the providers. A key comes in here and never goes back to a page. */
export function registerBaseUrlProviderIpc(options: BaseUrlProviderIpcOptions): void {
  registerChanges(options);
  registerReadings(options);
}

function registerChanges({ ipc, providers, vault, onProvidersChanged }: BaseUrlProviderIpcOptions): void {
  // Asking the harnesses for their models takes long, and the page need not wait for it.
  const notifyProvidersChanged = () => void onProvidersChanged().catch(() => undefined);
  // Never rejects, so a key that can't be removed neither fails a finished change nor hides the
  // error that `withStoredKey` rethrows.
  const forgetKey = (ref: string) =>
    vault.remove(ref).catch((error: unknown) => Logger.error("A provider's unused key could not be removed:", error));

  /** The key stays in the vault only when the change succeeds. */
  async function withStoredKey<T>(name: string, apiKey: string, change: (ref: string) => Promise<T>): Promise<T> {
    const ref = await vault.save(apiKey, undefined, { scope: 'base-url-provider', label: `${name} API key` });
    try {
      // The `await` is needed: a promise returned bare would reject outside this `try`, and the
      // new key would stay behind.
      return await change(ref);
    } catch (error) {
      await forgetKey(ref);
      throw error;
    }
  }

  ipc.handle('baseUrlProviders:list', () => providers.listProviders());

  ipc.handle('baseUrlProviders:create', async (_event, request) => {
    const { apiKey, ...input } = parseCreateRequest(request);
    // For `codex` with the key `first`, the vault saves it and the provider gets only the
    // reference. Without a key there is nothing to save.
    const created =
      apiKey === undefined || hasNativeProviderCatalog(input.harnessId)
        ? await providers.createProvider({ ...input, apiKey })
        : await withStoredKey(input.name, apiKey, (apiKeyRef) => providers.createProvider({ ...input, apiKeyRef }));
    notifyProvidersChanged();
    return created;
  });

  ipc.handle('baseUrlProviders:update', async (_event, harness, provider, request) => {
    const [harnessId, id] = [validateProviderHarnessId(harness), validateProviderId(provider)];
    const current = await providers.getProvider(harnessId, id);
    if (!current) throw providerNotFound(harnessId, id);
    const { apiKey, ...patch } = parseUpdateRequest(request);
    // Removal wins when a patch has both, so the new key never reaches the vault.
    const key = patch.removeApiKey ? undefined : apiKey;
    const updated =
      key === undefined || hasNativeProviderCatalog(harnessId)
        ? await providers.updateProvider(harnessId, id, { ...patch, apiKey: key })
        : await withStoredKey(current.name, key, (apiKeyRef) =>
            providers.updateProvider(harnessId, id, { ...patch, apiKeyRef }),
          );
    // A patch without a key keeps the reference, and the key must then stay. The old key goes only
    // after the update has succeeded, as the stored record needs it until then.
    if (current.apiKeyRef && current.apiKeyRef !== updated.apiKeyRef) await forgetKey(current.apiKeyRef);
    notifyProvidersChanged();
    return updated;
  });

  ipc.handle('baseUrlProviders:delete', async (_event, harness, provider) => {
    const [harnessId, id] = [validateProviderHarnessId(harness), validateProviderId(provider)];
    const current = await providers.getProvider(harnessId, id);
    if (!current || !(await providers.deleteProvider(harnessId, id))) return false;
    notifyProvidersChanged();
    if (current.apiKeyRef) await forgetKey(current.apiKeyRef);
    return true;
  });
}

function registerReadings({
  ipc,
  providers,
  vault,
  discovery,
  usage,
  writeClipboard,
}: BaseUrlProviderIpcOptions): void {
  // Null for a provider that is still being typed in and has no id yet.
  const savedOf = async ({ harnessId, id }: Pick<EndpointRequest, 'harnessId' | 'id'>) =>
    harnessId && id ? providers.getProvider(harnessId, id) : null;
  const vaultKeyOf = async (provider: BaseUrlProvider | null) =>
    provider?.apiKeyRef ? vault.resolve(provider.apiKeyRef) : undefined;
  // The vault comes first; a key that the harness keeps itself is asked for only when the record
  // has no reference.
  const keyOf = async (provider: BaseUrlProvider | null) =>
    provider && ((await vaultKeyOf(provider)) ?? providers.readNativeApiKey(provider.harnessId, provider.id));

  ipc.handle('baseUrlProviders:copyProviderToClipboard', async (_event, value) => {
    const request = parseCopyClipboardRequest(value);
    // Uses `vaultKeyOf`, not `keyOf`: a key that only the harness keeps is not copied.
    const apiKey = request.apiKey ?? (await vaultKeyOf(await savedOf(request)));
    await writeClipboard(serializeProviderClipboard({ ...request, apiKey }));
  });

  ipc.handle('baseUrlProviders:fetchModels', async (_event, value) => {
    const request = parseFetchModelsRequest(value);
    const saved = await savedOf(request);
    const apiKey = request.apiKey ?? (await keyOf(saved));
    // The agent's display name, so that a refusal for want of a key can say who holds it, as
    // `OpenCode`.
    const keeper = saved?.apiKeyConfigured ? findAgent(saved.harnessId)?.name : undefined;
    return discovery.discoverBaseUrlModels(request.baseURL, { ...request, apiKey, keeper });
  });

  ipc.handle('baseUrlProviders:fetchUsage', async (_event, harnessId, id) => {
    const provider = await providers.getProvider(validateProviderHarnessId(harnessId), validateProviderId(id));
    if (!provider?.usagePath) return null;
    // Taken out after the check, so that its type no longer includes undefined; the spread alone
    // would keep it optional.
    const { usagePath } = provider;
    return usage.read({ ...provider, providerId: provider.id, usagePath, apiKey: await keyOf(provider) });
  });

  ipc.handle('baseUrlProviders:previewUsage', async (_event, value) => {
    const request = parseUsagePreviewRequest(value);
    const saved = await savedOf(request);
    // What the editor sends goes before what is saved. An unsaved provider has no id, so its base
    // URL serves as one.
    return usage.preview({
      ...request,
      providerId: request.id ?? request.baseURL,
      harnessId: request.harnessId ?? 'preview',
      apiKey: request.apiKey ?? (await keyOf(saved)),
      headers: request.headers ?? saved?.headers,
    });
  });
}
