/*
 * Copies a folder between two machines in two submits of the same form: the first fetches a
 * review, the second carries it out by its id. The review is thus also the state that decides the
 * label of the button and what is shown below the fields. Changing either end drops it, which
 * leads back to the first step. Once the copy is made, the caller may take over through onCopied;
 * otherwise a notice reports it.
 */
import { useState } from 'react';
import { size } from '../../lib/sizes.ts';
import type { TransferReview } from '../../lib/types/vantle.ts';
import { LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { vantlesOf } from './vantles.ts';

/**
 * One side of the copy. The root is kept as typed, and spaces around it are cut off when it is
 * sent.
 */
interface End {
  vantleId: string;
  root: string;
}

/** Copies a folder to another machine, once the reader has seen how much that is. */
export function CopyFolderDialog({
  source,
  target,
  confirm = 'Copy',
  onCopied,
  onClose,
}: {
  source?: Partial<End>;
  target?: Partial<End>;
  confirm?: string;
  /** Answers whether the dialog is done. */
  onCopied?: (review: TransferReview) => Promise<boolean>;
  onClose: () => void;
}) {
  const workspace = useWorkspace();
  const { notices } = workspace;
  const vantles = vantlesOf(workspace);
  const [isCopying, setIsCopying] = useState(false);
  // Missing parts default to this computer and an empty folder. Source and target are read at
  // mount alone, so later changes to these props do not reach the fields.
  const [from, setFrom] = useState<End>({ vantleId: LOCAL_VANTLE_ID, root: '', ...source });
  const [to, setTo] = useState<End>({ vantleId: LOCAL_VANTLE_ID, root: '', ...target });
  const [review, setReview] = useState<TransferReview>();
  // Wraps either setter so that an edit also forgets the review. Otherwise the second submit would
  // carry out the review of the earlier folders while the fields name others.
  const change = (set: (end: End) => void) => (end: End) => {
    setReview(undefined);
    set(end);
  };
  const submit = async (isShown: Shown) => {
    // First submit: false keeps the dialog open, so that the numbers can be read before the button
    // is pressed again.
    if (!review) {
      setReview(
        await vantles.api.invoke('vantle:reviewTransfer', {
          sourceVantleId: from.vantleId,
          sourceRoot: from.root.trim(),
          targetVantleId: to.vantleId,
          targetRoot: to.root.trim(),
        }),
      );
      return false;
    }
    setIsCopying(true);
    try {
      // The id alone is sent, so what gets copied is what was reviewed, not what the fields hold
      // by now.
      const copied = await vantles.api.invoke('vantle:executeTransfer', review.id);
      // Read after the wait, since the dialog may have been closed during the copy. In that case
      // onCopied is skipped and the notice below tells the outcome. The await keeps a rejection of
      // onCopied inside this try.
      if (isShown.current && onCopied) return await onCopied(copied);
      notices.add({ kind: 'info', message: `The folder is copied to ${copied.targetRoot}.` });
      return true;
    } catch (error) {
      // After a failure the next submit starts with a new review. The error is thrown on, so that
      // the form learns of it.
      setReview(undefined);
      throw error;
    } finally {
      setIsCopying(false);
    }
  };
  return (
    <FormDialog
      title="Copy a folder"
      confirm={review ? confirm : 'Review'}
      ready={from.root.trim() !== '' && to.root.trim() !== ''}
      onSubmit={submit}
      onClose={onClose}
    >
      <Place label="From" end={from} onChange={change(setFrom)} />
      <Place label="To" end={to} note="A new folder: nothing that is there is touched." onChange={change(setTo)} />
      {review && !isCopying && (
        <>
          <StateLine mark="review">
            {count(review.files, 'file')}, {size(review.bytes)}, unsaved changes of agents and hidden files included.
          </StateLine>
          {review.madeAnew.length > 0 && (
            <p className="fact">
              Without {someOf(review.madeAnew)}, which installing the packages or a build makes again.
            </p>
          )}
          {review.outerLinks.length > 0 && (
            <p className="fact">Without links that lead out of the folder: {someOf(review.outerLinks)}.</p>
          )}
        </>
      )}
      {review && isCopying && (
        <StateLine mark="run">
          Copying {count(review.files, 'file')}, {size(review.bytes)}. It goes on when you close this
          {onCopied && ', and the thread stays where it is'}.
        </StateLine>
      )}
    </FormDialog>
  );
}

/**
 * The fields for one end, used for both. It holds no state of its own: each edit hands back a
 * whole new end with one part replaced.
 */
function Place({
  label,
  end,
  note,
  onChange,
}: {
  label: string;
  end: End;
  note?: string;
  onChange: (end: End) => void;
}) {
  // Until the registry is there, the list of machines is empty.
  const registry = useStore(vantlesOf(useWorkspace()).registry);
  return (
    <>
      <div className="line">
        {label}
        <Pick
          label={`${label} which machine`}
          choices={(registry?.vantles ?? []).map(({ id, name }) => ({ value: id, label: name }))}
          value={end.vantleId}
          onChange={(vantleId) => onChange({ ...end, vantleId })}
        />
      </div>
      <TextLine
        label="Folder"
        aria-label={`${label} which folder`}
        placeholder={end.vantleId === LOCAL_VANTLE_ID ? '/folder' : '/folder or ~/folder'}
        value={end.root}
        onChange={(root) => onChange({ ...end, root })}
      />
      {note && <p className="fact">{note}</p>}
    </>
  );
}
