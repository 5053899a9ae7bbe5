import { constants, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { lsofPath } from './lsof-path.ts';
import { MAX_TABLE_BYTES } from './process-table.ts';
import { runProgram } from './run-program.ts';

const PROBE_TIMEOUT_MS = 5_000;

/**
 * Those of these files that a running program has open to write. It goes on in the file that it has opened: were another one put
 * in its place, all that the program writes from then on would be lost. Windows lets nobody do that. Only a file to which it
 * surely does no more than append (`true`) may get other content meanwhile: any other program goes on where it was, in the middle
 * of that content or behind a gap.
 */
export async function openForWriting(
  paths: ReadonlySet<string>,
  platform: NodeJS.Platform = process.platform,
): Promise<ReadonlyMap<string, boolean>> {
  if (paths.size === 0) return new Map();
  if (platform === 'linux') return writtenByProcesses(paths);
  const found = platform === 'darwin' ? await writtenByList() : [];
  return new Map(found.filter((path) => paths.has(path)).map((path) => [path, false]));
}

/** Gives a file to which programs append other content, and leaves it the same file. */
export async function overwrite(path: string, content: Uint8Array): Promise<void> {
  await using file = await open(path, constants.O_WRONLY | (constants.O_NOFOLLOW ?? 0));
  await file.writeFile(content);
  await file.truncate(content.length);
}

async function writtenByProcesses(paths: ReadonlySet<string>): Promise<ReadonlyMap<string, boolean>> {
  const found = new Map<string, boolean>();
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    // There may be hundreds.
    await nextTurn();
    const folder = `/proc/${pid}`;
    for (const number of unlessGone(() => readdirSync(`${folder}/fd`)) ?? []) {
      const path = unlessGone(() => readlinkSync(`${folder}/fd/${number}`));
      if (path === undefined || !paths.has(path)) continue;
      const info = unlessGone(() => readFileSync(`${folder}/fdinfo/${number}`, 'utf8')) ?? '';
      const flags = Number.parseInt(/^flags:\s*(\d+)/m.exec(info)?.[1] ?? '0', 8);
      if (flags & (constants.O_WRONLY | constants.O_RDWR))
        found.set(path, (flags & constants.O_APPEND) !== 0 && found.get(path) !== false);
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
      return line.startsWith('n') && isWritten ? [lsofPath(line.slice(1))] : [];
    });
}
