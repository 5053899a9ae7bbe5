/*
 * Connects the pages' requests about accounts to the account service, the registry and the
 * orchestrator. Arguments arrive untyped and are turned into checked values first; a failed check
 * throws before anything is changed. Handlers that may alter which models are on offer call
 * notifyProvidersChanged once the change has succeeded, so a failed call announces nothing. The
 * small checking functions at the end are shared by the handlers and by the parser of login
 * options.
 */
import { readApiKey } from '../../lib/providers/api-key.ts';
import type { HarnessAccount } from '../../lib/types/harness.ts';
import { LOGIN_MODES, type LoginOptions } from '../../lib/types/providers/provider-account.ts';
import { assertRecord, rejectUnknownFields, validateBoolean, validateEntityId } from '../../lib/validation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { ProviderAccounts, type ProviderAccountsOptions } from './provider-account-service.ts';

/**
 * A new login option has to be named here and copied in parseLoginOptions: without the first it is
 * refused, without the second it is silently lost.
 */
const LOGIN_FIELDS = ['mode', 'accountHint', 'sso', 'providerId', 'accountId'];

export interface ProviderAccountIpcOptions extends ProviderAccountsOptions {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  /** Other models may be on offer now. */
  notifyProvidersChanged: () => void;
}

/**
 * Returns the same service the handlers use, so that the caller need not build a second one.
 */
export function registerProviderAccountIpc(options: ProviderAccountIpcOptions): ProviderAccounts {
  const { ipc, registry, orchestrator, notifyProvidersChanged } = options;
  const accounts = new ProviderAccounts(options);
  const harness = (value: unknown): string => validateEntityId(value, 'Harness ID');
  const account = (value: unknown): string => validateEntityId(value, 'Account ID');

  ipc.handle('providerAccounts:list', async (_event, harnessId, refresh) => {
    const id = optional(harnessId, harness);
    const isAsked = optional(refresh, (value) => validateBoolean(value, 'Refresh'));
    // A missing harness id, or a refresh that is missing or false, gets the plain list without
    // comparison or notice.
    if (id === undefined || !isAsked) return accounts.list(id);
    // Has to be read before listAnew, or there would be nothing to compare its result with.
    const before = await registry.list(id);
    const after = await accounts.listAnew(id);
    // The user has signed in or out in a terminal.
    if (idsOf(before) !== idsOf(after)) notifyProvidersChanged();
    return after;
  });
  ipc.handle('providerAccounts:finalizePending', async (_event, pendingId, providerId, label) => {
    // An empty label is let through here, whereas renaming refuses one.
    const finished = await accounts.finalizePending(
      validateEntityId(pendingId, 'Pending account ID'),
      optional(providerId, (value) => validateEntityId(value, 'Provider ID')),
      optional(label, (value) => text(value, 'Account label', 80, { allowEmpty: true })),
    );
    notifyProvidersChanged();
    return finished;
  });
  ipc.handle('providerAccounts:discardPending', (_event, pendingId) =>
    registry.discardPending(validateEntityId(pendingId, 'Pending account ID')),
  );
  ipc.handle('providerAccounts:activate', async (_event, accountId) => {
    // A falsy result means no notice is sent.
    if (await accounts.activate(account(accountId))) notifyProvidersChanged();
  });
  ipc.handle('providerAccounts:getAuthStatus', (_event, harnessId, projectPath, accountId) =>
    accounts.getAuthStatus(harness(harnessId), optional(projectPath, absolutePath), optional(accountId, account)),
  );
  ipc.handle('providerAccounts:beginLogin', async (_event, harnessId, loginOptions) => {
    const id = harness(harnessId);
    const wanted = parseLoginOptions(loginOptions);
    // Agents the user added, and harnesses without known capabilities, sign in without an account:
    // neither an environment nor an account id is passed on.
    if (orchestrator.isAcpAgent(id) || !orchestrator.capabilities(id)) return orchestrator.beginLogin(id, wanted);
    const { id: accountId, providerId, environment } = await accounts.loginAccount(id, wanted);
    // The account's provider is spread last and so overrides the one the page asked for; if the
    // account has none, the page's choice stands.
    return orchestrator.beginLogin(id, { ...wanted, ...(providerId && { providerId }) }, environment, accountId);
  });
  ipc.handle('providerAccounts:logout', async (_event, harnessId, providerId, accountId) => {
    await accounts.logout(
      harness(harnessId),
      optional(providerId, (value) => validateEntityId(value, 'Provider ID')),
      optional(accountId, account),
    );
    notifyProvidersChanged();
  });
  ipc.handle('providerAccounts:setApiKey', async (_event, harnessId, providerId, apiKey, accountId) => {
    const id = harness(harnessId);
    const provider = validateEntityId(providerId, 'Provider ID');
    // Outer spaces are kept, so readApiKey gets the key just as it was entered. They count towards
    // the 4096 characters.
    const key = readApiKey(text(apiKey, 'API key', 4096, { keepSpace: true }), provider);
    // The environment is worked out before setCredential is called, so a failure there stores no
    // key.
    await orchestrator.setCredential(id, provider, key, await accounts.environmentOf(id, optional(accountId, account)));
    notifyProvidersChanged();
  });
  // Takes no account id, unlike setApiKey, and hands back what the service added.
  ipc.handle('providerAccounts:addApiKey', async (_event, harnessId, providerId, apiKey) => {
    const provider = validateEntityId(providerId, 'Provider ID');
    const key = readApiKey(text(apiKey, 'API key', 4096, { keepSpace: true }), provider);
    const added = await accounts.addByKey(harness(harnessId), provider, key);
    notifyProvidersChanged();
    return added;
  });
  ipc.handle('providerAccounts:beginOAuthLogin', async (_event, harnessId, providerId, accountId) => {
    const id = harness(harnessId);
    return orchestrator.beginOAuthLogin(
      id,
      validateEntityId(providerId, 'Provider ID'),
      await accounts.environmentOf(id, optional(accountId, account)),
    );
  });
  // An empty answer and outer spaces are passed on as typed; the limit is 8192 characters.
  ipc.handle('providerAccounts:respondOAuthPrompt', (_event, loginId, answer) =>
    orchestrator.respondOAuthPrompt(
      validateEntityId(loginId, 'Login ID'),
      text(answer, 'Answer', 8192, { keepSpace: true, allowEmpty: true }),
    ),
  );
  ipc.handle('providerAccounts:cancelOAuthLogin', (_event, loginId) =>
    orchestrator.cancelOAuthLogin(validateEntityId(loginId, 'Login ID')),
  );
  ipc.handle('providerAccounts:listOffered', (_event, harnessId) => orchestrator.listOffered(harness(harnessId)));
  ipc.handle('providerAccounts:getHiddenProviders', (_event, harnessId) =>
    orchestrator.getHiddenProviders(harness(harnessId)),
  );
  ipc.handle('providerAccounts:setProviderHidden', async (_event, harnessId, providerId, hidden) => {
    const provider = validateEntityId(providerId, 'Provider ID');
    // Both remaining arguments are checked before the orchestrator is called, so a bad flag
    // changes nothing.
    const all = await orchestrator.setProviderHidden(harness(harnessId), provider, validateBoolean(hidden, 'Hidden'));
    notifyProvidersChanged();
    return all;
  });

  ipc.handle('providerAccounts:setDefault', (_event, accountId) => registry.setDefault(account(accountId)));
  // Trimming happens here, so "  Work  " is passed on as "Work" and a label of spaces is refused.
  ipc.handle('providerAccounts:rename', (_event, accountId, label) =>
    registry.rename(account(accountId), text(label, 'Account label', 80)),
  );
  ipc.handle('providerAccounts:setHidden', (_event, accountId, hidden) =>
    registry.setHidden(account(accountId), validateBoolean(hidden, 'Hidden')),
  );
  ipc.handle('providerAccounts:remove', async (_event, accountId) => {
    const id = account(accountId);
    // Goes through the callback from the options and not straight to the registry. The notice
    // follows whatever the callback returns, unless it throws.
    const removed = await options.removeAccount(id);
    notifyProvidersChanged();
    return removed;
  });
  return accounts;
}

/**
 * Sorted, so that "b, a" and "a, b" give the same string: only an added or missing id counts as a
 * change, not a new order or label.
 */
const idsOf = (accounts: readonly HarnessAccount[]): string =>
  accounts
    .map(({ id }) => id)
    .toSorted()
    .join();

/**
 * Missing options give an empty object, but null goes on to the record check. A field set to
 * undefined counts as not given.
 */
export function parseLoginOptions(value: unknown): LoginOptions {
  if (value === undefined) return {};
  const options = assertRecord(value, 'Login options');
  rejectUnknownFields(options, LOGIN_FIELDS, 'login options');
  const given = (field: string): boolean => options[field] !== undefined;
  // Searching the known modes also narrows the type. An unknown mode and a missing one both give
  // undefined, so the next line tells them apart.
  const mode = LOGIN_MODES.find((each) => each === options['mode']);
  if (given('mode') && mode === undefined) throw new TypeError('Login mode is invalid');
  // Fields that were not given are left out altogether. The test is on presence, not on the value,
  // so an sso of false is kept.
  return {
    ...(mode && { mode }),
    ...(given('accountHint') && { accountHint: text(options['accountHint'], 'Account hint', 320) }),
    ...(given('sso') && { sso: validateBoolean(options['sso'], 'SSO') }),
    ...(given('providerId') && { providerId: validateEntityId(options['providerId'], 'Provider ID') }),
    ...(given('accountId') && { accountId: validateEntityId(options['accountId'], 'Account ID') }),
  };
}

/** A page leaves out what it does not mean. */
function optional<T>(value: unknown, check: (value: unknown) => T): T | undefined {
  // Only undefined counts as left out; null reaches the check.
  return value === undefined ? undefined : check(value);
}

/**
 * Returns the text trimmed unless keepSpace is set, and throws a TypeError that names the field by
 * its label.
 */
function text(
  value: unknown,
  label: string,
  maxLength: number,
  { keepSpace = false, allowEmpty = false } = {},
): string {
  if (typeof value !== 'string') throw new TypeError(`${label} must be a string`);
  // Length and emptiness are judged after trimming: 80 characters with spaces around them still
  // fit a limit of 80.
  const kept = keepSpace ? value : value.trim();
  if ((!allowEmpty && kept === '') || kept.length > maxLength || kept.includes('\0'))
    throw new TypeError(`${label} is invalid`);
  return kept;
}

function absolutePath(value: unknown): string {
  // Accepts "/work", "C:\work", "C:/work" and "\\server\share" on every platform, but not
  // "C:work", which is relative to the drive's current folder. Whether the path exists is not
  // looked at.
  if (typeof value !== 'string' || !/^(?:\/|[A-Za-z]:[\\/]|\\\\)/.test(value) || value.includes('\0'))
    throw new TypeError('Project path must be an absolute path');
  return value;
}
