/*
 * Turns untrusted config values into the typed config of each utility kind, or throws a
 * `TypeError` that names the field. The entry point checks the whole raw record for inline
 * secrets, then hands it to the parser of its kind, which copies field by field and leaves the
 * basic checks to the helpers in `utility-fields.ts`. OAuth values follow a stricter path: a field
 * that is not on the list is an error there instead of being dropped. The parsers hold no state
 * and return new objects.
 */
import {
  type KindAndConfig,
  MCP_TRANSPORTS,
  type McpOAuthAuthorizeRequest,
  type McpOAuthConfig,
  type McpUtilityConfig,
  type SkillUtilityConfig,
  type UtilityKind,
  WEB_PROVIDERS,
  type WebUtilityConfig,
} from '../../../lib/types/utility.ts';
import {
  assertEnum,
  assertRecord,
  given,
  requireTimestamp,
  type UnknownRecord,
  validateStringList,
} from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import {
  boundedString,
  identifier,
  optionalText,
  optionalUrl,
  rejectInlineSecrets,
  stringRecord,
} from './utility-fields.ts';

/**
 * The keys serve twice: they are allowed field names through `OAUTH_FIELDS`, and they limit what
 * `oauthText` accepts. A text field added here must also be copied in `parseMcpOAuthConfig`, or it
 * would be accepted and then lost.
 */
const OAUTH_TEXT_LIMITS = { issuer: 2_000, clientId: 512, scope: 4_000, resource: 2_000 };
const OAUTH_FIELDS = ['enabled', 'confidentialClient', 'expiresAt', 'authorizedAt', ...Object.keys(OAUTH_TEXT_LIMITS)];

/** Keys that the kind does not name are dropped. */
export function parseConfig(kind: UtilityKind, value: unknown): KindAndConfig {
  const config = assertRecord(value, 'Utility config');
  // Runs on the raw record, before unknown keys are dropped, so a secret under a key that the kind
  // does not know is still refused instead of vanishing silently.
  rejectInlineSecrets(config);
  switch (kind) {
    case 'mcp':
      return { kind, config: mcpConfig(config) };
    case 'skill':
      return { kind, config: skillConfig(config) };
    case 'web_search':
    case 'web_fetch':
      return { kind, config: webConfig(config) };
    case 'computer_use':
      return {
        kind,
        config: withoutAbsent({
          backend: boundedString(config.backend, 'Computer-use backend', 1, 120),
          endpoint: optionalUrl(config.endpoint, 'Computer-use endpoint'),
        }),
      };
    case 'provider':
      return {
        kind,
        config: withoutAbsent({
          providerId: identifier(config.providerId, 'Provider ID'),
          endpoint: optionalUrl(config.endpoint, 'Provider endpoint'),
          defaultModel: optionalText(config.defaultModel, 'Provider default model', 256),
        }),
      };
    case 'image_descriptor':
      // The three keys are always present as strings. A blank `"  "` is trimmed, becomes undefined
      // and ends as `''`, which is the value that `isBlankImageDescriptorConfig` tests for.
      return {
        kind,
        config: {
          harnessId: optionalText(config.harnessId, 'Image descriptor harness', 256) ?? '',
          providerId: optionalText(config.providerId, 'Image descriptor provider', 256) ?? '',
          modelId: optionalText(config.modelId, 'Image descriptor model', 256) ?? '',
        },
      };
  }
}

function mcpConfig(config: UnknownRecord): McpUtilityConfig {
  // An exact match, without trimming or a change of case.
  const transport = MCP_TRANSPORTS.find((known) => known === config.transport);
  if (!transport) throw new TypeError('MCP transport is invalid');
  const command = optionalText(config.command, 'MCP command', 500);
  // Parsed for every transport, so a malformed URL fails a stdio config too, although stdio does
  // not require one.
  const url = optionalUrl(config.url, 'MCP URL');
  // A blank command has already become undefined here, so it counts as missing.
  if (transport === 'stdio' && !command) throw new TypeError('stdio MCP utilities require a command');
  if (transport !== 'stdio' && !url) throw new TypeError(`${transport} MCP utilities require a URL`);
  return withoutAbsent({
    transport,
    command,
    args: given(config.args, (args) => validateStringList(args, 'MCP arguments')),
    url,
    environment: given(config.environment, (variables) => stringRecord(variables, 'MCP environment')),
    headers: given(config.headers, (headers) => stringRecord(headers, 'MCP headers')),
    oauth: given(config.oauth, parseMcpOAuthConfig),
  });
}

function skillConfig(config: UnknownRecord): SkillUtilityConfig {
  return withoutAbsent({
    instructions: boundedString(config.instructions, 'Skill instructions', 1, 200_000),
    supportingFiles: given(config.supportingFiles, relativePathArray),
  });
}

function relativePathArray(value: unknown): string[] {
  const paths = validateStringList(value, 'Skill supporting files');
  // Both kinds of slash separate segments on every platform: `docs\..\key.txt` yields the segment
  // `..` and is refused, while `notes..md` passes because no whole segment is `..`.
  const outside = paths.find((path) => /^[/\\]/.test(path) || path.split(/[/\\]+/).includes('..'));
  if (outside !== undefined)
    throw new TypeError(`Skill supporting file must be a relative config-root path: ${outside}`);
  return paths;
}

function webConfig(config: UnknownRecord): WebUtilityConfig {
  const label = 'Web utility provider';
  // A blank provider turns into undefined before the enum check, so it is treated as not chosen
  // and not as an unknown name.
  return withoutAbsent({
    provider: given(optionalText(config.provider, label, 120), (name) => assertEnum(name, WEB_PROVIDERS, label)),
    endpoint: optionalUrl(config.endpoint, 'Web utility endpoint'),
    headers: given(config.headers, (headers) => stringRecord(headers, 'Web utility headers')),
  });
}

export function parseMcpOAuthConfig(value: unknown): McpOAuthConfig {
  // `clientSecret` is not among the allowed fields, so a config that carries one fails here.
  const oauth = onlyFields(value, OAUTH_FIELDS, 'MCP OAuth config');
  // The default applies to undefined only: `{}` gives `enabled: true`, while `enabled: null` is
  // refused as no boolean.
  const { enabled = true, confidentialClient } = oauth;
  if (typeof enabled !== 'boolean') throw new TypeError('MCP OAuth enabled must be a boolean');
  if (confidentialClient !== undefined && typeof confidentialClient !== 'boolean')
    throw new TypeError('MCP OAuth client type must be a boolean');
  return withoutAbsent({
    enabled,
    issuer: oauthText(oauth, 'issuer'),
    clientId: oauthText(oauth, 'clientId'),
    confidentialClient,
    scope: oauthText(oauth, 'scope'),
    resource: oauthText(oauth, 'resource'),
    expiresAt: given(oauth.expiresAt, (time) => requireTimestamp(time, 'MCP OAuth expiresAt')),
    authorizedAt: given(oauth.authorizedAt, (time) => requireTimestamp(time, 'MCP OAuth authorizedAt')),
  });
}

/** The only way by which a client secret reaches the main process. */
export function parseMcpOAuthAuthorizeRequest(value: unknown): McpOAuthAuthorizeRequest {
  // A missing request counts as an empty one. A blank secret becomes undefined, whereas a blank
  // `clientId` or `scope` is an error, since `oauthText` wants at least one character.
  const request = onlyFields(value ?? {}, ['clientId', 'clientSecret', 'scope'], 'MCP OAuth authorize');
  return withoutAbsent({
    clientId: oauthText(request, 'clientId'),
    clientSecret: optionalText(request.clientSecret, 'MCP OAuth client secret', 16_384),
    scope: oauthText(request, 'scope'),
  });
}

function onlyFields(value: unknown, allowed: readonly string[], label: string): UnknownRecord {
  // Gives back the same record once no foreign key is found; the values in it are still unchecked.
  const record = assertRecord(value, label);
  const unknown = Object.keys(record).find((key) => !allowed.includes(key));
  if (unknown !== undefined) throw new TypeError(`${label} field "${unknown}" is not supported`);
  return record;
}

function oauthText(record: UnknownRecord, key: keyof typeof OAUTH_TEXT_LIMITS): string | undefined {
  return given(record[key], (text) => boundedString(text, `MCP OAuth ${key}`, 1, OAUTH_TEXT_LIMITS[key]));
}
