import { relative, sep } from 'node:path';
import { isInside } from '../base/contained-path.ts';

/**
 * A part of a project may be opened as another one, and both have its files. The path in one folder of what lies at a path of the
 * other; nothing where that folder doesn't hold it.
 */
export function pathIn(folder: string, other: string, path: string): string | undefined {
  if (folder === other) return path;
  if (isInside(folder, other)) return `${wayTo(folder, other)}/${path}`;
  const way = `${wayTo(other, folder)}/`;
  return isInside(other, folder) && path.startsWith(way) ? path.slice(way.length) || undefined : undefined;
}

const wayTo = (from: string, to: string): string => relative(from, to).replaceAll(sep, '/');

/** Whether the turn `r` works in a folder, a part of it or one that it is a part of. */
export const WORKS_AROUND = `(SELECT instr(here, there) = 1 OR instr(there, here) = 1 FROM (
  SELECT rtrim(?, '${sep}') || '${sep}' AS here, rtrim(json_extract(r.data, '$.before.projectRoot'), '${sep}') || '${sep}' AS there))`;
