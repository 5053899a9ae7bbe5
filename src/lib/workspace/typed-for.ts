/** Whether what is kept under a key was typed for the thread, scope, project or assistant with this id. */
export const isTypedFor = (id: string, key: string): boolean => key.split(/[^\w.-]+/).includes(id);

/** Begins the keys of what was typed into files. Behind it stand the key of the folder, and the path in it. */
export const UNSAVED_TEXT = 'unsaved-text/';
/** A scope on another machine has a slash in its name. */
const FOLDER = /^\S+ \S+ [^/]*\//;

export const unsavedPathIn = (key: string): string => key.slice(UNSAVED_TEXT.length).replace(FOLDER, '');

/** The files whose text was typed for the thread, scope, project or machine with this id, and is not saved. */
export const unsavedPathsFor = (id: string, keys: readonly string[]): string[] =>
  keys.filter((key) => key.startsWith(UNSAVED_TEXT) && isTypedFor(id, key)).map(unsavedPathIn);
