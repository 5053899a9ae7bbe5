import { createHash } from 'node:crypto';
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { mkdir, readlink, rename, rm, symlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { APP_SLUG } from '../../lib/brand.ts';
import type { ShellOptions } from '../index.ts';
import { BrowserChoice } from './browser-program.ts';

type Program = Pick<ShellOptions, 'browser' | 'preferredBrowser'>;

/** The script of the package that stands for the confined browser is short. */
const MAX_SCRIPT_BYTES = 10_000;

/**
 * Makes the folder of a profile. Ubuntu's Chromium is confined and may not write to hidden folders of the home, in one of
 * which it lies; there it moves to where the browser may write, and leaves a link.
 */
export async function placeProfile(
  profile: string,
  program: Program,
  { home, searchPath }: { readonly home: string; readonly searchPath: string | undefined },
): Promise<void> {
  const placed = await readlink(profile).catch(() => undefined);
  // It goes with the browser when that is removed.
  await mkdir(placed ?? profile, { recursive: true, mode: 0o700 });
  if (placed !== undefined || !isConfined(program, searchPath)) return;
  const name = `${basename(profile)}-${createHash('sha256').update(profile).digest('hex').slice(0, 8)}`;
  const open = join(home, 'snap/chromium/common', APP_SLUG, name);
  // What lies there belongs to data that were deleted.
  await rm(open, { recursive: true, force: true });
  await mkdir(dirname(open), { recursive: true, mode: 0o700 });
  // The browser itself says best what keeps it from its profile.
  if (await succeeds(rename(profile, open))) await symlink(open, profile);
}

function isConfined(options: Program, searchPath: string | undefined): boolean {
  try {
    const { program } = new BrowserChoice(options, searchPath);
    if (realpathSync(program) === '/usr/bin/snap' || program.startsWith('/snap/')) return true;
    return statSync(program).size < MAX_SCRIPT_BYTES && readFileSync(program, 'utf8').includes('/snap/bin/chromium');
  } catch {
    return false;
  }
}
