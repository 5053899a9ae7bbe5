import { APP_SLUG } from '../../../../lib/brand.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import {
  isRecord,
  type UnknownRecord,
  validateBoundedInteger,
  validateBoundedString,
} from '../../../../lib/validation.ts';
import { isPrivateKeyText, validateSshPublicKey } from '../../registry/vantle-validation.ts';

export const VANTLE_AGENT_KIND = `${APP_SLUG}-vantle-agent`;
export const VANTLE_AGENT_CODE_PREFIX = `${VANTLE_AGENT_KIND}-v1:`;
const MAX_CODE_BYTES = 262_144;
const MAX_ADDRESSES = 16;
const ADDRESS = /^(?:[A-Za-z0-9][\w.-]*|[\dA-Fa-f:.]+)$/;

/** What the installer on a machine says of it. */
export interface VantleAgentDescriptor {
  kind: string;
  version: 1;
  protocolVersion: number;
  serviceRevision: string;
  platform: string;
  architecture: string;
  hostname: string;
  addresses?: string[];
  user: string;
  port: number;
  name: string;
  dataRoot: string;
  nodeVersion: string;
  /** The login that the installer made, if it was asked to. */
  identity?: { algorithm: 'ed25519'; privateKey: string; publicKey: string };
  createdAt: number;
}

/** The code may stand among the installer's other words, or be the file that it left on the machine. */
export function decodeVantleAgentDescriptor(text: unknown): VantleAgentDescriptor {
  if (typeof text !== 'string' || text.trim() === '')
    throw new TypeError('Paste the registration code the agent printed.');
  if (Buffer.byteLength(text) > MAX_CODE_BYTES)
    throw new TypeError('That registration code is too large to be a Vantle agent descriptor.');
  const start = text.indexOf(VANTLE_AGENT_CODE_PREFIX);
  const value = parseJson(start < 0 ? text.trim() : decodeToken(text.slice(start + VANTLE_AGENT_CODE_PREFIX.length)));
  if (value === undefined) throw new TypeError('That is not a Reroruv Vantle agent registration code.');
  return validateVantleAgentDescriptor(value);
}

function decodeToken(text: string): string {
  const token = /^[\w-]*/.exec(text)?.[0] ?? '';
  if (token === '') throw new TypeError('The registration code is incomplete. Paste the whole line.');
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.from(token, 'base64url'));
  } catch (cause) {
    throw new TypeError('The registration code is not valid base64url data.', { cause });
  }
}

export function validateVantleAgentDescriptor(value: unknown): VantleAgentDescriptor {
  if (!isRecord(value)) throw new TypeError('The Vantle agent descriptor must be an object.');
  if (value['kind'] !== VANTLE_AGENT_KIND)
    throw new TypeError('That registration code is not from a Reroruv Vantle agent.');
  const version = validateBoundedInteger(value['version'], 'Descriptor version', 1, 1_000);
  if (version !== 1)
    throw new TypeError(
      `This registration code was written by a different agent format (v${version}). Update Reroruv or rerun the agent.`,
    );
  const text = (field: string, label: string, limit: number): string =>
    validateBoundedString(value[field], label, 1, limit);
  const protocolVersion = validateBoundedInteger(value['protocolVersion'], 'Protocol version', 1, 1_000);
  const serviceRevision = text('serviceRevision', 'Service revision', 128);
  if (!/^[\w.-]+$/.test(serviceRevision)) throw new TypeError('The descriptor carries an invalid service revision.');
  const port = validateBoundedInteger(value['port'], 'SSH port', 1, 65_535);
  const identity = value['identity'] === undefined ? undefined : readIdentity(value['identity']);
  const platform = text('platform', 'Platform', 32);
  const architecture = text('architecture', 'Architecture', 32);
  const hostname = text('hostname', 'Host name', 255);
  const addresses = value['addresses'] === undefined ? undefined : readAddresses(value['addresses']);
  return {
    kind: VANTLE_AGENT_KIND,
    version,
    protocolVersion,
    serviceRevision,
    platform,
    architecture,
    hostname,
    ...(addresses && { addresses }),
    user: text('user', 'SSH user', 128),
    port,
    name: text('name', 'Vantle name', 80),
    dataRoot: text('dataRoot', 'Data root', 4_096),
    nodeVersion: text('nodeVersion', 'Node version', 64),
    ...(identity && { identity }),
    createdAt: validateBoundedInteger(value['createdAt'], 'Created time', 0, Number.MAX_SAFE_INTEGER),
  };
}

function readIdentity(value: unknown): NonNullable<VantleAgentDescriptor['identity']> {
  if (!isRecord(value)) throw new TypeError('The descriptor identity must be an object.');
  const { algorithm, privateKey, publicKey }: UnknownRecord = value;
  if (algorithm !== 'ed25519') throw new TypeError('The Vantle agent identity must be an ed25519 key.');
  if (typeof privateKey !== 'string' || !isPrivateKeyText(privateKey))
    throw new TypeError('The descriptor carries an invalid private key.');
  try {
    return { algorithm, privateKey, publicKey: validateSshPublicKey(publicKey) };
  } catch (cause) {
    throw new TypeError('The descriptor carries an invalid public key.', { cause });
  }
}

function readAddresses(value: unknown): string[] {
  if (!Array.isArray(value) || value.length > MAX_ADDRESSES)
    throw new TypeError('The descriptor address list is invalid.');
  const isAddress = (entry: unknown): entry is string =>
    typeof entry === 'string' && entry.length <= 255 && ADDRESS.test(entry);
  if (!value.every(isAddress)) throw new TypeError('The descriptor carries an invalid address.');
  return [...new Set(value)];
}
