import { useEffect, useState } from 'react';
import type { CheckpointFileDiff, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import { DiffView, type DiffLayout } from '../diff/diff-view.tsx';
import type { Changes } from '../state/changes.ts';
import { sentenceOf } from '../state/notices.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';
import { isRunning, languageOf } from './change-names.ts';

type Loaded = { key: string; diff: CheckpointFileDiff } | { key: string; failure: string };

/** What a turn did to one file. */
export function FileDiff({ changes, turn, path, layout }: { changes: Changes; turn: TurnCheckpointSummary; path: string; layout: DiffLayout }) {
  const [loaded, setLoaded] = useState<Loaded | null>(null);
  const key = `${turn.id} ${path}`;
  // A running turn is told again with every change, and so is its file.
  const version = isRunning(turn) ? turn : turn.id;
  useEffect(() => {
    let current = true;
    changes.diff(turn, path).then(
      diff => { if (current) setLoaded({ key, diff }); },
      (error: unknown) => { if (current) setLoaded({ key, failure: sentenceOf(error) }); },
    );
    return () => { current = false; };
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [changes, key, version]);

  if (loaded?.key !== key) return <div className="diff-state"><WorkingLine>Reading the changes</WorkingLine></div>;
  if ('failure' in loaded) return <div className="diff-state"><StateLine mark="fail">{loaded.failure}</StateLine></div>;
  const { diff } = loaded;
  const instead = insteadOfText(diff);
  if (instead) return <div className="diff-state"><StateLine mark="todo">{instead}</StateLine></div>;
  return (
    <>
      <DiffView key={key} sides={diff} language={languageOf(path)} layout={layout} />
      {diff.truncated && <p className="diff-note fact">The file is long: only the part around its changes is shown.</p>}
    </>
  );
}

function insteadOfText({ binary, contentUnavailable, before, after }: CheckpointFileDiff): string {
  if (binary) return 'This file is no text.';
  if (contentUnavailable) return 'What stood in this file is not kept any more.';
  return !before && !after ? 'The file is empty.' : '';
}
