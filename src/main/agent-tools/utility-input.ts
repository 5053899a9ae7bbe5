/*
 * Turns untyped values into checked inputs for the editor, or throws. A bundle is checked from the
 * outside in: the bundle, its entries, then their credentials, which pass through the same
 * validateCredential as one that is set alone. Of a definition, only the record form and the empty
 * credential list are checked here; its other fields stay unknown until the registry validates
 * them.
 */
import { validateTargetEnvironmentVariable } from '../../lib/secrets/secret-names.ts';
import type { UtilityCredentialInput } from '../../lib/types/utility.ts';
import { assertRecord, given, type UnknownRecord, validateEntityId } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { identifier } from '../utilities/registry/utility-fields.ts';

/** What pages send about utilities. */

const MAX_BUNDLE_ENTRIES = 100;
/**
 * Holds for each bundle entry here, and again in the editor when a credential is added to a stored
 * utility.
 */
export const MAX_CREDENTIALS = 20;
const MAX_CREDENTIAL_ID_LENGTH = 128;
export const MAX_CREDENTIAL_LENGTH = 16_384;

/**
 * Keeps the secret values apart from the definition, which is what the registry stores.
 */
export interface BundleEntry {
  definition: UnknownRecord;
  credentials: UtilityCredentialInput[];
}

export function validateUtilityId(value: unknown): string {
  return identifier(value, 'Utility ID');
}

export function validateCredentialId(value: unknown, label = 'Credential ID'): string {
  const id = validateEntityId(value, label);
  if (id.length > MAX_CREDENTIAL_ID_LENGTH) throw new TypeError(`${label} is not a valid id`);
  return id;
}

export function validateBundleInstallRequest(value: unknown): BundleEntry[] {
  const { name, utilities } = assertRecord(value, 'Utility bundle');
  // The name has to be valid, but it is not part of the result.
  validateText(name, 'Utility bundle name', 120);
  if (!Array.isArray(utilities) || utilities.length < 1 || utilities.length > MAX_BUNDLE_ENTRIES)
    throw new TypeError(`Utility bundle must contain between 1 and ${MAX_BUNDLE_ENTRIES} utilities`);
  return utilities.map((item: unknown, index) => {
    const label = `Utility bundle entry ${index}`;
    const entry = assertRecord(item, label);
    const definition = assertRecord(entry.definition, `${label} definition`);
    const { credentials: own = [] } = definition;
    // A missing list counts as empty, and a filled one is refused: it could name a secret
    // reference of its own, while the editor puts in only references it has just saved.
    if (!Array.isArray(own) || own.length > 0)
      throw new TypeError(`${label} credentials must use the transient credentials field`);
    return { definition, credentials: validateBundleCredentials(entry.credentials ?? [], label) };
  });
}

function validateBundleCredentials(value: unknown, entryLabel: string): UtilityCredentialInput[] {
  if (!Array.isArray(value) || value.length > MAX_CREDENTIALS)
    throw new TypeError(`${entryLabel} credentials are invalid`);
  // One set for each entry, so two utilities of a bundle may use the same credential id.
  const ids = new Set<string>();
  return value.map((entry: unknown, index) => {
    const input = assertRecord(entry, `${entryLabel} credential ${index}`);
    const id = validateCredentialId(input.id, `${entryLabel} credential ID`);
    // The editor finds a credential by its id, so within one utility the id has to be unique.
    if (ids.has(id)) throw new TypeError(`${entryLabel} has duplicate credential ID: ${id}`);
    ids.add(id);
    return validateCredential(input, `${entryLabel} credential`);
  });
}

export function validateCredential(input: UnknownRecord, name = 'Credential'): UtilityCredentialInput {
  // Checked here as well as in the bundle path, because a single credential arrives without that
  // earlier check.
  const id = validateCredentialId(input.id, `${name} ID`);
  const environmentVariable = given(input.environmentVariable, (variable) =>
    validateTargetEnvironmentVariable(validateText(variable, 'Environment variable', 160)),
  );
  const { required } = input;
  // Neither a missing flag nor the text "true" will do.
  if (typeof required !== 'boolean') throw new TypeError(`${name} required must be a boolean`);
  const label = validateText(input.label, `${name} label`, 120);
  // Not trimmed, since spaces at either end may belong to the secret.
  const value = validateText(input.value, `${name} value`, MAX_CREDENTIAL_LENGTH, false);
  return withoutAbsent({ id, label, value, required, environmentVariable });
}

function validateText(value: unknown, label: string, maximumLength: number, trim = true): string {
  if (typeof value !== 'string') throw new TypeError(`${label} must be a string`);
  const text = trim ? value.trim() : value;
  // The length is measured after trimming, in UTF-16 units, so most emoji count as two. A NUL
  // character is refused with the same message, since no environment variable can carry one.
  if (text === '' || text.length > maximumLength || text.includes('\0'))
    throw new TypeError(`${label} must be between 1 and ${maximumLength} characters`);
  return text;
}
