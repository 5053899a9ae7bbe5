/*
 * Types the calls that manage harnesses and what they connect to: agents, providers reached by a
 * base URL, installs and updates, accounts and their logins, and the detection of what is present.
 * Work meant for a terminal, such as installing, updating or `providerAccounts:beginLogin`,
 * answers with a `TerminalHandoff` that the caller has to carry on with, so the answer does not
 * mean that the work is done. A pending account is then either kept with
 * `providerAccounts:finalizePending` or dropped with `providerAccounts:discardPending`, both by
 * its `pendingId`. As `channel` is given types only, none of these shapes is checked at run time.
 */
import type { OpenCodeDiscovery } from '../types/providers/opencode-catalog.ts';
import type { AcpAgentInput, AcpAgentSettings, AcpAuthStatus } from '../types/providers/acp-agent.ts';
import type {
  BaseUrlProvider,
  BaseUrlProviderInput,
  BaseUrlProviderPatch,
  CustomProviderUsage,
  CustomProviderUsageOutcome,
  DiscoveredModel,
  FetchModelsRequest,
  ProviderClipboardRequest,
  UsagePreviewRequest,
} from '../types/providers/base-url-provider.ts';
import type { HarnessInstallInfo, HarnessUpdateStatus } from '../types/providers/harness-install.ts';
import type { HarnessAccount, HarnessBehaviors, HarnessDetectionRow, TerminalHandoff } from '../types/harness.ts';
import type { LoginOptions, OfferedProvider, ProviderAuthStatus } from '../types/providers/provider-account.ts';
import { channel } from './channel.ts';

/**
 * Several calls take a row of optional strings, where position alone tells them apart. To log out
 * one account without naming a provider, call `providerAccounts:logout` with `(harnessId,
 * undefined, accountId)`; as the second argument, the account's id would be read as a provider's.
 * Likewise a refresh of `providerAccounts:list` without a harness is `(undefined, true)`.
 * `providerAccounts:setApiKey` answers nothing, while `providerAccounts:addApiKey` gives the
 * account. Hiding exists twice: `setHidden` works on an account and answers with it,
 * `setProviderHidden` on a provider of a harness and answers with a list of strings, as
 * `getHiddenProviders` does.
 */
export const invokeHarnessContract = {
  'acpAgents:list': channel<() => AcpAgentSettings>(),
  'acpAgents:save': channel<(agent: AcpAgentInput) => AcpAgentSettings>(),
  'acpAgents:remove': channel<(id: string) => AcpAgentSettings>(),
  'acpAgents:authStatus': channel<(id: string, projectPath?: string) => AcpAuthStatus>(),
  'acpAgents:authenticate': channel<(id: string, methodId: string, projectPath?: string) => AcpAuthStatus>(),
  'baseUrlProviders:list': channel<() => BaseUrlProvider[]>(),
  'baseUrlProviders:create': channel<(request: BaseUrlProviderInput) => BaseUrlProvider>(),
  'baseUrlProviders:update': channel<(harnessId: string, id: string, patch: BaseUrlProviderPatch) => BaseUrlProvider>(),
  'baseUrlProviders:delete': channel<(harnessId: string, id: string) => boolean>(),
  'baseUrlProviders:copyProviderToClipboard': channel<(request: ProviderClipboardRequest) => void>(),
  'baseUrlProviders:fetchModels': channel<(request: FetchModelsRequest) => DiscoveredModel[]>(),
  'baseUrlProviders:fetchUsage': channel<(harnessId: string, id: string) => CustomProviderUsage | null>(),
  'baseUrlProviders:previewUsage': channel<(request: UsagePreviewRequest) => CustomProviderUsageOutcome>(),
  'harnessAutoUpdate:list': channel<() => Record<string, boolean>>(),
  'harnessAutoUpdate:set': channel<(options: { harnessId: string; value: boolean }) => void>(),
  'harnessInstall:getInfo': channel<(harnessId: string) => HarnessInstallInfo>(),
  'harnessInstall:handoff': channel<(harnessId: string) => TerminalHandoff>(),
  'harnessUninstall:handoff': channel<(harnessId: string) => TerminalHandoff>(),
  'harnessUpdates:checkAll': channel<(force?: boolean) => HarnessUpdateStatus[]>(),
  'harnessUpdates:check': channel<(harnessId: string) => HarnessUpdateStatus>(),
  'harnessUpdates:handoff': channel<(harnessId: string) => TerminalHandoff>(),
  'opencode:discoverCatalog': channel<(force?: boolean) => OpenCodeDiscovery>(),
  'providerAccounts:list': channel<(harnessId?: string, refresh?: boolean) => HarnessAccount[]>(),
  'providerAccounts:finalizePending':
    channel<(pendingId: string, providerId?: string, label?: string) => HarnessAccount>(),
  'providerAccounts:activate': channel<(accountId: string) => void>(),
  'providerAccounts:getAuthStatus':
    channel<(harnessId: string, projectPath?: string, accountId?: string) => ProviderAuthStatus>(),
  'providerAccounts:beginLogin': channel<(harnessId: string, loginOptions?: LoginOptions) => TerminalHandoff>(),
  'providerAccounts:logout': channel<(harnessId: string, providerId?: string, accountId?: string) => void>(),
  'providerAccounts:setApiKey':
    channel<(harnessId: string, providerId: string, apiKey: string, accountId?: string) => void>(),
  'providerAccounts:addApiKey': channel<(harnessId: string, providerId: string, apiKey: string) => HarnessAccount>(),
  'providerAccounts:beginOAuthLogin': channel<(harnessId: string, providerId: string, accountId?: string) => string>(),
  'providerAccounts:respondOAuthPrompt': channel<(loginId: string, answer: string) => void>(),
  'providerAccounts:cancelOAuthLogin': channel<(loginId: string) => void>(),
  'providerAccounts:discardPending': channel<(pendingId: string) => void>(),
  'providerAccounts:setDefault': channel<(accountId: string) => HarnessAccount>(),
  'providerAccounts:rename': channel<(accountId: string, label: string) => HarnessAccount>(),
  'providerAccounts:setHidden': channel<(accountId: string, hidden: boolean) => HarnessAccount>(),
  'providerAccounts:remove': channel<(accountId: string) => boolean>(),
  'providerAccounts:listOffered': channel<(harnessId: string) => OfferedProvider[]>(),
  'providerAccounts:getHiddenProviders': channel<(harnessId: string) => string[]>(),
  'providerAccounts:setProviderHidden': channel<(harnessId: string, providerId: string, hidden: boolean) => string[]>(),
  'providers:getStatus': channel<() => HarnessDetectionRow[]>(),
  'providers:check': channel<(harnessId: string) => HarnessDetectionRow>(),
  'providers:checkAll': channel<(force?: boolean) => HarnessDetectionRow[]>(),
  'providers:getManifest': channel<() => Record<string, HarnessBehaviors>>(),
};
