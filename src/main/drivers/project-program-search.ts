import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { glob, readdir, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { globMatcher, withoutBraces } from '../../lib/glob-matcher.ts';
import { toPosixPath } from '../../lib/path-text.ts';
import type { ProjectProgram } from '../../lib/types/permission.ts';
import { lookBelow } from '../base/look-below.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { stampOfIndex } from '../git/git-folder.ts';
import { hasSucceeded, runGitProgram } from '../git/git-runner.ts';
import { policyFiles } from './permissions/policy-files.ts';
import { type ProgramFiles, programFilesOf, UNREADABLE } from './project-program-files.ts';
import { DEFAULT_PROTECTED_PATTERNS, protectedPathMatcher } from './permissions/protected-paths.ts';

const MAX_FILE_BYTES = 1024 * 1024;
const MAX_FOLDERS = 1_000;
const ON_DISK_MS = 5_000;
/** Behind a folder that was not read to its end. */
const TOO_MANY = '/';

export interface FoundPrograms {
  programs: ProjectProgram[];
  /** Changes with any of the files. */
  fingerprint: string;
}

/** Looks on the machine that it runs on, which may be one of the user's others. Nothing when the project names no programs. */
export async function findPrograms(harnessId: string, projectPath: string): Promise<FoundPrograms | undefined> {
  const row = (await programFilesOf(harnessId)) ?? [];
  const hash = createHash('sha256');
  const programs: ProjectProgram[] = [];
  for (const cwd of row.length > 0 ? projectFolders(projectPath) : []) {
    for (const files of row) {
      const below = cwd === projectPath ? await namedBelow(cwd, files) : [];
      for (const name of new Set([...(await filesMatching(files.pattern, cwd)), ...below])) {
        const path = join(cwd, name);
        if (files.includes) {
          for (const [reads, secret] of await secretsIn(path, files.includes, projectPath)) {
            const program = {
              file: toPosixPath(relative(projectPath, path)),
              command: `Send ${secret} to the model`,
              reads,
            };
            hash.update(JSON.stringify(program));
            programs.push(program);
          }
          if (!files.commands) continue;
        }
        const isRead = !name.endsWith(TOO_MANY);
        const content = isRead ? await contentOf(path) : Buffer.alloc(0);
        if (content === undefined) continue;
        const commands = files.commands && (isRead && content ? files.commands(content.toString()) : [UNREADABLE]);
        if (commands?.length === 0) continue;
        const file = toPosixPath(relative(projectPath, path));
        hash.update(`${file}\0${content?.length}\0`).update(content ?? (await stampOf(path)));
        programs.push(...(commands ?? []).map((command) => ({ file, command })));
      }
    }
  }
  return programs.length > 0 ? { programs, fingerprint: hash.digest('hex') } : undefined;
}

/** As `glob` has them, but also in hidden and linked folders: harnesses look there, too. */
async function filesMatching(pattern: string, cwd: string): Promise<string[]> {
  if (!pattern.includes('**')) return (await Array.fromAsync(glob(pattern, { cwd }))).sort();
  const parts = withoutBraces(pattern).map((each) => /^(.+)\/\*\*\/([^/]+)$/.exec(each) ?? [each, each]);
  const found = Array.from(
    Map.groupBy(parts, ([, , name]) => name),
    async ([name, places]) => {
      const tops = new Set(places.map(([, top = '']) => top));
      const entries = await Array.fromAsync(glob([...tops], { cwd }));
      if (name === undefined) return entries;
      const matches = globMatcher(name);
      const below = await Promise.all(entries.map((entry) => filesBelow(cwd, toPosixPath(entry))));
      // `.gitkeep` is no program.
      const isMeant = (file: string): boolean => matches(file) && !(name === '*' && file.startsWith('.'));
      return below.flat().filter((path) => path.endsWith(TOO_MANY) || isMeant(basename(path)));
    },
  );
  return (await Promise.all(found)).flat().sort();
}

async function filesBelow(cwd: string, top: string): Promise<string[]> {
  const files: string[] = [];
  const folders: { path: string; above: readonly string[] }[] = [{ path: top, above: [] }];
  for (const { path, above } of folders) {
    // Links may lead anywhere.
    if (folders.length > MAX_FOLDERS) return [top + TOO_MANY];
    const real = await realpath(join(cwd, path)).catch(() => undefined);
    if (real === undefined || above.includes(real)) continue;
    for (const entry of await readdir(real, { withFileTypes: true }).catch(() => [])) {
      const inner = `${path}/${entry.name}`;
      const isFolder = entry.isSymbolicLink()
        ? (await stat(join(real, entry.name)).catch(() => undefined))?.isDirectory()
        : entry.isDirectory();
      if (isFolder) folders.push({ path: inner, above: [...above, real] });
      else files.push(inner);
    }
  }
  return files;
}

/** What git doesn't follow, as in an unpacked archive, starts nothing, but agents read instructions there all the same. */
async function namedBelow(cwd: string, { below, includes }: ProgramFiles): Promise<string[]> {
  if (!below) return [];
  const found = await Promise.all([trackedFiles(cwd, below), includes ? filesOnDisk(cwd, below) : []]);
  return found.flat();
}

/** By folder and names: what git answered, and for which index. */
const tracked = new Map<string, { stamp: string; files: string[] }>();

/** To look through every folder would take a large project half a second, before each turn. */
async function trackedFiles(cwd: string, names: readonly string[]): Promise<string[]> {
  const stamp = await stampOfIndex(cwd);
  if (stamp === undefined) return [];
  const key = [cwd, ...names].join('\0');
  const known = tracked.get(key);
  if (known?.stamp === stamp) return known.files;
  const places = names.map((name) => `:(glob)**/${name}`);
  const run = await runGitProgram(cwd, ['ls-files', '-z', '--', ...places]);
  tracked.delete(key);
  // As for a repository of somebody else's, from which git tells nothing.
  if (!hasSucceeded(run)) return filesOnDisk(cwd, names);
  const files = run.stdout.toString().split('\0').filter(Boolean);
  tracked.set(key, { stamp, files });
  return files;
}

/** By folder and names, while a turn starts: several of its steps ask. */
const onDisk = new Map<string, Promise<string[]>>();

function filesOnDisk(cwd: string, names: readonly string[]): Promise<string[]> {
  const key = [cwd, ...names].join('\0');
  const known = onDisk.get(key);
  if (known) return known;
  const matches = globMatcher(...names.map((name) => `**/${name}`));
  const isNamed = globMatcher(...names.map((name) => basename(name)));
  const files: string[] = [];
  const found = lookBelow(cwd, (folder, entries) => {
    const place = folder === cwd ? '' : `${toPosixPath(relative(cwd, folder))}/`;
    for (const { name } of entries) if (isNamed(name) && matches(place + name)) files.push(place + name);
    return true;
  }).then(() => files);
  onDisk.set(key, found);
  setTimeout(() => onDisk.delete(key), ON_DISK_MS).unref();
  return found;
}

/** Where a harness would read secret files as instructions, for one that can leave out single files. */
export async function secretInstructions(harnessId: string, projectPath: string): Promise<string[]> {
  const { programs = [] } = (await findPrograms(harnessId, projectPath)) ?? {};
  return programs.flatMap(({ reads }) => reads ?? []);
}

/** The secret files whose text goes to the model with this one's, by the path under which the harness reads them. */
async function secretsIn(
  instructions: string,
  includes: NonNullable<ProgramFiles['includes']>,
  projectPath: string,
): Promise<Map<string, string>> {
  const protectedPlace = protectedPathMatcher(projectPath, DEFAULT_PROTECTED_PATTERNS, policyFiles);
  const secrets = new Map<string, string>();
  for await (const path of readAlong(instructions, includes, (each) => !protectedPlace(each))) {
    const secret = protectedPlace(path);
    if (secret) secrets.set(path, secret);
  }
  return secrets;
}

/** The files whose text goes to the model with this one's, itself first. */
export async function* readAlong(
  instructions: string,
  includes: NonNullable<ProgramFiles['includes']>,
  leadsOn: (path: string) => boolean = () => true,
): AsyncGenerator<string> {
  const paths = new Set([instructions]);
  for (const path of paths) {
    const content = await contentOf(path);
    if (content === undefined) continue;
    yield path;
    const place = (name: string) => resolve(dirname(path), name.replace(/^~(?=\/)/, homedir()));
    for (const each of content && leadsOn(path) ? includes(content.toString()) : []) {
      const found = typeof each === 'string' ? [place(each)] : await Array.fromAsync(glob(place(each.glob)));
      for (const included of found) if (existsSync(included)) paths.add(included);
    }
  }
}

/** Undefined for a folder or a broken link, null for what is there and can't be read. */
async function contentOf(path: string): Promise<Buffer | null | undefined> {
  const status = await stat(path).catch(() => undefined);
  if (!status || status.isDirectory()) return undefined;
  return status.size > MAX_FILE_BYTES ? null : readPlainFile(path).catch(() => null);
}

/** Changes with a file that isn't read. What is no ordinary file may change without a sign. */
async function stampOf(path: string): Promise<string> {
  const status = await stat(path, { bigint: true }).catch(() => undefined);
  return status?.isFile() ? [status.ino, status.size, status.ctimeNs].join(' ') : String(Math.random());
}

/** The folder and those above it up to its repository. What lies in the home folder itself is the user's own. */
export function projectFolders(projectPath: string): string[] {
  const folders: string[] = [];
  for (let folder = projectPath; folder !== homedir() && !folders.includes(folder); folder = dirname(folder)) {
    folders.push(folder);
    if (existsSync(join(folder, '.git'))) return folders;
  }
  return folders.slice(0, 1);
}
