/** The folder name that a repository's address suggests. */
export function deriveRepoNameFromUrl(url: string): string {
  const address = url
    .trim()
    .replace(/\/+$/, '')
    .replace(/[?#].*$/s, '');
  const last = address.slice(Math.max(address.lastIndexOf('/'), address.lastIndexOf(':')) + 1);
  const name = last
    .replace(/\.git$/, '')
    .replace(/[^A-Za-z0-9._-]/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 100);
  // A name of dots alone would lead out of the folder it is in.
  return /^\.*$/.test(name) ? 'repo' : name;
}
