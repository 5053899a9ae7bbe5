/*
 * Names the files of a Pi account that go along when it works in another place, and points Pi at
 * the folder there through its agent directory variable.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type Elsewhere, filesIn } from '../elsewhere.ts';
import { AGENT_DIR_VARIABLE } from './pi-agent-files.ts';

/** Its turns are driven from here, wherever it works. */
export const elsewhere: Elsewhere = {
  account: (local, root) => ({
    files: filesIn(
      local[AGENT_DIR_VARIABLE] ?? join(homedir(), '.pi/agent'),
      ['auth.json'],
      ['models.json', 'settings.json'],
    ),
    environment: { [AGENT_DIR_VARIABLE]: root },
  }),
};
