import { open } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import type { VantleAuthentication, VantleConnection, VantleSettingsInput } from '../../../lib/types/vantle.ts';
import { isRecord, type UnknownRecord, validateBoundedString, validateEntityId } from '../../../lib/validation.ts';
import { validateCustomIconImage } from '../../../lib/workspace/custom-icon.ts';
import { sanitizeCustomSvg } from '../../../lib/workspace/custom-svg.ts';
import { optional } from '../../ipc/validation/fields.ts';

const AUTHENTICATIONS: readonly VantleAuthentication[] = ['agent', 'identity', 'vault', 'password'];
const HOST = /^(?:[A-Za-z0-9][\w.-]*|[\dA-Fa-f:]+)$/;
const USER = /^\w[\w.-]*$/;
const PRIVATE_KEY = /^-----BEGIN (?:(?:OPENSSH|RSA|EC|DSA|ENCRYPTED) )?PRIVATE KEY-----\r?\n/;
const PUBLIC_KEY = /^(?:(?:ssh|ecdsa)-[a-z\d-]+|sk-[a-z\d@.-]+) [A-Za-z\d+/]+=*(?: [^\r\n]*)?$/;
const MAX_KEY_FILE_BYTES = 131_072;
const MAX_PATH = 4_096;

export function validateSshHost(value: unknown): string {
  const host = validateBoundedString(value, 'SSH host', 0, 255);
  if (!HOST.test(host)) throw new TypeError('SSH host must be an alias, DNS name, or IP address.');
  return host;
}

export function validateSshUser(value: unknown): string {
  const user = validateBoundedString(value, 'SSH user', 0, 128);
  if (!USER.test(user)) throw new TypeError('Invalid SSH user.');
  return user;
}

export function validateSshPort(value: unknown): number {
  if (typeof value !== 'number' || !Number.isInteger(value) || value < 1 || value > 65_535)
    throw new TypeError('SSH port must be between 1 and 65535.');
  return value;
}

export function validateVantleName(value: unknown): string {
  return validateBoundedString(value, 'Vantle name', 1, 80);
}

export function validateSshPublicKey(value: unknown): string {
  const key = validateBoundedString(value, 'Public key', 0, 16_384);
  if (!PUBLIC_KEY.test(key)) throw new TypeError('Paste an OpenSSH public key.');
  return key;
}

export function isPrivateKeyText(text: string): boolean {
  return PRIVATE_KEY.test(text);
}

/** What a page submits to add or change a remote Vantle. */
export function validateSaveVantle(value: unknown): VantleSettingsInput {
  if (!isRecord(value)) throw new TypeError('Vantle settings are required.');
  if (!isRecord(value.connection)) throw new TypeError('An SSH connection is required.');
  const connection = readConnection(value.connection);
  const icon = validateBoundedString(value.icon, 'Vantle icon', 0, 80);
  if (!/^[a-z\d-]+$/.test(icon)) throw new TypeError('Choose a Vantle icon.');
  const color = validateBoundedString(value.color, 'Vantle colour', 0, 7);
  if (!/^#[\da-f]{6}$/i.test(color)) throw new TypeError('Choose a six-digit hex colour.');
  return {
    ...optional(value, 'id', (id) => validateEntityId(id, 'Vantle ID')),
    name: validateVantleName(value.name),
    icon,
    color,
    connection,
    ...optional(value, 'customSvg', (svg) => sanitizeCustomSvg(validateBoundedString(svg, 'Custom SVG', 0, 32_768))),
    ...optional(value, 'image', (image) => validateCustomIconImage(image, 'Vantle icon image')),
    ...optional(value, 'clearImage', (clear) => requireBoolean(clear, 'Invalid image selection.')),
    ...optional(value, 'privateKey', readPrivateKey),
    ...optional(value, 'password', (password) => readSecret(password, 'Invalid SSH account password.')),
    ...optional(value, 'passphrase', (passphrase) => readSecret(passphrase, 'Invalid key passphrase.')),
    ...optional(value, 'publicKey', validateSshPublicKey),
  };
}

/** The absolute path of a key file that the SSH client will accept. */
export async function validateIdentityPath(value: unknown): Promise<string> {
  const text = validateBoundedString(value, 'Identity file', 0, MAX_PATH);
  const path = text.startsWith('~/') ? join(homedir(), text.slice(2)) : text;
  if (!isAbsolute(path) || /[\r\n]/.test(path)) throw new Error('Choose or paste an absolute private-key path.');
  const file = await open(path).catch((cause: unknown) => {
    throw new Error('The identity file does not exist or cannot be read.', { cause });
  });
  try {
    const found = await file.stat();
    if (!found.isFile() || found.size > MAX_KEY_FILE_BYTES) throw new Error('Choose an SSH private-key file.');
    const { buffer, bytesRead } = await file.read(Buffer.alloc(256), 0, 256, 0);
    if (!isPrivateKeyText(buffer.toString('utf8', 0, bytesRead)))
      throw new Error('Choose the private key, not its .pub public-key file.');
    if (process.platform !== 'win32' && (found.mode & 0o077) !== 0)
      throw new Error('SSH requires a private key readable only by its owner. Set its permissions to 600.');
    return path;
  } finally {
    await file.close();
  }
}

function readConnection(value: UnknownRecord): VantleConnection {
  const { host, user, port } = {
    host: validateSshHost(value.host),
    user: value.user === undefined || value.user === '' ? undefined : validateSshUser(value.user),
    port: validateSshPort(value.port),
  };
  const authentication = AUTHENTICATIONS.find((known) => known === value.authentication);
  if (!authentication) throw new TypeError('Choose password, SSH agent, an identity file, or a vaulted key.');
  return {
    host,
    ...(user !== undefined && { user }),
    port,
    authentication,
    ...optional(value, 'allowClassicalKeyExchange', (allowed) =>
      requireBoolean(allowed, 'The classical SSH compatibility choice must be a boolean.'),
    ),
    ...(authentication === 'identity' && { identityFile: readIdentityFile(value.identityFile) }),
  };
}

function readIdentityFile(value: unknown): string {
  const path = validateBoundedString(value, 'Identity file', 0, MAX_PATH);
  if ((!isAbsolute(path) && !path.startsWith('~/')) || /[\r\n]/.test(path))
    throw new TypeError('Identity file must be an absolute path.');
  return path;
}

function readPrivateKey(value: unknown): string {
  const key = validateBoundedString(value, 'Private key', 0, 32_768);
  if (!isPrivateKeyText(key)) throw new TypeError('Paste a PEM or OpenSSH private key, not a public key.');
  return `${key}\n`;
}

/** Unchanged: blanks at its ends may belong to it. An empty one takes the stored one away. */
function readSecret(value: unknown, refusal: string): string {
  if (typeof value !== 'string' || value.length > 4_096 || value.includes('\0')) throw new TypeError(refusal);
  return value;
}

export function requireBoolean(value: unknown, refusal: string): boolean {
  if (typeof value !== 'boolean') throw new TypeError(refusal);
  return value;
}
