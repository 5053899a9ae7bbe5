import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Installs the computer-use driver for a home; answers its path. Its engine is the real one. */
export async function installComputerUseDriver(home: string): Promise<string> {
  const folder = join(home, '.local/bin');
  const path = join(folder, 'cua-driver');
  const program = join(import.meta.dirname, 'cua-driver-program.ts');
  if (!existsSync(folder)) await mkdir(folder, { recursive: true });
  await writeFile(path, `#!/bin/sh\nexec '${process.execPath}' '${program}' "$@"\n`, { mode: 0o755 });
  return path;
}
