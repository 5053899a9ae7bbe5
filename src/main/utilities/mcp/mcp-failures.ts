/*
 * Turns raw connection errors into sentences that name the utility and say what the user can do.
 * `connectMcpServer` wraps startup failures with `mcpStartupFailure` and remote ones with
 * `mcpAuthorizationFailure`. Both keep the original error as `cause`, which is how
 * `mcpOAuthChallengeHeader` can still find the HTTP refusal in a wrapped error.
 * `explainRemoteFailure` returns text instead and judges by the status in the message.
 */
import { errorText } from '../../../lib/error-text.ts';
import type { McpUtilityConfig, UtilityCredential } from '../../../lib/types/utility.ts';
import { McpHttpError } from './remote-mcp-client.ts';

/** Sentences for a server that does not start, which name the utility and the way out. */

type Environment = Readonly<Record<string, string>>;

export interface McpUtilityOwner {
  name: string;
  credentials: readonly UtilityCredential[];
}

/**
 * The part of a connection request that the advice depends on; `connectMcpServer` passes its whole
 * request.
 */
interface RefusedRequest {
  config: McpUtilityConfig;
  authorization: string | null;
  owner?: McpUtilityOwner;
  authorizable?: boolean;
}

/**
 * Bounds the walk along `cause`, which would not end if errors referred to each other in a circle.
 */
const MAX_CAUSES = 5;

export function mcpStartupFailure(owner: McpUtilityOwner, environment: Environment, error: unknown): Error {
  // An empty value counts as unset, and credentials not marked `required` are listed too.
  const missing = variablesOf(owner.credentials).filter((name) => !environment[name]);
  const advice =
    missing.length === 0
      ? ''
      : `. Set its credential variable${missing.length > 1 ? 's' : ''} ${quoted(missing)} in Utilities`;
  return new Error(`Utility \`${owner.name}\` could not start: ${errorText(error)}${advice}`, { cause: error });
}

/** Only this form leads to an authorization server; a server that wants an API key sends a plain bearer challenge. */
export function namesProtectedResource(challenge: string | null | undefined): challenge is string {
  return /resource_metadata\s*=/i.test(challenge ?? '');
}

export function mcpOAuthChallengeHeader(error: unknown): string | null {
  let link = error;
  // The first HTTP error decides: if its challenge is not an OAuth one, the answer is null and
  // deeper causes are not looked at.
  for (let depth = 0; depth < MAX_CAUSES && link instanceof Error; depth++, link = link.cause)
    if (link instanceof McpHttpError) return namesProtectedResource(link.wwwAuthenticate) ? link.wwwAuthenticate : null;
  return null;
}

export function mcpAuthorizationFailure(request: RefusedRequest, error: unknown): Error {
  const failure = `Utility \`${request.owner?.name ?? 'MCP server'}\` could not be reached: ${errorText(error)}`;
  return new Error(mcpOAuthChallengeHeader(error) ? `${failure}. ${guidance(request)}` : failure, { cause: error });
}

function guidance({ config, authorization, authorizable }: RefusedRequest): string {
  // Only an explicit `false` counts; left out, the utility can be authorized. This comes first
  // because the advice below would send the user to settings that cannot help here.
  if (authorizable === false)
    return 'This server requires OAuth authorization, which only the harness that owns it can complete';
  if (!config.oauth?.enabled)
    return 'This server requires OAuth authorization; turn MCP authorization on for it in Utilities, or sign in from the card a turn offers when it needs this server';
  return authorization
    ? 'The server rejected the stored authorization; authorize it again in Utilities'
    : 'Its authorization has not been completed yet; authorize it in Utilities, or on the sign-in card a turn offers when it needs this server';
}

/** For the connection test: whether a refusal is owed to a missing credential or to a wrong one. */
export function explainRemoteFailure(
  error: unknown,
  config: McpUtilityConfig,
  credentials: readonly UtilityCredential[],
  environment: Environment,
): string {
  const message = errorText(error);
  // Matches 401 or 403 after a space or an opening bracket, as in `failed (401)`; other messages
  // are returned unchanged.
  if (config.transport === 'stdio' || !/[ (]40[13]/.test(message)) return message;
  // Having a value is what counts as sent here; the request's actual headers are not consulted.
  const sent = variablesOf(credentials).filter((name) => environment[name]);
  if (sent.length === 0)
    return `${message}. No stored credential reached this request: set the server's credential in Utilities and test again.`;
  const subject = sent.length > 1 ? `credentials ${quoted(sent)} were` : `credential ${quoted(sent)} was`;
  return `${message}. The stored ${subject} sent and the server rejected it, so the value itself is the likeliest cause.`;
}

function variablesOf(credentials: readonly UtilityCredential[]): string[] {
  // A credential without a variable yields an empty list, which `flatMap` drops.
  return credentials.flatMap(({ environmentVariable }) => environmentVariable ?? []);
}

function quoted(names: readonly string[]): string {
  return names.map((name) => `\`${name}\``).join(', ');
}
