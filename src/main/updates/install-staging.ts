/*
 * Clears out directories that abandoned installs left in the temp and cache folders. A table of
 * rules, chosen by platform, gives a directory, a least age, a name test and sometimes an
 * ownership test. Each rule's directory is streamed, and an entry is removed only after passing
 * every test of its rule. One result object travels through the sweeps in turn, so its list of
 * removed paths doubles as the removal budget they share. File errors are logged and swallowed
 * close to where they occur, so one bad entry or folder doesn't stop the rest.
 */
import { createHash } from 'node:crypto';
import type { Dirent } from 'node:fs';
import { opendir, readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { APP_NAME } from '../../lib/brand.ts';
import { Logger } from '../base/logger.ts';

export interface StagingContext {
  platform: NodeJS.Platform;
  tmpDir: string;
  cacheHome: string;
  updaterCacheDir: string | null;
  /** Of the app on macOS. */
  bundleId: string | null;
  /** In lower case. */
  appName: string;
}

interface StagingRule {
  /** For the log. */
  label: string;
  directory: string;
  /** A younger entry may belong to an installer at work. */
  minAgeMs: number;
  matches(name: string): boolean;
  /** For names that other programs use as well. */
  ownedBy?(entry: string): Promise<boolean>;
}

export interface SweepResult {
  removed: string[];
  pendingDropped: boolean;
  /** How many searches ended early. */
  deferred: number;
}

const HOUR_MS = 3_600_000;
const MOUNT_POINT_MIN_AGE_MS = HOUR_MS;
const MAX_SWEEP_CANDIDATES = 2_000;
const MAX_SWEEP_REMOVALS = 50;
const NSIS_PLUGIN_DIR = /^ns[A-Za-z0-9]{3,8}\.tmp$/;
const OWNER_MARKER = 'reroruv-update-owner';
const LEGACY_SCRIPT = 'close-windows-app.ps1';
const MAX_LEGACY_SCRIPT_BYTES = 65_536;
/** Of scripts that installers without an owner marker left behind; there has been none so far. */
const LEGACY_WINDOWS_HELPER_HASHES: ReadonlySet<string> = new Set();

/** Where installers of this system leave things when an install is given up, and which of them are ours. */
export function stagingRules({ platform, tmpDir, cacheHome, bundleId, appName }: StagingContext): StagingRule[] {
  // Without a bundle id macOS falls through to the empty list; a prefix built from it would read
  // `null.ShipIt.`.
  if (platform === 'darwin' && bundleId !== null)
    return [
      {
        label: 'ShipIt staging copy',
        directory: tmpDir,
        minAgeMs: 0,
        matches: (name) => name.startsWith(`${bundleId}.ShipIt.`),
      },
      {
        label: 'ShipIt update cache',
        directory: join(cacheHome, `${bundleId}.ShipIt`),
        minAgeMs: 0,
        matches: (name) => name.startsWith('update.'),
      },
    ];
  if (platform === 'win32')
    return [
      {
        label: 'NSIS plugin directory',
        directory: tmpDir,
        minAgeMs: 24 * HOUR_MS,
        matches: (name) => NSIS_PLUGIN_DIR.test(name),
        ownedBy: ownsNsisPluginDir,
      },
    ];
  if (platform === 'linux')
    return [
      {
        label: 'AppImage mount point',
        directory: tmpDir,
        minAgeMs: MOUNT_POINT_MIN_AGE_MS,
        // At most six characters of the name count: `reroruv` looks for `.mount_reroru`.
        matches: (name) => name.startsWith(`.mount_${appName.slice(0, 6)}`),
      },
    ];
  return [];
}

/** Every installer of this kind uses such folders, so only a mark inside proves that one is the app's. */
export async function ownsNsisPluginDir(
  entry: string,
  legacyHashes: ReadonlySet<string> = LEGACY_WINDOWS_HELPER_HASHES,
): Promise<boolean> {
  try {
    const marker = join(entry, OWNER_MARKER);
    // The size is compared before the read, so a big file of this name is never loaded. The match
    // is exact: a trailing newline already makes it fail.
    if ((await stat(marker)).size !== Buffer.byteLength(APP_NAME)) return false;
    return (await readFile(marker, 'utf8')) === APP_NAME;
  } catch {
    // Reached when the marker is absent or unreadable. A marker with other content has already
    // answered false, without a look at the script.
    return await holdsLegacyScript(entry, legacyHashes);
  }
}

async function holdsLegacyScript(entry: string, hashes: ReadonlySet<string>): Promise<boolean> {
  try {
    const script = join(entry, LEGACY_SCRIPT);
    if ((await stat(script)).size > MAX_LEGACY_SCRIPT_BYTES) return false;
    // Line endings are unified first, so the known hashes must be taken from text with bare `\n`,
    // as lower-case hex.
    const text = (await readFile(script, 'utf8')).replaceAll('\r\n', '\n');
    return hashes.has(createHash('sha256').update(text).digest('hex'));
  } catch {
    return false;
  }
}

/** Removes what given-up installs left behind; the downloaded update too when that is asked for. Never fails. */
export async function purgeAbandonedInstallStaging(
  context: StagingContext,
  { now = Date.now(), dropPendingPayload = false }: { now?: number; dropPendingPayload?: boolean } = {},
): Promise<SweepResult> {
  const result: SweepResult = { removed: [], pendingDropped: false, deferred: 0 };
  // One after another, because the limit of 50 removals spans all rules: if the first removes 30,
  // 20 remain for the second.
  for (const rule of stagingRules(context)) await sweep(rule, now, result);
  if (dropPendingPayload && context.updaterCacheDir !== null)
    result.pendingDropped = await dropPending(join(context.updaterCacheDir, 'pending'));
  Logger.dev(`Updater: removed ${result.removed.length} abandoned install staging entries`, result.removed);
  if (result.deferred > 0) Logger.dev(`Updater: staging sweep left ${result.deferred} candidates for the next pass`);
  return result;
}

async function sweep(rule: StagingRule, now: number, result: SweepResult): Promise<void> {
  if (result.removed.length >= MAX_SWEEP_REMOVALS) {
    result.deferred += 1;
    return;
  }
  let looked = 0;
  try {
    for await (const entry of await opendir(rule.directory)) {
      looked += 1;
      // Entries that don't match count as well. A folder of exactly 2,000 is searched to its end;
      // the 2,001st entry ends the search and counts as one deferral.
      if (looked > MAX_SWEEP_CANDIDATES || result.removed.length >= MAX_SWEEP_REMOVALS) {
        result.deferred += 1;
        return;
      }
      await sweepEntry(rule, entry, now, result);
    }
  } catch (error) {
    Logger.dev(`Updater: staging sweep skipped ${rule.label}`, error);
  }
}

async function sweepEntry(rule: StagingRule, entry: Dirent, now: number, { removed }: SweepResult): Promise<void> {
  // A symbolic link is no directory here, so it is left alone whatever its name.
  if (!entry.isDirectory() || !rule.matches(entry.name)) return;
  const path = join(rule.directory, entry.name);
  try {
    // Age comes from the last modification: under a 24-hour limit a folder changed 23 hours ago
    // stays. The ownership test follows because it has to read files.
    if (now - (await stat(path)).mtimeMs < rule.minAgeMs) return;
    if (rule.ownedBy && !(await rule.ownedBy(path))) return;
    // Without `force` a folder that has vanished meanwhile throws, and so isn't listed as removed.
    await rm(path, { recursive: true });
    removed.push(path);
  } catch (error) {
    Logger.dev(`Updater: could not remove staging ${path}`, error);
  }
}

async function dropPending(folder: string): Promise<boolean> {
  try {
    // A missing or unreadable folder counts as empty, which reports that nothing was dropped.
    const entries = await readdir(folder).catch(() => []);
    if (entries.length === 0) return false;
    await rm(folder, { recursive: true });
    Logger.dev(`Updater: dropped ${entries.length} staged update files from ${folder}`);
    return true;
  } catch (error) {
    Logger.dev(`Updater: could not clear ${folder}`, error);
    return false;
  }
}
