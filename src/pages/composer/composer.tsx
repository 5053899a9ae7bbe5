import { Paperclip } from 'lucide-react';
import { memo, useEffect, useEffectEvent, useImperativeHandle, useRef, type KeyboardEvent } from 'react';
import { keyOf } from '../../lib/key-chords.ts';
import { isWorkDone } from '../../lib/workspace/thread-needs.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { answerByComposer } from '../cards/words-for-cards.ts';
import { KeptChanges } from '../changes/kept-changes.tsx';
import { UnseenText } from '../files/unseen-text.tsx';
import { isEmpty, leftBehind, type Draft, type DraftFile, type DraftReference } from '../state/drafts.ts';
import { canSendNext } from '../state/outbox.ts';
import { isForLaterModel, isForLaterRights, takesNoWords } from '../state/outgoing-message.ts';
import { plainWords } from '../state/plain-words.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace, type SpokenMessage } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { later } from '../ui/later.tsx';
import { TEXT_FIELDS } from '../ui/text-fields.ts';
import { useKeys } from '../ui/use-keys.ts';
import { AttachedFiles } from './attached-files.tsx';
import { MessageField } from './message-field.tsx';
import { TurnPickers } from './turn-pickers.tsx';
import { useAttaching } from './use-attaching.ts';
import { Slot } from '../ui/slot.tsx';

const AttachedComments = later(async () => (await import('./attached-comments.tsx')).AttachedComments);

/** What commands do with the composer. */
export interface ComposerHandle {
  /** Puts the caret there, or leaves it where it was. */
  focus(caret?: number): void;
  caret(): number | undefined;
  /** Whether somebody is at the message, or at one of its buttons. */
  hasKeyboard(): boolean;
  attach(): void;
  /** The button of one of its picks, by its label. */
  picker(label: string): HTMLElement | undefined;
}

/** Not drawn again while an answer streams. */
export const Composer = memo(function Composer({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { drafts, catalogs, harnesses, outbox } = workspace;
  const draft = useStore(drafts.of(thread));
  const keys = useKeys();
  const offers = useStore(catalogs.list);
  const installed = useStore(harnesses.rows);
  const spoken = useSelected(workspace.spoken, (now) => (now?.threadId === thread.id ? now : null));
  const onlyNext = takesNoWords(thread);
  const busy = isThreadBusyStatus(thread.status);
  const locked = thread.userInputLocked;

  useEffect(() => {
    return () => void drafts.flush(thread.id);
  }, [thread.id, drafts]);
  const worked = useRef<string>(undefined);
  useEffect(() => {
    if (worked.current === thread.id && thread.status === 'completed' && isWorkDone(thread)) drafts.expectNext(thread);
    worked.current = busy ? thread.id : undefined;
  }, [busy, thread, drafts]);
  useEffect(() => {
    if (offers.length && installed && !thread.settings?.modelId) void workspace.settleModel(thread);
  }, [workspace, offers, installed, thread]);
  useEffect(() => {
    if (!catalogs.list.get().length) void catalogs.load(thread.projectId);
  }, [catalogs, thread.projectId]);

  const write = (text: string, reference?: DraftReference) =>
    drafts.change(thread, {
      ...draft,
      text,
      ...(reference && { references: [...(draft.references ?? []), reference] }),
    });
  const { pasted, pick, onPasteKey, onPaste, onDrop } = useAttaching(thread, (words, reference) =>
    write(`${draft.text}${draft.text && !/\s$/.test(draft.text) ? ' ' : ''}${words} `, reference),
  );

  const form = useRef<HTMLFormElement>(null);
  const attach = () => {
    // The dialog gives the keyboard back to whatever had it.
    form.current?.querySelector('textarea')?.focus();
    pick();
  };
  useImperativeHandle(workspace.composer, () => ({
    focus: (caret) => {
      const field = form.current?.querySelector('textarea');
      field?.focus();
      if (caret !== undefined) requestAnimationFrame(() => field?.setSelectionRange(caret, caret));
    },
    caret: () => form.current?.querySelector('textarea')?.selectionEnd,
    hasKeyboard: () => form.current?.contains(document.activeElement) === true,
    attach: () => {
      if (!locked) attach();
    },
    picker: (label) =>
      [...(form.current?.querySelectorAll<HTMLElement>('[role="combobox"]') ?? [])].find(
        ({ ariaLabel }) => ariaLabel === label,
      ),
  }));

  const send = () => {
    if (spoken) spoken.stop?.();
    else if (!locked && !answerByComposer(workspace, thread)) void outbox.send(thread);
  };
  const without = (file: DraftFile) => draft.files.filter((each) => each !== file);

  return (
    <form
      ref={form}
      className="composer"
      onSubmit={(event) => {
        event.preventDefault();
        // Its button has nothing to do until more is written, and leaves the keyboard nowhere.
        form.current?.querySelector('textarea')?.focus();
        send();
      }}
      onKeyDownCapture={typeForMessage}
      onKeyDown={(event) => {
        if ((event.ctrlKey || event.metaKey) && keyOf(event) === 'v') onPasteKey();
        const pages = pagesOf(event);
        if (!pages) return;
        event.preventDefault();
        workspace.open.get()?.conversation.jump.set({ pages });
      }}
      onDragOver={(event) => event.preventDefault()}
      onDrop={onDrop}
      // A button that goes as it is pressed leaves the keyboard nowhere. Here one goes on with the message.
      onClick={() =>
        requestAnimationFrame(() => {
          const isNowhere = document.activeElement === document.body && getSelection()?.type !== 'Range';
          if (isNowhere) form.current?.querySelector('textarea')?.focus();
        })
      }
    >
      <div className="col">
        <AboutDraft thread={thread} draft={draft} />
        <MessageField
          key={thread.id}
          thread={thread}
          // Just after the start, somebody may be in the palette already or write to a thread that is still to come, and in a
          // list or a dialog when a new thread comes.
          autoFocus={
            !workspace.navigation.place.get().palette &&
            !(workspace.earlyWords.typed.get() && workspace.navigation.whereabouts.turns === 0) &&
            !document.querySelector(':is(.composer, header) [data-popup-open], .dialog[data-open]')
          }
          disabled={locked}
          value={draft.text}
          onChange={write}
          onSend={send}
          onPaste={onPaste}
          placeholder={placeholderOf(thread, spoken)}
          describedBy={`${UNSEEN_TEXT} ${ABOUT_DRAFT}`}
        />
        <div className="controls">
          <IconButton
            label="Attach"
            icon={Paperclip}
            title={`Attach files  ${keys('attach-files')}`}
            disabled={locked}
            onClick={attach}
          />
          <TurnPickers thread={thread} />
          <Slot name="ComposerPick" props={{ thread }} />
          <span className="send">
            <Slot name="ComposerButton" props={{ thread }} />
            {canSendNext(thread, draft) && !onlyNext && !spoken && (
              <button
                type="button"
                className="quiet"
                disabled={locked}
                title="Leaves the running turn alone"
                onClick={() => void outbox.send(thread, true)}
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
              {spoken?.stop ? 'Stop' : onlyNext ? 'Send next' : busy ? 'Steer' : 'Send'}
            </button>
          </span>
        </div>
        {/* They stand above the buttons. The first Tab from the message must not lead to what removes one. */}
        {draft.comments && <AttachedComments thread={thread} comments={draft.comments} />}
        <AttachedFiles
          thread={thread}
          written={draft.text}
          files={draft.files}
          pasted={pasted}
          onRemove={(file) => drafts.change(thread, { ...draft, files: without(file) })}
          onMark={(file, marks) =>
            drafts.change(thread, {
              ...draft,
              files: draft.files.map((each) => (each.path === file.path ? { ...each, marks } : each)),
            })
          }
          onUnfold={(file, text) => drafts.change(thread, { ...draft, text, files: without(file) })}
        />
      </div>
    </form>
  );
});

/** Letters on the buttons are for the message. On a closed list they would choose, such as another agent or more rights. */
function typeForMessage(event: KeyboardEvent<HTMLFormElement>): void {
  const { key, target, currentTarget: form } = event;
  const isLetter = key.length === 1 && key !== ' ' && !event.ctrlKey && !event.altKey && !event.metaKey;
  // An open list hands its keys on, too, though it lies elsewhere.
  const isOnButton = target instanceof Element && form.contains(target) && !target.matches(TEXT_FIELDS);
  if (!isLetter || !isOnButton) return;
  event.stopPropagation();
  // A list that was just opened takes the keyboard a moment later, and is searched by what is typed.
  const search = target.ariaExpanded === 'true' && document.querySelector<HTMLElement>('.menu input');
  (search || form.querySelector('textarea'))?.focus();
}

/** Whoever hears the window must know it, too: what the agent does not see, and that what followed the earlier message goes. */
const UNSEEN_TEXT = 'unseen-text';
const ABOUT_DRAFT = 'about-draft';

/** The earlier message may be deleted meanwhile, also in another window. Then this one takes no place but its own. */
function useReplaced({ projectId, id }: Thread, replaced: string | undefined, onGone: () => void): void {
  const { api } = useWorkspace();
  const tell = useEffectEvent(onGone);
  useEffect(() => {
    if (!replaced) return undefined;
    let isCurrent = true;
    const look = async (): Promise<void> => {
      const isThere = await api.invoke('agent:hasMessage', projectId, id, replaced).catch(() => true);
      if (isCurrent && !isThere) tell();
    };
    void look();
    const unfollow = api.on('thread:messagesChanged', (_projectId, threadId) => {
      if (threadId === id) void look();
    });
    return () => {
      isCurrent = false;
      unfollow();
    };
  }, [api, projectId, id, replaced]);
}

/** What becomes of the message beside being sent: it answers one, or takes the place of one. */
function AboutDraft({ thread, draft }: { thread: Thread; draft: Draft }) {
  const { drafts, folders, open: opened } = useWorkspace();
  const open = useStore(opened);
  const sendAsNew = () => drafts.change(thread, { ...drafts.of(thread).get(), replaces: undefined });
  useReplaced(thread, draft.replaces, sendAsNew);
  return (
    <>
      <UnseenText id={UNSEEN_TEXT} files={folders.of(thread).files} reader="The agent" hidden={isEmpty(draft)} />
      {draft.replaces && (
        <p className="fact replaces">
          <span id={ABOUT_DRAFT} className="cut">
            Takes the place of an earlier message and what followed it.
          </span>
          <button type="button" className="quiet" onClick={sendAsNew}>
            Send as a new one
          </button>
          <button type="button" className="quiet" onClick={() => drafts.change(thread, leftBehind(draft))}>
            Cancel
          </button>
        </p>
      )}
      {draft.replaces && open?.threadId === thread.id && <KeptChanges open={open} messageId={draft.replaces} />}
      {isForLaterModel(thread) && !draft.replaces && (
        <p className="fact replaces">
          <span className="cut">This turn keeps its model. The one you chose begins with the next.</span>
        </p>
      )}
      {isForLaterRights(thread) && (
        <p className="fact replaces" role="status">
          <span className="cut">This turn keeps its permissions. Those you chose begin with the next.</span>
        </p>
      )}
      {draft.answers && (
        <p className="fact replaces">
          <span className="cut">
            To {draft.answers.speakerName}: {plainWords(draft.answers.excerpt)}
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
    </>
  );
}

function placeholderOf(thread: Thread, spoken: SpokenMessage | null): string {
  const { status, userInputLocked } = thread;
  if (userInputLocked) return 'Another thread leads this one';
  if (spoken) return spoken.stop ? 'Listening. Your words appear here when you stop.' : 'Writing down what you said';
  if (status === 'awaiting_approval') return 'Answer the card, or say something else';
  if (takesNoWords(thread)) return 'Say what comes after this turn';
  return isThreadBusyStatus(status) ? 'Steer this turn' : 'Say what you want done';
}

/** Whether a key leads through the conversation, as the page keys do unless a long message has them. */
function pagesOf({ key, target, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): 1 | -1 | undefined {
  if (altKey || ctrlKey || metaKey || shiftKey || !(target instanceof HTMLTextAreaElement)) return undefined;
  if (target.scrollHeight > target.clientHeight) return undefined;
  return key === 'PageUp' ? -1 : key === 'PageDown' ? 1 : undefined;
}
