/*
 * Plugs speech into the app: what runs at start, the parts it adds to the composer, answers and
 * footer, its settings page and its commands. Most of its code is loaded on demand, and the
 * commands reach it through two small loaders. Which commands are offered follows from
 * workspace.spoken, which dictation.ts keeps in step with its take.
 */
import { Mic } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { showsConversation } from '../state/conditions.ts';
import type { Workspace } from '../state/workspace.ts';
import { later } from '../ui/later.tsx';
import { followRecordingKey } from './follow-recording-key.ts';
import { tellOfInterrupted } from './interrupted.ts';
import { SPEECH_SETTINGS } from './speech-settings.ts';

/**
 * Imported on first use, so conditions that must answer at once read workspace.spoken instead.
 */
const dictation = async (workspace: Workspace) => (await import('./dictation.ts')).dictationOf(workspace);
const readAloud = async (workspace: Workspace) => (await import('./read-aloud.ts')).readAloudOf(workspace);

export const speech: Feature = {
  start: (workspace) => {
    followRecordingKey(workspace);
    tellOfInterrupted(workspace);
  },
  ComposerButton: later(async () => (await import('./microphone.tsx')).Microphone, { ahead: true }),
  AnswerActions: later(async () => (await import('./read-aloud-button.tsx')).ReadAloudButton, { ahead: true }),
  FooterLine: later(async () => (await import('./sound-line.tsx')).SoundLine, { ahead: true }),
  // Runs beside the sending and is not awaited; any failure, even of the import, is swallowed.
  messageSent: (workspace, thread, text) =>
    // What a message teaches is none of its writer's worries.
    void import('./corrections.ts')
      .then(({ correctionsOf }) => correctionsOf(workspace).learn(thread, text))
      .catch(() => undefined),
  settingsPages: [
    {
      id: 'speech',
      name: 'Speech',
      icon: Mic,
      Page: later(async () => (await import('./speech-page.tsx')).SpeechPage),
      settings: SPEECH_SETTINGS,
    },
  ],
  commands: [
    {
      title: 'Dictate a message',
      also: 'speak voice microphone record',
      // Still true while the microphone opens, but toggle ignores a second call then.
      when: (workspace) => !workspace.spoken.get() && showsConversation(workspace),
      run: (workspace) => void dictation(workspace).then((it) => it.toggle(workspace.currentThread())),
    },
    {
      title: 'Stop dictating and write it down',
      when: ({ spoken }) => spoken.get()?.stop !== undefined,
      run: ({ spoken }) => spoken.get()?.stop?.(),
    },
    {
      title: 'Discard the dictation',
      // While listening, leave discards the recording, after a question if it has lasted long
      // enough.
      when: ({ spoken }) => spoken.get()?.stop !== undefined,
      run: (workspace) => void dictation(workspace).then((it) => it.leave()),
    },
    {
      title: 'Don’t write the dictation down',
      // Spoken without a stop function means writing: the same leave then keeps the recording and
      // only gives up the wait.
      when: ({ spoken }) => spoken.get() !== null && !spoken.get()?.stop,
      run: (workspace) => void dictation(workspace).then((it) => it.leave()),
    },
    {
      title: 'Read the last answer aloud, or stop reading',
      also: 'speak voice listen',
      when: showsConversation,
      // The import happens inside attempt, so a failed load is handled like a failure to read.
      run: (workspace) => void workspace.notices.attempt(async () => (await readAloud(workspace)).toggle()),
    },
    {
      title: 'Show the recordings',
      also: 'dictation history transcript',
      run: ({ navigation }) => navigation.openSettings('speech', 'recordings'),
    },
  ],
};
