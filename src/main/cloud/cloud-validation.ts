/*
 * Turns unknown values, whether handed in by a caller or read from a stored file, into typed ones,
 * or throws. The validators at the top check single arguments; `validateCloudDeploymentConfig` and
 * `parseAccountRegistry` check whole documents with the help of the private functions at the end.
 * Both build their result field by field, so a property that isn't named here is dropped. Beyond
 * the shapes, they keep rules between fields: containers fit the selected providers, and an active
 * account is an attached one.
 */
import {
  CLOUD_CONFIG_VERSION,
  CLOUD_DEPLOYMENT_STATUSES,
  CLOUD_PROVIDER_KINDS,
  type CloudDeploymentAccountRegistry,
  type CloudDeploymentConfig,
  type CloudDeploymentContainer,
  type CloudDeploymentProjectProviderAccounts,
  type CloudDeploymentProviderKind,
} from '../../lib/types/source-control/cloud-deployment.ts';
import {
  assertEnum,
  assertRecord,
  requireString,
  requireTimestamp,
  validateBoundedString,
  validateEntityId,
} from '../../lib/validation.ts';
import { optional } from '../ipc/validation/fields.ts';

/**
 * `label` names the value in the error, so a bad entry of a list can be told by its position, as
 * in `Provider 0`.
 */
export function validateCloudDeploymentProviderKind(
  value: unknown,
  label = 'Provider kind',
): CloudDeploymentProviderKind {
  return assertEnum(value, CLOUD_PROVIDER_KINDS, label);
}

/** The first two arguments of a call on what a project monitors. */
export function validateMonitored([projectId, kind]: readonly unknown[]): [string, CloudDeploymentProviderKind] {
  // A missing argument arrives as undefined and is put before the validators like any other value.
  // Arguments after the second are left for the caller to check.
  return [validateEntityId(projectId, 'Project ID'), validateCloudDeploymentProviderKind(kind)];
}

export function validateAccountId(value: unknown): string {
  return requireString(value, 'Account ID', true);
}

export function validateAccountLabel(value: unknown): string {
  return validateBoundedString(value, 'Account label', 1, 80);
}

export function validateProviderToken(value: unknown): string {
  return validateBoundedString(value, 'API token', 1, 4_096);
}

/** A form sends the fields that were left empty as well. */
export function unlessBlank<Value>(value: unknown, check: (value: unknown) => Value): Value | undefined {
  // A text of spaces counts as blank, but 0 and `false` don't and go on to `check`. Text that
  // isn't blank is passed on untrimmed.
  const blank = value === undefined || value === null || (typeof value === 'string' && value.trim() === '');
  return blank ? undefined : check(value);
}

export function validateCloudDeploymentConfig(value: unknown, projectId: string): CloudDeploymentConfig {
  const config = assertRecord(value, 'Cloud deployment config');
  // The version is compared first, so a document with another layout is refused for that reason
  // and not for some field that it lacks.
  if (config['version'] !== CLOUD_CONFIG_VERSION) throw new TypeError('Unsupported cloud deployment config schema');
  // Ties the content to the project it is meant for: a configuration of `shop` that is handed in
  // for `blog` throws here.
  if (validateEntityId(config['projectId'], 'Config project ID') !== projectId)
    throw new TypeError('Config project ID does not match the requested project');
  const project = assertRecord(config['project'], 'Cloud deployment project config');
  if (!Array.isArray(project['providers'])) throw new TypeError('Cloud deployment providers must be an array');
  if (!Array.isArray(project['containers'])) throw new TypeError('Cloud deployment containers must be an array');

  const providers = project['providers'].map((kind, index) =>
    validateCloudDeploymentProviderKind(kind, `Provider ${index}`),
  );
  refuseDuplicates(providers, 'Duplicate cloud deployment provider');
  // `map` passes the index as the second argument, and it becomes the position in the error texts.
  const containers = project['containers'].map(validateCloudDeploymentContainer);
  // Each container needs its provider among `providers`. With that list empty, a single `coolify`
  // container is enough to throw.
  const stray = containers.find(({ providerKind }) => !providers.includes(providerKind));
  if (stray)
    throw new TypeError(`Container ${stray.id} references provider ${stray.providerKind} that is not selected`);
  // Provider and id form the key together, so two providers may use the same container id. Two
  // entries for `coolify/api` throw, with that key in the message.
  refuseDuplicates(
    containers.map(({ providerKind, id }) => `${providerKind}/${id}`),
    'Duplicate cloud deployment container mapping',
  );
  return {
    version: CLOUD_CONFIG_VERSION,
    projectId,
    project: { providers, containers, ...optional(project, 'providerAccounts', validateAssociations) },
    updatedAt: requireTimestamp(config['updatedAt'], 'Cloud deployment config update'),
  };
}

/**
 * One bad entry makes the whole registry throw; entries are not skipped one by one.
 */
export function parseAccountRegistry(value: unknown): CloudDeploymentAccountRegistry {
  const { accounts } = assertRecord(value, 'Cloud account registry');
  if (!Array.isArray(accounts)) throw new TypeError('Cloud accounts must be an array');
  return {
    accounts: accounts.map((entry) => {
      const account = assertRecord(entry, 'Cloud account');
      // The two flags treat odd values in opposite ways: `configured` needs a real `true`, while
      // `enabled` is lost only to a real `false`. An entry with neither field comes out as not
      // configured but enabled.
      return {
        id: validateEntityId(account['id'], 'Account ID'),
        label: validateAccountLabel(account['label']),
        providerKind: validateCloudDeploymentProviderKind(account['providerKind']),
        secretRef: requireString(account['secretRef'], 'Token reference', true),
        ...optional(account, 'baseUrl', (url) => requireString(url, 'Base URL')),
        configured: account['configured'] === true,
        enabled: account['enabled'] !== false,
        createdAt: requireTimestamp(account['createdAt'], 'Account creation'),
        updatedAt: requireTimestamp(account['updatedAt'], 'Account update'),
      };
    }),
  };
}

function refuseDuplicates(names: readonly string[], sentence: string): void {
  // `indexOf` gives the first position of a name, so a different index marks a repeat. In `[a, b,
  // a]` the last entry has index 2 but `indexOf` 0, and `a` is reported.
  const repeated = names.find((name, index) => names.indexOf(name) !== index);
  if (repeated !== undefined) throw new TypeError(`${sentence}: ${repeated}`);
}

function validateCloudDeploymentContainer(value: unknown, index: number): CloudDeploymentContainer {
  const name = `Cloud deployment container ${index}`;
  const container = assertRecord(value, name);
  // These three are kept when they are strings and silently left out otherwise, whereas a bad
  // status or timestamp throws.
  const { accountId, url, log } = container;
  // `urls` and `project`, which a container mapped from a provider's answer may carry, are not
  // copied, so they don't pass into a checked configuration.
  return {
    id: requireString(container['id'], `${name} ID`, true),
    label: requireString(container['label'], `${name} label`),
    providerKind: validateCloudDeploymentProviderKind(container['providerKind'], `${name} provider kind`),
    status: assertEnum(container['status'], CLOUD_DEPLOYMENT_STATUSES, `${name} status`),
    ...optional(container, 'runtimeStatus', (status) =>
      assertEnum(status, CLOUD_DEPLOYMENT_STATUSES, `${name} runtime status`),
    ),
    ...(typeof accountId === 'string' && { accountId }),
    ...(typeof url === 'string' && { url }),
    ...optional(container, 'createdAt', (time) => requireTimestamp(time, `${name} creation`)),
    ...optional(container, 'updatedAt', (time) => requireTimestamp(time, `${name} update`)),
    ...(typeof log === 'string' && { log }),
  };
}

function validateAssociations(value: unknown): Record<string, CloudDeploymentProjectProviderAccounts> {
  // The keys are checked as provider kinds too, so an unknown kind throws even when the record
  // under it is well formed.
  return Object.fromEntries(
    Object.entries(assertRecord(value, 'Cloud deployment account association')).map(([kind, accounts]) => [
      validateCloudDeploymentProviderKind(kind),
      validateCloudDeploymentProjectProviderAccounts(accounts, kind),
    ]),
  );
}

function validateCloudDeploymentProjectProviderAccounts(
  value: unknown,
  kind: string,
): CloudDeploymentProjectProviderAccounts {
  const name = `Cloud deployment account association for ${kind}`;
  const { attachedAccountIds: attached, activeAccountId: active } = assertRecord(value, name);
  if (!Array.isArray(attached)) throw new TypeError(`${name} must have attached ids`);
  const attachedAccountIds = attached.map((id, index) =>
    requireString(id, `${kind} attached account ID ${index}`, true),
  );
  // Null means that no account is active, and it is allowed even when some are attached. With
  // `[a]` attached, an active `b` throws below.
  const activeAccountId = active === null ? null : requireString(active, `${kind} active account ID`, true);
  if (activeAccountId !== null && !attachedAccountIds.includes(activeAccountId))
    throw new TypeError(`Active account ${activeAccountId} is not attached for ${kind}`);
  return { attachedAccountIds, activeAccountId };
}
