import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const PROGRAMS = join(import.meta.dirname, '../../node_modules/.bin');
/** An app that finds one of these starts it to ask for its account, its models and its tools, which takes seconds of work. */
const COSTLY_AGENTS = ['codex', 'opencode', 'opencode2', 'cline', 'pi'];

export const programPath = (name: string): string => join(PROGRAMS, name);

/** A search path with the project's programs, linked into `folder`; of the costly agents only those named. */
export function searchPath(folder: string, agents: readonly string[] = []): string {
  mkdirSync(folder, { recursive: true });
  const linked = new Set(readdirSync(folder));
  for (const name of readdirSync(PROGRAMS)) {
    if (COSTLY_AGENTS.includes(name) && !agents.includes(name)) rmSync(join(folder, name), { force: true });
    else if (!linked.has(name)) symlinkSync(programPath(name), join(folder, name));
  }
  // The real one runs thirty programs at each start of the app, to find that nothing opens folders here.
  if (!linked.has('xdg-mime')) writeFileSync(join(folder, 'xdg-mime'), '#!/bin/sh\n', { mode: 0o755 });
  const inherited = (process.env['PATH'] ?? '').split(delimiter).filter((each) => !each.includes('node_modules/.bin'));
  return [folder, ...inherited].join(delimiter);
}

/** The same path as on a desktop without programs for dialogs, where the app draws its own. */
export function withoutDialogPrograms(path: string, folder: string): string {
  const isDialogProgram = (name: string) => name === 'zenity' || name === 'kdialog';
  return path
    .split(delimiter)
    .map((each, index) => {
      const programs = existsSync(each) ? readdirSync(each) : [];
      if (!programs.some(isDialogProgram)) return each;
      const links = join(folder, String(index));
      if (existsSync(links)) return links;
      mkdirSync(links, { recursive: true });
      for (const name of programs) if (!isDialogProgram(name)) symlinkSync(join(each, name), join(links, name));
      return links;
    })
    .join(delimiter);
}
