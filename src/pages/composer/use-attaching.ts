import { useRef, useState, type ClipboardEvent, type DragEvent } from 'react';
import { pastedFiles } from '../../lib/pasted-files.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { draggedIn, filesIn } from '../files/use-tree-drop.ts';
import type { DraftFile, DraftReference } from '../state/drafts.ts';
import { placeOfThread } from '../state/file-place.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { draftFile, draggedMedia, isLongText, scopeOf } from './attachments.ts';

const LONGEST_PASTE_MS = 3_000;

/** The ways in which files come to a message: chosen, pasted and dropped. An entry of the tree, or a folder, is named in the text instead. */
export function useAttaching(thread: Thread, say: (words: string, reference?: DraftReference) => void) {
  const { api, drafts, notices, outbox } = useWorkspace();
  const pasteKey = useRef<() => void>(null);
  /** Long texts that became files, by their path. */
  const [pasted, setPasted] = useState<ReadonlyMap<string, string>>(new Map());

  const addFiles = (files: readonly DraftFile[]) => drafts.attach(thread, files);
  /** Whoever sends the message at once means it with what they have just pasted. */
  const add = (work: () => Promise<void>) => outbox.waitFor(thread.id, notices.succeeds(work));
  const take = (list: Iterable<File>) =>
    add(async () => {
      addFiles(
        await Promise.all(
          [...list].map(async (file) =>
            draftFile(await api.registerFileSelection(file, scopeOf(thread)), file.name, file.type, file.size),
          ),
        ),
      );
    });
  const pick = () =>
    void notices.attempt(async () =>
      addFiles((await api.invoke('dialog:pickFiles', scopeOf(thread))).map((path) => draftFile(path))),
    );

  /** The browser reads a large picture before it tells of it, and an Enter overtakes that. */
  const onPasteKey = () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    pasteKey.current = resolve;
    setTimeout(resolve, LONGEST_PASTE_MS);
    outbox.waitForPaste(thread.id, promise);
  };
  const onPaste = (event: ClipboardEvent) => {
    takePasted(event);
    // Words are put in once this has been heard.
    if (pasteKey.current) setTimeout(pasteKey.current);
  };
  const takePasted = (event: ClipboardEvent) => {
    const text = event.clipboardData.getData('text/plain');
    const files = pastedFiles(event.clipboardData);
    if (files.length) {
      event.preventDefault();
      take(files);
    } else if (isLongText(text)) {
      event.preventDefault();
      add(async () => {
        const path = await api.invoke('attachment:saveText', scopeOf(thread), text);
        setPasted((now) => new Map(now).set(path, text));
        addFiles([draftFile(path, `Pasted text, ${count(text.trim().split('\n').length, 'line')}`, 'text/plain')]);
      });
    }
  };
  const onDrop = (event: DragEvent) => {
    const entry = draggedIn(event.dataTransfer, placeOfThread(thread));
    if (entry) {
      event.preventDefault();
      return say(`@${entry.path}`, { ...entry, word: entry.path });
    }
    const { files, folders } = filesIn(event.dataTransfer);
    const media = files.length || folders.length ? undefined : draggedMedia(event.dataTransfer);
    if (!media && !files.length && !folders.length) return;
    event.preventDefault();
    if (media)
      add(async () => addFiles([draftFile(await api.invoke('attachment:retainRemote', scopeOf(thread), media))]));
    if (folders.length) say(folders.map((folder) => `"${api.getPathForFile(folder)}"`).join(' '));
    if (files.length) take(files);
  };

  return { pasted, pick, onPasteKey, onPaste, onDrop };
}
