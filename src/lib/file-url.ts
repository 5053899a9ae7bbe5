/** The path that a `file:` address names; nothing for another one. */
export function pathOfFileUrl(url: string): string | undefined {
  if (!url.startsWith('file://')) return undefined;
  return plainPath(url).replace(/^\/(?=[A-Za-z]:)/, '');
}

function plainPath(url: string): string {
  try {
    return decodeURIComponent(new URL(url).pathname);
  } catch {
    // Some harnesses put the path there as it is, and a file may be called "100%.png".
    return url.slice('file://'.length);
  }
}
