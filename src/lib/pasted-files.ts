interface Pasted<T> {
  files: ArrayLike<T>;
  types: readonly string[];
  getData(type: string): string;
}

/** The files that a paste brings. Beside words and cells an office program puts a picture of them, which nobody means. */
export function pastedFiles<T>(clipboard: Pasted<T>): T[] {
  const hasWords = clipboard.types.includes('text/html') && clipboard.getData('text/plain').trim() !== '';
  return hasWords ? [] : Array.from(clipboard.files);
}
