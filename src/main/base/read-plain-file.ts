import { constants } from 'node:fs';
import { open } from 'node:fs/promises';

/** The content of a file that somebody else named. A pipe would wait for its writer, and soon everything that reads files with it. */
export async function readPlainFile(path: string): Promise<Buffer> {
  await using file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  if (!(await file.stat()).isFile()) throw new Error(`This is no ordinary file: ${path}`);
  return await file.readFile();
}

export async function readPlainText(path: string): Promise<string> {
  return String(await readPlainFile(path));
}
