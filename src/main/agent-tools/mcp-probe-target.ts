/*
 * Turns an unknown value into a typed probe target or throws. `kind` is read first, because it
 * decides which fields may be present and which validator handles them. Each nested object then
 * goes through the same steps: it must be a record, unknown fields are refused, and a new object
 * is built from the checked fields. Nothing here touches the registry, the vault or a file, so
 * whether the named utility or server exists is settled later by the probe.
 */
import { SECRET_ENVIRONMENT_VARIABLE_PATTERN } from '../../lib/secrets/secret-names.ts';
import { MCP_FILE_FORMATS, type McpCapabilitySource } from '../../lib/types/tools/capability.ts';
import { MCP_TRANSPORTS, type McpProbeTarget, type McpUtilityConfig } from '../../lib/types/utility.ts';
import {
  assertEnum,
  assertRecord,
  given,
  rejectUnknownFields,
  validateBoundedString,
  validateStringList,
} from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { parseMcpOAuthConfig } from '../utilities/registry/utility-config.ts';
import { MAX_CREDENTIAL_LENGTH, validateUtilityId } from './utility-input.ts';

/**
 * Longest path, command, URL, environment value or header value, counted in string length. Exactly
 * 4,096 still passes.
 */
const FIELD_LIMIT = 4_096;
const ENTRY_LIMIT = 200;
const MAX_PROBE_CREDENTIALS = 50;

/**
 * Keyed by the same three kinds that `validateMcpProbeTarget` accepts. A new kind needs an entry
 * here, a place in that list and a branch of its own, since whatever is not `registry` or `native`
 * is treated as a draft.
 */
const TARGET_FIELDS = {
  registry: ['kind', 'utilityId'],
  native: ['kind', 'source'],
  draft: ['kind', 'config', 'baseUtilityId', 'credentials'],
};

/** A test starts a process or opens a connection, so it admits no field outside its lists. */
export function validateMcpProbeTarget(value: unknown): McpProbeTarget {
  const target = assertRecord(value, 'MCP test target');
  const kind = assertEnum(target.kind, ['registry', 'native', 'draft'], 'MCP test target kind');
  rejectUnknownFields(target, TARGET_FIELDS[kind], 'MCP test target');
  if (kind === 'registry') return { kind, utilityId: validateUtilityId(target.utilityId) };
  if (kind === 'native') return { kind, source: validateNativeMcpSource(target.source) };
  // `baseUtilityId` and `credentials` are optional: a draft that was never saved has no base to
  // take stored credentials from.
  return withoutAbsent({
    kind,
    config: validateMcpConnectionConfig(target.config),
    baseUtilityId: given(target.baseUtilityId, validateUtilityId),
    credentials: given(target.credentials, validateProbeCredentials),
  });
}

function validateNativeMcpSource(value: unknown): McpCapabilitySource {
  const source = assertRecord(value, 'MCP capability source');
  // `skill` is accepted by the enum check so that it can be refused with a message of its own,
  // while an unknown kind fails in `assertEnum`.
  if (assertEnum(source.kind, ['mcp', 'skill'], 'Capability kind') === 'skill')
    throw new TypeError('Only an MCP server can be tested');
  rejectUnknownFields(source, ['kind', 'configPath', 'format', 'serverName'], 'MCP source');
  // This looks for a NUL character in strings alone. A value of another type falls through to the
  // bounded string check below.
  if (typeof source.configPath === 'string' && source.configPath.includes('\0'))
    throw new TypeError('MCP config path is invalid');
  return {
    kind: 'mcp',
    configPath: validateBoundedString(source.configPath, 'MCP config path', 1, FIELD_LIMIT),
    format: assertEnum(source.format, MCP_FILE_FORMATS, 'MCP config format'),
    serverName: validateBoundedString(source.serverName, 'MCP server name', 1, 256),
  };
}

/**
 * Fields are checked one at a time and `transport` is the one that must be there. Whether it fits
 * the given `command` or `url` is not decided here.
 */
export function validateMcpConnectionConfig(value: unknown): McpUtilityConfig {
  const label = 'MCP connection config';
  const config = assertRecord(value, label);
  rejectUnknownFields(config, ['transport', 'command', 'args', 'url', 'environment', 'headers', 'oauth'], label);
  return withoutAbsent({
    transport: assertEnum(config.transport, MCP_TRANSPORTS, 'MCP transport'),
    command: given(config.command, (command) => validateBoundedString(command, 'MCP command', 1, FIELD_LIMIT)),
    args: given(config.args, (args) => validateStringList(args, 'MCP argument')),
    url: given(config.url, (url) => validateBoundedString(url, 'MCP URL', 1, FIELD_LIMIT)),
    environment: given(config.environment, (variables) => validateStringRecord(variables, 'MCP environment')),
    headers: given(config.headers, (headers) => validateStringRecord(headers, 'MCP header')),
    oauth: given(config.oauth, parseMcpOAuthConfig),
  });
}

/**
 * Error labels carry the position of an entry and not its secret, so entry 0 fails as `MCP test
 * credential 0 value is invalid`. Duplicate variables are not merged here; `connectionRequest`
 * puts them into a map, where the last filled one wins.
 */
function validateProbeCredentials(value: unknown): { environmentVariable: string; value: string }[] {
  if (!Array.isArray(value) || value.length > MAX_PROBE_CREDENTIALS)
    throw new TypeError(`MCP test credentials must be an array of at most ${MAX_PROBE_CREDENTIALS} entries`);
  return value.map((entry: unknown, index) => {
    const label = `MCP test credential ${index}`;
    const credential = assertRecord(entry, label);
    rejectUnknownFields(credential, ['environmentVariable', 'value'], label);
    const environmentVariable = validateBoundedString(credential.environmentVariable, `${label} variable`, 1, 160);
    if (!SECRET_ENVIRONMENT_VARIABLE_PATTERN.test(environmentVariable))
      throw new TypeError(`${label} variable is invalid`);
    const secret = credential.value;
    // An empty value passes on purpose of the draft form: `connectionRequest` skips it and uses
    // the stored credential for that variable, if the base utility has one.
    if (typeof secret !== 'string' || secret.length > MAX_CREDENTIAL_LENGTH || secret.includes('\0'))
      throw new TypeError(`${label} value is invalid`);
    return { environmentVariable, value: secret };
  });
}

/**
 * `label` is singular and gets its `s` here, so `MCP header` yields `MCP headers must contain at
 * most 200 entries`.
 */
function validateStringRecord(value: unknown, label: string): Record<string, string> {
  const entries = Object.entries(assertRecord(value, `${label}s`));
  if (entries.length > ENTRY_LIMIT) throw new TypeError(`${label}s must contain at most ${ENTRY_LIMIT} entries`);
  return Object.fromEntries(
    entries.map(([name, text]) => {
      // Trimming serves the emptiness test alone. A name with spaces around it is kept as it was
      // given.
      if (name.trim() === '' || name.length > 256 || name.includes('\0'))
        throw new TypeError(`${label} name is invalid`);
      if (typeof text !== 'string' || text.length > FIELD_LIMIT) throw new TypeError(`${label} value is invalid`);
      return [name, text];
    }),
  );
}
