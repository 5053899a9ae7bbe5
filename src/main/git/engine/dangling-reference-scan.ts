/*
 * Finds imports that broke because files were deleted. The deleted paths are first indexed by the
 * last segment an import could use for them, so most specifiers can be dismissed without touching
 * the disk. A specifier that matches is turned into an absolute place, relative to its file or
 * through the path aliases of the project's `tsconfig.json`, and is reported only if no file can
 * be found there. Files that can't be read count as empty, so they add no findings and do not stop
 * the scan.
 */
import { readFile, stat } from 'node:fs/promises';
import { dirname, join, posix, resolve } from 'node:path';
import { parse as parseJsonc } from 'jsonc-parser';
import { mapConcurrent } from '../../../lib/async/work-queue.ts';
import type { DanglingReference } from '../../../lib/types/source-control/git.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { isFile } from '../../base/stored-files.ts';
import { SOURCE_EXTENSIONS } from './integration-references.ts';

const READ_CONCURRENCY = 16;
const MAX_SOURCE_BYTES = 1024 * 1024;
/**
 * Covers the root configuration and one that it extends; the bound also ends a cycle of `extends`.
 */
const MAX_CONFIGURATIONS = 2;
/**
 * Works on plain text, without parsing. The first group is the specifier; `matchAll` needs the `g`
 * flag.
 */
const SPECIFIER_PATTERN = /\b(?:from|import|import\s*\(|require\s*\()\s*['"]([^'"\n]+)['"]/g;
/** An import may name the compiled file where the source is meant. */
const CONFIGURATION_SUFFIXES = /\.(js|jsx|mjs|cjs)$/;
const CONFIGURATION_REPLACEMENTS = ['.ts', '.tsx', '.mts', '.cts'];

/** From the last segment of an import to the deleted files that it could mean. */
type Orphans = ReadonlyMap<string, readonly string[]>;
/** From a prefix to its folder. */
type Aliases = ReadonlyMap<string, string>;

/** The imports that name a deleted file and find nothing else in its place. */
export async function scanDanglingReferences(
  root: string,
  deletedPaths: readonly string[],
  files: readonly string[],
): Promise<DanglingReference[]> {
  const orphans = orphanedNames(deletedPaths);
  // Spares reading any file when nothing was deleted.
  if (orphans.size === 0) return [];
  const aliases = await readPathAliases(root);
  const found = await mapConcurrent(files, READ_CONCURRENCY, (file) => scanFile(root, file, orphans, aliases));
  return found.flat().sort((a, b) => a.file.localeCompare(b.file));
}

function orphanedNames(deletedPaths: readonly string[]): Orphans {
  const orphans = new Map<string, string[]>();
  for (const path of deletedPaths) {
    const { base, name, ext, dir } = posix.parse(path);
    // With `.ts` among the source extensions, `src/util/index.ts` is filed under `index.ts`,
    // `index`, `index.js` and `util`, since an import of the folder means its index file. Other
    // extensions get their full name alone.
    const names = new Set([base]);
    if (SOURCE_EXTENSIONS.includes(ext)) names.add(name).add(`${name}.js`);
    if (SOURCE_EXTENSIONS.includes(ext) && name === 'index') names.add(posix.basename(dir));
    // Deleted files of the same name in different folders share a key; `scanFile` tells them apart
    // by place.
    for (const key of names) orphans.set(key, [...(orphans.get(key) ?? []), path]);
  }
  return orphans;
}

async function scanFile(root: string, file: string, orphans: Orphans, aliases: Aliases): Promise<DanglingReference[]> {
  const path = join(root, file);
  const text = await readSmallFile(path);
  const found: DanglingReference[] = [];
  // The set reports a specifier once per file, however often it is imported.
  for (const specifier of new Set(text.matchAll(SPECIFIER_PATTERN).map((match) => match[1] ?? ''))) {
    // A query is no part of the file name: `./a.svg?raw` is looked up as `./a.svg`, yet reported
    // as written.
    const [target = ''] = specifier.split('?');
    const candidates = orphans.get(posix.basename(target));
    const place = candidates && placeOf(target, dirname(path), aliases);
    if (!place || (await resolvesToFile(place))) continue;
    // Without its compiled suffix, `/r/src/a.js` becomes `/r/src/a`, which is the start of the
    // deleted `/r/src/a.ts`.
    const deletedPath =
      candidates.find((deleted) => join(root, deleted).startsWith(place.replace(CONFIGURATION_SUFFIXES, ''))) ??
      candidates[0];
    if (deletedPath) found.push({ file, specifier, deletedPath });
  }
  return found;
}

/** Undefined for a package, an absolute path and an unknown alias, which are never reported. */
function placeOf(specifier: string, folder: string, aliases: Aliases): string | undefined {
  if (specifier.startsWith('.')) return resolve(folder, specifier);
  const alias = aliases.entries().find(([prefix]) => specifier.startsWith(prefix));
  // With the prefix `@/` for `/r/src`, `@/lib/a` becomes `/r/src/lib/a`.
  return alias && resolve(alias[1], specifier.slice(alias[0].length));
}

/**
 * Tries the path itself, then with each source extension, then as a folder with an index file, and
 * last with a source suffix in place of a compiled one. A path without such a suffix is left
 * unchanged by that last step.
 */
async function resolvesToFile(path: string): Promise<boolean> {
  const candidates = [
    path,
    ...SOURCE_EXTENSIONS.flatMap((extension) => [path + extension, join(path, `index${extension}`)]),
    ...CONFIGURATION_REPLACEMENTS.map((extension) => path.replace(CONFIGURATION_SUFFIXES, extension)),
  ];
  for (const candidate of candidates) if (await isFile(candidate)) return true;
  return false;
}

async function readPathAliases(root: string): Promise<Aliases> {
  const aliases = new Map<string, string>();
  let file = join(root, 'tsconfig.json');
  for (let count = 0; count < MAX_CONFIGURATIONS; count++) {
    // An absent configuration reads as empty text, which parses to undefined and so yields no
    // fields, and the loop ends below.
    const { compilerOptions, extends: extended } = fieldsOf(parseJsonc(await readSmallFile(file)));
    for (const [pattern, targets] of Object.entries(fieldsOf(fieldsOf(compilerOptions)['paths']))) {
      const target: unknown = Array.isArray(targets) ? targets[0] : undefined;
      const prefix = pattern.slice(0, -1);
      if (!pattern.endsWith('/*') || typeof target !== 'string' || !target.endsWith('/*') || aliases.has(prefix))
        continue;
      // Targets are relative to the configuration that states them, not to the root.
      aliases.set(prefix, resolve(dirname(file), target.slice(0, -1)));
    }
    // A package name or a list in `extends` ends the chain.
    if (typeof extended !== 'string' || !extended.startsWith('.')) break;
    file = resolve(dirname(file), extended.endsWith('.json') ? extended : `${extended}.json`);
  }
  return aliases;
}

function fieldsOf(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {};
}

/** Empty for what is missing, too large or no regular file. */
async function readSmallFile(path: string): Promise<string> {
  const entry = await stat(path).catch(() => undefined);
  // The size is checked before reading, so a huge file is not loaded; the catch covers a file that
  // vanishes in between.
  return entry?.isFile() && entry.size <= MAX_SOURCE_BYTES ? readFile(path, 'utf8').catch(() => '') : '';
}
