import { DISPLAY_SOURCE_KINDS, type DisplaySource, type DisplaySourceKind } from '../../lib/types/display.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

const NAMES: Readonly<Record<DisplaySourceKind, string>> = {
  android: 'Android devices',
  ios: 'iOS simulators',
  'desktop-screen': 'Screens',
  'desktop-window': 'Windows',
};
const NOTHING: Readonly<Record<DisplaySourceKind, string>> = {
  android: 'None is connected. Plug one in with USB debugging on, or start an emulator.',
  ios: 'None is running. Start one in Xcode or in the Simulator.',
  'desktop-screen': 'There is none.',
  'desktop-window': 'No other program has a window open.',
};

/** All that can be watched now. `version` counts the reader's wishes to look again. */
export function SourceList({ version, onChoose }: { version: number; onChoose: (source: DisplaySource) => void }) {
  const { platform } = useWorkspace().api.windowInfo;
  return (
    <div className="scroll display-sources">
      {DISPLAY_SOURCE_KINDS.filter((kind) => kind !== 'ios' || platform === 'darwin').map((kind) => (
        <section key={kind} aria-label={NAMES[kind]}>
          <div className="label">
            <h2>{NAMES[kind]}</h2>
          </div>
          <Sources kind={kind} version={version} onChoose={onChoose} />
        </section>
      ))}
    </div>
  );
}

function Sources({
  kind,
  version,
  onChoose,
}: {
  kind: DisplaySourceKind;
  version: number;
  onChoose: (source: DisplaySource) => void;
}) {
  const { api } = useWorkspace();
  const answer = useAnswer(kind, () => api.invoke('display:listSources', kind), version);
  if (!answer) return <WorkingLine>Looking</WorkingLine>;
  const { sources = [], problem = answer.failure } = answer.value ?? {};
  if (problem) return <StateLine mark="fail">{problem}</StateLine>;
  if (sources.length === 0) return <StateLine mark="todo">{NOTHING[kind]}</StateLine>;
  return sources.map((source) => (
    <button key={source.sourceId} type="button" className="item bare" onClick={() => onChoose(source)}>
      {source.iconUrl && <img className="m" src={source.iconUrl} alt="" />}
      <span className="name cut">{source.label}</span>
      {source.detail && <span className="fact">{source.detail}</span>}
    </button>
  ));
}
