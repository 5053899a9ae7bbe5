import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Puts a program into the folder that acts as the llama.cpp server, also in the process table; answers its path. */
export async function writeLlamaServer(folder: string): Promise<string> {
  const path = join(folder, 'llama-server');
  const program = join(import.meta.dirname, 'stand-in-llama-server.ts');
  await writeFile(path, `#!/bin/sh\nexec '${process.execPath}' '--title=${path}' '${program}' "$@"\n`, { mode: 0o755 });
  return path;
}
