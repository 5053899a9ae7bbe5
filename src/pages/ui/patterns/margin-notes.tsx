/*
 * Turns a selection in a document into a remark and keeps remarks in the margin, level with the
 * words they are about. A selection inside one part becomes a quote, its text plus a count of
 * equal texts before it, and goes out through `onNote`. Placing then finds the words again from
 * the quote, for begun and stored remarks alike. It works on the DOM through `data-part`,
 * `data-note` and the class `annotation`, so renaming one of these breaks it silently. Saving is
 * left to the caller, whose answer decides whether a draft is dropped.
 */
import { MessageSquarePlus } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react';
import { Mark } from '../mark.tsx';
import { rangeOfQuote, selectedQuote, type Quote } from './quotes.ts';
import { moment } from '../times.ts';
import { useNow } from '../use-now.ts';
import { useUnsaved } from '../use-unsaved.ts';

export interface DocumentNote {
  id: string;
  /** The part that it is about. */
  part: string;
  /** The words that it is about. */
  quote?: Quote | undefined;
  body: string;
  by: string;
  createdAt: number;
  resolvedAt?: number | undefined;
}

/** Each answers whether it is done, and tells its failures itself. */
export interface NoteActions {
  /** Whose notes they are, across its versions. */
  document: string;
  add: (part: string, body: string, quote: Quote | undefined) => Promise<boolean>;
  change: (id: string, body: string) => Promise<boolean>;
  resolve: (id: string) => Promise<unknown>;
}

/** What somebody is about to remark on. */
export interface BegunNote {
  part: string;
  quote?: Quote;
}

/** A remark in the margin, which can be changed there. */
export function Note({
  note: { id, quote, body, by, createdAt, resolvedAt },
  isCurrent,
  onChoose,
  noting,
}: {
  note: DocumentNote;
  isCurrent: boolean;
  onChoose: () => void;
  /**
   * Without it the note can only be read: Edit and Resolve are not drawn, and an open form gives
   * way to the text.
   */
  noting: NoteActions | undefined;
}) {
  const now = useNow(60_000);
  const [writing, setWriting] = useState(false);
  if (writing && noting)
    return (
      <Writing
        id={id}
        of={`${noting.document} ${id}`}
        text={body}
        onDone={async (next) => {
          // Empty or unchanged text counts as done without a call to `change`. When `change`
          // answers false the form stays open, so the words can be sent again.
          const isDone = !next || next === body || (await noting.change(id, next));
          if (isDone) setWriting(false);
          return isDone;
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

/** Where a remark is written. */
export function Writing({
  id = 'begun',
  of,
  about,
  text: first = '',
  onDone,
}: {
  id?: string;
  /** Tells it from all other remarks: what is written outlives its page. */
  of: string;
  about?: string | undefined;
  text?: string;
  /** With an empty text when nothing is to be kept. Answers whether it is done with. */
  onDone: (text: string) => Promise<boolean>;
}) {
  const { content, change } = useUnsaved<string>(`remark ${of}`);
  // A draft that was emptied is '' and stays empty; only a missing one (null or undefined) falls
  // back to the text the form began with.
  const text = content ?? first;
  const [busy, setBusy] = useState(false);
  const form = useRef<HTMLFormElement>(null);
  const finish = (kept: string, isLeft = false) => {
    if (busy) return;
    setBusy(true);
    // Who writes by keyboard goes on at the part that the note is on.
    const heading = form.current?.closest('.margin')?.previousElementSibling?.querySelector<HTMLElement>('h3');
    // The draft is dropped only once `onDone` answers true and the form wasn't left by Escape.
    // After a failure it is still there, and `finally` makes the buttons usable again.
    void onDone(kept.trim())
      .then((isDone) => isDone && !isLeft && change(null))
      .finally(() => {
        setBusy(false);
        const at = document.activeElement;
        // Focus falls to the body when the focused form is removed. If the reader has meanwhile
        // moved to another element, focus stays there. The heading was looked up before `onDone`,
        // because afterwards the form may be gone from the page.
        if (at === document.body || form.current?.contains(at)) heading?.focus({ preventScroll: true });
      });
  };
  return (
    <form
      ref={form}
      className="annotation"
      data-note={id}
      aria-current
      onSubmit={(event) => {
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
        onChange={(event) => change(event.target.value)}
        onKeyDown={(event) => {
          // Easily hit: what is written stands here again when the note is gone on with.
          if (event.key === 'Escape') finish('', true);
          else if (event.key === 'Enter' && !event.shiftKey) finish(text);
          else return;
          event.preventDefault();
          // Handlers further up must not act on the same Escape or Enter as well.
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
export function WordsToNote({
  article,
  onNote,
}: {
  article: RefObject<HTMLElement | null>;
  onNote: (begun: BegunNote) => void;
}) {
  const [words, setWords] = useState<(BegunNote & { left: number; top: number }) | null>(null);
  useEffect(() => {
    const look = () => {
      const node = getSelection()?.anchorNode;
      // A selection mostly starts in a text node, which has no `closest`, so the search begins at
      // its parent. `selectedQuote` then wants the whole selection inside that part: one that runs
      // over into another part brings no button.
      const part = (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>(
        '[data-part]:not([data-closed])',
      );
      const quote = part && article.current?.contains(part) ? selectedQuote(part) : undefined;
      // A selection over several lines has several boxes; the button hangs at the lower right
      // corner of the last.
      const box = [...(quote?.range.getClientRects() ?? [])].at(-1);
      const { text = '', nth = 0 } = quote ?? {};
      setWords(
        box && part ? { part: part.dataset.part ?? '', quote: { text, nth }, left: box.right, top: box.bottom } : null,
      );
    };
    document.addEventListener('selectionchange', look);
    // Scroll events of inner elements don't bubble, so they are caught on the way down. The boxes
    // are measured from the window's edge and go stale with every scroll.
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

const GAP = 12;
/**
 * Must equal the default `id` of `Writing`: the form's `data-note` is the key under which its
 * range is looked up.
 */
const BEGUN = 'begun';

/** Underlines the words that remarks are about, and keeps each remark beside its own. */
export function usePlacedNotes(
  article: RefObject<HTMLElement | null>,
  notes: readonly DocumentNote[],
  current: string | null,
  begun: BegunNote | null,
) {
  const ranges = useRef<ReadonlyMap<string, Range>>(new Map());
  useLayoutEffect(() => {
    const text = article.current;
    if (!text) return undefined;
    // With nothing begun this last entry has only an id, so it gets no range.
    const quoted = [...notes.map(({ id, part, quote }) => ({ id, part, quote })), { id: BEGUN, ...begun }];
    const place = () => {
      const found = new Map<string, Range>();
      for (const { id, part, quote } of quoted) {
        const root = part && text.querySelector(`[data-part="${CSS.escape(part)}"]`);
        const range = root && quote && rangeOfQuote(root, quote);
        if (range) found.set(id, range);
      }
      ranges.current = found;
      // While a remark is being begun it alone is the current one, whatever `current` says.
      const isNow = (id: string) => id === (begun ? BEGUN : current);
      // Resolved notes lose their underline unless they are the current one, but they keep their
      // range and so their place.
      const open = [...found].filter(([id]) => !notes.find((note) => note.id === id)?.resolvedAt || isNow(id));
      CSS.highlights.set('noted', new Highlight(...open.filter(([id]) => !isNow(id)).map(([, range]) => range)));
      CSS.highlights.set('noted-now', new Highlight(...open.filter(([id]) => isNow(id)).map(([, range]) => range)));

      const boxes = [...text.querySelectorAll<HTMLElement>('.annotation')].map((note) => {
        const margin = note.parentElement?.getBoundingClientRect().top ?? 0;
        // A note without a quote, or whose words are no longer found, goes to the top of its
        // margin.
        const wanted = found.get(note.dataset.note ?? '')?.getBoundingClientRect().top ?? margin + GAP;
        return { note, margin, wanted, height: note.offsetHeight };
      });
      let free = -Infinity;
      // From top to bottom, each note takes its wanted height or the first free one below its
      // predecessor. With margin top 40, two notes 50 high that want 100 and 110 land at 100 and
      // 100 + 50 + 12 = 162, so `--at` is 60px and 122px.
      for (const { note, margin, wanted, height } of boxes.toSorted((a, b) => a.wanted - b.wanted)) {
        const top = Math.max(wanted, free);
        note.style.setProperty('--at', `${Math.round(top - margin)}px`);
        free = top + height + GAP;
      }
    };
    place();
    // Text that wraps anew or a note that grows shifts what lies below, without any of the
    // effect's dependencies changing.
    const observer = new ResizeObserver(place);
    observer.observe(text);
    for (const note of text.querySelectorAll('.annotation')) observer.observe(note);
    return () => observer.disconnect();
  }, [article, notes, current, begun]);
  // The highlight registry belongs to the whole document and outlives this component. Between runs
  // `set` replaces the old entries, so deleting is needed only at the end.
  useEffect(
    () => () => {
      CSS.highlights.delete('noted');
      CSS.highlights.delete('noted-now');
    },
    [],
  );
  // A ref, so new ranges cause no render: read `current` when it is needed, not while rendering.
  return ranges;
}
