/*
 * Draws the changes of one file. Sides that are whole, no binary and different as lines go to the
 * diff view. Otherwise git's patch text is turned into rows, and where that has no changed lines
 * worth showing, a sentence gives the reason. Around this, FileDiff puts the bar with the name and
 * the actions, and it stands in with a progress or failure line while there is no value.
 */
import { type ReactNode, useMemo } from 'react';
import { Virtualizer } from 'virtua';
import type { GitFileDiff } from '../../lib/types/source-control/git.ts';
import { folderOf, languageOf, nameOf } from '../files/path-names.ts';
import { linesOf } from '../diff/diff-lines.ts';
import { type DiffLayout, DiffView, Line } from '../diff/diff-view.tsx';
import { useDiffLayout } from '../diff/use-diff-layout.tsx';
import { FailedAnswer, StateLine, WorkingLine } from '../ui/state-line.tsx';
import type { Answer } from '../ui/use-answer.ts';

/**
 * The first character of a patch line decides how it is drawn. Lines that begin otherwise, such as
 * '\ No newline at end of file', have no entry and are left out.
 */
const KINDS: Readonly<Record<string, 'add' | 'del' | 'ctx'>> = { '+': 'add', '-': 'del', ' ': 'ctx' };

/** A file's name, what can be done with it, and how it changed. */
export function FileDiff({
  path,
  note,
  answer,
  children,
}: {
  path: string;
  note?: string | undefined;
  /**
   * Null means still reading. An answer without a value is shown as failed.
   */
  answer: Answer<GitFileDiff> | null;
  children: ReactNode;
}) {
  const [layout, layoutChoice] = useDiffLayout();
  return (
    <>
      <FileBar path={path} note={note}>
        {layoutChoice}
        {children}
      </FileBar>
      {answer?.value ? (
        <Differences key={path} diff={answer.value} layout={layout} />
      ) : (
        <div className="diff-state">
          {answer ? <FailedAnswer of={answer} /> : <WorkingLine>Reading the changes</WorkingLine>}
        </div>
      )}
    </>
  );
}

export function FileBar({ path, note, children }: { path: string; note?: string | undefined; children: ReactNode }) {
  return (
    <div className="toolbar git-file">
      <b className="cut">{nameOf(path)}</b>
      <span className="fact cut">{[folderOf(path), note].filter(Boolean).join(', ')}</span>
      <span className="push" />
      {children}
    </div>
  );
}

function Differences({ diff, layout }: { diff: GitFileDiff; layout: DiffLayout }) {
  const { path, content, binary, truncated, before, after } = diff;
  // A missing side counts as empty, so a new file is compared with nothing. The memo keeps the
  // same object until a text changes, which spares the comparison below.
  const sides = useMemo(() => ({ before: before ?? '', after: after ?? '' }), [before, after]);
  // Compares what linesOf makes of the sides and not the raw texts, as a difference that it leaves
  // out would give a diff view without a changed line.
  const isVisible = useMemo(() => linesOf(sides.before).join('\n') !== linesOf(sides.after).join('\n'), [sides]);
  if (!binary && !truncated && isVisible) return <DiffView sides={sides} language={languageOf(path)} layout={layout} />;
  // Sides that were cut can't be compared, and equal ones hide a change of line ends or of a submodule.
  const differs = !binary && /^[+-](?!\+\+ |-- )/m.test(content);
  // Other bytes, and the same letters, all of which could be read.
  const isRecoded = differs && !truncated && before && before === after && !before.includes('\uFFFD');
  // The pattern looks for changed lines and passes over the file heads: '+a' counts, '+++ b/f' and
  // '--- a/f' do not. A recoded file has such lines too, but they would read the same on both
  // sides, so a sentence replaces them.
  const hasLines = differs && !isRecoded;
  return (
    <>
      {hasLines ? (
        <Patch text={content} />
      ) : (
        <div className="diff-state">
          <StateLine mark="todo">
            {isRecoded ? 'Only the encoding of this file changed.' : insteadOfLines(diff)}
          </StateLine>
        </div>
      )}
      {truncated && hasLines && (
        <p className="diff-note fact">This diff was cut: the file is too large to be shown whole.</p>
      )}
    </>
  );
}

/**
 * The first reason that holds is given, so the order counts. A binary file that was also cut is
 * called binary, and whether the file is empty is asked only once it is known not to be cut.
 */
function insteadOfLines({ path, content, binary, truncated, before, after }: GitFileDiff): string {
  // Git looks into no other folder.
  if (path.endsWith('/')) return 'This folder is a repository of its own.';
  if (binary) return 'This file is no plain text, so its changes can’t be shown.';
  if (/^old mode /m.test(content)) return 'Only the file’s permissions changed.';
  if (truncated) return 'This file is too large to be shown.';
  return !before && !after ? 'The file is empty.' : 'No line of this file changed.';
}

function Patch({ text }: { text: string }) {
  const lines = useMemo(() => patchLines(text), [text]);
  return (
    <div className="diff scroll" tabIndex={0} role="region" aria-label="Changes of the file">
      <Virtualizer>{lines}</Virtualizer>
    </div>
  );
}

/**
 * Counts the line numbers of both sides while it goes through the patch. A removed line shows its
 * old number, any other its new one. After '@@ -4,2 +7,3 @@' the line ' a' gets 7, '-b' gets 5 and
 * '+c' gets 8.
 */
export function patchLines(patch: string): ReactNode[] {
  // A new file comes without a head.
  const body = patch.startsWith('diff ') ? patch.slice(patch.indexOf('\n@@') + 1) : patch;
  // Counting starts at 1 for a patch without hunk heads. Where there is a file head it was cut off
  // above, or its '---' and '+++' lines would be drawn as changes.
  let [older, newer] = [1, 1];
  return body.split('\n').flatMap((line, key) => {
    const head = /^@@ -(\d+)\S* \+(\d+)\S* @@ ?(.*)/.exec(line);
    if (head) {
      // Each hunk sets both counters afresh. Its row shows the text after the second @@, or else a
      // line number. For a deleted file the new side starts at 0, which is no line, so the old
      // number is used.
      [older, newer] = [Number(head[1]), Number(head[2])];
      return (
        <div key={key} className="gap">
          {head[3] || `Line ${newer || older}`}
        </div>
      );
    }
    const kind = KINDS[line.charAt(0)];
    // The empty string that split leaves after a final line end has no kind either, and so gives
    // no row.
    if (!kind) return [];
    const number = kind === 'del' ? older : newer;
    // A context line is in both files and moves both counters on.
    if (kind !== 'add') older += 1;
    if (kind !== 'del') newer += 1;
    return <Line key={key} line={{ number, at: 0, text: line.slice(1) }} kind={kind} colours={[]} />;
  });
}
