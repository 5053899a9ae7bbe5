/*
 * Merges what up to three sources say about an account's quota into one telemetry record. The
 * driver, OpenUsage and the custom provider's own usage route are read in parallel, and a source
 * that fails counts as one that knows nothing. Which source wins depends on whether the provider
 * is a custom one. Context figures, banked resets and the need to sign in again come from the
 * driver alone.
 */
import { isReroruvCustomProviderId, underlyingProviderId } from '../../../../lib/providers/custom-provider-id.ts';
import type { AccountUsageReading, AccountUsageTelemetry } from '../../../../lib/types/providers/account-usage.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { PI_AGENT_ID } from '../../../../lib/agents.ts';
import { distinctIds, openUsageProviderCandidates } from '../../../agents/open-usage.ts';
import type { ChatEngine } from '../chat-engine.ts';

export interface AccountUsageTarget {
  harnessId: string;
  providerId: string;
  accountId: string;
  accountEnvironment: Record<string, string>;
  driver: AgentDriver;
  projectPath: string;
  /** Read for what the conversation uses of its context. */
  conversationSessionId?: string;
}

type Reading = AccountUsageReading | null | undefined;

/** Asks everybody who may know the account's quota at once. Never rejects. */
export async function readHarnessAccountUsage(
  host: ChatEngine,
  target: AccountUsageTarget,
): Promise<AccountUsageTelemetry | undefined> {
  const { harnessId, providerId, accountId, accountEnvironment, driver, projectPath, conversationSessionId } = target;
  const isCustom = isReroruvCustomProviderId(providerId);
  // `read` is called inside the try, so a synchronous throw is caught as well as a rejection. That
  // keeps the `Promise.all` below from rejecting and losing the other two readings.
  const attempt = async (failure: string, read: () => Promise<Reading> | undefined): Promise<Reading> => {
    try {
      return await read();
    } catch (error) {
      host.log.dev(`${failure}:`, error);
      return undefined;
    }
  };
  const [native, outside, custom] = await Promise.all([
    attempt('Native account usage read unavailable', () =>
      driver.readAccountUsage?.(projectPath, providerId, conversationSessionId),
    ),
    attempt('OpenUsage account read unavailable', () =>
      host.state.openUsage.readProviderUsage(outsideIds(harnessId, providerId), accountId, accountEnvironment),
    ),
    attempt('Custom provider usage read unavailable', () => readCustomProviderUsage(host, harnessId, providerId)),
  ]);
  // The order is the precedence: for a custom provider its own route comes first, otherwise the
  // driver does.
  const readings = isCustom ? [custom, native, outside] : [native, outside, custom];
  // Windows are taken whole from one reading and never mixed. If the driver returns an empty list
  // and OpenUsage two windows, those two are used. Credits are looked up separately and may come
  // from another source.
  const rateLimits = readings.find((reading) => reading?.rateLimits?.length)?.rateLimits ?? [];
  // A balance alone is no reading of a quota; that nobody may read it any more is worth telling.
  const isReading =
    rateLimits.length > 0 ||
    native?.contextWindow !== undefined ||
    native?.contextUsed !== undefined ||
    native?.reauthenticationRequired;
  // The context checks compare with undefined, so a `contextUsed` of 0 still counts as a reading.
  if (!isReading) return undefined;
  return withoutAbsent({
    harnessId,
    providerId,
    accountId,
    rateLimits,
    credits: readings.find((reading) => reading?.credits)?.credits,
    bankedResets: native?.bankedResets,
    contextWindow: native?.contextWindow,
    contextUsed: native?.contextUsed,
    reauthenticationRequired: native?.reauthenticationRequired,
  });
}

/** Through the route the provider's record names. Never rejects. */
export async function readCustomProviderUsage(
  host: ChatEngine,
  harnessId: string,
  providerId: string,
): Promise<Reading> {
  const { baseUrlProviders, customProviderUsage, secretVault } = host.state;
  if (!providerId || !baseUrlProviders || !customProviderUsage) return undefined;
  try {
    const provider = await baseUrlProviders.getProvider(harnessId, providerId);
    if (!provider?.usagePath) return undefined;
    const { usagePath, apiKeyRef } = provider;
    // A stored reference is resolved through the vault; without one, the key is looked up by
    // harness and provider. The key may stay undefined, and the read is made all the same.
    const apiKey = apiKeyRef
      ? await secretVault?.resolve(apiKeyRef)
      : await baseUrlProviders.readNativeApiKey(harnessId, providerId);
    return await customProviderUsage.read({ ...provider, providerId, usagePath, apiKey });
  } catch (error) {
    host.log.dev('Custom provider usage read failed:', error);
    return undefined;
  }
}

/** Most specific first. */
function outsideIds(harnessId: string, providerId: string): string[] {
  return distinctIds([
    // The plan that the harness is signed in to is not that of an added provider.
    ...openUsageProviderCandidates(isReroruvCustomProviderId(providerId) ? undefined : harnessId, providerId),
    underlyingProviderId(providerId),
    harnessId === PI_AGENT_ID ? PI_AGENT_ID : undefined,
  ]);
}
