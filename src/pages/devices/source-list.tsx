/*
 * Lists the devices, screens and windows that can be watched, in groups, and hands the one that is
 * clicked to `onChoose`. Each kind is asked for on its own, so a slow or failing one does not hold
 * up the others. `useFound` turns an answer into null, a problem or a list of sources, and
 * `Sources` draws whichever it is. A new `version` from the parent goes down to each of these
 * requests.
 */
import type { ReactNode } from 'react';
import type { DisplaySource, DisplaySourceKind, DisplaySourceListing } from '../../lib/types/display.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/**
 * Both records are typed by kind, so a new kind of source needs a heading here and a sentence
 * below before it compiles.
 */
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

interface SourceListProps {
  /** Counts the reader's wishes to look again. */
  version: number;
  onChoose: (source: DisplaySource) => void;
}

/** All that can be watched now. */
export function SourceList(props: SourceListProps) {
  // The group for iOS is not even mounted on other platforms, so nothing asks for simulators
  // there.
  const { platform } = useWorkspace().api.windowInfo;
  return (
    <div className="scroll display-sources">
      <Devices kind="android" {...props} />
      {platform === 'darwin' && <Devices kind="ios" {...props} />}
      <Desktop {...props} />
    </div>
  );
}

function Devices({ kind, version, onChoose }: SourceListProps & { kind: DisplaySourceKind }) {
  return (
    <Group name={NAMES[kind]}>
      <Sources kind={kind} found={useFound(kind, version)} onChoose={onChoose} />
    </Group>
  );
}

function Desktop({ version, onChoose }: SourceListProps) {
  // Both hooks run before the early return below, since React needs the same hooks in the same
  // order at each render.
  const screens = useFound('desktop-screen', version);
  const windows = useFound('desktop-window', version);
  // What keeps programs from seeing the one mostly hides the other too.
  if (screens?.problem && screens.problem === windows?.problem)
    return (
      <Group name="Screens and windows">
        <Sources kind="desktop-screen" found={screens} onChoose={onChoose} />
      </Group>
    );
  // Also reached when neither has a problem: the check above first asks for one, or two missing
  // problems would count as equal and hide the windows.
  return (
    <>
      <Group name={NAMES['desktop-screen']}>
        <Sources kind="desktop-screen" found={screens} onChoose={onChoose} />
      </Group>
      <Group name={NAMES['desktop-window']}>
        <Sources kind="desktop-window" found={windows} onChoose={onChoose} />
      </Group>
    </>
  );
}

function Group({ name, children }: { name: string; children: ReactNode }) {
  return (
    <section aria-label={name}>
      <div className="label">
        <h2>{name}</h2>
      </div>
      {children}
    </section>
  );
}

type Found = Pick<DisplaySourceListing, 'sources' | 'problem'>;

/** Null while they are looked for. */
function useFound(kind: DisplaySourceKind, version: number): Found | null {
  const { api } = useWorkspace();
  const answer = useAnswer(kind, () => api.invoke('display:listSources', kind), version);
  // A null answer is passed on as null, for "still looking". An answer without a value becomes an
  // empty list with the failure as its problem, so callers have one shape to deal with.
  return answer && (answer.value ?? { sources: [], problem: answer.failure });
}

function Sources({
  kind,
  found,
  onChoose,
}: {
  kind: DisplaySourceKind;
  found: Found | null;
  onChoose: (source: DisplaySource) => void;
}) {
  if (!found) return <WorkingLine>Looking</WorkingLine>;
  // The problem is checked before the empty list, because a failed request also has no sources and
  // would otherwise read as "there is none".
  if (found.problem) return <StateLine mark="fail">{found.problem}</StateLine>;
  if (found.sources.length === 0) return <StateLine mark="todo">{NOTHING[kind]}</StateLine>;
  return found.sources.map((source) => (
    <button key={source.sourceId} type="button" className="item bare" onClick={() => onChoose(source)}>
      {source.iconUrl && <img className="m" src={source.iconUrl} alt="" />}
      <span className="name cut">{source.label}</span>
      {source.detail && <span className="fact">{source.detail}</span>}
    </button>
  ));
}
