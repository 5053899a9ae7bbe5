/*
 * Shows a long text in parts, with its contents and versions in a side pane and notes in the
 * margin. Document holds which note is current and which one is being begun; a note begins from a
 * part's button or from selected words, is written in Writing, and goes out through the caller's
 * NoteActions, coming back as a new `notes` prop. After rendering, usePlacedNotes finds the quoted
 * words in the DOM, highlights them and moves each note beside them. It relies on the `data-part`
 * and `data-note` attributes that the markup sets, so these must stay in step.
 */
import { MessageSquarePlus } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState, type MouseEvent, type ReactNode } from 'react';
import { count } from './count.ts';
import { Frame, type FrameProps } from './frame.tsx';
import { IconButton } from './icon-button.tsx';
import { Mark, type MarkName } from './mark.tsx';
import { rangeOfQuote, selectedQuote, type Quote } from './quotes.ts';
import { moment } from './times.ts';
import { moveThroughItems } from './move-through-items.ts';
import { useNow } from './use-now.ts';
import './document.css';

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

export interface DocumentNote {
  id: string;
  /** The part that it is about. */
  part: string;
  /** The words that it is about. */
  quote?: Quote | undefined;
  body: string;
  by: string;
  createdAt: number;
  /**
   * Once set, the note no longer counts as open in the contents, loses its Edit and Resolve
   * buttons, and shows this time instead of the first.
   */
  resolvedAt?: number | undefined;
}

export interface DocumentVersion {
  version: number;
  mark: MarkName;
  markLabel?: string;
  time: number;
  /** How it stands, and who wrote it. */
  under: string;
}

/** Each answers when it is done, and tells its failures itself. */
export interface NoteActions {
  add: (part: string, body: string, quote: Quote | undefined) => Promise<unknown>;
  change: (id: string, body: string) => Promise<unknown>;
  resolve: (id: string) => Promise<unknown>;
}

interface Props extends Omit<FrameProps, 'side' | 'children'> {
  title: string;
  lead?: ReactNode;
  parts: readonly DocumentPart[];
  notes: readonly DocumentNote[];
  /** Absent for a text that can only be read. */
  noting?: NoteActions | undefined;
  /** The newest first. */
  versions: readonly DocumentVersion[];
  version: number;
  onVersion: (version: number) => void;
  /** Further sections of the pane. */
  pane?: ReactNode;
  /** In place of the text: a form that changes it. Its parts carry their ids as `data-part`. */
  editor?: ReactNode;
}

/** What somebody is about to remark on. */
interface Begun {
  part: string;
  quote?: Quote;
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
  const sheet = useRef<HTMLDivElement>(null);
  const article = useRef<HTMLElement>(null);
  // The id of the chosen note, set by a click on its words or by a click or focus on the note
  // itself.
  const [current, setCurrent] = useState<string | null>(null);
  // There is one of these for the whole text, so beginning a note elsewhere takes the place of the
  // one begun before.
  const [begun, setBegun] = useState<Begun | null>(null);
  const ranges = usePlacedNotes(article, notes, current, begun);
  const goTo = (part: string) => {
    // Searched from the sheet and not from the article, because an editor stands in place of the
    // article and marks its parts in the same way.
    const place = sheet.current?.querySelector(`[data-part="${CSS.escape(part)}"]`);
    place?.scrollIntoView({ block: 'start' });
    // In the text this finds the part's heading, which has a tabindex only to be focused from
    // here; in an editor it can be a textarea. Without preventScroll the focus could undo the
    // scrolling just done.
    place?.querySelector<HTMLElement>('h3[tabindex], textarea')?.focus({ preventScroll: true });
  };
  /** Underlined words bring their remark up. */
  const onClick = ({ clientX, clientY }: MouseEvent) => {
    const at = document.caretPositionFromPoint(clientX, clientY);
    // Dragging over words ends in a click too. While a selection stands, the click belongs to it
    // and must not bring up a note.
    if (!at || !getSelection()?.isCollapsed) return;
    // Where quotes overlap, the first in the order of `notes` wins. Resolved notes have ranges as
    // well, so their words answer a click although they are not underlined.
    const hit = [...ranges.current].find(([, range]) => range.isPointInRange(at.offsetNode, at.offset));
    if (hit) setCurrent(hit[0]);
  };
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
                    about={begun.quote?.text}
                    onDone={async (body) => {
                      // An empty text only closes the box. Otherwise the box stays until the note
                      // is added, so a rejected call leaves it open with its words.
                      if (body) await noting.add(part.id, body, begun.quote);
                      setBegun(null);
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
        // Gaps outrank notes for the mark, but the fact names both: a part with 2 gaps and 1 open
        // note gets the mark for something missing and both figures.
        const open = notes.filter((note) => note.part === id && !note.resolvedAt).length;
        // Only the first entry is a tab stop. The others, and the versions below them, are left to
        // the key handler on the pane's wrapper.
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
  // As the newest comes first, every line after index 0 is styled as past, whichever version is
  // being read; `aria-current` marks that one.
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

function Note({
  note: { id, quote, body, by, createdAt, resolvedAt },
  isCurrent,
  onChoose,
  noting,
}: {
  note: DocumentNote;
  isCurrent: boolean;
  onChoose: () => void;
  noting: NoteActions | undefined;
}) {
  const now = useNow(60_000);
  const [writing, setWriting] = useState(false);
  // Without `noting` there is nothing to save with, so the note is shown for reading even if
  // writing had begun.
  if (writing && noting)
    return (
      <Writing
        id={id}
        text={body}
        onDone={async (next) => {
          // Cancelling arrives as an empty text, so a note can't be emptied by editing it, and an
          // unchanged text causes no call.
          if (next && next !== body) await noting.change(id, next);
          setWriting(false);
        }}
      />
    );
  return (
    <aside
      className={resolvedAt ? 'annotation past' : 'annotation'}
      data-note={id}
      aria-label={`Note by ${by}`}
      aria-current={isCurrent || undefined}
      onClick={onChoose}
      onFocus={onChoose}
    >
      <header>
        {resolvedAt && <Mark name="done" label="Resolved" />}
        <b>{by}</b>
        <span className="fact">
          {moment(resolvedAt ?? createdAt, now)}
          {resolvedAt && ', resolved'}
        </span>
        <span className="push" />
        {noting && !resolvedAt && (
          <>
            <button type="button" className="quiet small" onClick={() => setWriting(true)}>
              Edit
            </button>
            <button type="button" className="quiet small" onClick={() => void noting.resolve(id)}>
              Resolve
            </button>
          </>
        )}
      </header>
      {quote && <p className="about cut">“{quote.text}”</p>}
      <p>{body}</p>
    </aside>
  );
}

/**
 * The box for a new note and for changing one. It has the class and `data-note` of a finished
 * note, so it is placed in the margin by the same rules.
 */
function Writing({
  id = 'begun',
  about,
  text: first = '',
  onDone,
}: {
  id?: string;
  about?: string | undefined;
  text?: string;
  /** With an empty text when nothing is to be kept. */
  onDone: (text: string) => Promise<void>;
}) {
  // The given text only seeds the draft; if the note changes meanwhile, what is being typed stays.
  const [text, setText] = useState(first);
  const [busy, setBusy] = useState(false);
  const form = useRef<HTMLFormElement>(null);
  const finish = (kept: string) => {
    // Enter or Escape during a save must not send the text twice or close the box under it.
    if (busy) return;
    setBusy(true);
    // Who writes by keyboard goes on at the part that the note is on.
    const heading = form.current?.closest('.margin')?.previousElementSibling?.querySelector<HTMLElement>('h3');
    // The heading was looked up beforehand because the form may be gone by now, and with it the
    // way to its part. The focus moves whether the save went well or not.
    void onDone(kept.trim()).finally(() => {
      setBusy(false);
      heading?.focus({ preventScroll: true });
    });
  };
  return (
    <form
      ref={form}
      className="annotation"
      data-note={id}
      aria-current
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        finish(text);
      }}
    >
      {about && <p className="about cut">“{about}”</p>}
      <textarea
        className="field"
        autoFocus
        aria-label={about ? `Note on “${about}”` : 'Note'}
        placeholder="What should change, or what is unclear?"
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={(event) => {
          // Escape gives the draft up, Enter saves it, and Shift with Enter falls through to make
          // a new line. Enter on blanks alone trims to an empty text and so cancels.
          if (event.key === 'Escape') finish('');
          else if (event.key === 'Enter' && !event.shiftKey) finish(text);
          else return;
          // Keeps Enter from adding a line to the draft, and both keys from handlers further out.
          event.preventDefault();
          event.stopPropagation();
        }}
      />
      <div className="answers">
        <button type="submit" className="plain small" disabled={!text.trim() || busy}>
          Save the note
        </button>
        <button type="button" className="quiet small" onClick={() => finish('')}>
          Cancel
        </button>
      </div>
    </form>
  );
}

/** Stands below words that are selected. */
function WordsToNote({
  article,
  onNote,
}: {
  article: React.RefObject<HTMLElement | null>;
  onNote: (begun: Begun) => void;
}) {
  const [words, setWords] = useState<(Begun & { left: number; top: number }) | null>(null);
  useEffect(() => {
    const look = () => {
      const node = getSelection()?.anchorNode;
      // A selection mostly starts in a text node, which has no `closest`, so its parent is asked.
      // Closed parts don't match and get no button.
      const part = (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>(
        '[data-part]:not([data-closed])',
      );
      // Other texts on the page may have parts too; only a selection that starts in this article
      // counts.
      const quote = part && article.current?.contains(part) ? selectedQuote(part) : undefined;
      // A selection over several lines has several boxes. The last one puts the button at the end
      // of the words, in coordinates of the window.
      const box = [...(quote?.range.getClientRects() ?? [])].at(-1);
      // The defaults satisfy the types only: without a quote there is no box, and the state
      // becomes null.
      const { text = '', nth = 0 } = quote ?? {};
      setWords(
        box && part ? { part: part.dataset.part ?? '', quote: { text, nth }, left: box.right, top: box.bottom } : null,
      );
    };
    document.addEventListener('selectionchange', look);
    // Scroll events of inner elements don't bubble, so they are caught on the way down. The button
    // must follow the words, as its position is relative to the window.
    addEventListener('scroll', look, true);
    return () => {
      document.removeEventListener('selectionchange', look);
      removeEventListener('scroll', look, true);
    };
  }, [article]);
  return (
    words && (
      <button
        type="button"
        className="plain words-to-note"
        style={{ left: words.left, top: words.top }}
        // The words stay selected until they are taken over.
        onPointerDown={(event) => event.preventDefault()}
        onClick={() => {
          // The quote is handed over first. Clearing the selection then fires `selectionchange`,
          // which takes this button away.
          onNote(words);
          getSelection()?.removeAllRanges();
        }}
      >
        <MessageSquarePlus className="i" />
        Note on this
      </button>
    )
  );
}

/**
 * Pixels between two notes, and above a note whose words are not found.
 */
const GAP = 12;
/**
 * Must equal the default `id` of Writing, through which the box of a new note finds its range.
 */
const BEGUN = 'begun';

/** Underlines the words that remarks are about, and keeps each remark beside its own. */
function usePlacedNotes(
  article: React.RefObject<HTMLElement | null>,
  notes: readonly DocumentNote[],
  current: string | null,
  begun: Begun | null,
) {
  // A ref, since placing also happens outside rendering: clicks read the latest ranges without a
  // render for each change of size.
  const ranges = useRef<ReadonlyMap<string, Range>>(new Map());
  // Runs before the browser paints, so notes don't show at an old place first.
  useLayoutEffect(() => {
    const text = article.current;
    if (!text) return undefined;
    // With nothing begun, the last entry has an id but no part, and the loop passes over it.
    const quoted = [...notes.map(({ id, part, quote }) => ({ id, part, quote })), { id: BEGUN, ...begun }];
    const place = () => {
      const found = new Map<string, Range>();
      for (const { id, part, quote } of quoted) {
        const root = part && text.querySelector(`[data-part="${CSS.escape(part)}"]`);
        // A note on a whole part has no quote, and changed text may no longer hold the words.
        // Either way the note has no range and goes to the top of its margin.
        const range = root && quote && rangeOfQuote(root, quote);
        if (range) found.set(id, range);
      }
      ranges.current = found;
      // While a new note is being written it counts as the current one, whatever was chosen
      // before.
      const isNow = (id: string) => id === (begun ? BEGUN : current);
      // Resolved notes lose their underline unless they are current. The begun one is in no list
      // of notes, so it passes as unresolved.
      const open = [...found].filter(([id]) => !notes.find((note) => note.id === id)?.resolvedAt || isNow(id));
      // The registry belongs to the whole page, and setting a name replaces what it held, so older
      // ranges need no clearing here.
      CSS.highlights.set('noted', new Highlight(...open.filter(([id]) => !isNow(id)).map(([, range]) => range)));
      CSS.highlights.set('noted-now', new Highlight(...open.filter(([id]) => isNow(id)).map(([, range]) => range)));

      // All boxes are measured before any is moved, so the browser need not lay out the page again
      // for each note.
      const boxes = [...text.querySelectorAll<HTMLElement>('.annotation')].map((note) => {
        const margin = note.parentElement?.getBoundingClientRect().top ?? 0;
        const wanted = found.get(note.dataset.note ?? '')?.getBoundingClientRect().top ?? margin + GAP;
        return { note, margin, wanted, height: note.offsetHeight };
      });
      let free = -Infinity;
      // Goes from the top down and pushes a note below the one before it if they would overlap.
      // With a margin at 80, notes 60 high that want 100 and 110 land at 100 and 100 + 60 + 12 =
      // 172, so `--at` becomes 20px and 92px.
      for (const { note, margin, wanted, height } of boxes.toSorted((a, b) => a.wanted - b.wanted)) {
        const top = Math.max(wanted, free);
        // Both values are measured from the window, so the scroll position cancels out and the
        // offset holds while scrolling.
        note.style.setProperty('--at', `${Math.round(top - margin)}px`);
        free = top + height + GAP;
      }
    };
    place();
    const observer = new ResizeObserver(place);
    observer.observe(text);
    // A reflow of the text moves the words, and a note that changes height moves those below it,
    // so both are watched. The notes are gathered anew at each run of the effect.
    for (const note of text.querySelectorAll('.annotation')) observer.observe(note);
    return () => observer.disconnect();
  }, [article, notes, current, begun]);
  // Kept apart with no dependencies, so the highlights go only when the component does; the page's
  // registry would otherwise hold them on.
  useEffect(
    () => () => {
      CSS.highlights.delete('noted');
      CSS.highlights.delete('noted-now');
    },
    [],
  );
  return ranges;
}
