import { constants, lstatSync, readdirSync, readlinkSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { MAX_TABLE_BYTES } from './process-table.ts';
import { runProgram } from './run-program.ts';

const PROBE_TIMEOUT_MS = 5_000;

/**
 * Those of these files that a running program has open to write. It goes on in the file that it has opened: were another one put
 * in its place, all that the program writes from then on would be lost. Windows lets nobody do that.
 */
export async function openForWriting(
  paths: ReadonlySet<string>,
  platform: NodeJS.Platform = process.platform,
): Promise<ReadonlySet<string>> {
  if (paths.size === 0) return paths;
  const found =
    platform === 'linux' ? await writtenByProcesses(paths) : platform === 'darwin' ? await writtenByList() : [];
  return paths.intersection(new Set(found));
}

/** Gives such a file other content, and leaves it the same file. */
export async function overwrite(path: string, content: Uint8Array): Promise<void> {
  await using file = await open(path, constants.O_WRONLY | (constants.O_NOFOLLOW ?? 0));
  await file.writeFile(content);
  await file.truncate(content.length);
}

async function writtenByProcesses(paths: ReadonlySet<string>): Promise<string[]> {
  const found: string[] = [];
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    // There may be hundreds.
    await nextTurn();
    const folder = `/proc/${pid}/fd`;
    for (const number of unlessGone(() => readdirSync(folder)) ?? []) {
      const link = `${folder}/${number}`;
      const path = unlessGone(() => readlinkSync(link));
      // The rights of the link are those with which the file was opened.
      if (path !== undefined && paths.has(path) && (unlessGone(() => lstatSync(link))?.mode ?? 0) & 0o200)
        found.push(path);
    }
  }
  return found;
}

/** A process may end at any moment, and those of others are closed to this user. */
function unlessGone<T>(look: () => T): T | undefined {
  try {
    return look();
  } catch {
    return undefined;
  }
}

async function writtenByList(): Promise<string[]> {
  const { stdout } = await runProgram('lsof', ['-nPw', '-u', String(process.getuid?.()), '-F', 'an'], {
    timeoutMs: PROBE_TIMEOUT_MS,
    maxBytes: MAX_TABLE_BYTES,
  });
  let isWritten = false;
  return stdout
    .toString('utf8')
    .split('\n')
    .flatMap((line) => {
      if (line.startsWith('a')) isWritten = /[wu]/.test(line.slice(1));
      return line.startsWith('n') && isWritten ? [line.slice(1)] : [];
    });
}
