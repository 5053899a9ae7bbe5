import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { onErrorCode } from '../../../../lib/error-code.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { Logger } from '../../../base/logger.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { detectOpenCodeInstallation } from '../installations.ts';
import { LEAN_AGENTS } from './lean-agents.ts';

const CONFIG_FILE = '.config/opencode/opencode.json';
const BACKUP_NAME = '.opencode.json.tdl-agents-backup';
/** Says of one version of OpenCode that it leaves denied tools out of its requests. Written by hand or by a probe. */
const DENY_COMPLIANCE_RECORD = '.config/hollowmere/reroruv/opencode-deny-compliance.json';
const MERGE_OVERRIDE_ENV = 'TDL_OPCODE_MERGE_AGENTS_UNVERIFIED';

export interface MergeResult {
  applied: string[];
  /** The file holds something else under these names. */
  skipped: string[];
  /** Why the whole file was left alone. */
  warning?: string;
  backupPath?: string;
}

/** Adds the lean agents that the user's own configuration lacks, and changes nothing else in it. */
export async function mergeLeanAgentsGlobalConfig(configPath = join(homedir(), CONFIG_FILE)): Promise<MergeResult> {
  const before = await readFile(configPath).catch(onErrorCode('ENOENT', undefined));
  const config = before?.toString().trim() ? parseJson(before.toString()) : {};
  const refuse = (reason: string): MergeResult => ({
    applied: [],
    skipped: [],
    warning: `Cannot merge lean agents: ${configPath} ${reason}`,
  });
  if (config === undefined) return refuse('is not plain JSON. Add the "agent" entries manually.');
  if (!isRecord(config)) return refuse('is not a JSON object.');
  const { agent: present = {} } = config;
  if (!isRecord(present)) return refuse('has an "agent" field that is not an object.');

  const missing = LEAN_AGENTS.filter(({ name }) => present[name] === undefined);
  const others = LEAN_AGENTS.filter((each) => !missing.includes(each) && !isDeepStrictEqual(present[each.name], each));
  const result = { applied: missing.map(({ name }) => name), skipped: others.map(({ name }) => name) };
  if (missing.length === 0) return result;

  const backupPath = join(dirname(configPath), BACKUP_NAME);
  await mkdir(dirname(configPath), { recursive: true });
  // The file may hold keys.
  if (before) await writeFile(backupPath, before, { flag: 'wx', mode: 0o600 }).catch(onErrorCode('EEXIST', undefined));
  else await rm(backupPath, { force: true }).catch(() => undefined);
  const agent = { ...present, ...Object.fromEntries(missing.map((each) => [each.name, each])) };
  await replaceFile(configPath, `${JSON.stringify({ ...config, agent }, null, 2)}\n`, { mode: 0o600 });
  return { ...result, ...(before && { backupPath }) };
}

/** At the start of the app; only for a version of OpenCode that gains by it. Never fails. */
export async function syncOpenCodeLeanAgents(): Promise<void> {
  try {
    const isOverridden = process.env[MERGE_OVERRIDE_ENV] === '1';
    if (!isOverridden && !(await isProvenCompliant())) return;
    const { applied, warning, backupPath } = await mergeLeanAgentsGlobalConfig();
    if (warning) Logger.dev('opencode lean-agent merge skipped', { warning });
    if (applied.length === 0) return;
    Logger.info('Merged Reroruv lean agents into the opencode global config', {
      applied,
      backedUp: backupPath !== undefined,
      complianceGate: isOverridden ? 'overridden' : 'proven',
    });
  } catch (error) {
    Logger.dev('opencode lean-agent merge failed (non-fatal; agents are optional lightweight helpers):', error);
  }
}

async function isProvenCompliant(): Promise<boolean> {
  const record = parseJson(await readFile(join(homedir(), DENY_COMPLIANCE_RECORD), 'utf8').catch(() => ''));
  // Without a record no version would pass, so no program is started to learn it.
  if (!isRecord(record)) return false;
  const version = (await detectOpenCodeInstallation())?.version;
  const recorded = version !== undefined && record['opencodeVersion'] === version ? record['compliant'] : null;
  if (recorded === true) return true;
  Logger.dev(
    version === undefined
      ? 'opencode lean-agent merge skipped: the installed harness version could not be detected (see the preceding version-detection attempt log)'
      : 'opencode lean-agent merge skipped: installed harness is not proven deny-compliant',
    {
      opencodeVersion: version ?? 'unknown',
      versionResolved: version !== undefined,
      recorded,
      gated: true,
      overrideEnv: MERGE_OVERRIDE_ENV,
    },
  );
  return false;
}
