import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { errorText } from '../../lib/error-text.ts';
import { editJsonc, type KeyPath, parseJsonc, validatedJsoncText } from '../../lib/formats/jsonc.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import { replaceFile } from '../base/replace-file.ts';
import { readTextFile } from '../base/stored-files.ts';

// Configuration files that belong to the user and to a harness: JSON with comments, changed only where needed.

/** Held from read to write, so that a repair never undoes an edit. */
const FILE_TURNS = new KeyedQueue();
/** The files hold keys. */
const OWNER_ONLY = 0o600;

/** Empty when the file is missing. */
export async function readJsoncText(path: string): Promise<string> {
  return (await readTextFile(path)) ?? '';
}

/** The top-level object, empty when there is none. Misplaced commas are mended in the file; other damage rejects. */
export function readJsoncObject(path: string): Promise<UnknownRecord> {
  return FILE_TURNS.run(path, async () => objectOf(await readMended(path)));
}

export function tryReadJsoncObject(path: string): Promise<UnknownRecord | undefined> {
  return readJsoncObject(path).catch(() => undefined);
}

/** Sets one value, or removes it when it is undefined. */
export function updateJsonc(path: string, keyPath: KeyPath, value?: unknown): Promise<void> {
  return changeJsonc(path, (text) => editJsonc(text, keyPath, value));
}

/**
 * Reads strictly, and writes the text that `change` answers if it differs. Other work on the file waits meanwhile, so
 * `change` must not read or write it through this module.
 */
export function changeJsonc(
  path: string,
  change: (text: string, object: UnknownRecord) => string | Promise<string>,
): Promise<void> {
  return FILE_TURNS.run(path, async () => {
    const text = await readMended(path);
    const changed = await change(text, objectOf(text));
    if (changed !== text) await write(path, changed);
  });
}

async function write(path: string, text: string): Promise<void> {
  const valid = validatedJsoncText(text);
  if (valid === undefined) throw new Error(`Refusing to write invalid JSONC to: ${path}`);
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, valid.endsWith('\n') ? valid : `${valid}\n`, { mode: OWNER_ONLY });
}

async function readMended(path: string): Promise<string> {
  const text = await readJsoncText(path);
  return parseJsonc(text) ? text : repairJsoncFile(path, text);
}

async function repairJsoncFile(path: string, damaged: string): Promise<string> {
  const mended = validatedJsoncText(damaged);
  if (mended === undefined) {
    const error = new Error(`The file "${path}" is no valid JSON. Correct it and try again.`);
    Logger.error('Native provider config could not be auto-repaired; leaving it untouched', {
      path,
      error: errorText(error),
    });
    throw error;
  }
  const backupPath = `${path}.broken-${new Date().toISOString().replace(/[:.]/g, '-')}`;
  await writeFile(backupPath, damaged, { mode: OWNER_ONLY });
  await write(path, mended);
  Logger.info('Native provider config was corrupt and has been auto-repaired', { path, backupPath });
  return mended;
}

function objectOf(text: string): UnknownRecord {
  const value = parseJsonc(text)?.value;
  return isRecord(value) ? value : {};
}
