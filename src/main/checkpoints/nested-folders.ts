import { sep } from 'node:path';

/**
 * A part of a project may be opened as another one, and both have its files. The path in one folder of what lies at a path of the
 * other; nothing where that folder doesn't hold it. Both are canonical.
 */
export function pathIn(folder: string, other: string, path: string): string | undefined {
  if (folder === other) return path;
  const down = wayDown(folder, other);
  if (down !== undefined) return down + path;
  const above = wayDown(other, folder);
  return above !== undefined && path.startsWith(above) ? path.slice(above.length) || undefined : undefined;
}

function wayDown(from: string, to: string): string | undefined {
  const start = from.endsWith(sep) ? from : from + sep;
  return to.startsWith(start) ? `${to.slice(start.length).replaceAll(sep, '/')}/` : undefined;
}

/** Whether the turn `r` works in a folder, a part of it or one that it is a part of. */
export const WORKS_AROUND = `(SELECT instr(here, there) = 1 OR instr(there, here) = 1 FROM (
  SELECT rtrim(?, '${sep}') || '${sep}' AS here, rtrim(json_extract(r.data, '$.before.projectRoot'), '${sep}') || '${sep}' AS there))`;
