import { fileURLToPath } from 'node:url';

/** The same for every way to write a file's address: servers encode more or fewer of its characters. */
export function documentKey(uri: string): string {
  try {
    return fileURLToPath(uri);
  } catch {
    return uri;
  }
}
