import type {
  VantleAgentRegistration,
  VantleAgentScriptRequest,
  VantleGitConfiguration,
  VantleHarnessSelection,
  VantleSetupConfiguration,
} from '../../../lib/types/vantle.ts';
import { isRecord, type UnknownRecord, validateBoolean, validateBoundedString } from '../../../lib/validation.ts';
import { VANTLE_HARNESS_COMMANDS, vantleHarnessIdForCommand } from '../../../lib/vantles/harness-commands.ts';
import { findHarness } from '../../agents/harness-catalog.ts';
import { optional } from '../../ipc/validation/fields.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import {
  isPrivateKeyText,
  requireBoolean,
  validateSshHost,
  validateSshPort,
  validateSshPublicKey,
  validateSshUser,
  validateVantleName,
} from './vantle-validation.ts';

const MAX_CONFIGURATION = 65_536;
const SECRET_FIELDS = ['privateKey', 'passphrase', 'password', 'secret'];
const PLATFORMS = ['linux', 'darwin', 'win32'] as const;

export function validateVantleHarnessId(value: unknown): string {
  const { harnessId, runsRemotely } = readHarness(value);
  if (!runsRemotely) throw new TypeError('That harness is not available on remote Vantles.');
  return harnessId;
}

export function validateSelectedHarness(value: unknown): VantleHarnessSelection {
  if (!isRecord(value)) throw new TypeError('Each harness selection must be an object.');
  const { harnessId, name, runsRemotely } = readHarness(value.harnessId);
  if (!runsRemotely) throw new TypeError(`${name} is not available on remote Vantles.`);
  return {
    harnessId,
    ...optional(value, 'accountId', (id) => validateBoundedString(id, 'Account', 1, 128)),
    ...optional(value, 'install', (install) => validateBoolean(install, 'Install selection')),
    ...optional(value, 'update', (update) => validateBoolean(update, 'Update selection')),
  };
}

/** Knows keys by their place in the vault alone. */
export function validateGitConfiguration(value: unknown): VantleGitConfiguration {
  if (value === undefined) return { enabled: false, host: 'github' };
  if (!isRecord(value)) throw new TypeError('Git settings are required.');
  if (SECRET_FIELDS.some((field) => value[field] !== undefined))
    throw new TypeError(
      'Secret values cannot be part of a persisted setup operation. Submit them once so they can be stored in the encrypted vault.',
    );
  const host = value.host === undefined ? 'github' : validateBoundedString(value.host, 'Git host', 0, 16);
  if (host !== 'github' && host !== 'any')
    throw new TypeError('Only GitHub SSH identities are supported in this release.');
  const git: VantleGitConfiguration = {
    enabled: flag(value, 'enabled', 'Git setup', false),
    host,
    ...optional(value, 'privateKeyRef', (ref) => validateBoundedString(ref, 'Key reference', 1, 256)),
    ...optional(value, 'publicKeyFingerprint', (text) => validateBoundedString(text, 'Key fingerprint', 0, 128)),
    ...optional(value, 'publicKey', validateSshPublicKey),
  };
  if (git.enabled && git.privateKeyRef === undefined)
    throw new TypeError('Paste a dedicated SSH private key to configure Git on this Vantle.');
  return git;
}

export function validateVantleSetupConfiguration(value: unknown): VantleSetupConfiguration {
  if (!isRecord(value)) throw new TypeError('Invalid setup configuration.');
  if (JSON.stringify(value).length > MAX_CONFIGURATION) throw new TypeError('The setup configuration is too large.');
  const { selectedHarnesses: selections } = value;
  if (!Array.isArray(selections) || selections.length > VANTLE_HARNESS_COMMANDS.length)
    throw new TypeError('Choose at most one entry per available harness.');
  const selectedHarnesses = selections.map(validateSelectedHarness);
  if (new Set(selectedHarnesses.map(({ harnessId }) => harnessId)).size < selectedHarnesses.length)
    throw new TypeError('Each harness can only be selected once.');
  return {
    selectedHarnesses,
    synchronizeAccounts: flag(value, 'synchronizeAccounts', 'Account synchronization', true),
    synchronizeConfiguration: flag(value, 'synchronizeConfiguration', 'Configuration synchronization', true),
    git: validateGitConfiguration(value.git),
    packageUpgrades: flag(value, 'packageUpgrades', 'Package upgrades', false),
  };
}

/** A pasted git key goes into the vault here, so that the answer can be kept in the open. */
export async function validateStartVantleSetup(
  value: unknown,
  vault: Pick<SecretsService, 'save'>,
): Promise<VantleSetupConfiguration> {
  if (!isRecord(value)) throw new TypeError('Invalid setup configuration.');
  if (Object.hasOwn(value, 'configuration'))
    refuseFields(value, ['configuration', 'gitIdentity'], 'The setup request contains unsupported fields.');
  const { gitIdentity, ...request } = value;
  const configuration = { ...(isRecord(value.configuration) ? value.configuration : request) };
  const git = isRecord(configuration.git) ? { ...configuration.git } : undefined;
  const pasted = gitIdentity === undefined ? git : { ...git, privateKey: readGitIdentity(gitIdentity) };
  if (pasted?.privateKey !== undefined) {
    const { privateKey, ...settings } = pasted;
    const key = validateBoundedString(privateKey, 'Private key', 0, 65_536);
    if (!isPrivateKeyText(key)) throw new TypeError('Paste an OpenSSH private key.');
    const { privateKeyRef } = { privateKeyRef: undefined, ...settings };
    const existing = typeof privateKeyRef === 'string' && privateKeyRef !== '' ? privateKeyRef : undefined;
    const ref = await vault.save(key, existing, { scope: 'vantle', label: 'Vantle git identity key' });
    configuration.git = { ...settings, privateKeyRef: ref };
  }
  return validateVantleSetupConfiguration(configuration);
}

export function validateVantleAgentScriptRequest(value: unknown): VantleAgentScriptRequest {
  if (!isRecord(value)) throw new TypeError('Agent script options are required.');
  const platform = PLATFORMS.find((known) => known === value.platform);
  if (!platform) throw new TypeError('Choose Linux, macOS, or Windows for the agent script.');
  const refusal = 'Agent script options must be true or false.';
  return {
    platform,
    identity: requireBoolean(value.identity, refusal),
    bootstrapNode: requireBoolean(value.bootstrapNode, refusal),
  };
}

export function validateVantleAgentRegistration(value: unknown): VantleAgentRegistration {
  if (!isRecord(value)) throw new TypeError('A registration code is required.');
  return {
    code: validateBoundedString(value.code, 'Registration code', 1, 262_144),
    ...optional(value, 'host', validateSshHost),
    ...optional(value, 'user', validateSshUser),
    ...optional(value, 'name', validateVantleName),
    ...optional(value, 'port', validateSshPort),
  };
}

function readHarness(value: unknown): { harnessId: string; name: string; runsRemotely: boolean } {
  const harnessId = validateBoundedString(value, 'Harness', 0, 64);
  const harness = findHarness(harnessId);
  if (!harness) throw new TypeError(`Unknown harness: ${harnessId}`);
  const runsRemotely = VANTLE_HARNESS_COMMANDS.some((command) => vantleHarnessIdForCommand(command) === harnessId);
  return { harnessId, name: harness.name, runsRemotely };
}

function readGitIdentity(value: unknown): unknown {
  if (!isRecord(value)) throw new TypeError('Invalid Git identity configuration.');
  refuseFields(value, ['privateKey', 'passphrase'], 'The Git identity contains unsupported fields.');
  if (value.passphrase !== undefined)
    throw new TypeError(
      'Vantle Git setup does not accept key passphrases. Load the encrypted key into the Vantle ssh-agent first.',
    );
  return value.privateKey;
}

function refuseFields(value: UnknownRecord, allowed: readonly string[], refusal: string): void {
  if (Object.keys(value).some((field) => !allowed.includes(field))) throw new TypeError(refusal);
}

function flag(value: UnknownRecord, field: string, label: string, absent: boolean): boolean {
  return value[field] === undefined ? absent : validateBoolean(value[field], label);
}
