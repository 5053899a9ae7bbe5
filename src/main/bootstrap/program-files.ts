import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isRecord } from '../../lib/validation.ts';

/** The folder that holds `package.json`, `out` and `resources`, whether this runs from source or as a bundle. */
export function findProgramRoot(): string {
  const here = dirname(fileURLToPath(import.meta.url));
  return import.meta.url.endsWith('.ts') ? join(here, '../../..') : join(here, '../..');
}

export function readVersion(programRoot: string): string {
  const manifest: unknown = JSON.parse(readFileSync(join(programRoot, 'package.json'), 'utf8'));
  return isRecord(manifest) ? String(manifest.version) : '0.0.0';
}
