import { access, chmod, constants, mkdir, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, posix, relative, resolve, sep, win32 } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { isMissing, whenMissing } from '../../lib/error-code.ts';
import { isEnvReference, parseProjectEnvFile, validateEnvFileName } from '../../lib/secrets/project-env.ts';
import { canonicalPath, isInside } from '../base/contained-path.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { replaceFile } from '../base/replace-file.ts';
import { readTextFile } from '../base/stored-files.ts';

const SECRETS_BACKUP_ROOT = '.tdl/secrets';
const SECRET_FILE_MODE = 0o600;
const SECRET_DIRECTORY_MODE = 0o700;
export const MAX_ENV_TEXT_CHARS = 262_144;

/** A file of the project that may be read and replaced. */
export interface EnvFileTarget {
  projectPath: string;
  /** With "/" and without a leading "./". */
  path: string;
  /** With every link followed. */
  absolutePath: string;
}

/** A project may come from anywhere, and its links may lead anywhere. */
export async function resolveProjectFile(projectPath: string, path: string): Promise<EnvFileTarget> {
  const trimmed = path.trim();
  if (trimmed === '' || isAbsolute(trimmed) || win32.isAbsolute(trimmed))
    throw new TypeError('Import a project-relative env file');
  const written = resolve(projectPath, trimmed);
  const outside = new TypeError('That env file is outside the project');
  if (!isInside(projectPath, written)) throw outside;
  const root = await canonicalPath(projectPath);
  const absolutePath = await canonicalPath(written).catch((error: unknown) => {
    throw isMissing(error) ? outside : error;
  });
  if (!isInside(root, absolutePath)) throw outside;
  const own = relative(projectPath, written).split(sep).join('/');
  if (basename(own).startsWith('.tdl-backup')) throw new TypeError('Import the env file itself');
  if ([own, relative(root, absolutePath)].some((way) => way.split(/[/\\]/, 1)[0] === '.tdl'))
    throw new TypeError('Import the env file from the project, not from .tdl');
  validateEnvFileName(basename(own));
  return { projectPath, path: own, absolutePath };
}

export async function readEnvText({ path, absolutePath }: EnvFileTarget): Promise<string> {
  const content = await readPlainFile(absolutePath);
  if (content.length > MAX_ENV_TEXT_CHARS) throw new Error(`${path} is too large for an env file`);
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(content);
  } catch {
    // Written again it would lose what cannot be read.
    throw new Error(`${path} is not UTF-8 text`);
  }
}

/** Null when the file is missing. */
export function readEnvTextIfPresent(target: EnvFileTarget): Promise<string | null> {
  return readEnvText(target).catch(whenMissing(null));
}

/** Whether other users of the machine work with the file. Once it is replaced, only its owner may read it. */
export async function isSharedEnvFile({ absolutePath }: EnvFileTarget): Promise<boolean> {
  const { mode, uid, gid } = await stat(absolutePath);
  const isForeign = (id: number, own: number | undefined): boolean => own !== undefined && id !== own;
  return isForeign(uid, process.getuid?.()) || ((mode & 0o040) !== 0 && isForeign(gid, process.getgid?.()));
}

/** Where the user can read what the file held before its values were taken over, relative to the project. */
export async function findSecretsBackup({ projectPath, path }: EnvFileTarget): Promise<string | undefined> {
  const backupPath = posix.join(SECRETS_BACKUP_ROOT, path);
  return (await succeeds(access(join(projectPath, backupPath), constants.R_OK))) ? backupPath : undefined;
}

/** What `before` gives up is kept first. Answers where, relative to the project, or nothing when it held no value. */
export async function replaceEnvText(
  target: EnvFileTarget,
  before: string | null,
  text: string,
): Promise<string | undefined> {
  const backupPath = before === null ? undefined : await writeSecretsBackup(target, before);
  await replaceFile(target.absolutePath, text, { mode: SECRET_FILE_MODE });
  return backupPath;
}

async function writeSecretsBackup({ projectPath, path }: EnvFileTarget, text: string): Promise<string | undefined> {
  if (parseProjectEnvFile(text).every((line) => line.kind === 'blank' || isReferenceLine(line))) return undefined;
  const root = join(projectPath, SECRETS_BACKUP_ROOT);
  const backup = join(root, path);
  const canonical = await canonicalPath(backup).catch(() => undefined);
  if (canonical === undefined || !isInside(await canonicalPath(projectPath), canonical))
    throw new Error(`${SECRETS_BACKUP_ROOT} leads out of the project, so nothing was written`);
  await mkdir(dirname(backup), { recursive: true, mode: SECRET_DIRECTORY_MODE });
  await chmod(root, SECRET_DIRECTORY_MODE);
  // The project's own list may have lost its line for the app's folder.
  await replaceFile(join(root, '.gitignore'), '*\n');
  const earlier = await readTextFile(backup);
  await replaceFile(backup, earlier === null ? text : withEarlierLines(text, earlier), { mode: SECRET_FILE_MODE });
  return posix.join(SECRETS_BACKUP_ROOT, path);
}

/** There is one copy for each file. What the text has only a reference for, or no longer has at all, stays in it. */
function withEarlierLines(text: string, earlier: string): string {
  const lines = parseProjectEnvFile(text);
  const earlierLines = parseProjectEnvFile(earlier).filter((line) => line.kind !== 'blank' && !isReferenceLine(line));
  const kept = new Map(earlierLines.flatMap((line) => (line.kind === 'assignment' ? [[line.name, line.text]] : [])));
  const merged = lines.map((line) => (isReferenceLine(line) && kept.get(line.name)) || line.text);
  const names = new Set(lines.flatMap((line) => (line.kind === 'assignment' ? [line.name] : [])));
  const rest = earlierLines.filter((line) =>
    line.kind === 'assignment' ? !names.has(line.name) : !merged.includes(line.text),
  );
  return [...merged, ...rest.map((line) => line.text)].join('\n');
}

type Line = ReturnType<typeof parseProjectEnvFile>[number];

function isReferenceLine(line: Line): line is Extract<Line, { kind: 'assignment' }> {
  return line.kind === 'assignment' && isEnvReference(line.value);
}
