import { Paperclip } from 'lucide-react';
import { memo, useEffect, useImperativeHandle, useRef, useState, type ClipboardEvent, type DragEvent } from 'react';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { DRAGGED_PATH } from '../files/use-tree-drop.ts';
import { EMPTY_DRAFT, isEmpty, type DraftFile, type DraftReference } from '../state/drafts.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { later } from '../ui/later.tsx';
import { useKeys } from '../ui/use-keys.ts';
import { AttachedFiles } from './attached-files.tsx';
import { draftFile, draggedMedia, isLongText, scopeOf } from './attachments.ts';
import { MessageField } from './message-field.tsx';
import { TurnPickers } from './turn-pickers.tsx';
import { Slot } from '../ui/slot.tsx';

const ACTIVITY_MS = 5_000;
const AttachedComments = later(async () => (await import('./attached-comments.tsx')).AttachedComments);

/** What commands do with the composer. */
export interface ComposerHandle {
  /** Puts the caret there, or leaves it where it was. */
  focus(caret?: number): void;
  caret(): number | undefined;
  attach(): void;
  /** The button of one of its picks, by its label. */
  picker(label: string): HTMLElement | undefined;
}

/** Not drawn again while an answer streams. */
export const Composer = memo(function Composer({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { api, drafts, notices, catalogs, harnesses, outbox } = workspace;
  const draft = useStore(drafts.of(thread));
  const keys = useKeys();
  const offers = useStore(catalogs.list);
  const installed = useStore(harnesses.rows);
  const toldAt = useRef(0);
  const [pasted, setPasted] = useState<ReadonlyMap<string, string>>(new Map());
  const isNext = useSelected(outbox.next, (next) => next.has(thread.id));
  const spoken = useSelected(workspace.spoken, (now) => (now?.threadId === thread.id ? now : null));
  const busy = isThreadBusyStatus(thread.status);
  const waits = thread.status === 'awaiting_approval';
  const locked = thread.userInputLocked;

  useEffect(() => {
    return () => void drafts.flush(thread.id);
  }, [thread.id, drafts]);
  useEffect(() => {
    if (offers.length && installed && !thread.settings?.modelId) void workspace.settleModel(thread);
  }, [workspace, offers, installed, thread]);
  useEffect(() => {
    if (!catalogs.list.get().length) void catalogs.load(thread.projectId);
  }, [catalogs, thread.projectId]);

  const write = (text: string, reference?: DraftReference) => {
    outbox.release(thread.id);
    // Whoever writes here is no longer on the way to a card, and none that appears may take their keys.
    workspace.navigation.cardFocus.set(false);
    drafts.change(thread, {
      ...draft,
      text,
      ...(reference && { references: [...(draft.references ?? []), reference] }),
    });
    if (Date.now() - toldAt.current < ACTIVITY_MS) return;
    toldAt.current = Date.now();
    api.send('agent:noteUserActivity');
  };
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

  const form = useRef<HTMLFormElement>(null);
  useImperativeHandle(workspace.composer, () => ({
    focus: (caret) => {
      const field = form.current?.querySelector('textarea');
      field?.focus();
      if (caret !== undefined) requestAnimationFrame(() => field?.setSelectionRange(caret, caret));
    },
    caret: () => form.current?.querySelector('textarea')?.selectionEnd,
    attach: () => {
      if (!locked) pick();
    },
    picker: (label) =>
      [...(form.current?.querySelectorAll<HTMLElement>('[role="combobox"]') ?? [])].find(
        ({ ariaLabel }) => ariaLabel === label,
      ),
  }));

  const send = () => {
    if (spoken) spoken.stop?.();
    else if (!locked) void outbox.send(thread);
  };
  const without = (file: DraftFile) => draft.files.filter((each) => each !== file);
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
      return write(`${draft.text}${draft.text && !/\s$/.test(draft.text) ? ' ' : ''}@${path} `, {
        kind: 'file',
        word: path,
        path,
      });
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

  return (
    <form
      ref={form}
      className="composer"
      onSubmit={(event) => {
        event.preventDefault();
        send();
      }}
      onDragOver={(event) => event.preventDefault()}
      onDrop={onDrop}
    >
      <div className="col">
        {draft.replaces && (
          <p className="fact replaces">
            <span className="cut">Takes the place of an earlier message and what followed it.</span>
            <button
              type="button"
              className="quiet"
              onClick={() => drafts.change(thread, { ...draft, replaces: undefined })}
            >
              Send as a new one
            </button>
            <button type="button" className="quiet" onClick={() => drafts.change(thread, draft.before ?? EMPTY_DRAFT)}>
              Cancel
            </button>
          </p>
        )}
        {draft.answers && (
          <p className="fact replaces">
            <span className="cut">
              To {draft.answers.speakerName}: {draft.answers.excerpt}
            </span>
            <button
              type="button"
              className="quiet"
              onClick={() => drafts.change(thread, { ...draft, answers: undefined })}
            >
              Not a reply
            </button>
          </p>
        )}
        <MessageField
          key={thread.id}
          thread={thread}
          autoFocus={!waits}
          disabled={locked}
          value={draft.text}
          onChange={write}
          onSend={send}
          onPaste={onPaste}
          placeholder={
            locked
              ? 'Another thread leads this one'
              : spoken
                ? spoken.stop
                  ? 'Listening. Your words appear here when you stop.'
                  : 'Writing down what you said'
                : waits
                  ? 'Answer the card, or say something else'
                  : busy
                    ? 'Steer this turn'
                    : 'Say what you want done'
          }
        />
        {draft.comments && <AttachedComments thread={thread} comments={draft.comments} />}
        <AttachedFiles
          thread={thread}
          files={draft.files}
          pasted={pasted}
          onRemove={(file) => drafts.change(thread, { ...draft, files: without(file) })}
          onMark={(file, marks) =>
            drafts.change(thread, {
              ...draft,
              files: draft.files.map((each) => (each.path === file.path ? { ...each, marks } : each)),
            })
          }
          onUnfold={(file, text) =>
            drafts.change(thread, {
              ...draft,
              text: [draft.text, text].filter(Boolean).join('\n\n'),
              files: without(file),
            })
          }
        />
        <div className="controls">
          <IconButton
            label="Attach"
            icon={Paperclip}
            title={`Attach files  ${keys('attach-files')}`}
            disabled={locked}
            onClick={pick}
          />
          <TurnPickers thread={thread} />
          <Slot name="ComposerPick" props={{ thread }} />
          <span className="send">
            <Slot name="ComposerButton" props={{ thread }} />
            {busy && !isEmpty(draft) && !isNext && !spoken && (
              <button
                type="button"
                className="quiet"
                disabled={locked}
                title="Leaves the running turn alone"
                onClick={() => outbox.sendNext(thread)}
              >
                Send next
              </button>
            )}
            <button
              type="submit"
              className="primary"
              disabled={spoken ? !spoken.stop : isEmpty(draft) || locked}
              title={spoken && !spoken.stop ? 'Waits for what you said' : undefined}
            >
              {spoken?.stop ? 'Stop' : busy ? 'Steer' : 'Send'}
            </button>
          </span>
        </div>
      </div>
    </form>
  );
});
