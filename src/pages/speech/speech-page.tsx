/*
 * Draws the speech page, with its tabs on top and the chosen one below. `SpeechPage` hands its
 * subject to `OpenedAt`, which finds the tab for it and starts loading the models. The settings
 * columns wait for that load, while the recordings are drawn without waiting.
 */
import './speech.css';
import { useState, type FC } from 'react';
import type { SubjectProps } from '../feature.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Frame, InHead } from '../ui/patterns/frame.tsx';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { DictationTab } from './dictation-tab.tsx';
import { LessonsTab } from './lessons-tab.tsx';
import { ModelsTab } from './models-tab.tsx';
import { PlaygroundTab } from './playground-tab.tsx';
import { RecordingsTab } from './recordings-tab.tsx';
import { speechModelsOf } from './speech-models.ts';
import { SPEECH_TABS, type SpeechTabId } from './speech-settings.ts';

/** `RecordingsTab` draws a list of its own; the others are columns of settings. */
const COLUMNS: Readonly<Record<Exclude<SpeechTabId, 'recordings'>, FC>> = {
  dictation: DictationTab,
  models: ModelsTab,
  lessons: LessonsTab,
  playground: PlaygroundTab,
};

/** Opened at a tab's id, or at the name of a setting. */
export function SpeechPage({ subject }: SubjectProps) {
  // The key mounts `OpenedAt` anew for another subject; without it `useState` would keep the tab
  // from before.
  return <OpenedAt key={subject} subject={subject} />;
}

function OpenedAt({ subject }: SubjectProps) {
  const workspace = useWorkspace();
  const models = speechModelsOf(workspace);
  // Takes an id such as `models` or a name such as `Models`. Anything else, like the setting
  // `Volume`, opens dictation.
  const [id, open] = useState(SPEECH_TABS.find((tab) => tab.id === subject || tab.name === subject)?.id ?? 'dictation');
  const loaded = useAnswer('models', () => models.load());
  // A state from an earlier load counts too, so the column can show while this one still runs.
  const isLoaded = useStore(models.state) !== null;
  const tabs = <Tabs label="Speech" tabs={SPEECH_TABS} value={id} onChange={open} />;
  if (id === 'recordings')
    return (
      <>
        <InHead tabs={tabs} />
        <RecordingsTab />
      </>
    );
  // `recordings` has returned above, which narrows `id` to the keys of `COLUMNS`.
  const Column = COLUMNS[id];
  return (
    <Frame tabs={tabs}>
      <div className="scroll">
        <div className="column">
          {loaded?.failure !== undefined ? (
            <FailedAnswer of={loaded} />
          ) : isLoaded ? (
            <div className="sheet-of-settings">
              <Column />
            </div>
          ) : (
            <WorkingLine>Looking for models</WorkingLine>
          )}
        </div>
      </div>
    </Frame>
  );
}
