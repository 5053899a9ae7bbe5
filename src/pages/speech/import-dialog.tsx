/*
 * Asks for the path of a model that is already on the computer, has it checked, and imports it for
 * one use. The path is typed or picked, and a changed path is checked anew through useAnswer. The
 * check decides whether the form can be confirmed, which use is suggested and what the state line
 * says. After the import the workspace's speech models are loaded again, so that what draws them
 * can show the new one.
 */
import { useState } from 'react';
import type { SpeechCapability } from '../../lib/types/speech.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { speechModelsOf } from './speech-models.ts';
import { valueOf } from './value-of.ts';

const USES: readonly { value: SpeechCapability; label: string }[] = [
  { value: 'asr', label: 'Understands speech' },
  { value: 'cleanup', label: 'Cleans up what was heard' },
  { value: 'tts', label: 'Reads aloud' },
];

export function ImportDialog({ onClose }: { onClose: () => void }) {
  const workspace = useWorkspace();
  const { api, notices } = workspace;
  const [path, setPath] = useState('');
  // Stays undefined until the reader picks a use. From then on it wins over the suggestion, also
  // when the path changes later.
  const [use, setUse] = useState<SpeechCapability>();
  // A failed request leaves this undefined, as a blank path does, so the form stays unready and no
  // state line is drawn.
  const check = useAnswer(path, async () =>
    path.trim() === '' ? undefined : valueOf(api.invoke('speech:validateModelPath', path)),
  )?.value;
  // Only clean-up runs on llama.cpp.
  const capability = use ?? (check?.runtime === 'gguf' ? 'cleanup' : 'asr');
  const choose = async () => {
    const chosen = await api.invoke('dialog:pickFile');
    if (chosen !== null) setPath(chosen);
  };
  const submit = async () => {
    // The path as the check normalized it goes first; the typed one only fills in where the check
    // gave none.
    await valueOf(api.invoke('speech:importModel', check?.normalizedPath ?? path, capability));
    await speechModelsOf(workspace).load();
  };
  const name = check?.identity?.displayName;
  return (
    <FormDialog
      title="Import a model"
      confirm="Import it"
      ready={check?.ok === true}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextLine label="Path" autoFocus placeholder="A file, or a folder with a model" value={path} onChange={setPath} />
      <div className="line">
        On this computer
        <button type="button" className="plain" onClick={() => void notices.attempt(choose)}>
          Choose a file…
        </button>
      </div>
      <div className="line">
        What it does
        <Pick label="What it does" value={capability} choices={USES} onChange={setUse} />
      </div>
      {check && (
        <StateLine mark={check.ok ? 'done' : 'fail'}>
          {check.ok && check.runtime === 'gguf'
            ? 'It can be listed. Clean-up only uses the models that the app offers.'
            : check.ok && name
              ? `${name} can be imported.`
              : check.reason}
        </StateLine>
      )}
    </FormDialog>
  );
}
