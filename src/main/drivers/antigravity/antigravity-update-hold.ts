import { mkdir, utimes, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { type Log, Logger } from '../../base/logger.ts';
import { resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { isFolder } from '../../base/stored-files.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** The models that `agy models` lists, in both forms it is known to print. */
export function antigravityModelSlugs(output: string): string[] {
  return output.split(/\r?\n/).flatMap((line) => {
    const [candidate = ''] = line.trim().split('\t');
    const slug = candidate.trim();
    return /^[A-Za-z0-9][A-Za-z0-9.-]*$/.test(slug) && !/^error/i.test(slug) ? [slug] : [];
  });
}

/** Below the home: its sign-in, its conversations and their traces. */
export const ANTIGRAVITY_PROFILE = '.gemini/antigravity-cli';

/** A managed account has a home of its own. */
export function antigravityHome({ HOME, USERPROFILE }: Environment): string {
  return HOME || USERPROFILE || homedir();
}

export function antigravityAutoUpdateStampPath(environment: Environment): string {
  return join(antigravityHome(environment), ANTIGRAVITY_PROFILE, 'last_check.timestamp');
}

/**
 * Antigravity replaces its own program a second after it starts, unless it has just looked for news. To be called before
 * each start, so that it changes only when somebody asks for that. Never fails.
 */
export async function holdAntigravitySelfUpdate(
  environment: Readonly<Record<string, string>>,
  log: Log = Logger,
): Promise<void> {
  try {
    const stamp = antigravityAutoUpdateStampPath(environment);
    const profile = dirname(stamp);
    if (!(await isFolder(profile)) && (await resolveExecutablePathAsync('agy', environment)) === undefined) return;
    await mkdir(profile, { recursive: true });
    await writeFile(stamp, '', { flag: 'a' });
    await utimes(stamp, new Date(), new Date());
  } catch (error) {
    log.dev('Antigravity self-update hold could not be refreshed:', error);
  }
}
