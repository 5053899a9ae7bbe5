import type { Dirent } from 'node:fs';
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { skillFrontmatter } from '../../lib/skills/skill-frontmatter.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { swapFolder } from '../base/swap-folder.ts';

export const SKILL_FILE = 'SKILL.md';

/** As the harnesses list a skill: quotes of its name stay, and the last one counts. */
export function parseSkillFrontmatter(markdown: string, fallback: string): { name: string; description: string } {
  const fields = new Map<string, string>();
  for (const line of /^---\s*\n([^]*?)\n---/.exec(markdown)?.[1]?.split('\n') ?? []) {
    const colon = line.indexOf(':');
    if (colon > 0) fields.set(line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim());
  }
  return { name: fields.get('name') || fallback, description: skillFrontmatter(markdown, 'description') ?? '' };
}

/** An empty or unreadable file counts as absent. */
export async function readText(path: string): Promise<string | undefined> {
  const content = await readPlainFile(path).catch(() => undefined);
  return content?.toString('utf8') || undefined;
}

export function folderEntries(path: string): Promise<Dirent[]> {
  return readdir(path, { withFileTypes: true }).catch(() => []);
}

/** Has `fill` make the folder beside the target, then swaps it in: a failure leaves what stood there. */
export async function replaceFolder(target: string, fill: (folder: string) => Promise<void>): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  const work = await mkdtemp(join(dirname(target), '.incoming-'));
  const [next, previous] = [join(work, 'next'), join(work, 'previous')];
  try {
    await fill(next);
    await swapFolder(next, target, previous);
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}
