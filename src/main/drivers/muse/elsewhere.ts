/*
 * Supplies the sign-in files, the command line and the record reader through which a run is
 * started and followed by way of the `Elsewhere` interface. What the run prints goes record by
 * record through one MuseTurn, the same class that reads a local run.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type Elsewhere, filesIn, option } from '../elsewhere.ts';
import { MuseTurn } from './muse-turn.ts';

export const elsewhere: Elsewhere = {
  // Without XDG_CONFIG_HOME the sign-in file is looked for in `~/.config/muse/auth.json`. The run
  // gets `root` itself as its config folder and keeps its data one level below.
  account: (local, root) => ({
    files: filesIn(local['XDG_CONFIG_HOME'] ?? join(homedir(), '.config'), ['muse/auth.json']),
    environment: { XDG_CONFIG_HOME: root, XDG_DATA_HOME: `${root}/data` },
  }),
  run: ({ modelId, providerId, isFree, prompt }) => ({
    args: [
      'exec',
      '--json',
      '--no-foreign-personal-context',
      ...(isFree ? ['--yolo'] : []),
      ...option('--model', modelId),
      ...option('--provider', providerId),
      prompt,
    ],
  }),
  records({ id: sessionId }, run) {
    const turn = new MuseTurn({
      sessionId,
      messageId: `${run.id}:assistant`,
      // The program judges its calls there itself.
      mayPass: undefined,
      allowance: undefined,
      transcript: () => '',
    });
    return { map: (record) => turn.mapRecord(record, 'output'), close: () => turn.close() };
  },
};
