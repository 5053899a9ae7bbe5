import { globSync } from 'node:fs';
import { join } from 'node:path';
import { processExists } from '../../src/main/base/process-exists.ts';
import type { SpeechService } from '../../src/main/speech/speech-service.ts';
import { one } from '../support/plays.ts';
import { deed } from './deeds.ts';
import { type Journal, readText } from './journal.ts';
import type { World } from './world.ts';

// What people dictate.

const PIECES = 4;

type Recording = Journal['recordings'][number];

/** What an app was recording when it ended is a recording like any other. */
const isWhole = ({ by }: Recording): boolean => by === undefined || !processExists(by);

/** It goes on while they do other things. */
async function dictate(world: World): Promise<void> {
  const { dictation } = await world.speech();
  const { journal } = computer;
  const name = `Recording ${journal.nextWord().slice(5)}`;
  const { sessionId, attemptId: id } = await dictation.beginCapture({ kind: 'global' }, 'audio/webm');
  const recording: Recording = { id, said: '', by: computer.pid };
  journal.recordings.push(recording);
  try {
    for (let piece = 0; piece < PIECES; piece += 1) {
      await computer.play(300);
      await dictation.appendCapture(sessionId, Buffer.from(`${name}. `));
      recording.said += `${name}. `;
    }
    await dictation.finishCapture(sessionId, PIECES * 300);
  } finally {
    // Also what a full disk cut short is made by nobody any more.
    delete recording.by;
  }
}

export const RECORDING_DEEDS = {
  dictates: deed(2, (world) => void world.workspace.notices.attempt(() => dictate(world))),
  'deletes a recording': deed(1, async (world, pick) => {
    const recording = one(computer.journal.recordings.filter(isWhole), pick);
    if (!recording) return;
    forget(({ id }) => id === recording.id);
    await change(world, (storage) => storage.deleteAttempt(recording.id));
  }),
  'deletes all recordings': deed(1, async (world) => {
    // The question names those that are there, and none that is being made.
    forget(isWhole);
    await change(world, (storage) => storage.deleteAllAttempts());
  }),
};

/** On a full disk not even the list may open. */
const change = (world: World, work: (storage: SpeechService['storage']) => Promise<unknown>) =>
  world.workspace.notices.attempt(() => world.during(world.speech().then(({ storage }) => work(storage))));

function forget(isMeant: (recording: Recording) => boolean): void {
  const { journal } = computer;
  journal.recordings = journal.recordings.filter((each) => !isMeant(each));
}

export const KEPT_RECORDINGS = {
  *'nothing that was dictated is gone without a question'({ folder }: World) {
    const { recordings } = computer.journal;
    if (recordings.length === 0) return;
    const speech = join(folder, 'config/speech');
    const kept = globSync('{recordings,staging}/*', { cwd: speech }).map((name) => readText(join(speech, name)));
    const history = readText(join(speech, 'history.json')) ?? '';
    for (const { id, said } of recordings) {
      // The app may have ended before a word was said.
      if (said && !kept.some((text) => text?.startsWith(said))) yield `"${said}" is not kept`;
      if (!history.includes(id)) yield `"${said}" is in no list`;
    }
  },
};
