const HEADERS = [
  /^\*\*\* (?:(?:Add|Update|Delete) File|Move to): (.+?)\s*$/gm,
  /^(?:---|\+\+\+) (?:[ab]\/)?([^\t\n\r]+)/gm,
  /^rename (?:from|to) (.+?)\s*$/gm,
];

/** The files a patch names in its headers, in the agents' own form or that of `diff`. */
export function patchPaths(text: string): string[] {
  const paths = HEADERS.flatMap((header) => [...text.matchAll(header)].map(([, path = '']) => path.trim()));
  return [...new Set(paths)].filter((path) => path !== '' && path !== '/dev/null');
}

/** Whether a file is gone once the patch is applied. One that is moved is not. */
export function deletesByPatch(text: string): boolean {
  return /^(?:\*\*\* Delete File: |\+\+\+ \/dev\/null\s*$)/m.test(text);
}
