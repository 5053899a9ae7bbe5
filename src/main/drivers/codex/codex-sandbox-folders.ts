import { lstatSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ActiveAppServerTurn } from './codex-app-server.ts';
import { turnMessages } from './codex-turn-messages.ts';

/** Codex makes these for its sandbox where a project has none. Behind a command that it kills they stay, empty. */
const SANDBOX_FOLDERS = ['.agents', '.aws', '.codex', '.git'];

/** One that was there before stays, and one that has something in it. */
export function removeSandboxFolders(projectPath: string, active: ActiveAppServerTurn): void {
  const began = turnMessages(active)[0]?.createdAt ?? Infinity;
  for (const name of SANDBOX_FOLDERS) {
    const path = join(projectPath, name);
    try {
      if (lstatSync(path).birthtimeMs >= began) rmdirSync(path);
    } catch {
      // It isn't there, or holds something.
    }
  }
}
