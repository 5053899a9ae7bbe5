import { Paperclip, Pencil, X } from 'lucide-react';
import { useState } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { pictureAddress } from '../conversation/markdown/picture-address.ts';
import type { DraftFile } from '../state/drafts.ts';
import type { PictureMark } from '../state/picture-marks.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { later } from '../ui/later.tsx';

const MarksDialog = later(async () => (await import('./marks-dialog.tsx')).MarksDialog);

/** What goes with the message. Long texts that were pasted stand among the files, and can go back among the words. */
export function AttachedFiles({
  thread,
  files,
  pasted,
  onRemove,
  onMark,
  onUnfold,
}: {
  thread: Thread;
  files: readonly DraftFile[];
  /** Pasted texts by their path. */
  pasted: ReadonlyMap<string, string>;
  onRemove: (file: DraftFile) => void;
  onMark: (file: DraftFile, marks: readonly PictureMark[]) => void;
  onUnfold: (file: DraftFile, text: string) => void;
}) {
  const [marked, setMarked] = useState<DraftFile | null>(null);
  return (
    files.length > 0 && (
      <div className="files">
        {files.map((file) => {
          const text = pasted.get(file.path);
          return (
            <span key={file.path} className="file" title={file.path}>
              <Face url={pictureAddress(file.path, thread)?.url} />
              <span className="cut">{file.name}</span>
              {text !== undefined && (
                <button
                  type="button"
                  className="quiet"
                  title="Put it into the message"
                  onClick={() => onUnfold(file, text)}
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

function Face({ url }: { url: string | undefined }) {
  const [missing, setMissing] = useState(false);
  return url && !missing ? (
    <img className="face" src={url} alt="" onError={() => setMissing(true)} />
  ) : (
    <Paperclip className="i" />
  );
}
