/*
 * Shows the files of a draft as chips, each with a small picture or a paper clip, and reports
 * removal, drawing and unfolding to the parent, which owns the list. A pasted text is recognised
 * by its path in `pasted` and can return to the message if the result is short enough. Files that
 * carry `marks` can be drawn on in a dialog, which is shared by all chips.
 */
import { Paperclip, Pencil, X } from 'lucide-react';
import { useState } from 'react';
import { MOST_PROMPT_CHARACTERS } from '../../lib/types/prompt-reference.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { addressAt } from '../../lib/windows/app-file-address.ts';
import { pictureAddress } from '../conversation/markdown/picture-address.ts';
import type { DraftFile } from '../state/drafts.ts';
import type { PictureMark } from '../state/picture-marks.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { later } from '../ui/later.tsx';
import { dropSecondClick } from '../ui/second-click.ts';

/**
 * The dialog's module is imported separately from this one.
 */
const MarksDialog = later(async () => (await import('./marks-dialog.tsx')).MarksDialog);

/** What goes with the message. Long texts that were pasted stand among the files, and can go back among the words. */
export function AttachedFiles({
  thread,
  written,
  files,
  pasted,
  onRemove,
  onMark,
  onUnfold,
}: {
  thread: Thread;
  /** The words that a pasted text would join. */
  written: string;
  files: readonly DraftFile[];
  /** Pasted texts by their path. */
  pasted: ReadonlyMap<string, string>;
  onRemove: (file: DraftFile) => void;
  onMark: (file: DraftFile, marks: readonly PictureMark[]) => void;
  /** With the words of the message as they are then. */
  onUnfold: (file: DraftFile, words: string) => void;
}) {
  // The file as it was when its pencil was clicked; null while the dialog is closed.
  const [marked, setMarked] = useState<DraftFile | null>(null);
  return (
    files.length > 0 && (
      <div className="files">
        {files.map((file) => {
          // Undefined for an ordinary file, which gets no "As text" button. An empty pasted text
          // still gets one.
          const text = pasted.get(file.path);
          // Measures the very text that `onUnfold` would receive, with the blank line between: 100
          // written and 50 pasted characters count as 152.
          const fits = joinedText(written, text).length <= MOST_PROMPT_CHARACTERS;
          return (
            <span key={file.path} className="file" title={file.path} onClickCapture={dropSecondClick}>
              <Face url={pictureAddress(file.path, thread)?.url} />
              <span className="cut">{file.name}</span>
              {text !== undefined && (
                <button
                  type="button"
                  className="quiet"
                  disabled={!fits}
                  title={fits ? 'Put it into the message' : 'Too long for a message, so it goes along as a file'}
                  onClick={() => onUnfold(file, joinedText(written, text))}
                >
                  As text
                </button>
              )}
              {file.marks && (
                <IconButton
                  label={`Draw on ${file.name}`}
                  icon={Pencil}
                  title="Draw on it"
                  onClick={() => setMarked(file)}
                />
              )}
              <IconButton label={`Remove ${file.name}`} icon={X} title="Remove" onClick={() => onRemove(file)} />
            </span>
          );
        })}
        {marked && (
          <MarksDialog
            title={marked.name}
            path={marked.path}
            marks={marked.marks}
            confirm="Keep the marks"
            onSave={(marks) => onMark(marked, marks)}
            onClose={() => setMarked(null)}
          />
        )}
      </div>
    )
  );
}

/**
 * Missing and empty texts are left out first, so a paste into an empty message does not begin with
 * a blank line.
 */
const joinedText = (...texts: (string | undefined)[]): string => texts.filter(Boolean).join('\n\n');

/**
 * A paper clip stands in where there is no address or the picture fails to load. The failure is
 * remembered until the chip is mounted anew; chips are keyed by path, so another file starts
 * afresh.
 */
function Face({ url }: { url: string | undefined }) {
  const [missing, setMissing] = useState(false);
  // `Date.now` is passed, not called, so it runs once on mounting. The picture's address then
  // stays the same from render to render.
  const [openedAt] = useState(Date.now);
  return url && !missing ? (
    <img className="face" src={addressAt(url, openedAt)} alt="" onError={() => setMissing(true)} />
  ) : (
    <Paperclip className="i" />
  );
}
