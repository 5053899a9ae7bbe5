/*
 * Answers the app's requests about cloud provider accounts: listing, creating, changing, testing,
 * removing and reconnecting them. Input arrives as unknown values and passes a validator before it
 * reaches `accounts` or `configs`. `accounts` keeps the accounts themselves, while `configs`
 * records which projects use them, so removing and reconnecting have to change both, accounts
 * first. Testing goes through a provider built from the form or from a stored account, and changes
 * neither.
 */
import {
  CLOUD_PROVIDER_KINDS,
  type CloudDeploymentProviderKind,
} from '../../lib/types/source-control/cloud-deployment.ts';
import { assertRecord, type UnknownRecord } from '../../lib/validation.ts';
import { optional } from '../ipc/validation/fields.ts';
import type { AccountChange, CloudAccounts } from './cloud-accounts.ts';
import type { CloudContext } from './cloud-context.ts';
import {
  unlessBlank,
  validateAccountId,
  validateAccountLabel,
  validateCloudDeploymentProviderKind,
  validateMonitored,
  validateProviderToken,
} from './cloud-validation.ts';
import type { CloudDeploymentProvider } from './deployment-provider.ts';
import { attachAccount, isAttached, setActiveAccount } from './project-monitoring.ts';
import { validateProviderBaseUrl } from './provider-base-url.ts';
import { resolveDeploymentProvider } from './provider-table.ts';

export function registerCloudDeploymentAccountHandlers({ ipc, accounts, configs }: CloudContext): void {
  ipc.handle('cloudDeploy:listProviders', () =>
    CLOUD_PROVIDER_KINDS.map((kind) => resolveDeploymentProvider(kind, { token: '' }).getProviderInfo()),
  );

  ipc.handle('cloudDeploy:listAccounts', async () => ({ accounts: await accounts.list() }));

  ipc.handle('cloudDeploy:createAccount', (_event, providerKind, label, token, baseUrl) => {
    const kind = validateCloudDeploymentProviderKind(providerKind);
    return accounts.create(
      kind,
      validateAccountLabel(label),
      validateProviderToken(token),
      unlessBlank(baseUrl, (url) => validateProviderBaseUrl(url, kind)),
    );
  });

  ipc.handle('cloudDeploy:updateAccount', async (_event, accountId, value) => {
    const patch = assertRecord(value, 'Provider account update');
    // The stored account has to be loaded first, because its provider kind decides how a new base
    // URL is checked; the caller does not send the kind.
    const { id, providerKind } = await accounts.require(validateAccountId(accountId));
    return accounts.change(id, {
      ...optional(patch, 'label', validateAccountLabel),
      ...optional(patch, 'baseUrl', (url) => validateProviderBaseUrl(url, providerKind)),
      ...optional(patch, 'enabled', validateEnabled),
    });
  });

  ipc.handle('cloudDeploy:rotateAccountSecret', (_event, accountId, token) =>
    accounts.change(validateAccountId(accountId), { token: validateProviderToken(token) }),
  );

  ipc.handle('cloudDeploy:testAccount', async (_event, input) => {
    const provider = await providerToTest(accounts, assertRecord(input, 'Connection test input'));
    // Listing the containers is the test itself: a connection that fails rejects the request
    // instead of giving a count.
    return { containerCount: (await provider.listContainers()).length };
  });

  ipc.handle('cloudDeploy:removeAccount', async (_event, value) => {
    const accountId = validateAccountId(value);
    // Projects are detached only after the removal has succeeded. If it fails, they keep their
    // link to an account that still exists.
    await accounts.remove(accountId);
    await configs.detachEverywhere(accountId);
  });

  ipc.handle('cloudDeploy:reconnectAccount', async (_event, value) => {
    const input = assertRecord(value, 'Reconnect input');
    const [projectId, kind] = validateMonitored([input['projectId'], input['providerKind']]);
    // The kind is passed along, so the account is looked up together with the provider that the
    // project is to use.
    const { id } = await accounts.require(validateAccountId(input['accountId']), kind);
    // The input is validated before `change` is called, so a bad address or token leaves both
    // account and project as they were. If the project's change fails later, the account already
    // has its new connection.
    const account = await accounts.change(id, validateConnection(input, kind));
    const config = await configs.change(projectId, (project) => {
      // An account may be attached already, as when only its token was renewed. It is then not
      // attached twice, but still becomes the active one.
      if (!isAttached(project, kind, id)) attachAccount(project, kind, id);
      setActiveAccount(project, kind, id);
    });
    return { account, config };
  });
}

function validateEnabled(value: unknown): boolean {
  if (typeof value !== 'boolean') throw new TypeError('Provider account enabled flag must be a boolean');
  return value;
}

/** Both are checked before either is stored: a new token must not go to the old address. */
function validateConnection(input: UnknownRecord, kind: CloudDeploymentProviderKind): AccountChange {
  return {
    baseUrl: unlessBlank(input['baseUrl'], (url) => validateProviderBaseUrl(url, kind)),
    token: unlessBlank(input['token'], validateProviderToken),
  };
}

/** Of a stored account with what the form would change, or of a form that is not stored yet. */
async function providerToTest(accounts: CloudAccounts, input: UnknownRecord): Promise<CloudDeploymentProvider> {
  const account = await unlessBlank(input['accountId'], (id) => accounts.require(validateAccountId(id)));
  // The kind comes from the stored account, so a `providerKind` in the input is ignored here.
  if (account) return accounts.connect(account, validateConnection(input, account.providerKind));
  const kind = validateCloudDeploymentProviderKind(input['providerKind']);
  const { baseUrl, token } = validateConnection(input, kind);
  // Without a stored account there is nothing to fall back on, so both fields are required.
  if (!baseUrl) throw new TypeError(`Enter the ${kind} base URL before testing.`);
  if (!token) throw new TypeError('Enter an API token before testing.');
  return resolveDeploymentProvider(kind, { baseUrl, token });
}
