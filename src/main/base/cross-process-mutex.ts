import { mkdirSync } from 'node:fs';
import { lstat, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { succeeds } from '../../lib/async/succeeds.ts';
import { errorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { generateId } from '../../lib/ids.ts';
import { isRecord } from '../../lib/validation.ts';
import { LOCKS_FOLDER } from './config-layout.ts';
import { getConfigRoot } from './config-root.ts';
import { type Log, Logger } from './logger.ts';
import { processExists } from './process-exists.ts';
import { renameOver } from './stored-files.ts';

export const CLAUDE_CREDENTIAL_LOCK_NAME = 'claude-credential-refresh';
export const GITHUB_CREDENTIAL_LOCK_NAME = 'github-credential-refresh';

/** No honest holder needs the lock this long. */
export const STALE_AFTER_MS = 90_000;
const POLL_INTERVAL_MS = 100;
const ACQUIRE_TIMEOUT_MS = 120_000;

interface AcquireOptions {
  /** The longest wait for one holder before it is overtaken. */
  timeoutMs?: number;
}

type ReleaseLock = () => Promise<void>;
type Attempt = { state: 'taken'; owner: string | undefined } | { state: 'held' } | { state: 'failed'; error: unknown };

/**
 * A lock between all processes on one configuration root: whoever puts its folder there holds it. A dead or hanging
 * holder is overtaken, so read the shared state again after acquiring and trust nothing read before.
 */
export class CrossProcessMutex {
  private readonly path: string;
  private readonly log: Log;

  constructor(name: string, root: string = getConfigRoot(), log: Log = Logger) {
    this.path = join(root, LOCKS_FOLDER, name);
    this.log = log;
    try {
      mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 });
    } catch {
      // The first attempt to acquire creates it or says why it can't.
    }
  }

  /** Never rejects. The lock is not re-entrant. */
  async acquire({ timeoutMs = ACQUIRE_TIMEOUT_MS }: AcquireOptions = {}): Promise<ReleaseLock> {
    let deadline = Date.now() + timeoutMs;
    let failure: unknown;
    let holder: string | undefined;
    for (;;) {
      const attempt = await this.tryCreate();
      if (attempt.state === 'taken') return this.releaseOf(attempt.owner);
      if (attempt.state === 'failed' && failure === undefined) {
        failure = attempt.error;
        this.log.error('Cross-process lock could not be created', { path: this.path, error: errorText(failure) });
      }
      const owner = await this.readOwner(this.path);
      // Where many wait, the lock goes from hand to hand, and nobody holds it for long.
      if (owner !== undefined && owner !== holder) deadline = Date.now() + timeoutMs;
      holder = owner ?? holder;
      // Nobody else gets it then either, and what it is wanted for says so at once.
      const isDiskFull = attempt.state === 'failed' && errorCode(attempt.error) === 'ENOSPC';
      if (isStale(owner)) {
        await this.remove(owner);
      } else if (Date.now() < deadline && !isDiskFull) {
        await sleep(POLL_INTERVAL_MS);
      } else if (attempt.state === 'failed') {
        this.log.error('Going on without a cross-process lock', { path: this.path });
        return async () => undefined;
      } else {
        this.log.info('Cross-process lock timed out; overtaking a held lock', {
          path: this.path,
          elapsedMs: timeoutMs,
        });
        await this.remove(owner);
        // Should another waiter be quicker now, it gets its fair time.
        deadline = Date.now() + timeoutMs;
      }
    }
  }

  /** The lock comes with its owner in one step, so that a process that dies here holds up nobody. */
  private async tryCreate(): Promise<Attempt> {
    const made = `${this.path}.${generateId()}`;
    try {
      // A rename would take the place of an empty folder.
      if (await succeeds(lstat(this.path))) return { state: 'held' };
      await mkdir(made, { recursive: true, mode: 0o700 });
      const owner = JSON.stringify({ pid: process.pid, startedAt: Date.now() });
      const signed = await succeeds(writeFile(join(made, 'owner.json'), owner, { mode: 0o600 }));
      // A full disk still holds a folder, and maybe the beginning of the file.
      const signature = signed ? owner : await this.readOwner(made);
      await rename(made, this.path);
      return { state: 'taken', owner: signature };
    } catch (error) {
      await rm(made, { recursive: true, force: true }).catch(() => undefined);
      return ['EEXIST', 'ENOTEMPTY'].includes(errorCode(error) ?? '') ? { state: 'held' } : { state: 'failed', error };
    }
  }

  private releaseOf(owner: string | undefined): ReleaseLock {
    let released = false;
    return async () => {
      if (released) return;
      released = true;
      // After an overtaking the lock is someone else's.
      if ((await this.readOwner(this.path)) === owner) await this.remove(owner);
    };
  }

  /** The text of `owner.json`; undefined where the disk was full, and for a moment while an earlier version writes it. */
  private async readOwner(folder: string): Promise<string | undefined> {
    return readFile(join(folder, 'owner.json'), 'utf8').catch(() => undefined);
  }

  /** Removes the lock that was judged in one step, not one that somebody else took in the meantime. */
  private async remove(judged: string | undefined): Promise<void> {
    const aside = `${this.path}.${generateId()}`;
    try {
      if (!(await lstat(this.path)).isDirectory()) return;
      await renameOver(this.path, aside);
      if ((await this.readOwner(aside)) !== judged) {
        await rename(aside, this.path);
        return;
      }
    } catch {
      // Somebody else was quicker.
    }
    await rm(aside, { recursive: true, force: true }).catch(() => undefined);
  }
}

function isStale(ownerText: string | undefined): boolean {
  if (ownerText === undefined) return false;
  try {
    const owner: unknown = JSON.parse(ownerText);
    if (!isRecord(owner) || typeof owner['pid'] !== 'number' || typeof owner['startedAt'] !== 'number') return false;
    return !processExists(owner['pid']) || Date.now() - owner['startedAt'] > STALE_AFTER_MS;
  } catch {
    return false;
  }
}
