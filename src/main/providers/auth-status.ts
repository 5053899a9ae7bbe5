/*
 * Tells which accounts a harness is signed in to, and can take a single provider out of Cline's
 * settings. A status comes by one of two routes: the parse functions judge text that a command
 * printed, once terminal control characters are stripped, while the readers for Cline, Muse and Pi
 * look into JSON files under the home folder or in Linux. Both routes end in the same shape, a
 * state with a list of accounts. Command output that fits no rule becomes 'unknown' or 'error'
 * with a detail instead of passing for signed out.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { isReroruvCustomProviderId } from '../../lib/providers/custom-provider-id.ts';
import { onErrorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { removeJsonMember } from '../../lib/formats/json-edit.ts';
import { parseRecord } from '../../lib/formats/parse-json.ts';
import type { HarnessAuthEntry, HarnessAuthStatus } from '../../lib/types/harness.ts';
import { isRecord } from '../../lib/validation.ts';
import type { UnknownRecord } from '../../lib/validation.ts';
import { pathIsAccessible } from '../base/stored-files.ts';
import { antigravityModelSlugs, holdAntigravitySelfUpdate } from '../drivers/antigravity/antigravity-update-hold.ts';
import { readHarnessHomeFile, runHarnessCommand, writeHarnessHomeFile } from '../drivers/harness-runtime.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { replaceFile } from '../base/replace-file.ts';

type Environment = Record<string, string | undefined>;

/**
 * Relative to the home folder, because the same path is used for the Linux home and for the local
 * one.
 */
const CLINE_SETTINGS = '.cline/data/settings/providers.json';
/**
 * One shared object that several functions return as it is, so callers must treat it and its list
 * as read-only.
 */
const SIGNED_OUT: HarnessAuthStatus = { state: 'unauthenticated', accounts: [] };
/** What asking a harness for its user may take. */
export const STATUS_LIMITS = { timeoutMs: 12_000, maxOutputBytes: 1_048_576 };

/** The form in which ids of providers are compared. */
export function accountId(text: string): string {
  // Each run of other characters becomes one hyphen, so stripping a single hyphen at either end is
  // enough: "Foo.Bar (Beta)" turns into "foo-bar-beta-" and then "foo-bar-beta". Letters and
  // digits of any script stay.
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .replace(/^-|-$/g, '');
}

/**
 * Expects a JSON object. The account is always filed under 'anthropic', whichever cloud serves the
 * models; only the label and the id derived from it follow apiProvider.
 */
export function parseClaudeStatus(output: string, succeeded: boolean): HarnessAuthStatus {
  const status = parseRecord(stripVTControlCharacters(output));
  if (!status) return unrecognised('Claude Code did not report a recognizable authentication status.', succeeded);
  // Only the boolean true counts, so an object without this field reads as signed out, not as
  // unrecognised.
  if (status.loggedIn !== true) return SIGNED_OUT;
  // Claude Code's own word for the maker itself, beside the clouds that also offer its models.
  const label = status.apiProvider === 'firstParty' ? 'Anthropic' : (text(status.apiProvider) ?? 'Anthropic');
  return signedIn([
    { id: accountId(label), providerId: 'anthropic', label, ...method(status.authMethod), active: true },
  ]);
}

/**
 * Reads plain sentences, not JSON. "Logged in using an API key - abc" gives the method "an API
 * key": the capture stops before a hyphen with spaces around it, which keeps the rest out of the
 * status.
 */
export function parseCodexStatus(output: string, succeeded: boolean): HarnessAuthStatus {
  const answer = stripVTControlCharacters(output).trim();
  // Must come before the search for a method, since "Not logged in to X" also contains "logged in"
  // followed by a word and would pass for a sign-in.
  if (/not logged in|logged out|no authentication/i.test(answer)) return SIGNED_OUT;
  // Part of the key may stand behind it.
  const way =
    /logged in(?:\s*using)?\s+(\S.*?)(?:\s+-\s.*)?$/im.exec(answer)?.[1] ??
    /^(API key) configured\b/im.exec(answer)?.[1];
  if (way === undefined) return unrecognised('Codex did not report a recognizable login status.', succeeded);
  return signedIn([{ id: 'openai', providerId: 'openai', label: 'OpenAI', method: way.trim(), active: true }]);
}

/**
 * The rows supply the accounts, but the printed total decides the state. A row "● Foo Bar oauth"
 * gives the id "foo-bar", the label "Foo Bar" and the method "oauth"; rows that end in another
 * word are not listed, yet the total may still count them.
 */
export function parseOpenCodeStatus(output: string, succeeded: boolean): HarnessAuthStatus {
  const answer = stripVTControlCharacters(output);
  const accounts = [...answer.matchAll(/^.*●\s+(.+?)\s+(api|oauth)\s*$/gim)].map(
    ([, label = '', way = '']): HarnessAuthEntry => {
      const id = accountId(label);
      return { id, providerId: id, label: label.trim(), method: way.toLowerCase() };
    },
  );
  const count = /(\d+)\s+credentials?\b/i.exec(answer)?.[1];
  // Rows that were found are kept even when the total is missing, though the state then stays
  // 'unknown' or 'error'.
  if (count === undefined)
    return { ...unrecognised('OpenCode did not report a recognizable credential status.', succeeded), accounts };
  return { state: Number(count) > 0 ? 'authenticated' : 'unauthenticated', accounts };
}

/** Antigravity has no status command, but lists its models only to whom it knows. */
export function parseAntigravityStatus(output: string, succeeded: boolean): HarnessAuthStatus {
  const answer = stripVTControlCharacters(output).trim();
  // Looked for first, so that a request to sign in is reported as signed out even when the command
  // failed.
  if (/please sign in|sign in to view|authentication required/i.test(answer)) return SIGNED_OUT;
  // A list of models is the only proof of a sign-in here, so text without one proves nothing
  // either way.
  if (antigravityModelSlugs(answer).length === 0)
    return unrecognised('Antigravity did not report a recognizable authentication status.', succeeded);
  return signedIn([{ id: 'google', providerId: 'google', label: 'Google', active: true }]);
}

/** Asked outside any project. A refusal counts by its first line, whatever was printed before it. */
export async function readAntigravityStatus(environment: Environment = {}): Promise<HarnessAuthStatus> {
  try {
    // The given environment is spread last and wins over the variables of this process.
    const env = await buildProcessEnvironmentAsync({ base: { ...process.env, ...environment } });
    // Has to finish before the command starts, and works on the same environment that the command
    // gets.
    await holdAntigravitySelfUpdate(env);
    const { stdout, stderr } = await runHarnessCommand('agy', ['models'], { env, ...STATUS_LIMITS });
    // stderr is consulted only when stdout is blank.
    return parseAntigravityStatus(stdout.trim() || stderr, true);
  } catch (error) {
    // Failures of the preparation land here as well as those of the command. The error's text goes
    // through the same parser: a request to sign in still means signed out, and text that fits
    // nothing becomes 'error'. The caller therefore gets a status, not a rejection.
    return parseAntigravityStatus(errorText(error), false);
  }
}

/** Cline has no status command: every configured provider counts. */
export async function readClineStatus(projectPath?: string, home = homedir()): Promise<HarnessAuthStatus> {
  // A missing or unreadable file yields no settings, hence no accounts, and is reported as signed
  // out.
  const settings = await readHomeObject('cline', CLINE_SETTINGS, home, projectPath);
  return fromAccounts(
    members(settings?.providers).map(([providerId, provider]) => ({
      id: accountId(providerId),
      providerId,
      label: providerId,
      ...method(provider.tokenSource),
      active: providerId === settings?.lastUsedProvider,
    })),
  );
}

/** Takes one provider out of Cline's settings and leaves the rest of the file as it is. */
export async function removeClineCredential(providerId: string, home = homedir()): Promise<void> {
  const path = join(home, CLINE_SETTINGS);
  // Three answers are told apart below: a string is the file in Linux, undefined means that the
  // local file applies, and null that the file could not be read.
  const inLinux = await readHarnessHomeFile('cline', CLINE_SETTINGS);
  // Null has to stop here, because the ?? in the next step would otherwise turn to the local file
  // and edit that one instead.
  if (inLinux === null) throw new Error('Cline credentials could not be read. Disconnect was not performed.');
  const json = inLinux ?? (await readFile(path, 'utf8').catch(onErrorCode('ENOENT', undefined)));
  if (json === undefined) return;
  const settings = parseRecord(json);
  if (!settings) throw new Error('Cline credentials have an invalid format. Disconnect was not performed.');
  const { providers, lastUsedProvider } = settings;
  if (providers !== undefined && !isRecord(providers))
    throw new Error('Cline providers have an invalid format. Disconnect was not performed.');
  // Nothing is written when the provider is not there. Object.hasOwn keeps inherited names such as
  // "constructor" from counting as providers.
  if (!providers || !Object.hasOwn(providers, providerId)) return;
  // The edit works on the file's text rather than on the parsed object, which serves only for the
  // checks above.
  const rest = removeJsonMember(json, ['providers', providerId]);
  // The pointer to the last used provider goes too when it names the removed one; otherwise it
  // would point to nothing.
  const changed = lastUsedProvider === providerId ? removeJsonMember(rest, ['lastUsedProvider']) : rest;
  // The change goes back to the place that the text was read from.
  if (inLinux === undefined) return replaceFile(path, changed);
  if (!(await writeHarnessHomeFile('cline', CLINE_SETTINGS, changed)))
    throw new Error('Cline credential runtime changed. Retry disconnect.');
}

/** False when a harness's credential file is there but cannot be understood: it may hold a sign-in that its status does not show. */
export async function credentialsAreReadable(harnessId: string, environment: Environment): Promise<boolean> {
  // Only Pi and Muse have a file to check here; for other harnesses the answer is true. An empty
  // variable counts as unset, because || is used and not ??.
  const path =
    harnessId === 'pi'
      ? join(environment.PI_CODING_AGENT_DIR || join(homedir(), '.pi/agent'), 'auth.json')
      : harnessId === 'muse'
        ? join(environment.XDG_CONFIG_HOME || join(homedir(), '.config'), 'muse/auth.json')
        : undefined;
  if (path === undefined) return true;
  const exists = await pathIsAccessible(path);
  // A file that does not exist hides nothing, so it counts as readable.
  return !exists || (await readObject(path)) !== undefined;
}

export async function readMuseStatus(
  projectPath?: string,
  environment: Environment = {},
  home = homedir(),
): Promise<HarnessAuthStatus> {
  // A variable that is present in the given environment wins even when it is empty or undefined. A
  // caller can thereby mask the key of this process.
  const key = 'META_API_KEY' in environment ? environment.META_API_KEY : process.env.META_API_KEY;
  // With a key in the environment the stored file is not consulted at all.
  if (key) return signedIn([{ id: 'meta', providerId: 'meta', label: 'Meta', method: 'api-key', active: true }]);
  const folder = environment.XDG_CONFIG_HOME;
  const store = await (folder
    ? readObject(join(folder, 'muse/auth.json'))
    : readHomeObject('muse', '.config/muse/auth.json', home, projectPath));
  const accounts = members(store?.providers).map(([providerId, provider]): HarnessAuthEntry => {
    // An entry is active only with a non-empty token or key. Others are still listed, but do not
    // make the state 'authenticated'.
    const active = Boolean(text(provider.access_token) ?? text(provider.api_key));
    const way = text(provider.mechanism) ?? text(provider.obtained_via) ?? (active ? 'oauth' : undefined);
    return {
      id: accountId(providerId),
      providerId,
      label: text(provider.user_full_name) ?? providerId,
      ...method(way),
      active,
    };
  });
  return { state: accounts.some((account) => account.active) ? 'authenticated' : 'unauthenticated', accounts };
}

export async function readPiStatus(
  projectPath?: string,
  environment: Environment = {},
  home = homedir(),
): Promise<HarnessAuthStatus> {
  const folder = environment.PI_CODING_AGENT_DIR || process.env.PI_CODING_AGENT_DIR;
  // Both files are read at once; the order of the names must match the order of the destructured
  // results.
  const [models, store] = await Promise.all(
    ['models.json', 'auth.json'].map((name) =>
      folder ? readObject(join(folder, name)) : readHomeObject('pi', `.pi/agent/${name}`, home, projectPath),
    ),
  );
  // The providers that the app adds keep their keys with their records.
  const isOwn = ([id]: [string, UnknownRecord]) => !isReroruvCustomProviderId(id);
  // Used twice: to let a provider of models.json through without a key of its own, and to add the
  // providers that only auth.json knows.
  const credentials = new Map(members(store).filter(isOwn));
  const accounts = new Map<string, HarnessAuthEntry>();
  for (const [providerId, provider] of members(models?.providers).filter(isOwn)) {
    // An entry with the key "none" is skipped unless auth.json has the same id; one with any other
    // non-empty key is listed right away.
    const key = text(provider.apiKey);
    // A local server needs no key and says so.
    if ((!key || key === 'none') && !credentials.has(providerId)) continue;
    accounts.set(providerId, { id: accountId(providerId), providerId, label: providerId, active: true });
  }
  for (const [providerId, credential] of credentials) {
    // A provider in both files appears once, in the form that models.json gave it.
    if (accounts.has(providerId)) continue;
    const way = credential.type === 'oauth' ? 'oauth' : undefined;
    accounts.set(providerId, {
      id: accountId(providerId),
      providerId,
      label: providerId,
      ...method(way),
      active: true,
    });
  }
  if (accounts.size > 0) return signedIn([...accounts.values()]);
  // One understood file is enough to say signed out. Only when neither could be read or parsed is
  // the state 'unknown'.
  return (models ?? store) ? SIGNED_OUT : { state: 'unknown', accounts: [] };
}

function signedIn(accounts: HarnessAuthEntry[]): HarnessAuthStatus {
  return { state: 'authenticated', accounts };
}

function fromAccounts(accounts: HarnessAuthEntry[]): HarnessAuthStatus {
  return accounts.length > 0 ? signedIn(accounts) : SIGNED_OUT;
}

/**
 * `succeeded` tells whether the command itself ran through: odd output of a good run is 'unknown',
 * that of a failed one 'error'.
 */
function unrecognised(detail: string, succeeded: boolean): HarnessAuthStatus {
  return { state: succeeded ? 'unknown' : 'error', accounts: [], detail };
}

/**
 * Made for spreading: without a usable value the property is left out altogether instead of being
 * set to undefined.
 */
function method(value: unknown): { method?: string } {
  const way = text(value);
  return way === undefined ? {} : { method: way };
}

/**
 * Treats an empty string like a missing value, so that the ?? chains of the callers move on to
 * their next choice.
 */
function text(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** The members of an object that are objects themselves, in file order. */
function members(value: unknown): [string, UnknownRecord][] {
  return isRecord(value)
    ? Object.entries(value).filter((entry): entry is [string, UnknownRecord] => isRecord(entry[1]))
    : [];
}

/** A harness that Windows runs in its Linux keeps its files there; a project's own Linux comes first. */
async function readHomeObject(
  command: string,
  relativePath: string,
  home: string,
  projectPath?: string,
): Promise<UnknownRecord | undefined> {
  // Only undefined leads to the local file. Null means that the Linux file gave nothing, and is
  // parsed as empty text so that local accounts are not shown in its place.
  const inLinux = await readHarnessHomeFile(command, relativePath, projectPath);
  return inLinux === undefined ? readObject(join(home, relativePath)) : parseRecord(inLinux ?? '');
}

/** The harness's own file; one that is missing or damaged holds nothing to report. */
async function readObject(path: string): Promise<UnknownRecord | undefined> {
  // Any failure to read, a refused permission included, ends up as empty text here and does not
  // reach the caller.
  return parseRecord(await readFile(path, 'utf8').catch(() => ''));
}
