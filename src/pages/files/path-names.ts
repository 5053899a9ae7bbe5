// Parts of a path that the app writes with slashes.

export const nameOf = (path: string): string => path.split('/').at(-1) ?? path;
export const folderOf = (path: string): string => path.split('/').slice(0, -1).join('/');
/** A name that begins with a dot is all name. */
export const nameWithoutEnding = (name: string): string => name.replace(/(?<=.)\.[^.]*$/, '');
export const languageOf = (path: string): string => nameOf(path).split('.').at(-1) ?? '';
