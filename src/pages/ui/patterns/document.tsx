/*
 * Lays out a long text as sections, each followed by its notes, beside a pane with contents and
 * versions. Document holds which note is current and which one is being written, and
 * usePlacedNotes gets both along with the article. It hands back ranges by note id, through which
 * a click on the text finds its note. The contents reach a part by its data-part, which works for
 * the article and the editor alike. When an editor is given, it replaces the article and its
 * notes, while the pane stays.
 */
import { MessageSquarePlus } from 'lucide-react';
import { useRef, useState, type MouseEvent, type ReactNode } from 'react';
import { count } from '../count.ts';
import {
  Note,
  usePlacedNotes,
  WordsToNote,
  Writing,
  type BegunNote,
  type DocumentNote,
  type NoteActions,
} from './margin-notes.tsx';
import { Frame, type FrameProps } from './frame.tsx';
import { IconButton } from '../icon-button.tsx';
import { Mark, type MarkName } from '../mark.tsx';
import { moment } from '../times.ts';
import { moveThroughItems } from '../move-through-items.ts';
import { useNow } from '../use-now.ts';
import './document.css';

/**
 * The id ties things together: notes name it as their part, and the contents look it up as
 * data-part in the page.
 */
export interface DocumentPart {
  id: string;
  title: string;
  /** `Markdown`, or whatever else is read. */
  body: ReactNode;
  /** How much is missing in it. */
  gaps?: number;
  /** Nothing can be remarked on it. */
  closed?: boolean;
  /** It belongs to the part before it. */
  isWithin?: boolean;
}

export interface DocumentVersion {
  version: number;
  mark: MarkName;
  markLabel?: string;
  time: number;
  /** How it stands, and who wrote it. */
  under: string;
}

/**
 * The children of the frame are left out because Document fills them itself.
 */
interface Props extends Omit<FrameProps, 'side' | 'children'> {
  title: string;
  lead?: ReactNode;
  parts: readonly DocumentPart[];
  notes: readonly DocumentNote[];
  /** Absent for a text that can only be read. */
  noting?: NoteActions | undefined;
  /** The newest first. */
  versions: readonly DocumentVersion[];
  /**
   * The one that is shown, which need not be the newest.
   */
  version: number;
  onVersion: (version: number) => void;
  /** Further sections of the pane. */
  pane?: ReactNode;
  /** In place of the text: a form that changes it. Its parts carry their ids as `data-part`. */
  editor?: ReactNode;
}

/** A text that is read at length, with its contents and versions at the left and remarks in the margin. */
export function Document({
  title,
  lead,
  parts,
  notes,
  noting,
  versions,
  version,
  onVersion,
  pane,
  editor,
  ...frame
}: Props) {
  // Encloses the article or the editor, whichever is drawn, so goTo searches here; the article has
  // no element while an editor is shown.
  const sheet = useRef<HTMLDivElement>(null);
  const article = useRef<HTMLElement>(null);
  const [current, setCurrent] = useState<string | null>(null);
  // One note at a time: beginning another replaces this one, with its part and its quoted words.
  const [begun, setBegun] = useState<BegunNote | null>(null);
  const ranges = usePlacedNotes(article, notes, current, begun);
  const goTo = (part: string) => {
    // The id is escaped because it stands inside a selector, where a quotation mark in it would
    // break the query.
    const place = sheet.current?.querySelector(`[data-part="${CSS.escape(part)}"]`);
    place?.scrollIntoView({ block: 'start' });
    // Brings the keyboard along, to the heading in the article or to the first field of the part
    // in an editor. The focus must not scroll, or it could undo the position just set.
    place?.querySelector<HTMLElement>('h3[tabindex], textarea')?.focus({ preventScroll: true });
  };
  /** Underlined words bring their remark up. */
  const onClick = ({ clientX, clientY }: MouseEvent) => {
    const at = document.caretPositionFromPoint(clientX, clientY);
    // Letting go of the mouse after selecting words also makes a click. With a selection standing,
    // the current note is left alone.
    if (!at || !getSelection()?.isCollapsed) return;
    // Where the ranges of two notes overlap, the first in the map wins.
    const hit = [...ranges.current].find(([, range]) => range.isPointInRange(at.offsetNode, at.offset));
    if (hit) setCurrent(hit[0]);
  };
  // One key handler spans the pane, so the arrows run on from the last part of the contents to the
  // first version and to further lines of class item.
  return (
    <Frame
      {...frame}
      paneLabel="Contents and versions"
      pane={
        <div className="scroll list" onKeyDown={moveThroughItems}>
          <div>
            <Contents parts={parts} notes={notes} onChoose={goTo} />
            {versions.length > 0 && <Versions versions={versions} version={version} onChoose={onVersion} />}
            {pane}
          </div>
        </div>
      }
    >
      <div ref={sheet} className="scroll">
        {editor ?? (
          <article ref={article} className="document" aria-label={title} onClick={onClick}>
            <h2>{title}</h2>
            {lead && <div className="lead">{lead}</div>}
            {parts.flatMap((part) => [
              <section
                key={part.id}
                className={part.isWithin ? 'part within' : 'part'}
                data-part={part.id}
                data-closed={part.closed || undefined}
                aria-label={part.title}
              >
                <header>
                  <h3 tabIndex={-1}>{part.title}</h3>
                  {noting && !part.closed && (
                    <IconButton
                      label={`Add a note on ${part.title}`}
                      icon={MessageSquarePlus}
                      className="icon small"
                      title="Add a note"
                      onClick={() => setBegun({ part: part.id })}
                    />
                  )}
                </header>
                {part.body}
              </section>,
              <div key={`${part.id} notes`} className="margin">
                {begun?.part === part.id && noting && (
                  <Writing
                    of={`${noting.document} ${part.id}`}
                    about={begun.quote?.text}
                    onDone={async (body) => {
                      // An empty body closes the field without adding anything. If add gives a
                      // falsy result, the begun note stays and the caller is told, so what was
                      // written is not dropped here.
                      const isDone = !body || (await noting.add(part.id, body, begun.quote));
                      if (isDone) setBegun(null);
                      return isDone;
                    }}
                  />
                )}
                {notes
                  .filter((note) => note.part === part.id)
                  .map((note) => (
                    <Note
                      key={note.id}
                      note={note}
                      isCurrent={note.id === current}
                      onChoose={() => setCurrent(note.id)}
                      noting={noting}
                    />
                  ))}
              </div>,
            ])}
          </article>
        )}
      </div>
      {noting && !editor && <WordsToNote article={article} onNote={setBegun} />}
    </Frame>
  );
}

function Contents({
  parts,
  notes,
  onChoose,
}: {
  parts: readonly DocumentPart[];
  notes: readonly DocumentNote[];
  onChoose: (part: string) => void;
}) {
  return (
    <>
      <h2 className="label">Contents</h2>
      {parts.map(({ id, title, gaps = 0, isWithin }, index) => {
        // Resolved notes are left out of both the mark and the number.
        const open = notes.filter((note) => note.part === id && !note.resolvedAt).length;
        // A gap outranks open notes for the mark, but the text at the right names both. Only the
        // first line is a Tab stop; the others are reached with the arrow keys.
        return (
          <button
            key={id}
            type="button"
            className={isWithin ? 'item within' : 'item'}
            tabIndex={index ? -1 : 0}
            title={title}
            onClick={() => onChoose(id)}
          >
            {gaps ? (
              <Mark name="fail" label="Something is missing" />
            ) : open ? (
              <Mark name="review" label="With notes" />
            ) : (
              <span className="m" />
            )}
            <span className="name">{title}</span>
            {(gaps > 0 || open > 0) && (
              <span className="fact">
                {[gaps > 0 && count(gaps, 'gap'), open > 0 && count(open, 'note')].filter(Boolean).join(', ')}
              </span>
            )}
          </button>
        );
      })}
    </>
  );
}

function Versions({
  versions,
  version: shown,
  onChoose,
}: {
  versions: readonly DocumentVersion[];
  version: number;
  onChoose: (version: number) => void;
}) {
  const now = useNow(60_000);
  // None of these is a Tab stop: the arrow keys lead here from the contents. The first is taken
  // for the newest and all after it are styled as past, so the order of the list matters, while
  // aria-current follows the version shown.
  return (
    <>
      <h2 className="label">Versions</h2>
      {versions.map(({ version, mark, markLabel, time, under }, index) => (
        <button
          key={version}
          type="button"
          className={index ? 'item two past' : 'item two'}
          aria-current={version === shown || undefined}
          tabIndex={-1}
          title={under}
          onClick={() => onChoose(version)}
        >
          <Mark name={mark} {...(markLabel && { label: markLabel })} />
          <span className="name">Version {version}</span>
          <span className="fact">{moment(time, now)}</span>
          <span className="under">{under}</span>
        </button>
      ))}
    </>
  );
}
