/*
 * Lets the user walk through folders and answer with paths, for opening files, picking a folder or
 * naming a file to save. `go` asks the bridge for a folder and replaces the listing; the entries,
 * the tab stop and the answer are worked out from state at each render. The text in the folder
 * field is kept apart from the listing, so the two differ while someone types. The dialog ends
 * through `dialog.answer`, with paths or with null for a cancel.
 */
import { File, Folder } from 'lucide-react';
import { type FocusEvent, type FormEvent, type KeyboardEvent, useCallback, useEffect, useRef, useState } from 'react';
import { keyOf } from '../../lib/key-chords.ts';
import { sentenceOf } from '../state/notices.ts';
import type { FileQuestion, FolderEntry, FolderListing } from '../../lib/windows/shell-dialog.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { TypedName } from '../ui/typed-name.ts';

/** Finds a folder, files, or a place to save to. */
export function FileChooser({ question }: { question: FileQuestion }) {
  const { kind, multiple, buttonLabel } = question;
  const [listing, setListing] = useState<FolderListing | null>(null);
  const [place, setPlace] = useState(question.folder);
  const [problem, setProblem] = useState('');
  // Paths, not entries. They belong to the folder on show, and are dropped when another is listed.
  const [chosen, setChosen] = useState<readonly string[]>([]);
  const [name, setName] = useState(question.name);
  const [hidden, setHidden] = useState(false);
  /** The entry that had the keyboard last. */
  const [at, setAt] = useState('');
  const list = useRef<HTMLDivElement>(null);
  // Held in state so that one object lasts across renders and can remember what was typed before.
  const [typed] = useState(() => new TypedName());

  // The old listing stays on show until the new one has come, and also if it fails. The field then
  // takes the path that the listing reports, which `submit` compares with it.
  const go = useCallback(
    (path: string) =>
      void dialog.list(path).then(
        (next) => {
          setListing(next);
          setPlace(next.path);
          setChosen([]);
          setProblem('');
        },
        // The whole path of a file opens it.
        async (error: unknown) => {
          // If this second look fails as well, its error is dropped and the first one is shown.
          const file = kind === 'file' ? await fileAt(path).catch(() => undefined) : undefined;
          if (file?.isThere) dialog.answer([file.path]);
          else setProblem(sentenceOf(error));
        },
      ),
    [kind],
  );
  // `go` changes only with `kind`, so this runs at the start and not at each render.
  useEffect(() => go(question.folder), [go, question.folder]);
  // The entry that led to another folder is gone.
  useEffect(() => {
    // Focus falls back to the body when the focused entry is removed. Anywhere else, as in the
    // folder field, it is left alone.
    if (document.activeElement === document.body)
      list.current?.querySelector<HTMLElement>('[tabindex="0"]')?.focus({ preventScroll: true });
  }, [listing]);

  // What the main button would send; while it is empty, the button is disabled. When saving, a
  // name that starts with / or ~/ stands as it is, and any other is joined to the folder:
  // '/srv/docs' and 'a.txt' give '/srv/docs/a.txt'. The trailing slash is cut so that '/' gives
  // '/a.txt' and not '//a.txt'. When picking a folder, the one on show counts if none in it is
  // chosen.
  const answer =
    kind === 'save'
      ? name && listing
        ? [/^~?\//.test(name) ? name : `${listing.path.replace(/\/$/, '')}/${name}`]
        : []
      : kind === 'folder' && !chosen.length && listing
        ? [listing.path]
        : chosen;
  const choose = (entry: FolderEntry, more: boolean) => {
    if (entry.folder !== (kind === 'folder')) {
      if (!entry.folder && kind === 'save') setName(entry.name);
      return;
    }
    // With a and b chosen, Ctrl and a click on b leaves a, and on c gives a, b and c. A plain
    // click on c leaves only c. Where one thing is asked for, the others are dropped either way.
    const others = more && multiple ? chosen.filter((path) => path !== entry.path) : [];
    setChosen(more && chosen.includes(entry.path) ? others : [...others, entry.path]);
  };
  /** Where one thing is asked for, the arrows choose it. */
  const reach = (entry: FolderEntry | null, { relatedTarget }: FocusEvent) => {
    setAt(entry?.path ?? '');
    // `relatedTarget` is what had the focus before. Only a move within the list chooses; coming in
    // from a field or a button leaves the choice as it was.
    if (multiple || kind === 'save' || !list.current?.contains(relatedTarget)) return;
    if (entry) choose(entry, false);
    else setChosen([]);
  };
  const seek = ({ key, target, ctrlKey, altKey, metaKey }: KeyboardEvent<HTMLElement>) => {
    // Named keys such as 'Enter' have more than one character and fail the pattern, as does the
    // space, which presses the button in focus.
    if (!/^\S$/u.test(key) || ctrlKey || altKey || metaKey || !(target instanceof HTMLElement)) return;
    const items = [...(list.current?.querySelectorAll<HTMLElement>('.item') ?? [])];
    // Read from the page, so the button for the parent folder is among them and the indexes match
    // `items`.
    const names = items.map(({ textContent }) => textContent);
    items[typed.lead(names, items.indexOf(target), key)]?.focus();
  };
  const open = (entry: FolderEntry) => {
    if (entry.folder) go(entry.path);
    else if (kind === 'file') dialog.answer([entry.path]);
  };
  // Lists the parent folder again before answering. If it cannot be listed, the error is shown and
  // the dialog stays open.
  const saveTo = async (path: string) => dialog.answer([(await fileAt(path)).path]);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // A folder that was typed is shown before anything in it is the answer.
    if (place !== listing?.path) go(place);
    else if (kind === 'save' && answer[0]) saveTo(answer[0]).catch((error: unknown) => setProblem(sentenceOf(error)));
    else if (answer.length) dialog.answer(answer);
  };
  // Sits on the form, so it also hears keys pressed in the fields and in the list.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') dialog.answer(null);
    if (event.ctrlKey && keyOf(event) === 'h') setHidden((shown) => !shown);
  };

  // Names with a leading dot, such as '.config', are left out until Ctrl+H shows them. Files are
  // left out when a folder is asked for.
  const entries =
    listing?.entries.filter(
      (entry) => (hidden || !entry.name.startsWith('.')) && (kind !== 'folder' || entry.folder),
    ) ?? [];
  // The one entry that Tab reaches: the last one focused, if it is still listed. Otherwise the
  // button for the parent folder takes that place, or the first entry where there is no parent.
  const stop = entries.find(({ path }) => path === at) ?? (listing?.parent ? undefined : entries[0]);
  return (
    <form className="file-chooser" onSubmit={submit} onKeyDown={onKeyDown}>
      <label className="at">
        <span>Folder</span>
        <input
          className="field"
          value={place}
          spellCheck={false}
          onChange={(event) => setPlace(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            // Without this, Enter would submit the form, and could answer with the folder on show
            // when the text is unchanged.
            event.preventDefault();
            go(place);
          }}
        />
      </label>
      {problem && (
        <p className="problem" role="alert">
          {problem}
        </p>
      )}
      <div
        ref={list}
        className="scroll"
        role="listbox"
        aria-label="Folders and files"
        aria-multiselectable={multiple}
        onKeyDown={(event) => {
          moveThroughItems(event);
          seek(event);
          // Handled on the list alone, so that Backspace in the text fields still deletes.
          if (event.key === 'Backspace' && listing?.parent) go(listing.parent);
        }}
      >
        {listing?.parent && (
          <button
            type="button"
            className="item"
            role="option"
            tabIndex={stop ? -1 : 0}
            onFocus={(event) => reach(null, event)}
            onClick={() => listing.parent && go(listing.parent)}
          >
            <Folder className="i" />
            <span className="name">One folder up</span>
          </button>
        )}
        {entries.map((entry) => (
          <button
            key={entry.path}
            type="button"
            className="item"
            role="option"
            tabIndex={entry === stop ? 0 : -1}
            aria-selected={chosen.includes(entry.path) || undefined}
            onFocus={(event) => reach(entry, event)}
            onClick={(event) => choose(entry, event.ctrlKey)}
            onDoubleClick={() => open(entry)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter') return;
              // Enter on a button would click it, which only chooses the entry; here it has to
              // open it.
              event.preventDefault();
              open(entry);
            }}
          >
            {entry.folder ? <Folder className="i" /> : <File className="i" />}
            <span className="name">{entry.name}</span>
          </button>
        ))}
        {listing && !entries.length && (
          <p className="none">
            {kind === 'folder' ? 'There are no folders in here.' : 'There is nothing to choose in here.'}
          </p>
        )}
      </div>
      {kind === 'save' && (
        <label className="at">
          <span>Name</span>
          <input
            className="field"
            autoFocus
            value={name}
            spellCheck={false}
            onChange={(event) => setName(event.target.value)}
          />
        </label>
      )}
      <div className="answers">
        <span id="where" className="where">
          {kind === 'folder' ? answer[0] : chosen.length > 1 ? `${chosen.length} files` : ''}
        </span>
        <button type="button" className="plain" onClick={() => dialog.answer(null)}>
          Cancel
        </button>
        <button type="submit" className="primary" aria-describedby="where" disabled={!answer.length}>
          {buttonLabel}
        </button>
      </div>
    </form>
  );
}

/** A path that was typed may lead to another folder, which has to be there. */
async function fileAt(typed: string): Promise<{ path: string; isThere: boolean }> {
  // '/srv/docs/a.txt' is split after its last slash into '/srv/docs/', which is listed, and
  // 'a.txt'. A folder of that name does not count as there, and a parent that cannot be listed
  // makes the call reject.
  const end = typed.lastIndexOf('/') + 1;
  const name = typed.slice(end);
  const { path, entries } = await dialog.list(typed.slice(0, end));
  return {
    path: `${path.replace(/\/$/, '')}/${name}`,
    isThere: entries.some((entry) => entry.name === name && !entry.folder),
  };
}
