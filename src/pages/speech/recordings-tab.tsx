/*
 * Lists the dictated recordings and shows the chosen one, with buttons to play, export, delete or
 * transcribe it again. The tab loads the whole history and counts a version up to have it read
 * anew, mostly on speech events. The detail works on the recording it is given and changes it only
 * through the API, so what it does comes back through that reload.
 */
import { useEffect, useState } from 'react';
import type { SpeechAttempt } from '../../lib/types/speech.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { List, type ListItem } from '../ui/patterns/list.tsx';
import type { MarkName } from '../ui/mark.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { clock, dayAndTime, moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { cleanupModeOf, languageOf } from './dictation.ts';
import { ModelPick } from './model-pick.tsx';
import { soundPlayerOf } from './sound-player.ts';
import { speechModelsOf } from './speech-models.ts';
import { valueOf } from './value-of.ts';

const PAGE = 100;

/** What was dictated, with its sound: also what the app or its engine did not live to write down. */
export function RecordingsTab() {
  const workspace = useWorkspace();
  const { api, asked, notices } = workspace;
  const now = useNow(60_000);
  const [version, setVersion] = useState(0);
  const [chosen, choose] = useState<string>();
  // The version goes along so that the list is read again when it changes.
  const answer = useAnswer('recordings', () => allRecordings(workspace), version);
  useEffect(
    () =>
      api.on('speech:event', ({ kind }) => {
        // Downloads and playback leave the list as it is, so they cause no reading.
        if (kind !== 'download' && kind !== 'playback') setVersion((before) => before + 1);
      }),
    [api],
  );
  // Runs when the tab goes away, so that a recording does not play on without its Stop button.
  useEffect(() => () => soundPlayerOf(workspace).stop(), [workspace]);
  const recordings = answer?.value ?? [];
  // These are only counted, for the button and its question; the deletion itself names no
  // recordings. One that is `stopping` counts too.
  const deletable = recordings.filter(({ stage }) => stage !== 'recording' && stage !== 'transcribing');
  // When nothing is chosen, or the chosen one has been deleted, the first is shown. An empty list
  // shows none.
  const shown = recordings.find(({ id }) => id === chosen) ?? recordings[0];
  const deleteAll = async () => {
    // The deletion needs the token from this request, so the two calls cannot change places.
    const token = await valueOf(api.invoke('speech:requestConfirmation', 'all-history', 'all'));
    await valueOf(api.invoke('speech:deleteAllHistory', token));
    setVersion((before) => before + 1);
  };
  return (
    <List
      label="Recordings"
      search
      groups={[{ items: recordings.map((recording) => itemOf(recording, now)) }]}
      chosen={shown?.id}
      onChoose={choose}
      actions={
        deletable.length > 0 && (
          <button
            type="button"
            className="quiet"
            onClick={() =>
              asked.set({
                title: `Delete ${count(deletable.length, 'recording')}?`,
                text: 'Their sound and their texts are gone then. What you have sent stays.',
                confirm: 'Delete all',
                run: () => void notices.attempt(deleteAll),
              })
            }
          >
            Delete all…
          </button>
        )
      }
      end={
        answer === null ? (
          <WorkingLine>Reading the recordings</WorkingLine>
        ) : answer.failure !== undefined ? (
          <FailedAnswer of={answer} />
        ) : (
          recordings.length === 0 && <StateLine mark="todo">What you dictate is kept here, with its sound.</StateLine>
        )
      }
    >
      {shown && <Recording key={shown.id} recording={shown} now={now} />}
    </List>
  );
}

/**
 * Follows the cursor until a page comes without one. With 250 recordings and full pages that is
 * three requests, of 100, 100 and 50. The first goes out without a cursor, and a failing page
 * fails the whole list.
 */
async function allRecordings({ api }: Workspace): Promise<SpeechAttempt[]> {
  const items: SpeechAttempt[] = [];
  let cursor: string | undefined;
  do {
    const page = await valueOf(api.invoke('speech:getHistory', cursor, PAGE));
    items.push(...page.items);
    cursor = page.nextCursor;
  } while (cursor !== undefined);
  return items;
}

/**
 * The names stand in for a missing text, both in the list and above the button that writes it
 * down. That is why `completed` reads as nothing understood: with a text, its name is not shown.
 */
const STAGES: Readonly<Record<SpeechAttempt['stage'], { mark: MarkName; name: string }>> = {
  recording: { mark: 'run', name: 'Is being recorded' },
  stopping: { mark: 'todo', name: 'Not written down' },
  transcribing: { mark: 'run', name: 'Is being written down' },
  completed: { mark: 'done', name: 'Nothing was understood' },
  failed: { mark: 'fail', name: 'Not written down' },
  cancelled: { mark: 'stop', name: 'Not written down' },
};

/**
 * An empty final text also falls back to the raw one, which `??` would not do.
 */
const textOf = ({ finalTranscript, rawTranscript }: SpeechAttempt): string => finalTranscript || rawTranscript || '';

function itemOf(recording: SpeechAttempt, now: number): ListItem {
  const { mark, name } = STAGES[recording.stage];
  return {
    id: recording.id,
    name: textOf(recording) || name,
    mark,
    fact: moment(recording.createdAt, now),
    also: recording.rawTranscript,
  };
}

function Recording({ recording, now }: { recording: SpeechAttempt; now: number }) {
  const workspace = useWorkspace();
  const { api, asked, notices, settings, threads } = workspace;
  const models = speechModelsOf(workspace);
  const player = soundPlayerOf(workspace);
  // `play` below gives the recording's id to the player, so the player's store tells which
  // recording is heard.
  const isHeard = useStore(player.heard) === recording.id;
  // The list keys this component by the recording's id, so choosing another one starts with a
  // fresh state.
  const [isBusy, setBusy] = useState(false);
  const { id, scope, stage, durationMs, rawTranscript, audioAvailable, errors, cleanupProvenance } = recording;
  const text = textOf(recording);
  // Not every scope has a thread, and a thread may not be found. The heading then leaves it out.
  const thread = 'threadId' in scope && scope.threadId ? threads.get(scope.threadId) : undefined;
  // The newest error counts, and only while the stage is `failed`: after a retry that worked,
  // older errors stay in the list but are not shown.
  const failure = stage === 'failed' ? errors.at(-1)?.error.message : undefined;
  // The sound is fetched when Play is pressed, not when the recording is shown.
  const play = async () => {
    const { bytes, mimeType } = await valueOf(api.invoke('speech:readAudio', id));
    await player.play(id, bytes, mimeType);
  };
  // Uses the model, the language and the cleanup that are set now, which may differ from those of
  // the first time. The button is also disabled by the `transcribing` stage, so it does not depend
  // on this flag alone.
  const retry = async () => {
    setBusy(true);
    try {
      const model = await models.require('asr');
      const sound = settings.config.get()?.sound;
      const cleanup = cleanupModeOf(sound, models.chosen('cleanup')?.id);
      await valueOf(api.invoke('speech:retryTranscription', id, model.runtime, model.id, languageOf(sound), cleanup));
    } finally {
      // Also after a failure, or the button would stay disabled.
      setBusy(false);
    }
  };
  const save = async () => {
    const path = await valueOf(api.invoke('speech:exportRecording', id));
    // A null path means there is no file to name, so no notice appears.
    if (path !== null) notices.add({ kind: 'info', message: `Saved as ${path}` });
  };
  // Takes a token for this one id first, as deleting all does. It does not count up the version
  // itself: the list follows when a speech event arrives.
  const remove = async () => {
    const token = await valueOf(api.invoke('speech:requestConfirmation', 'history-item', id));
    await valueOf(api.invoke('speech:deleteHistory', id, token));
  };
  // Parts that do not apply are false or undefined and are filtered out before joining. A length
  // of 0 is still told, because only `undefined` counts as unknown.
  const lead = [
    durationMs !== undefined && `${clock(durationMs)} long`,
    thread && `dictated in “${thread.title}”`,
    !audioAvailable && stage !== 'recording' && 'without its sound',
  ];
  return (
    <Detail
      title={dayAndTime(recording.createdAt, now)}
      lead={lead.filter(Boolean).join(', ')}
      actions={
        <>
          <button
            type="button"
            className="plain"
            disabled={!audioAvailable}
            onClick={() => (isHeard ? player.stop() : void notices.attempt(play))}
          >
            {isHeard ? 'Stop' : 'Play'}
          </button>
          <button type="button" className="quiet" disabled={!audioAvailable} onClick={() => void notices.attempt(save)}>
            Export…
          </button>
          <button
            type="button"
            className="quiet"
            disabled={stage === 'recording'}
            onClick={() =>
              asked.set({
                title: 'Delete this recording?',
                text: 'Its sound and its text are gone then.',
                confirm: 'Delete',
                run: () => void notices.attempt(remove),
              })
            }
          >
            Delete…
          </button>
        </>
      }
    >
      {failure && <StateLine mark="fail">{failure}</StateLine>}
      {!failure && cleanupProvenance?.error && (
        <StateLine mark="fail">It could not be cleaned up. {cleanupProvenance.error.message}</StateLine>
      )}
      {text && (
        <>
          <DetailHeading title="Text">
            <button type="button" className="quiet" onClick={() => void navigator.clipboard.writeText(text)}>
              Copy
            </button>
          </DetailHeading>
          <p className="spoken-text">{text}</p>
        </>
      )}
      {rawTranscript && rawTranscript !== text && (
        <>
          <DetailHeading title="As it was heard" />
          <p className="spoken-text">{rawTranscript}</p>
        </>
      )}
      {audioAvailable && stage !== 'recording' && (
        <>
          <DetailHeading title={text ? 'Write it down again' : STAGES[stage].name} />
          <div className="setting">
            <div>
              <ModelPick label="Understands you" capability="asr" />
            </div>
            <button
              type="button"
              className="plain"
              disabled={isBusy || stage === 'transcribing'}
              onClick={() => void notices.attempt(retry)}
            >
              {isBusy || stage === 'transcribing' ? 'Writing' : 'Write it down'}
            </button>
          </div>
        </>
      )}
    </Detail>
  );
}
