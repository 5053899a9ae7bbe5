// Parts of a path that the app writes with slashes.
import { showMarks } from '../../lib/direction-marks.ts';

/** As it is shown. A folder's path may end in a slash, and its name keeps it. */
export const nameOf = (path: string): string => showMarks(lastOf(path));
export const folderOf = (path: string): string => showMarks(parentOf(path));
/** Another file as somebody speaks of it who has this one before them. */
export const nameFrom = (path: string, other: string): string =>
  parentOf(other) === parentOf(path) ? nameOf(other) : showMarks(other);
export const lastOf = (path: string): string => path.slice(startOfName(path));
export const parentOf = (path: string): string => path.slice(0, Math.max(0, startOfName(path) - 1));
const startOfName = (path: string): number => path.lastIndexOf('/', path.length - 2) + 1;
/** A name that begins with a dot is all name. */
export const nameWithoutEnding = (name: string): string => name.replace(/(?<=.)\.[^.]*$/, '');
export const languageOf = (path: string): string => lastOf(path).split('.').at(-1) ?? '';
