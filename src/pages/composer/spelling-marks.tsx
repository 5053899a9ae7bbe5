/*
 * Marks misspelled words under a text field and offers replacements for them in a menu. Each
 * render computes the wrong words from the value and draws the text again in a hidden layer, where
 * an effect keeps width and scroll position equal to the field's. A context menu event checks the
 * field's text afresh and, if it meets a wrong word with suggestions, stores the place, which
 * opens the menu. Taking an entry replaces that range through typeInto.
 */
import { Menu as BaseMenu } from '@base-ui/react/menu';
import { memo, useEffect, useRef, useState, type ReactNode, type RefObject } from 'react';
import { misspelled, type WordPlace } from '../../lib/spelling/misspelled.ts';
import { useWorkspace } from '../state/workspace.ts';

type Field = RefObject<HTMLTextAreaElement | null>;

interface Asked extends WordPlace {
  suggestions: string[];
  at: DOMRect;
}

/** Each letter has the whole text looked through again. One of this size was pasted. */
const MOST_CHECKED = 20_000;

/** Puts words in the place of others as if they were typed, so that it can be undone. */
export function typeInto(text: HTMLTextAreaElement, from: number, to: number, words: string): void {
  // The insert command works on whatever has focus and is selected, so the focus and the range
  // must be set before it.
  text.focus();
  text.setSelectionRange(from, to);
  // Assigning to value would bypass the browser's undo history; this command goes through it and
  // also fires an input event.
  document.execCommand('insertText', false, words);
}

/** Lines below the words of a text field that look wrong; a right click on one offers others. */
export function SpellingMarks({ field, value, cursor }: { field: Field; value: string; cursor: number | null }) {
  const { spellcheck } = useWorkspace().api;
  const marks = useRef<HTMLDivElement>(null);
  const [asked, setAsked] = useState<Asked | null>(null);
  // The check runs during render, so a text over the limit gets no lines at all. The context menu
  // below has no such limit.
  const wrong = value.length > MOST_CHECKED ? [] : misspelled(value, cursor, spellcheck.isMisspelled);

  useEffect(() => {
    const text = field.current;
    if (!text) return;
    const follow = () => {
      if (!marks.current) return;
      // clientWidth leaves out the scrollbar. With the full width the copied text would wrap at
      // other places than the field, and the lines would stand below the wrong words.
      marks.current.style.width = `${text.clientWidth}px`;
      marks.current.style.translate = `0 ${-text.scrollTop}px`;
    };
    const ask = (event: MouseEvent) => {
      // Button 2 is a right click, which counts where the pointer is. A context menu opened with
      // the keyboard has no useful pointer position, so the text cursor counts instead.
      const offset =
        event.button === 2
          ? document.caretPositionFromPoint(event.clientX, event.clientY)?.offset
          : text.selectionStart;
      // Both ends count as inside: a word from 4 to 7 is met by every offset from 4 through 7, so
      // a cursor right behind it still finds it.
      const place =
        offset === undefined
          ? undefined
          : misspelled(text.value, null, spellcheck.isMisspelled).find(
              ({ from, to }) => from <= offset && offset <= to,
            );
      const suggestions = place && spellcheck.suggestions(place.word);
      // Returning before preventDefault leaves the browser's own menu in place when there is
      // nothing to offer.
      if (!place || !suggestions?.length) return;
      event.preventDefault();
      // A rectangle without width or height, so that the menu is anchored to the pointer and not
      // to the word.
      setAsked({ ...place, suggestions, at: new DOMRect(event.clientX, event.clientY) });
    };
    follow();
    text.addEventListener('scroll', follow);
    text.addEventListener('contextmenu', ask);
    return () => {
      text.removeEventListener('scroll', follow);
      text.removeEventListener('contextmenu', ask);
    };
  }, [field, spellcheck, value]);

  return (
    <>
      {wrong.length > 0 && (
        <div className="spelling" aria-hidden="true">
          <div ref={marks}>{marked(value, wrong)}</div>
        </div>
      )}
      <SpellingMenu field={field} asked={asked} onClose={setAsked} />
    </>
  );
}

/**
 * setAsked and an unchanged asked keep their identity from one render to the next, so with the
 * same field memo spares the menu the renders that typing causes.
 */
const SpellingMenu = memo(function SpellingMenu({
  field,
  asked,
  onClose,
}: {
  field: Field;
  asked: Asked | null;
  onClose: (asked: null) => void;
}) {
  const take = (word: string) => {
    const text = field.current;
    if (!text || !asked) return;
    typeInto(text, asked.from, asked.to, word);
  };
  return (
    <BaseMenu.Root
      open={asked !== null}
      onOpenChange={(open) => {
        if (!open) onClose(null);
      }}
      modal={false}
    >
      <BaseMenu.Portal>
        <BaseMenu.Positioner
          className="floating"
          anchor={asked && { getBoundingClientRect: () => asked.at }}
          align="start"
          side="top"
          sideOffset={12}
        >
          <BaseMenu.Popup className="menu" aria-label="Spelling">
            {asked?.suggestions.map((word) => (
              <BaseMenu.Item key={word} className="entry" onClick={() => take(word)}>
                {word}
              </BaseMenu.Item>
            ))}
          </BaseMenu.Popup>
        </BaseMenu.Positioner>
      </BaseMenu.Portal>
    </BaseMenu.Root>
  );
});

/**
 * Needs the places in ascending order without overlap, as each plain piece begins where the word
 * before it ended. For "a teh b" with one place from 2 to 5 it gives "a ", the underlined "teh"
 * and " b"; without places it gives the whole text.
 */
function marked(text: string, wrong: readonly WordPlace[]): ReactNode[] {
  return [
    ...wrong.flatMap(({ from, word }, index) => [
      text.slice(wrong[index - 1]?.to ?? 0, from),
      <u key={from}>{word}</u>,
    ]),
    text.slice(wrong.at(-1)?.to ?? 0),
  ];
}
