/*
 * Lets Cline work from another data folder: it names the sign-in file to bring along, builds the
 * command line, and turns the printed records into results for the app's session.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import { isRecord } from '../../../lib/validation.ts';
import { type Elsewhere, filesIn, forSession, option } from '../elsewhere.ts';
import { ClineTurn, mapClineRecord } from './cline-records.ts';

export const elsewhere: Elsewhere = {
  account: (_local, root) => ({
    files: filesIn(join(homedir(), '.cline/data'), ['settings/providers.json']),
    environment: { CLINE_DATA_DIR: root },
  }),
  environment: { CLINE_SESSION_BACKEND_MODE: 'local' },
  run: ({ modelId, providerId, isFree, root, prompt }) => ({
    args: [
      '--json',
      ...option('-m', modelId),
      ...option('-P', providerId),
      '--auto-approve',
      String(isFree),
      '-c',
      root,
      // A single word is taken for a command.
      /\s/.test(prompt) ? prompt : `${prompt}\n`,
    ],
  }),
  records({ id: sessionId }, run) {
    // The run's id goes into the turn's name, so message ids of two runs in one session differ;
    // `own` then puts the results under the plain session id. Records that the turn does not map
    // fall back to `mapClineRecord`.
    const turn = new ClineTurn(`${sessionId}:${run.id}`, '1');
    const own = (result: CliParseResult | undefined) => result && forSession(result, sessionId);
    return {
      map: (record) =>
        isRecord(record) ? (own(turn.mapRecord(record)) ?? mapClineRecord(record, sessionId)) : undefined,
      close: () => forSession(turn.close(), sessionId),
    };
  },
};
