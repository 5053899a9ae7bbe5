/*
 * Looks up the newest published version of a harness or an added agent. An UpdateSource says where
 * to ask: GitHub releases, an installer script or the npm registry. fetchLatest picks the request
 * by its kind and throws when the answer is not HTTP 200 or names no version. latestHarnessVersion
 * finds the source for a harness id and turns such errors into a result with a message for the
 * user.
 */
import { APP_NAME } from '../../lib/brand.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import { isRecord } from '../../lib/validation.ts';
import { agentRecord } from '../drivers/agent-records.ts';
import { runHarnessCommand } from '../drivers/harness-runtime.ts';
import type { UpdateSource } from '../drivers/installation.ts';
import { type Log, Logger } from '../base/logger.ts';
import { npmPackageOf } from './install-channels.ts';

/**
 * An empty variable falls back to the public address too, which `??` would not do.
 */
const GITHUB_API = process.env['RERORUV_GITHUB_API_URL'] || 'https://api.github.com';
const FETCH_TIMEOUT_MS = 15_000;
const MAX_ANSWER_BYTES = 4 * 1_048_576;

/** Of a harness's own record, or else of its package at npm. */
export function updateSourceOf(harnessId: string): UpdateSource | undefined {
  const source = agentRecord(harnessId)?.update?.source;
  const npmPackage = npmPackageOf(harnessId);
  // A source in the harness's record wins over the npm package; with neither there is nothing to
  // ask.
  return source ?? (npmPackage === undefined ? undefined : npm(npmPackage));
}

/**
 * ACP_UPDATE_SOURCES calls this while the module loads, so it must be defined above that table.
 */
const npm = (name: string): UpdateSource => ({ kind: 'npm', package: name });

/** By the name of the program that an added agent starts. */
export const ACP_UPDATE_SOURCES: Readonly<Record<string, UpdateSource>> = {
  gemini: npm('@google/gemini-cli'),
  opencode: npm('@opencode/cli'),
  cline: npm('cline'),
  'claude-agent-acp': npm('@agentclientprotocol/claude-agent-acp'),
  goose: { kind: 'github', repo: 'block/goose' },
};

export type FetchLatest = (source: UpdateSource) => Promise<string>;

/** The newest version as its source names it. */
export const fetchLatest: FetchLatest = async (source) => {
  if (source.kind === 'github') return latestGitHubRelease(source.repo);
  if (source.kind === 'installer') {
    const { status, body } = await get(source.url);
    if (status !== 200) throw new Error(`installer script returned HTTP ${status}`);
    // The first assignment counts: `VERSION="v1.4.2"` gives `1.4.2`. At least three numeric parts
    // are needed.
    const version = /\bversion\s*=\s*["']?v?(\d+\.\d+\.\d+[\w.-]*)/i.exec(body)?.[1];
    if (version === undefined) throw new Error('installer script did not name a release');
    return version;
  }
  const { status, body } = await get(`${await npmRegistry()}/${encodeURIComponent(source.package)}/latest`);
  if (status !== 200) throw new Error(`npm registry returned HTTP ${status}`);
  const manifest: unknown = JSON.parse(body);
  if (!isRecord(manifest) || typeof manifest['version'] !== 'string')
    throw new Error('npm registry did not report a version');
  return manifest['version'];
};

async function latestGitHubRelease(repo: string): Promise<string> {
  // GitHub's API refuses requests without a User-Agent.
  const headers = { Accept: 'application/vnd.github+json', 'User-Agent': APP_NAME };
  const { status, body } = await get(`${GITHUB_API}/repos/${repo}/releases/latest`, headers);
  if (status !== 200) throw new Error(`GitHub releases returned HTTP ${status}`);
  const release: unknown = JSON.parse(body);
  if (!isRecord(release) || typeof release['tag_name'] !== 'string')
    throw new Error('GitHub releases did not report a tag');
  // The tag `v1.2.3` becomes `1.2.3`, the form in which npm reports versions.
  return release['tag_name'].replace(/^v/, '');
}

/** For a harness on another machine, which no detection row here describes. */
export async function latestHarnessVersion(
  harnessId: string,
  log: Log = Logger,
): Promise<{ ok: true; version: string } | { ok: false; detail: string }> {
  const source = updateSourceOf(harnessId);
  if (!source) return { ok: false, detail: 'No update source is configured for this harness.' };
  try {
    const version = await fetchLatest(source);
    // A version without any digit is passed on as its source wrote it.
    return { ok: true, version: extractHarnessVersion(version) ?? version };
  } catch (error) {
    log.dev(`[harness-update] ${harnessId} lookup failed:`, error);
    return { ok: false, detail: 'The latest version could not be checked. Are you online?' };
  }
}

/** The bare number in a line such as "codex-cli 0.44.0". */
export function extractHarnessVersion(text: string | undefined): string | undefined {
  // A dotted number goes first, so "agent2 1.3.0-beta.1" gives `1.3.0-beta.1` and not `2`. Only
  // without one does a plain number count: "build 57" gives `57`.
  return /\d+(?:\.\d+)+(?:-[0-9A-Za-z.-]+)?/.exec(text ?? '')?.[0] ?? /\d+/.exec(text ?? '')?.[0];
}

/** The user's own: companies keep mirrors. */
export async function npmRegistry(): Promise<string> {
  const { stdout } = await runHarnessCommand('npm', ['config', 'get', 'registry'], { timeoutMs: FETCH_TIMEOUT_MS });
  // npm usually prints the address with a closing slash, which would double up when fetchLatest
  // appends the package path.
  return stdout.trim().replace(/\/+$/, '');
}

async function get(url: string, headers?: Record<string, string>): Promise<{ status: number; body: string }> {
  const { status, body } = await fetchBounded(url, {
    maxBytes: MAX_ANSWER_BYTES,
    timeoutMs: FETCH_TIMEOUT_MS,
    headers,
  });
  return { status, body: body.toString('utf8') };
}
