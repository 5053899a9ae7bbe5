/*
 * Draws one open conflict as a pane of lines for each side, with buttons that pick an outcome. The
 * conflict comes in through the props, a choice leaves through `onSettle`, and typed text leaves
 * through `onWrite` and comes back as `conflict.writing`. That field alone decides whether the
 * choices or the text field stand at the bottom. The one thing remembered here is whether the
 * common base is unfolded.
 */
import { type ReactNode, useMemo, useState } from 'react';
import { diffRows, linesOf, type SideLine } from '../diff/diff-lines.ts';
import { Line, useColours } from '../diff/diff-view.tsx';
import type { Conflict, Settlement } from './conflict-document.ts';

interface Props {
  name: string;
  conflict: Conflict;
  currentName: string;
  /**
   * Shown where the current side's label is just `HEAD`; a different label is shown as it stands.
   */
  firstLine: number;
  language: string;
  onSettle: (settlement: Settlement) => void;
  /**
   * Writing starts from both sides joined, less the last line feed: `a\n` and `b\n` give `a\nb`.
   * Taking the text puts that line feed back, but an empty text stays empty and so settles to no
   * lines at all. `undefined` ends the writing, while an empty string keeps the field open.
   */
  onWrite: (text: string | undefined) => void;
}

/**
 * Stands for an empty side, in its pane and in the description of its button.
 */
const NO_LINES = 'No lines';

/** An open conflict. Neither side is right yet, so neither is green. */
export function ConflictBlock({ name, conflict, currentName, firstLine, language, onSettle, onWrite }: Props) {
  const { current, incoming, base, currentLabel, incomingLabel, writing: written } = conflict;
  const [showsBase, setShowsBase] = useState(false);
  // The sides are compared with each other, not with the base. Both count from `firstLine`,
  // because either would begin there if it were taken.
  const rows = useMemo(
    () => diffRows({ before: current, after: incoming, beforeStartLine: firstLine, afterStartLine: firstLine }),
    [current, incoming, firstLine],
  );
  // `taken` is the text the button would put into the file, passed on as its accessible
  // description.
  const button = (label: string, run: () => void, look = 'plain', taken?: string) => (
    <button type="button" className={`${look} small`} aria-description={taken} onClick={run}>
      {label}
    </button>
  );
  // A missing base counts as empty here; the button that unfolds it is only drawn when `base`
  // isn't null.
  const baseLines = linesOf(base ?? '').map((text, at) => ({ number: firstLine + at, at, text }));
  return (
    <div className="conflict" role="group" aria-label={name}>
      <Side
        title="Current"
        label={currentLabel === 'HEAD' ? currentName : currentLabel}
        text={current}
        lines={rows.flatMap(({ before }) => before ?? [])}
        language={language}
      >
        {button('Take current', () => onSettle({ how: 'current' }), 'plain', current || NO_LINES)}
      </Side>
      <Side
        title="Incoming"
        label={incomingLabel.replace(/^([0-9a-f]{7})[0-9a-f]{33,}$/, '$1')}
        text={incoming}
        lines={rows.flatMap(({ after }) => after ?? [])}
        language={language}
      >
        {button('Take incoming', () => onSettle({ how: 'incoming' }), 'plain', incoming || NO_LINES)}
      </Side>
      {showsBase && (
        <Side title="What both began from" label="" text={base ?? ''} lines={baseLines} language={language} />
      )}
      {written === undefined ? (
        <footer>
          {button('Take both', () => onSettle({ how: 'both' }))}
          {button('Write it yourself', () => onWrite((current + incoming).replace(/\n$/, '')), 'quiet')}
          {base !== null &&
            button(`${showsBase ? 'Hide' : 'Show'} what both began from`, () => setShowsBase(!showsBase), 'quiet')}
        </footer>
      ) : (
        <>
          <textarea
            className="field"
            autoFocus
            spellCheck={false}
            aria-label={`Text for ${name.toLowerCase()}`}
            value={written}
            onChange={(event) => onWrite(event.target.value)}
          />
          <footer>
            {button('Take this text', () => onSettle({ how: 'written', text: written && `${written}\n` }))}
            {button('Cancel', () => onWrite(undefined), 'quiet')}
          </footer>
        </>
      )}
    </div>
  );
}

function Side({
  title,
  label,
  text,
  lines,
  language,
  children,
}: {
  title: string;
  label: string;
  text: string;
  /**
   * `at` serves as the key of a line, so it must be unique within one side.
   */
  lines: SideLine[];
  language: string;
  children?: ReactNode;
}) {
  // Coloured from the side's whole text rather than line by line, so `text` and `lines` must
  // belong to the same side.
  const colours = useColours(text, language);
  return (
    <section>
      <header>
        <b>{title}</b>
        <span className="fact cut" title={label}>
          {label}
        </span>
        <span className="push" />
        {children}
      </header>
      {lines.map((line) => (
        <Line key={line.at} line={line} kind="ctx" colours={colours} />
      ))}
      {lines.length === 0 && <p className="dim">{NO_LINES}</p>}
    </section>
  );
}
