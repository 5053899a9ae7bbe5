/*
 * Draws the settings for dictation, reading aloud and kept recordings out of one sound object, and
 * writes each choice back through one change function. The tab takes both from useSoundSettings
 * and hands them to its sections, which keep no state of their own. A section shows further
 * controls only where the present settings give them an effect. Flat values are written as a
 * partial object, nested ones through a function that gets the current settings.
 */
import type { SpeechRefinementFlags, SpeechSettings } from '../../lib/types/app-config.ts';
import { useCatalogs } from '../settings/model-choice.tsx';
import { Setting } from '../settings/setting.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { percent } from '../ui/amounts.ts';
import { count } from '../ui/count.ts';
import { Pick } from '../ui/pick.tsx';
import { Segments, type Choice } from '../ui/segments.tsx';
import { Tick } from '../ui/tick.tsx';
import { playCue, type Cue } from './dictation.ts';
import { ModelPick, VoicePick } from './model-pick.tsx';
import { RecordingKey } from './recording-key-setting.tsx';
import { speechModelsOf } from './speech-models.ts';
import { useSoundSettings, type ChangeSound } from './use-sound-settings.ts';
import { valueOf } from './value-of.ts';

interface Props {
  sound: SpeechSettings;
  change: ChangeSound;
}

/**
 * Stays empty until the settings are there, so the sections below can rely on a complete sound
 * object.
 */
export function DictationTab() {
  const [sound, change] = useSoundSettings();
  if (!sound) return null;
  return (
    <>
      <h2>Dictation</h2>
      <RecordingKey value={sound.voiceRecordingShortcut} onChange={(key) => change({ voiceRecordingShortcut: key })} />
      <Setting
        name="Understands you"
        note={
          sound.voiceRecordingEnabled
            ? 'On this computer, where the thread’s model can’t hear.'
            : 'On this computer. Your recordings stay here.'
        }
      >
        <ModelPick label="Understands you" capability="asr" />
      </Setting>
      <Language sound={sound} change={change} />
      <Tick
        checked={sound.voiceRecordingEnabled}
        onChange={(voiceRecordingEnabled) => void change({ voiceRecordingEnabled })}
        note="Your voice then leaves this computer: the provider of the thread’s model gets each recording and writes it down. A model that can’t hear leaves it to this computer."
      >
        Send recordings to the thread’s model
      </Tick>
      <Cleanup sound={sound} change={change} />
      <Signals sound={sound} change={change} />
      <h2>Reading aloud</h2>
      <Setting name="Voice" note="Answers are read on this computer, from the button below them.">
        <span className="do">
          <ModelPick label="Reads aloud" capability="tts" />
          <VoicePick />
        </span>
      </Setting>
      <Tick
        checked={sound.includeCodeBlocksInSpeech}
        onChange={(includeCodeBlocksInSpeech) => void change({ includeCodeBlocksInSpeech })}
      >
        Read blocks of code, too
      </Tick>
      <h2>Recordings</h2>
      <Kept sound={sound} change={change} />
    </>
  );
}

/**
 * Stands in the picker for having no single language. It is never saved: choosing it writes an
 * empty list.
 */
const ANY = 'any';

/** Only where it changes something: the models of the shipped engine find out by themselves. */
function Language({ sound: { preferredLanguages, voiceRecordingEnabled }, change }: Props) {
  // The chosen speech model decides whether this setting appears at all. It is hidden while
  // recordings stay here and the model is either not chosen or runs on sherpa-onnx; sending
  // recordings to the thread's model brings it back whatever the runtime.
  const models = speechModelsOf(useWorkspace());
  const { catalog } = useStore(models.state) ?? {};
  // The result is dropped on purpose: the call ties this component to the choices, because
  // chosen() below is a plain read that would not draw it again.
  useStore(models.choices);
  const runtime = models.chosen('asr')?.runtime;
  if (!voiceRecordingEnabled && (runtime === undefined || runtime === 'sherpa-onnx')) return null;
  const names = new Intl.DisplayNames('en', { type: 'language' });
  // “auto” is no language to choose; the entry for whichever you speak covers it.
  const known = (catalog?.artifacts ?? []).flatMap(({ languages }) => languages).filter((code) => code !== 'auto');
  // Artifacts share languages, so the set removes repeats. The saved languages are added so that
  // the picker can still show them when the catalog has not arrived or no longer lists them. With
  // “en, de” known and “fr” saved, all three are offered, sorted by their English names rather
  // than by code.
  const choices = [...new Set([...known, ...preferredLanguages])]
    .map((value) => ({ value, label: names.of(value) ?? value }))
    .toSorted((one, other) => one.label.localeCompare(other.label));
  return (
    <Setting name="Language" note="Most models find out by themselves. Choose one when yours mistakes it.">
      <Pick
        label="Language"
        className="pick boxed"
        value={preferredLanguages.length === 1 ? (preferredLanguages[0] ?? ANY) : ANY}
        choices={[{ value: ANY, label: 'Whichever you speak' }, ...choices]}
        onChange={(code) => void change({ preferredLanguages: code === ANY ? [] : [code] })}
      />
    </Setting>
  );
}

/**
 * The ids are keys of refinementFlags, so a new flag needs only an entry here to get its tick.
 */
const FLAGS: readonly { id: keyof SpeechRefinementFlags; name: string; note?: string }[] = [
  { id: 'smartCleanup', name: 'Leave out slips of the tongue and set punctuation' },
  { id: 'selfCorrection', name: 'Follow when you correct yourself', note: '“At five, no, at six” becomes “At six”.' },
  { id: 'preserveTechnical', name: 'Leave names of code, files and commands as they are' },
];
const SELECTIONS: readonly Choice<SpeechSettings['remoteCleanupSelection']>[] = [
  { value: 'conversation', label: 'The thread’s model' },
  { value: 'fixed', label: 'Always the same' },
];

/**
 * The two switches are independent and can both be on; cleanupModeOf in dictation.ts then lets the
 * remote one win. The flags apply to either kind, so they show as soon as one is on. Each flag is
 * merged into the settings as they are at the time of writing, so two quick ticks don't undo each
 * other.
 */
function Cleanup({ sound, change }: Props) {
  const { localCleanupEnabled, remoteCleanupEnabled, refinementFlags, remoteCleanupSelection } = sound;
  return (
    <>
      <h2>Clean-up</h2>
      <Tick
        checked={localCleanupEnabled}
        onChange={(on) => void change({ localCleanupEnabled: on })}
        note="A model on this computer makes a written text of what you said, and keeps to what your corrections taught it."
      >
        Clean up on this computer
      </Tick>
      {localCleanupEnabled && (
        <Setting name="Cleans up">
          <ModelPick label="Cleans up" capability="cleanup" />
        </Setting>
      )}
      <Tick
        checked={remoteCleanupEnabled}
        onChange={(on) => void change({ remoteCleanupEnabled: on })}
        note="The text of each dictation is then sent to the provider of that model, in place of the one on this computer. Its use is paid as any other."
      >
        Let a model of your agents clean up
      </Tick>
      {remoteCleanupEnabled && (
        <Setting name="Which of them">
          <Segments
            label="Which of them"
            choices={SELECTIONS}
            value={remoteCleanupSelection}
            onChange={(selection) => void change({ remoteCleanupSelection: selection })}
          />
        </Setting>
      )}
      {remoteCleanupEnabled && remoteCleanupSelection === 'fixed' && <FixedModel sound={sound} change={change} />}
      {(localCleanupEnabled || remoteCleanupEnabled) &&
        FLAGS.map(({ id, name, note }) => (
          <Tick
            key={id}
            checked={refinementFlags[id]}
            onChange={(on) => void change((now) => ({ refinementFlags: { ...now.refinementFlags, [id]: on } }))}
            note={note}
          >
            {name}
          </Tick>
        ))}
    </>
  );
}

const NOBODY = '';

function FixedModel({ sound: { remoteCleanupModelId = NOBODY }, change }: Props) {
  // Keyed by id, so a model that several catalogs offer appears once, under the name read last.
  const models = new Map(useCatalogs().flatMap((catalog) => catalog.models.map(({ id, name }) => [id, name] as const)));
  // A saved model that no catalog lists, perhaps because the catalogs are still loading, gets an
  // entry under its bare id. Without it the picker would hold a value that is not among its
  // choices.
  if (!models.has(remoteCleanupModelId)) models.set(remoteCleanupModelId, remoteCleanupModelId || 'Choose a model');
  return (
    <Setting name="Model" note="Threads whose provider doesn’t have it keep what was heard.">
      <Pick
        label="Model for clean-up"
        className="pick boxed"
        value={remoteCleanupModelId}
        choices={[...models].map(([value, label]) => ({ value, label }))}
        onChange={(modelId) => void change({ remoteCleanupModelId: modelId })}
      />
    </Setting>
  );
}

const CUES: readonly { id: Cue; name: string }[] = [
  { id: 'listeningStarted', name: 'When it begins to listen' },
  { id: 'recordingStopped', name: 'When it stops' },
  { id: 'transcriptReady', name: 'When your words are in the composer' },
];
/**
 * Shares of the loudest cue, which playCue scales down further. A saved volume outside this list
 * is sorted in among them: 0.6 gives 0.25, 0.5, 0.6, 0.7 and 1.
 */
const VOLUMES = [0.25, 0.5, 0.7, 1];

function Signals({ sound: { cues }, change }: Props) {
  return (
    <>
      <h2>Signals</h2>
      {CUES.map(({ id, name }) => (
        <Tick
          key={id}
          checked={cues[id]}
          onChange={(on) => void change((now) => ({ cues: { ...now.cues, [id]: on } }))}
        >
          {name}
        </Tick>
      ))}
      <Setting name="Volume">
        <Pick
          label="Volume"
          className="pick boxed"
          value={cues.volume}
          choices={[...new Set([...VOLUMES, cues.volume])]
            .toSorted((one, other) => one - other)
            .map((value) => ({ value, label: percent(value) }))}
          onChange={(volume) => {
            // Played with the new volume directly, as the saved one may not have changed yet. It
            // sounds even if the tick for this cue is off, so that the choice can be heard.
            playCue('transcriptReady', volume);
            void change((now) => ({ cues: { ...now.cues, volume } }));
          }}
        />
      </Setting>
    </>
  );
}

/**
 * Offered along with the saved limit, so a limit of 50 appears between 30 and 100.
 */
const LIMITS = [10, 30, 100, 500];

function Kept({ sound: { historyLimit }, change }: Props) {
  const { api, asked, notices } = useWorkspace();
  // The limit is saved first and enforced only if that succeeded; otherwise recordings would be
  // deleted for a setting that was never kept.
  const keep = async (limit: number) => {
    if (await change({ historyLimit: limit }))
      await notices.attempt(() => valueOf(api.invoke('speech:enforceHistoryLimit', limit)));
  };
  const choose = (limit: number) => {
    // An equal or higher limit costs no recording and is taken at once. Going from 100 to 30 can
    // delete some, so it asks first, and the setting stays at 100 until that is confirmed.
    if (limit >= historyLimit) return void keep(limit);
    asked.set({
      title: `Keep only the last ${count(limit, 'recording')}?`,
      text: 'Older ones are deleted with their sound.',
      confirm: 'Keep only those',
      run: () => void keep(limit),
    });
  };
  return (
    <Setting name="Keep the last" note="Older ones are deleted with their sound.">
      <Pick
        label="Keep the last"
        className="pick boxed"
        value={historyLimit}
        choices={[...new Set([...LIMITS, historyLimit])]
          .toSorted((one, other) => one - other)
          .map((value) => ({ value, label: count(value, 'recording') }))}
        onChange={choose}
      />
    </Setting>
  );
}
