import { createHash } from 'node:crypto';
import { cp, mkdir, mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { Utility } from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import { recordOf } from '../../../lib/wire-readers.ts';
import { readText, SKILL_FILE } from '../../capabilities/skill-folders.ts';
import { MARKET_MARKER_FILE, type SkillContext } from './skill-context.ts';

/** The hash of each file, by its path in the folder. */
type FileHashes = Readonly<Record<string, unknown>>;

const hashOf = (content: string | Buffer): string => createHash('sha256').update(content).digest('hex');

/** Names the publisher in a copy, with its files as they are now. */
export async function markCopy(copy: string, publisher: { source: string; skillId: string }): Promise<FileHashes> {
  const files = await hashesOf(copy);
  await writeFile(join(copy, MARKET_MARKER_FILE), JSON.stringify({ ...publisher, files }));
  return files;
}

/** Whether the person changed what was installed, or has files of their own that `next` would write over. */
export async function isEditedCopy(copy: string, next: FileHashes = {}): Promise<boolean> {
  const marker = parseJson((await readText(join(copy, MARKET_MARKER_FILE))) ?? '');
  const installed: FileHashes = (isRecord(marker) && recordOf(marker, 'files')) || {};
  const paths = [...new Set([...Object.keys(installed), ...Object.keys(next)])];
  const now = await hashesOf(copy, paths);
  return paths.some((path) => now[path] !== installed[path] && now[path] !== next[path]);
}

/** Of what a managed skill tells agents, or of how a server is started. A sign-in changes nothing of that. */
export function managedHash({ description, config }: Pick<Utility, 'description' | 'config'>): string {
  return hashOf(JSON.stringify([description, { ...config, oauth: undefined }]));
}

/** Answers where what the person wrote is kept from now on. */
export async function keepAside(
  { storage }: Pick<SkillContext, 'storage'>,
  name: string,
  what: { copy: string } | { text: string; file?: string },
): Promise<string> {
  const root = storage.resolve('skills/replaced');
  await mkdir(root, { recursive: true });
  const kept = await mkdtemp(join(root, `${name}-`));
  if ('copy' in what) await cp(what.copy, kept, { recursive: true });
  else await writeFile(join(kept, what.file ?? SKILL_FILE), what.text);
  return kept;
}

async function hashesOf(folder: string, wanted?: readonly string[]): Promise<Record<string, string>> {
  const hashes: Record<string, string> = {};
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])) {
    const file = join(entry.parentPath, entry.name);
    const path = toPosixPath(relative(folder, file));
    if (entry.isFile() && path !== MARKET_MARKER_FILE && (wanted?.includes(path) ?? true))
      hashes[path] = hashOf(await readFile(file));
  }
  return hashes;
}
