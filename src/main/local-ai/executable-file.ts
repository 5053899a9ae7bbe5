import { access, constants, stat } from 'node:fs/promises';

/** Whether the path is a program. Windows knows no such permission, and a folder may be entered, which looks like one. */
export async function isExecutableFile(path: string, platform: NodeJS.Platform = process.platform): Promise<boolean> {
  try {
    await access(path, platform === 'win32' ? constants.F_OK : constants.X_OK);
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}
