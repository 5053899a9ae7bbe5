/*
 * Draws the sticky notes as a row of icons, each opening its note in a popover. The list and
 * `openId` live in the store shared by the workspace, so a command or the footer icon can open a
 * note here without knowing of the strip. `StickyStrip` loads and orders the notes, `Sticky` ties
 * one icon to its popover, and `OpenNote` edits title, look and text. Title and look go through
 * `change`, the text through `write`, and each keeps its own draft and timing.
 */
import { Popover } from '@base-ui/react/popover';
import { Palette, Trash2 } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { MAX_STICKY_TITLE, type StickyNoteSummary } from '../../lib/types/note.ts';
import { chordOf } from '../state/shortcuts.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { stickyNotesOf, UNNAMED } from './sticky-notes.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { KeptText } from '../ui/kept-text.tsx';
import { LookFields } from '../ui/look-fields.tsx';
import { LookMark } from '../ui/look-mark.tsx';
import { FailedAnswer } from '../ui/state-line.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useUnsaved } from '../ui/use-unsaved.ts';
import { putBeside, useLineOrder } from '../ui/use-line-order.ts';
import './notes.css';

/** The notes that belong to no thread, in the order somebody gave them. */
export function StickyStrip() {
  const stickyNotes = stickyNotesOf(useWorkspace());
  const notes = useStore(stickyNotes.list);
  // Dragging and the keyboard both end in `sort`, which shows the new order at once and puts the
  // old one back if storing it fails.
  const order = useLineOrder(
    '[data-line]',
    (id, beside, after) => void stickyNotes.sort(putBeside(notes, id, beside, after)),
    'across',
  );
  // The store starts with an empty list, so the strip draws nothing until this load has answered.
  useEffect(() => {
    void stickyNotes.load();
  }, [stickyNotes]);
  return (
    notes.length > 0 && (
      <div className="stickies" role="group" aria-label="Sticky notes" onClickCapture={dropSecondClick} {...order}>
        {notes.map((note) => (
          <Sticky key={note.id} note={note} />
        ))}
      </div>
    )
  );
}

function Sticky({ note }: { note: StickyNoteSummary }) {
  const workspace = useWorkspace();
  const stickyNotes = stickyNotesOf(workspace);
  const { platform } = workspace.api.windowInfo;
  // A single `openId` serves all the notes, so opening one closes the one that was open.
  const open = useStore(stickyNotes.openId) === note.id;
  const step = (by: 1 | -1) => {
    const notes = stickyNotes.list.get();
    const beside = notes[notes.indexOf(note) + by];
    // At either end there is no neighbour and nothing happens: from index 0 a step of -1 looks up
    // `notes[-1]`, which is undefined. In a, b, c a step of 1 from b names c and asks for the
    // place after it.
    if (beside) void stickyNotes.sort(putBeside(notes, note.id, beside.id, by > 0));
  };
  return (
    <Popover.Root open={open} onOpenChange={(next) => stickyNotes.openId.set(next ? note.id : null)}>
      <Popover.Trigger
        render={
          <button
            type="button"
            className="icon"
            draggable
            data-line={note.id}
            aria-label={note.title}
            title={note.title}
          />
        }
        onKeyDown={(event) => {
          // Other chords are not in the table and give undefined, so they keep their usual effect
          // on the button. Both -1 and 1 are truthy and pass the check.
          const by = { 'Mod Shift ArrowLeft': -1 as const, 'Mod Shift ArrowRight': 1 as const }[
            chordOf(event, platform)
          ];
          if (!by) return;
          event.preventDefault();
          step(by);
        }}
      >
        <LookMark look={note} />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Positioner className="floating" side="top" align="start" sideOffset={8}>
          <Popover.Popup className="menu sticky" aria-label={note.title}>
            <OpenNote note={note} />
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}

function OpenNote({ note }: { note: StickyNoteSummary }) {
  const workspace = useWorkspace();
  const { api, asked } = workspace;
  const stickyNotes = stickyNotesOf(workspace);
  const [looking, setLooking] = useState(false);
  // Read once, when the note opens. An unnamed note starts with the keyboard in its title, a named
  // one in its text, since both `autoFocus` props hang on this flag.
  const [isNamed, setNamed] = useState(note.title !== UNNAMED);
  const typed = useUnsaved(`sticky title ${note.id}`, note.title);
  // An unsaved draft goes before the stored title. It is kept under the note's id, so it does not
  // get mixed up with the draft of another note.
  const title = typed.content ?? note.title;
  // A note that is no longer there reads as an empty text.
  const read = async () => (await api.invoke('note:getSticky', note.id))?.body ?? '';
  const answer = useAnswer(note.id, read);
  // Runs when the title loses the keyboard and when the note is unmounted. As an effect event it
  // sees the latest title and note, though the effect that calls it was set up once on mount.
  const rename = useEffectEvent(() => {
    const name = title.trim();
    // A blank or unchanged title drops the draft, and the field shows the stored title again. "  "
    // therefore never becomes a name.
    if (!name || name === note.title) return typed.change(null);
    // The draft is settled only when the store answers that the change is kept, so a title that
    // could not be stored stays in the field. "Letters " is stored as "Letters".
    void stickyNotes.change(note, { title: name }).then((isKept) => isKept && typed.settle(title));
  });
  // A field that goes with its note says nothing of losing the keyboard.
  useEffect(() => () => rename(), []);
  const remove = () =>
    asked.set({
      title: 'Delete this note?',
      text: `“${note.title}” goes for good.`,
      confirm: 'Delete',
      // Nothing is deleted before the question is confirmed. The store then closes the note and
      // takes it out of the list, once the call has succeeded.
      run: () => void stickyNotes.delete(note.id),
    });
  // The text field appears only when there is a value. While the note is being read, or when that
  // failed, nobody can type over a text they have not seen.
  return (
    <>
      <header>
        <LookMark look={note} />
        <textarea
          className="field"
          rows={1}
          aria-label="Title"
          maxLength={MAX_STICKY_TITLE}
          value={title}
          autoFocus={!isNamed}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => typed.change(event.target.value)}
          onBlur={() => rename()}
          onKeyDown={(event) => {
            // Whoever has just named a note writes it next, and not its buttons.
            if (event.key !== 'Enter' && (isNamed || event.shiftKey || event.key !== 'Tab')) return;
            // The text takes the keyboard at once, and would take this key for its first line.
            event.preventDefault();
            // Turning this true gives `KeptText` its `autoFocus`, and the title losing the
            // keyboard then triggers `rename`. Shift+Tab is let through, so one can still go
            // backwards from an unnamed note.
            setNamed(true);
          }}
        />
        <IconButton
          label="Colour and icon"
          icon={Palette}
          aria-expanded={looking}
          onClick={() => setLooking(!looking)}
        />
        <IconButton label="Delete this note" icon={Trash2} title="Delete" onClick={remove} />
      </header>
      {looking && (
        <LookFields
          look={note}
          onChange={({ color, iconType = null, customSvg = null }) =>
            void stickyNotes.change(note, { color, iconType, customSvg })
          }
        />
      )}
      {/* Growing for its text, the note would lie for a moment on what was clicked, and take the second half of a double click. */}
      {answer === null && <div className="kept-text" />}
      {answer?.failure !== undefined && <FailedAnswer of={answer} />}
      {answer?.value !== undefined && (
        <KeptText
          id={`sticky ${note.id}`}
          label="Text"
          placeholder="Write something to remember"
          text={answer.value}
          read={read}
          save={(text) => stickyNotes.write(note, text)}
          autoFocus={isNamed}
        />
      )}
    </>
  );
}
