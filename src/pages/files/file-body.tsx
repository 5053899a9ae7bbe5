/*
 * Shows one file as an editor, a picture, a player or a document, and keeps what is known of it in
 * step with the disk. `useShownFile` has the file read again and returns its state, which is then
 * given to `FileBody`; as long as that is undefined, a waiting line stands there. `Content`
 * chooses the view and puts a bar above the text when the disk and the editor disagree. Keys and
 * buttons reach the editor through events sent to its DOM element, so no reference to it is passed
 * around.
 */
import { lazy, Suspense, useDeferredValue, useEffect, useEffectEvent, useMemo, useState } from 'react';
import { size } from '../../lib/sizes.ts';
import { addressAt, standaloneFileAddress, toWebAddress, treeFileAddress } from '../../lib/windows/app-file-address.ts';
import { previewTypeForPath } from '../../lib/previews/preview-types.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { ShownFile } from '../conversation/markdown/picture.tsx';
import { nameFrom, nameOf } from './path-names.ts';
import { IdePanel } from '../ide/ide-panel.tsx';
import { addressedPlace } from '../state/file-place.ts';
import { chordOf } from '../state/shortcuts.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FailedLine, WorkingLine } from '../ui/state-line.tsx';
import { DocumentView } from './document-view.tsx';
import type { EditedFile, EditedFiles } from './edited-files.ts';
import type { WorkFolder } from './work-folder.ts';

/**
 * Catches what other programs write while the window keeps the focus, when no focus event would
 * tell of it.
 */
const FOLLOW_MS = 2_000;

const TextEditor = lazy(() => import('./text-editor.tsx'));

interface Props {
  files: EditedFiles;
  path: string;
  /** Absent for a file that lies in no project. */
  folder?: WorkFolder;
  /** Markdown, which is shown as an answer is, too. */
  reads?: boolean;
}

/** What is known of a file that is on the screen; it follows the disk. */
export function useShownFile(files: EditedFiles, path: string): EditedFile | undefined {
  // Another path or another set of files ends the old listener and timer before new ones start, so
  // only the file on the screen is followed.
  useEffect(() => {
    const look = () => void files.comeBack(path);
    // It may have changed while something else stood here.
    look();
    // Focus events don't bubble, so this hears the window itself coming back, not each move from
    // one field to another.
    addEventListener('focus', look);
    // A hidden page asks for nothing; the look on focus makes up for it when somebody returns.
    const timer = setInterval(() => {
      if (!document.hidden) void files.follow(path);
    }, FOLLOW_MS);
    return () => {
      removeEventListener('focus', look);
      clearInterval(timer);
    };
  }, [files, path]);
  return useSelected(files.all, (all) => all.get(path));
}

/**
 * A picture stays a picture even if its content could be read as text. The other preview kinds
 * give way to the editor as soon as there is saved text: a path of kind 'document' with a `saved`
 * opens as text, and without one in a frame.
 */
export const isShownAsText = ({ saved }: EditedFile, path: string): boolean =>
  saved !== null && previewTypeForPath(path)?.kind !== 'image';

export interface AddedText {
  text: string;
  /** The part of it that the person writes anew. */
  words: string;
}

/**
 * Types the listeners for these events and does nothing when the program runs. `askEditor` spells
 * the same names on its own, so a name changed in one place must be changed in the other.
 */
declare global {
  interface HTMLElementEventMap {
    'save-file': CustomEvent;
    'save-mine': CustomEvent;
    'add-text': CustomEvent<AddedText>;
  }
}

/**
 * Reaches the first editor in the document and does nothing if there is none. The event doesn't
 * bubble, so the editor has to listen on its content element itself. Listeners have run by the
 * time this returns.
 */
const askEditor = (wish: 'save-file' | 'save-mine' | 'add-text', detail?: AddedText) =>
  document.querySelector('.text-editor .cm-content')?.dispatchEvent(new CustomEvent(wish, { detail }));

/** The keyboard goes on in the text, or in that which is about to be shown. */
export function enterText(): void {
  // If no editor stands there yet, the next line finds nothing. Letting go of the focus first
  // keeps the field that was just used from swallowing what is typed next.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  document.querySelector<HTMLElement>('.text-editor .cm-content')?.focus();
}

export const askToSave = () => askEditor('save-file');
export const askToAdd = (text: AddedText) => askEditor('add-text', text);

/** A file's text to read and to change, or what it shows. */
export function FileBody({ file, ...shown }: Props & { file: EditedFile | undefined }) {
  const { folder, path } = shown;
  const { platform } = useWorkspace().api.windowInfo;
  /** Wherever the focus is: somebody may read it, replace words all through it, or have clicked beside it. */
  const saveByKeys = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || chordOf(event, platform) !== 'Mod S') return;
    const isOthers = event.target instanceof Element && event.target.closest('.xterm, [data-foreign-keys]');
    // Terminals and other places with keys of their own keep the chord, and so does an open
    // dialog. Returning here leaves the event untouched for them.
    if (isOthers || document.querySelector('.dialog[data-open]')) return;
    // Otherwise the browser would offer to save the page, even where no editor hears the wish.
    event.preventDefault();
    askToSave();
  });
  // Listens once for as long as the file body stands; the effect event sees the current platform
  // at each key press.
  useEffect(() => {
    const listen = (event: KeyboardEvent) => saveByKeys(event);
    addEventListener('keydown', listen);
    return () => removeEventListener('keydown', listen);
  }, []);
  return (
    <div className="file-body">
      {file ? <Content {...shown} file={file} /> : <WorkingLine>Reading the file</WorkingLine>}
      {folder && <IdePanel folder={folder} path={file && isShownAsText(file, path) ? path : undefined} />}
    </div>
  );
}

/** What many files say about themselves at their top. Markdown would take it for a heading. */
const factsAsCode = (text: string): string =>
  text.replace(/^---\n(?=\S)((?:(?:[\p{L}\d_"'][^:\n]*:(?!\S)|[ \t#]|- ).*\n|\n)+)---(?=\n|$)/u, '```yaml\n$1```');

/** It follows what is typed, without holding it up. */
function ReadText({ files, path, folder, text }: Pick<Props, 'files' | 'path' | 'folder'> & { text: string }) {
  const place = folder?.place;
  // `typed` only says when to look again; the text itself comes from the file's editor.
  // CodeMirror's documents are immutable, so each change brings another object. Without an editor
  // this is undefined, and `text` is shown.
  const typed = useSelected(files.typed, () => files.all.get().get(path)?.editor?.doc);
  // React draws the typed letter first and the Markdown after it, and may skip versions in between
  // when typing is fast.
  const shown = useDeferredValue(typed);
  return (
    <section className="scroll read-text" aria-label="As it reads" tabIndex={0}>
      <ShownFile value={useMemo(() => ({ path, place }), [path, place])}>
        <Markdown text={useMemo(() => factsAsCode(shown?.toString() ?? text), [shown, text])} />
      </ShownFile>
    </section>
  );
}

/** Whoever has chosen writes on. */
function choose(act: () => unknown): void {
  // The act comes first, because it may change the text, and its button can vanish with the bar.
  // The focus then already stands in the editor.
  act();
  enterText();
}

function Content({ files, folder, path, file, reads = false }: Props & { file: EditedFile }) {
  // Taken once, when this is first drawn. A new time at each drawing would change the address and
  // load a picture or film again and again.
  const [openedAt] = useState(Date.now);
  const { saved, theirs } = file;
  const newName = nameFrom(path, theirs?.movedTo ?? path);
  /** The address of a picture that the browser could not show. Once it is written anew it has another. */
  const [failed, setFailed] = useState<string>();
  // The revision counts first, then the time of the last change, then the time of opening. With no
  // saved text and a `changedAt` of 1000, the version is 1000; when it becomes 2000, the address
  // changes with it and the browser loads the file anew.
  const version = saved?.revision ?? file.changedAt ?? openedAt;
  const preview = previewTypeForPath(path);
  // `isShownAsText` checks `saved` too, but the compiler can't see that; the first test lets the
  // editor below take it as not null.
  if (!saved || !isShownAsText(file, path)) {
    const address = addressAt(
      folder ? treeFileAddress({ ...addressedPlace(folder.place), path }) : standaloneFileAddress(path),
      version,
    );
    switch (preview?.kind) {
      case 'image':
        // Comparing addresses, not keeping a mere yes or no, lets a new version or another path be
        // tried without a reset. Trying again clears the address, so the same picture is mounted
        // once more.
        if (failed === address)
          return (
            <div className="diff-state">
              <FailedLine onRetry={() => setFailed(undefined)}>
                {`This picture could not be shown. It may be damaged, out of reach or larger than ${size(preview.maxBytes)}.`}
              </FailedLine>
            </div>
          );
        return (
          <div className="scroll shown-picture">
            <img src={address} alt={nameOf(path)} decoding="async" onError={() => setFailed(address)} />
          </div>
        );
      case 'audio':
        return <audio controls src={address} />;
      case 'video':
        return <video controls src={address} />;
      case 'document':
        return <iframe title={nameOf(path)} src={toWebAddress(address)} />;
      default:
        return <DocumentView key={path} files={files} place={folder?.place} path={path} version={version} />;
    }
  }
  return (
    <>
      {theirs?.movedTo !== undefined && (
        <div className="undo" role="alert">
          <p>
            {theirs.isGone ? (
              <>
                <b>{nameOf(path)} is gone.</b> Its text is in {newName} now.
              </>
            ) : (
              <>
                <b>Another text is called {nameOf(path)} now.</b> The one that you write in is {newName}.
              </>
            )}
          </p>
          <button type="button" className="quiet" onClick={() => choose(() => askEditor('save-mine'))}>
            {theirs.isGone ? `Save it as ${nameOf(path)}` : 'Replace it with mine'}
          </button>
          <button type="button" className="primary" onClick={() => choose(() => files.writeOn(path))}>
            Write on in {newName}
          </button>
        </div>
      )}
      {theirs && theirs.movedTo === undefined && (
        <div className="undo" role="alert">
          <p>
            <b>An agent or another program changed this file, too.</b> Your text stands here, with theirs in red above
            it where both differ.
          </p>
          <button type="button" className="quiet" onClick={() => choose(() => files.takeTheirs(path))}>
            Take theirs
          </button>
          <button type="button" className="primary" onClick={() => choose(() => askEditor('save-mine'))}>
            Save mine
          </button>
        </div>
      )}
      <div className="texts">
        <Suspense fallback={<WorkingLine>Opening the editor</WorkingLine>}>
          <TextEditor key={path} files={files} path={path} file={{ ...file, saved }} folder={folder} />
        </Suspense>
        {reads && (
          <ReadText files={files} path={path} text={file.recovered ?? saved.content} {...(folder && { folder })} />
        )}
      </div>
    </>
  );
}
