/*
 * Turns untyped JSON into checked turns and stored credentials, or throws an HTTP 400 error naming
 * the field at fault. A turn is parsed from the top down: its own fields, then each utility, then
 * that utility's MCP server with its maps. The small text, identifier and list checks at the
 * bottom do the work for all levels, so one bad nested entry refuses the whole input. Results are
 * built field by field, and unknown fields are dropped.
 */
import { MCP_TRANSPORTS } from '../../../lib/types/utility.ts';
import { given, isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { VantleMcpServer, VantleUtility, VantleUtilityTurn } from '../../../lib/vantles/utility-turn.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { VantleUtilityHttpError } from './host-http.ts';

const MAX_IDENTIFIER_LENGTH = 256;
const MAX_GRANTS = 512;
const MAX_UTILITIES = 1_024;
const MAX_ARGUMENTS = 512;
const MAX_VALUE_LENGTH = 32_768;
const MAX_PATH_LENGTH = 4_096;
const VARIABLE = /^[A-Za-z_][A-Za-z0-9_]*$/;
/**
 * The characters that HTTP allows in a header name; a space, a colon or a line break fails.
 */
const HEADER = /^[A-Za-z0-9!#$%&'*+.^_`|~-]+$/;
/**
 * The hostname of a parsed URL keeps the brackets of an IPv6 address, hence the form of the last
 * entry.
 */
const LOOPBACK_HOSTS = new Set(['127.0.0.1', 'localhost', '[::1]']);

/** A turn with the address to which the host sends what only the app can answer. */
export interface VantleUtilityTurnInput extends VantleUtilityTurn {
  relayUrl?: string | undefined;
}

/**
 * The list of utilities is bounded before any entry is parsed: 1,024 pass and 1,025 are refused.
 * Only a literal true switches tool review on, and an empty threadId or projectPath counts as
 * absent.
 */
export function parseVantleUtilityTurnInput(value: unknown): VantleUtilityTurnInput {
  if (!isRecord(value)) throw refusal('A turn must be an object.');
  if (!Array.isArray(value.utilities) || value.utilities.length > MAX_UTILITIES)
    throw refusal('A turn needs a bounded list of utilities.');
  return withoutAbsent({
    turnId: identifierOf(value.turnId, 'turnId'),
    token: identifierOf(value.token, 'token'),
    grants: textList(value.grants, 'grants', MAX_GRANTS, MAX_IDENTIFIER_LENGTH),
    utilities: value.utilities.map(parseUtility),
    client: textOf(value.client, 'client', 200),
    relayUrl: given(value.relayUrl, parseRelayUrl),
    reviewsTools: value.reviewsTools === true || undefined,
    threadId: optionalText(value.threadId, 'threadId', MAX_IDENTIFIER_LENGTH) || undefined,
    projectPath: optionalText(value.projectPath, 'projectPath', MAX_PATH_LENGTH) || undefined,
  });
}

/**
 * Also the type guard for ids that arrive outside a turn. Whitespace and NUL are refused anywhere
 * in the id, so "my tool" fails, as does an id of 257 characters.
 */
export function isUtilityId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_IDENTIFIER_LENGTH && !/[\s\0]/.test(value);
}

function parseUtility(value: unknown): VantleUtility {
  if (!isRecord(value)) throw refusal('Each utility in a turn must be an object.');
  return withoutAbsent({
    id: identifierOf(value.id, 'utility id'),
    kind: textOf(value.kind, 'utility kind', 200),
    name: textOf(value.name, 'utility name', 400),
    description: textOf(value.description, 'utility description', 8_192),
    docs: optionalText(value.docs, 'utility docs', 262_144),
    server: given(value.server, parseServer),
  });
}

function parseServer(value: unknown): VantleMcpServer {
  if (!isRecord(value)) throw refusal('An MCP server in a turn must be an object.');
  // Taking the entry from the known list, not the input, gives the result the narrow transport
  // type without a cast.
  const transport = MCP_TRANSPORTS.find((known) => known === value.transport);
  if (!transport) throw refusal('An MCP server in a turn needs a known transport.');
  return withoutAbsent({
    utilityId: identifierOf(value.utilityId, 'MCP server utilityId'),
    name: textOf(value.name, 'MCP server name', 400),
    transport,
    command: optionalText(value.command, 'MCP server command', MAX_PATH_LENGTH),
    args: given(value.args, (args) => textList(args, 'args', MAX_ARGUMENTS, MAX_VALUE_LENGTH)),
    url: optionalText(value.url, 'MCP server url', MAX_PATH_LENGTH),
    env: textMap(value.env, 'env', VARIABLE),
    headers: textMap(value.headers, 'headers', HEADER),
  });
}

/** Forwarded calls carry the turn's work in the clear, so they never leave the machine. */
function parseRelayUrl(value: unknown): string {
  const text = typeof value === 'string' && value.length <= 2_048 ? value : '';
  // URL.parse answers null for a malformed address instead of throwing, so the caller gets a 400
  // refusal and not a TypeError.
  const url = URL.parse(text);
  if (!url) throw refusal('A turn needs a valid relayUrl.');
  if (url.protocol !== 'http:' || !LOOPBACK_HOSTS.has(url.hostname))
    throw refusal('A turn relay must be a loopback http URL on this Vantle.');
  return text;
}

/**
 * An absent map and an empty one both come back as undefined, so later code has one case for
 * "nothing to set". Error messages leave out the offending name and value, since a value may be a
 * credential.
 */
function textMap(value: unknown, field: 'env' | 'headers', names: RegExp): Record<string, string> | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isRecord(value)) throw refusal(`An MCP server in a turn needs a plain ${field} object.`);
  const singular = field === 'env' ? 'env' : 'header';
  const entries = Object.entries(value).map(([name, text]): [string, string] => {
    if (!names.test(name)) throw refusal(`An MCP server in a turn has an invalid ${singular} name.`);
    return [name, textOf(text, `MCP server ${singular} value`, MAX_VALUE_LENGTH)];
  });
  return entries.length === 0 ? undefined : Object.fromEntries(entries);
}

function identifierOf(value: unknown, label: string): string {
  if (!isUtilityId(value)) throw refusal(`A turn needs a valid ${label}.`);
  return value;
}

/**
 * The limit counts UTF-16 units and is inclusive. Empty text passes, so fields that must not be
 * empty go through identifierOf instead.
 */
function textOf(value: unknown, label: string, maximum: number): string {
  if (typeof value !== 'string' || value.length > maximum || value.includes('\0'))
    throw refusal(`A turn's ${label} must be a text of at most ${maximum} characters.`);
  return value;
}

function optionalText(value: unknown, label: string, maximum: number): string | undefined {
  return given(value, (text) => textOf(text, label, maximum));
}

/**
 * The number of entries is checked before their content. One bad entry refuses the list; nothing
 * is skipped or shortened.
 */
function textList(value: unknown, label: string, maxEntries: number, maxLength: number): string[] {
  if (!Array.isArray(value) || value.length > maxEntries)
    throw refusal(`A turn's ${label} must be a list of at most ${maxEntries} texts.`);
  return value.map((entry) => textOf(entry, label, maxLength));
}

/** Checks the credentials that the machine is asked to keep for a utility. */
export function storedSecretOf(body: UnknownRecord): StoredSecret {
  if (!isUtilityId(body.utilityId)) throw refusal('A stored credential needs a valid utilityId.');
  // The env object is required even when it has no entries, whereas headers may be left out.
  if (body.env === undefined || body.env === null) throw refusal('A stored credential needs an env object.');
  return withoutAbsent({
    utilityId: body.utilityId,
    env: credentialMap(body.env, 'env'),
    headers: given(body.headers, (headers) => credentialMap(headers, 'headers')),
  });
}

/** The credentials of one utility. */
export interface StoredSecret {
  utilityId: string;
  env: Record<string, string>;
  headers?: Record<string, string>;
}

function credentialMap(value: unknown, field: string): Record<string, string> {
  if (!isRecord(value)) throw refusal(`A stored credential's ${field} must be an object.`);
  const entries = Object.entries(value);
  // Counts the entries of one map, so env and headers may hold 64 each.
  if (entries.length > 64) throw refusal(`A stored credential's ${field} carries at most 64 entries.`);
  return Object.fromEntries(
    entries.map(([name, text]) => {
      if (typeof text !== 'string' || name.includes('\0'))
        throw refusal(`A stored credential's ${field} must map names to text.`);
      return [name, text];
    }),
  );
}

/**
 * Builds the error without throwing it; the throw at each call site lets TypeScript narrow the
 * checked value afterwards.
 */
function refusal(message: string): VantleUtilityHttpError {
  return new VantleUtilityHttpError(400, message);
}
