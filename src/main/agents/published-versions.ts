import { fetchBounded } from '../base/fetch-bounded.ts';
import { isRecord } from '../../lib/validation.ts';
import { runHarnessCommand } from '../drivers/harness-runtime.ts';

const FETCH_TIMEOUT_MS = 15_000;
const MAX_ANSWER_BYTES = 4 * 1_048_576;

/** Where the newest published version of a program is told. */
export type UpdateSource =
  | { kind: 'npm'; package: string }
  /** A maker's installer script names the release it installs. */
  | { kind: 'installer'; url: string };

const npm = (name: string): UpdateSource => ({ kind: 'npm', package: name });

/** Zado Code publishes no list of its releases. */
export const UPDATE_SOURCES: Readonly<Record<string, UpdateSource>> = {
  opencode: npm('@opencode/cli'),
  codex: npm('@openai/codex'),
  'claude-code': npm('@anthropic-ai/claude-code'),
  pi: npm('@earendil-works/pi-coding-agent'),
  cline: npm('cline'),
  antigravity: { kind: 'installer', url: 'https://antigravity.google/cli/install.sh' },
};

/** By the name of the program that an added agent starts. */
export const ACP_UPDATE_SOURCES: Readonly<Record<string, UpdateSource>> = {
  gemini: npm('@google/gemini-cli'),
  opencode: npm('@opencode/cli'),
  cline: npm('cline'),
  'claude-agent-acp': npm('@agentclientprotocol/claude-agent-acp'),
};

export type FetchLatest = (source: UpdateSource) => Promise<string>;

/** The newest version as its source names it. */
export const fetchLatest: FetchLatest = async (source) => {
  if (source.kind === 'installer') {
    const { status, body } = await get(source.url);
    if (status !== 200) throw new Error(`installer script returned HTTP ${status}`);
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

/** The bare number in a line such as "codex-cli 0.44.0". */
export function extractHarnessVersion(text: string | undefined): string | undefined {
  return /\d+(?:\.\d+)+(?:-[0-9A-Za-z.-]+)?/.exec(text ?? '')?.[0] ?? /\d+/.exec(text ?? '')?.[0];
}

/** The user's own: companies keep mirrors. */
async function npmRegistry(): Promise<string> {
  const { stdout } = await runHarnessCommand('npm', ['config', 'get', 'registry'], { timeoutMs: FETCH_TIMEOUT_MS });
  return stdout.trim().replace(/\/+$/, '');
}

async function get(url: string): Promise<{ status: number; body: string }> {
  const { status, body } = await fetchBounded(url, { maxBytes: MAX_ANSWER_BYTES, timeoutMs: FETCH_TIMEOUT_MS });
  return { status, body: body.toString('utf8') };
}
