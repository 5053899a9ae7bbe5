/*
 * Lets the reader choose the model for one capability, and the voice of the model that reads
 * aloud. Both pickers keep no state of their own: they draw what the workspace's speech models
 * hold and hand each choice back to them. Both subscribe to the state and the choices, because
 * what is usable and what is chosen are worked out from those during the render.
 */
import type { SpeechCapability } from '../../lib/types/speech.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Pick } from '../ui/pick.tsx';
import { speechModelsOf } from './speech-models.ts';

/** Which of the models on this computer does something; a way to get one where there is none. */
export function ModelPick({ label, capability }: { label: string; capability: SpeechCapability }) {
  const workspace = useWorkspace();
  const models = speechModelsOf(workspace);
  useStore(models.state);
  useStore(models.choices);
  const usable = models.usable(capability);
  const chosen = models.chosen(capability);
  if (!chosen)
    return (
      <button
        type="button"
        className="plain"
        aria-label={`${label}: get a model`}
        onClick={() => workspace.navigation.openSettings('speech', 'models')}
      >
        Get a model
      </button>
    );
  return (
    <Pick
      label={label}
      className="pick boxed"
      value={chosen.id}
      choices={usable.map(({ id, name }) => ({ value: id, label: name }))}
      onChange={(id) => void models.choose(capability, id)}
    />
  );
}

/** The voice of the chosen model; nothing where it has only one. */
export function VoicePick() {
  const models = speechModelsOf(useWorkspace());
  useStore(models.state);
  useStore(models.choices);
  // The choice of a voice is held as an index into this list, while the picker below works with
  // the voice's own id.
  const voices = models.chosen('tts')?.voices ?? [];
  const voice = voices[models.voice];
  // An index beyond the list gives undefined, and then no picker is drawn either.
  if (voice === undefined || voices.length < 2) return null;
  return (
    <Pick
      label="Voice"
      className="pick boxed"
      value={voice}
      choices={voices.map((value) => ({ value, label: nameOfVoice(value) }))}
      onChange={(name) => models.chooseVoice(name)}
    />
  );
}

/**
 * The first letter of a voice id is looked up here, the second in the table below.
 */
const ACCENTS: Readonly<Record<string, string>> = { a: 'American', b: 'British' };
const SPEAKERS: Readonly<Record<string, string>> = { f: 'woman', m: 'man' };

/** `bf_emma` is Emma, a British woman. */
function nameOfVoice(id: string): string {
  // For “bf_emma” kind is “bf” and name is “emma”, which gives “Emma, British woman”; “af” alone
  // gives “American woman”. An id whose first part is not exactly two known letters is shown
  // unchanged.
  const [kind = '', name] = id.split('_');
  const accent = ACCENTS[kind[0] ?? ''];
  const speaker = SPEAKERS[kind[1] ?? ''];
  if (!accent || !speaker || kind.length !== 2) return id;
  return name ? `${name[0]?.toUpperCase()}${name.slice(1)}, ${accent} ${speaker}` : `${accent} ${speaker}`;
}
