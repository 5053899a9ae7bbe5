import { rename, rm, writeFile } from 'node:fs/promises';
import { Logger } from '../../base/logger.ts';
import { runFfmpeg } from '../run-ffmpeg.ts';

/**
 * Joins the pieces of a recording into the first one's file. When that fails, the first piece stays as it is and the
 * others where they are.
 */
export async function mergeCaptureSegments(segments: readonly string[]): Promise<boolean> {
  const [first, ...later] = segments;
  if (first === undefined || later.length === 0) return true;
  const list = `${first}.segments.txt`;
  const merged = `${first}.merged`;
  try {
    await writeFile(list, segments.map((path) => `file ${quoted(path)}\n`).join(''), { mode: 0o600 });
    await runFfmpeg(
      // prettier-ignore
      ['-f', 'concat', '-safe', '0', '-i', list, '-c:a', 'pcm_f32le', '-ar', '16000', '-ac', '1', '-f', 'caf', merged],
    );
    await rename(merged, first);
    for (const path of later) await rm(path, { force: true });
    Logger.info('Native speech capture merged its continuation segments', { segments: segments.length });
    return true;
  } catch (error) {
    Logger.error('Native speech capture could not merge its segments', error);
    return false;
  } finally {
    await rm(list, { force: true }).catch(() => undefined);
    await rm(merged, { force: true }).catch(() => undefined);
  }
}

/** As ffmpeg's lists quote a path. */
function quoted(path: string): string {
  return `'${path.replaceAll("'", String.raw`'\''`)}'`;
}
