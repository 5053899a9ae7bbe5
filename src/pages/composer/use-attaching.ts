import { useState, type ClipboardEvent, type DragEvent } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { DRAGGED_PATH } from '../files/use-tree-drop.ts';
import type { DraftFile } from '../state/drafts.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { draftFile, draggedMedia, isLongText, scopeOf } from './attachments.ts';

/** The ways in which files come to a message: chosen, pasted and dropped. A file of the tree is named in the text instead. */
export function useAttaching(thread: Thread, nameFile: (path: string) => void) {
  const { api, drafts, notices, outbox } = useWorkspace();
  /** Long texts that became files, by their path. */
  const [pasted, setPasted] = useState<ReadonlyMap<string, string>>(new Map());

  const addFiles = (files: readonly DraftFile[]) => {
    const now = drafts.of(thread).get();
    const fresh = files.filter((file) => file.path && !now.files.some((each) => each.path === file.path));
    if (!fresh.length) return;
    outbox.release(thread.id);
    drafts.change(thread, { ...now, files: [...now.files, ...fresh] });
  };
  const take = (list: Iterable<File>) =>
    void notices.attempt(async () => {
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

  const onPaste = (event: ClipboardEvent) => {
    const text = event.clipboardData.getData('text/plain');
    if (event.clipboardData.files.length) {
      event.preventDefault();
      take(event.clipboardData.files);
    } else if (isLongText(text)) {
      event.preventDefault();
      void notices.attempt(async () => {
        const path = await api.invoke('attachment:saveText', scopeOf(thread), text);
        setPasted((now) => new Map(now).set(path, text));
        addFiles([draftFile(path, `Pasted text, ${count(text.trim().split('\n').length, 'line')}`, 'text/plain')]);
      });
    }
  };
  const onDrop = (event: DragEvent) => {
    const path = event.dataTransfer.getData(DRAGGED_PATH);
    if (path) {
      event.preventDefault();
      return nameFile(path);
    }
    const media = event.dataTransfer.files.length ? undefined : draggedMedia(event.dataTransfer);
    if (!media && !event.dataTransfer.files.length) return;
    event.preventDefault();
    if (media)
      void notices.attempt(async () =>
        addFiles([draftFile(await api.invoke('attachment:retainRemote', scopeOf(thread), media))]),
      );
    else take(event.dataTransfer.files);
  };

  return { pasted, pick, onPaste, onDrop };
}
