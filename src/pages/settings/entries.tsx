/*
 * Draws a titled list whose entries can be added, changed and removed, whatever they are. The
 * caller supplies the texts, the removal and the dialog, while the component itself holds just
 * which entry is being edited. Adding and changing share that one state, so a single dialog is
 * open at a time.
 */
import { Plus } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { StateLine } from '../ui/state-line.tsx';
import { SectionHead, Setting } from './setting.tsx';
import { dropSecondClick } from '../ui/second-click.ts';

interface Props<Entry> {
  title: string;
  /** The button that adds one. */
  add: string;
  isFull?: boolean;
  /**
   * Undefined while the entries are not known yet. Neither rows nor `about` are drawn then, as
   * `about` needs a list that is known to be empty.
   */
  entries: readonly Entry[] | undefined;
  /** What they are good for, told while there is none. */
  about: string;
  nameOf: (entry: Entry) => string;
  noteOf: (entry: Entry) => ReactNode;
  /** Before the buttons that each has. */
  controls?: (entry: Entry) => ReactNode;
  /**
   * Called straight from the click, so a question before removing is up to the caller.
   */
  onRemove: (entry: Entry) => void;
  /** For a new one, or to change one. */
  dialog: (entry: Entry | undefined, close: () => void) => ReactNode;
}

/** A section of things that people add, change and remove. */
export function Entries<Entry extends { id: string }>({
  title,
  add,
  isFull = false,
  entries,
  about,
  nameOf,
  noteOf,
  controls,
  onRemove,
  dialog,
}: Props<Entry>) {
  // Null means no dialog. `new` is passed to `dialog` as undefined, an entry as it was when its
  // button was clicked.
  const [edited, setEdited] = useState<Entry | 'new' | null>(null);
  return (
    <>
      <SectionHead title={title}>
        <button type="button" className="quiet" disabled={isFull} onClick={() => setEdited('new')}>
          <Plus className="i" />
          {add}
        </button>
      </SectionHead>
      {entries?.length === 0 && <StateLine mark="todo">{about}</StateLine>}
      {entries?.map((entry) => {
        const name = nameOf(entry);
        // The second-click guard listens in the capture phase on the wrapper, so it runs before
        // the handlers of the buttons inside, including those from `controls`.
        return (
          <Setting key={entry.id} name={name} note={noteOf(entry)}>
            <span className="do" onClickCapture={dropSecondClick}>
              {controls?.(entry)}
              <button type="button" className="quiet" aria-label={`Remove ${name}`} onClick={() => onRemove(entry)}>
                Remove
              </button>
              <button type="button" className="plain" aria-label={`Change ${name}`} onClick={() => setEdited(entry)}>
                Change
              </button>
            </span>
          </Setting>
        );
      })}
      {edited && dialog(edited === 'new' ? undefined : edited, () => setEdited(null))}
    </>
  );
}
