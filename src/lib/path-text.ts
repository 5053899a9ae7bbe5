/** Paths by their text alone, in the form of the system they come from: a drive or two backslashes begin a Windows path. */

export function isWindowsPath(path: string): boolean {
  return /^(?:[a-z]:|\\\\)/i.test(path);
}

export function isAbsolutePath(path: string): boolean {
  return path.startsWith('/') || /^(?:[a-z]:)?[\\/]/i.test(path);
}

export function toPosixPath(path: string): string {
  return path.replaceAll('\\', '/');
}

/** Whether the path climbs, with either separator. */
export function hasTraversal(path: string): boolean {
  return path.split(/[\\/]/).includes('..');
}

/** The absolute path in the system's own form, without "." and "..". */
export function resolvePath(base: string, path: string): string {
  return isWindowsPath(base)
    ? resolveWindows(base, path)
    : `/${join(path.startsWith('/') ? path : `${base}/${path}`, '/')}`;
}

/** An absolute path in its system's own form. */
export function normalizeNativePath(path: string): string {
  return resolvePath(path, isWindowsPath(path) ? path : '');
}

export function isWithinDirectory(root: string, path: string): boolean {
  const [folder, inside] = [root, path].map(comparable) as [string, string];
  return inside === folder || inside.startsWith(folder.endsWith('/') ? folder : `${folder}/`);
}

/** The folder a path lies in; the root lies in itself. */
export function parentPath(path: string): string {
  return resolvePath(path, '..');
}

function resolveWindows(base: string, path: string): string {
  const drive = /^(?:[a-z]:|\\\\[^\\/]+[\\/][^\\/]+)/i;
  const volume = drive.exec(path)?.[0] ?? drive.exec(base)?.[0] ?? '';
  const rest = drive.test(path)
    ? path.slice(volume.length)
    : /^[\\/]/.test(path)
      ? path
      : `${base.slice(volume.length)}\\${path}`;
  return `${volume}\\${join(rest, '\\')}`;
}

function join(path: string, separator: string): string {
  const kept: string[] = [];
  for (const name of path.split(separator === '/' ? '/' : /[\\/]/)) {
    if (name === '..') kept.pop();
    else if (name !== '' && name !== '.') kept.push(name);
  }
  return kept.join(separator);
}

function comparable(path: string): string {
  return isWindowsPath(path) ? toPosixPath(path).toLowerCase() : path;
}
