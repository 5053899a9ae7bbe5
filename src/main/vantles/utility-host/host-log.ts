/*
 * Gives the host's error output a size-bounded file. Each chunk passes through one append routine
 * that makes the folder, learns the file's size once, starts the file over when the limit would be
 * passed, and then appends. A stream hands over its next chunk only after done is called, so the
 * shared size needs no lock.
 */
import { appendFile, mkdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Writable } from 'node:stream';
import { Logger } from '../../base/logger.ts';
import { utilityHostFolder } from './host-state.ts';

export const VANTLE_UTILITY_HOST_LOG_LIMIT_BYTES = 1_048_576;
const RESET_LINE = `[This Vantle utility host log passed ${VANTLE_UTILITY_HOST_LOG_LIMIT_BYTES} bytes and was reset here.]\n`;

/** Takes what the host says of its errors. Its own failures end the log, never the writer. */
export function openVantleUtilityHostLog(home: string): Writable {
  const folder = utilityHostFolder(home);
  const path = join(folder, 'host.log');
  let size: number | undefined;
  let isBroken = false;
  const append = async (chunk: Buffer): Promise<void> => {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    size ??= await stat(path).then(
      (entry) => entry.size,
      () => 0,
    );
    if (size + chunk.length > VANTLE_UTILITY_HOST_LOG_LIMIT_BYTES) {
      await writeFile(path, RESET_LINE, { mode: 0o600 });
      // The line is plain ASCII, so its string length equals its bytes on disk.
      size = RESET_LINE.length;
    }
    await appendFile(path, chunk, { mode: 0o600 });
    size += chunk.length;
  };
  return new Writable({
    write(chunk: Buffer, _encoding, done) {
      // After one failure, later chunks are dropped but still acknowledged.
      if (isBroken) return done();
      append(chunk)
        .catch((error: unknown) => {
          isBroken = true;
          Logger.error('Could not write the Vantle utility host log:', error);
        })
        .finally(() => done());
    },
  });
}
