import { cp, lstat, mkdir, open, readdir, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, relative } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { errorCode, whenMissing } from '../../lib/error-code.ts';
import { cutUtf8 } from '../../lib/text-bounds.ts';
import { assertDiskSpace } from '../base/disk-space.ts';
import { runProgram } from '../base/run-program.ts';
import { isStorable } from '../base/stored-files.ts';

export interface TrashOptions {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
}

const TIMEOUT_MS = 30_000;
const MAX_NAMES = 10_000;
/** A name has 255 bytes at most, and a number and the ending of its note are added. */
const MAX_STEM_BYTES = 200;
const MAX_EXTENSION_BYTES = 24;
const BY_FINDER = 'on run {target}\ntell application "Finder" to delete (POSIX file target as alias)\nend run';
const BY_SHELL = `Add-Type -AssemblyName Microsoft.VisualBasic
$kind = if (Test-Path -LiteralPath $env:TRASHED -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
[Microsoft.VisualBasic.FileIO.FileSystem]::$kind($env:TRASHED, 'OnlyErrorDialogs', 'SendToRecycleBin')`;

/** Moves an entry to where the desktop lets the person bring it back from. Answers where that is, if `bringBack` knows the way. */
export async function moveToTrash(
  path: string,
  { env = process.env, platform = process.platform }: TrashOptions = {},
): Promise<string | null> {
  if (platform === 'darwin') return runTrasher('osascript', ['-e', BY_FINDER, path], env, path);
  if (platform === 'win32')
    return runTrasher(
      'powershell.exe',
      ['-NoProfile', '-NonInteractive', '-Command', BY_SHELL],
      { ...env, TRASHED: path },
      path,
    );
  const home = join(env.XDG_DATA_HOME || join(env.HOME || homedir(), '.local/share'), 'Trash');
  try {
    return await placeInTrash(home, path, path);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    // Each volume has a trash of its own, so that nothing needs to be copied, unless only its owner may make one.
    const volume = await volumeOf(path);
    const trash = join(volume, `.Trash-${process.getuid?.()}`);
    return (await succeeds(mkdir(trash, { recursive: true, mode: 0o700 })))
      ? await placeInTrash(trash, path, relative(volume, path))
      : await placeInTrash(home, path, path, moveToOtherDisk);
  }
}

/** Puts an entry back from its place in the trash, unless another has taken its name. */
export async function bringBack(place: string, path: string): Promise<void> {
  if (await lstat(path).then(Boolean, whenMissing(false)))
    throw new Error(`Something else is called ${basename(path)} now. The old one stays in the trash.`);
  await mkdir(dirname(path), { recursive: true });
  await rename(place, path).catch((error: unknown) => {
    if (errorCode(error) !== 'EXDEV') throw error;
    return moveToOtherDisk(place, path);
  });
  await rm(join(dirname(dirname(place)), 'info', `${basename(place)}.trashinfo`), { force: true });
}

/** The note on where the entry came from is written first, and reserves its name. */
async function placeInTrash(
  trash: string,
  path: string,
  origin: string,
  move: (from: string, to: string) => Promise<void> = rename,
): Promise<string> {
  for (const folder of ['info', 'files']) await mkdir(join(trash, folder), { recursive: true, mode: 0o700 });
  const { name, note } = await reserveName(trash, basename(path));
  try {
    const deletedAt = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
    await note.writeFile(
      `[Trash Info]\nPath=${origin.split('/').map(encodeURIComponent).join('/')}\nDeletionDate=${deletedAt}\n`,
    );
    const place = join(trash, 'files', name);
    await move(path, place);
    return place;
  } catch (error) {
    await rm(join(trash, 'info', `${name}.trashinfo`), { force: true }).catch(() => {});
    throw error;
  } finally {
    await note.close();
  }
}

/** What can't go stays whole where it was. Nothing else may want for room meanwhile, least of all the home folder. */
async function moveToOtherDisk(from: string, to: string): Promise<void> {
  await assertDiskSpace(dirname(to), await sizeOf(from), `move ${basename(from)} to another disk`);
  const options = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true, filter: isStorable };
  try {
    await cp(from, to, options);
    await rm(from, { recursive: true });
  } catch (error) {
    if (await succeeds(cp(to, from, { ...options, force: false }))) await rm(to, { recursive: true, force: true });
    throw error;
  }
}

async function sizeOf(path: string): Promise<number> {
  const entry = await lstat(path);
  if (!entry.isDirectory()) return entry.size;
  let size = 0;
  for (const name of await readdir(path)) size += await sizeOf(join(path, name));
  return size;
}

async function reserveName(trash: string, wanted: string) {
  const stem = cutUtf8(basename(wanted, extname(wanted)), MAX_STEM_BYTES);
  const extension = cutUtf8(extname(wanted), MAX_EXTENSION_BYTES);
  for (let count = 1; ; count += 1) {
    const name = `${stem}${count === 1 ? '' : `.${count}`}${extension}`;
    try {
      return { name, note: await open(join(trash, 'info', `${name}.trashinfo`), 'wx', 0o600) };
    } catch (error) {
      if (count === MAX_NAMES || errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

async function volumeOf(path: string): Promise<string> {
  const { dev } = await lstat(path);
  let volume = dirname(path);
  while (dirname(volume) !== volume && (await lstat(dirname(volume))).dev === dev) volume = dirname(volume);
  return volume;
}

async function runTrasher(program: string, args: string[], env: NodeJS.ProcessEnv, path: string): Promise<null> {
  const { code, stderr, error } = await runProgram(program, args, { env, timeoutMs: TIMEOUT_MS, maxBytes: 64 * 1024 });
  if (code !== 0)
    throw new Error(
      `${basename(path)} could not be moved to the trash: ${stderr.toString().trim() || (error?.message ?? 'no answer')}`,
    );
  return null;
}
