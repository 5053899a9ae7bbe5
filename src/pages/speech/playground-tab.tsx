/*
 * Lets the reader try speech models in both directions: a recorded or chosen sound is written
 * down, and a typed or loaded text is read aloud. A sound is staged behind the api and known here
 * only by a token, with which it is played, transcribed and finally discarded. The listening part
 * owns that token and the open recording, and gives both up when it leaves the page. The speaking
 * part shares the workspace's read-aloud, and its text outlives the page.
 */
import { useEffect, useRef, useState } from 'react';
import type { SpeechTranscripts } from '../../lib/types/speech.ts';
import { Setting } from '../settings/setting.tsx';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { size } from '../../lib/sizes.ts';
import { cleanupModeOf, languageOf } from './dictation.ts';
import { Listening } from './microphone.tsx';
import { ModelPick, VoicePick } from './model-pick.tsx';
import { readAloudOf } from './read-aloud.ts';
import { recordClip, RECORDING_TYPE, type Clip } from './recorder.ts';
import { soundPlayerOf } from './sound-player.ts';
import { speechModelsOf } from './speech-models.ts';
import { valueOf } from './value-of.ts';

/** What is typed to be read stays until the window closes. */
const typedText = perWorkspace(() => new Store(''));

/** To try models on sounds and texts. No sound is kept. */
export function PlaygroundTab() {
  return (
    <>
      <ListenPart />
      <SpeakPart />
    </>
  );
}

/**
 * The page holds no bytes, only the token under which they are staged. Whoever drops a Sound has
 * to discard its token as well.
 */
interface Sound {
  token: string;
  name: string;
  byteSize: number;
}

/**
 * At most one recording and one staged sound at a time. While a clip runs, its controls replace
 * those for playing, choosing and recording.
 */
function ListenPart() {
  const workspace = useWorkspace();
  const { api, notices, settings } = workspace;
  const models = speechModelsOf(workspace);
  const player = soundPlayerOf(workspace);
  const [clip, setClip] = useState<Clip>();
  const [sound, setSound] = useState<Sound>();
  const [isBusy, setBusy] = useState(false);
  const [isOpening, setOpening] = useState(false);
  const [text, setText] = useState<SpeechTranscripts>();
  // The player reports the token it was given, so this tells whether it is this sound that is
  // playing. It only matters where there is a sound, since the play button is drawn only then.
  const isHeard = useStore(player.heard) === sound?.token;
  // The cleanup below belongs to an early render and would see the clip and sound of that time.
  // Through this ref it reaches the latest ones.
  const held = useRef<{ clip?: Clip | undefined; sound?: Sound | undefined }>({});
  const isGone = useRef(false);
  // Has no dependency list on purpose: it runs after every render and so keeps the ref up to date.
  useEffect(() => {
    held.current = { clip, sound };
  });
  useEffect(() => {
    // React's strict mode runs an effect, its cleanup and the effect again in development. Without
    // this line the page would count as gone from then on.
    isGone.current = false;
    return () => {
      isGone.current = true;
      // Finishing the clip closes the microphone; its bytes are not used.
      void held.current.clip?.finish();
      if (held.current.sound) void api.invoke('speech:playgroundDiscard', held.current.sound.token);
      player.stop();
    };
  }, [api, player]);
  // Replaces the staged sound. Playback stops before the old token is discarded, and the old text
  // goes too, because it belongs to the sound before. The callers stage the new sound first, so a
  // failed import leaves the old one in place.
  const put = (next: Sound | undefined) => {
    player.stop();
    if (sound) void api.invoke('speech:playgroundDiscard', sound.token);
    setSound(next);
    setText(undefined);
  };
  const record = async () => {
    // Opening the microphone takes a while. The record button is disabled meanwhile, so that a
    // second click cannot open another recording.
    setOpening(true);
    try {
      const recording = await recordClip();
      // Nobody could close the microphone any more.
      if (isGone.current) await recording.finish();
      else setClip(recording);
    } finally {
      setOpening(false);
    }
  };
  const stop = async (recording: Clip) => {
    // Cleared before the wait, so that the stop button goes at once and leaving the page does not
    // finish the same clip a second time.
    setClip(undefined);
    const bytes = await recording.finish();
    put({ name: 'Your recording', ...(await valueOf(api.invoke('speech:playgroundStage', bytes, RECORDING_TYPE))) });
  };
  const choose = async () => {
    const path = await api.invoke('dialog:pickFile');
    // Null means that no file was chosen; the present sound and its text stay.
    if (path === null) return;
    const { fileName, ...staged } = await valueOf(api.invoke('speech:playgroundImportPath', path));
    put({ name: fileName, ...staged });
  };
  const play = async ({ token }: Sound) => {
    const { bytes, mimeType } = await valueOf(api.invoke('speech:playgroundReadAudio', token));
    // The token goes along as the id, which is what isHeard compares with.
    await player.play(token, bytes, mimeType);
  };
  const write = async ({ token }: Sound) => {
    setBusy(true);
    try {
      // Inside the try block, so that the button is freed again if no model can be had.
      const model = await models.require('asr');
      const language = languageOf(settings.config.get()?.sound);
      // A conversation's model has no conversation here.
      const config = settings.config.get()?.sound;
      // The remote clean-up is switched off in a copy, and the saved settings stay untouched.
      // Without settings, undefined is passed on.
      const cleanup = cleanupModeOf(config && { ...config, remoteCleanupEnabled: false }, models.chosen('cleanup')?.id);
      setText(
        await valueOf(api.invoke('speech:playgroundTranscribe', token, model.runtime, model.id, language, cleanup)),
      );
    } catch (error) {
      // Whoever left the page has dropped the sound.
      if (!isGone.current) throw error;
    } finally {
      setBusy(false);
    }
  };
  return (
    <>
      <h2>Listen</h2>
      <Setting name="Sound" note={sound ? `${sound.name}, ${size(sound.byteSize)}` : 'Speak, or choose a sound file.'}>
        <span className="do">
          {clip ? (
            <>
              <Listening recording={clip} />
              <button type="button" className="plain" onClick={() => void notices.attempt(() => stop(clip))}>
                Stop
              </button>
            </>
          ) : (
            <>
              {sound && (
                <button
                  type="button"
                  className="quiet"
                  onClick={() => (isHeard ? player.stop() : void notices.attempt(() => play(sound)))}
                >
                  {isHeard ? 'Stop' : 'Play'}
                </button>
              )}
              <button type="button" className="plain" onClick={() => void notices.attempt(choose)}>
                Choose a sound file…
              </button>
              <button type="button" className="plain" disabled={isOpening} onClick={() => void notices.attempt(record)}>
                Record
              </button>
            </>
          )}
        </span>
      </Setting>
      <Setting name="Model">
        <span className="do">
          <ModelPick label="Understands you" capability="asr" />
          <button
            type="button"
            className="plain"
            disabled={!sound || isBusy}
            onClick={() => sound && void notices.attempt(() => write(sound))}
          >
            {isBusy ? 'Writing' : 'Write it down'}
          </button>
        </span>
      </Setting>
      {text && (
        <Setting
          name="Text"
          note={text.rawTranscript === text.finalTranscript ? undefined : `Heard: ${text.rawTranscript}`}
        >
          <p className="spoken-text" role="status">
            {text.finalTranscript || 'Nothing was understood.'}
          </p>
        </Setting>
      )}
    </>
  );
}

/**
 * The id of this page's reading. It tells whether the shared read-aloud is busy with this text or
 * with something else in the workspace.
 */
const READING = 'playground';

/**
 * The button stops a reading that was started here and otherwise starts one. It stays enabled
 * during the reading even if the text is emptied, so that the reading can still be stopped.
 */
function SpeakPart() {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const aloud = readAloudOf(workspace);
  const isRead = useStore(aloud.now)?.id === READING;
  const typed = typedText(workspace);
  const text = useStore(typed);
  // The read-aloud belongs to the workspace and would go on after the page has closed.
  useEffect(() => () => aloud.stop(), [aloud]);
  const choose = async () => {
    const path = await api.invoke('dialog:pickFile');
    if (path === null) return;
    const file = await api.invoke('speech:playgroundReadText', path);
    // Thrown so that notices.attempt reports it. The typed text is replaced only after this point,
    // so a file without text leaves it alone.
    if (!file) throw new Error('There is no text in this file that could be read aloud.');
    typed.set(file.text);
    if (file.truncated) notices.add({ kind: 'info', message: `${file.fileName} is long: this is its beginning.` });
  };
  return (
    <>
      <h2>Speak</h2>
      <div className="text-setting">
        <textarea
          className="field spoken-text"
          aria-label="Text to read aloud"
          placeholder="Something to read aloud"
          rows={5}
          value={text}
          onChange={({ target }) => typed.set(target.value)}
        />
        <div className="answers">
          <button
            type="button"
            className="primary"
            disabled={!isRead && text.trim() === ''}
            onClick={() => (isRead ? aloud.stop() : void notices.attempt(() => aloud.read(READING, text)))}
          >
            {isRead ? 'Stop' : 'Read it aloud'}
          </button>
          <button type="button" className="quiet" onClick={() => void notices.attempt(choose)}>
            Choose a text file…
          </button>
          <span className="push" />
          <ModelPick label="Reads aloud" capability="tts" />
          <VoicePick />
        </div>
      </div>
    </>
  );
}
