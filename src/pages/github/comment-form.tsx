/*
 * Provides a text field that completes mentions of people and a form around it that sends the
 * text. The form keeps the text as a draft of the repository under `draftKey`; the field is
 * controlled and holds only the caret, from which it works out the mention being typed. Sending
 * waits for `onSend`, then remembers what was sent and settles the draft, while a failure is told
 * below the field and leaves the draft alone.
 */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { showKeys } from '../state/shortcuts.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useFormFailure } from '../ui/use-form-failure.tsx';
import { type RepositoryProps, useDraft } from './github-repository.ts';
import { RemoteText } from './remote-text.tsx';
import { useUntilRead } from './use-reading.ts';

const MOST_OFFERED = 5;

interface FieldProps extends RepositoryProps {
  label: string;
  placeholder?: string;
  rows?: number;
  autoFocus?: boolean;
  value: string;
  onChange: (text: string) => void;
  /** By Ctrl Enter, which sends the form around the field otherwise. */
  onSubmit?: () => void;
}

/** A text for GitHub, in which an @ offers the repository's people. */
export function MarkdownField({ repository, label, value, onChange, onSubmit, rows = 3, ...rest }: FieldProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [caret, setCaret] = useState(0);
  const begun = /(?:^|\s)@([\w-]*)$/.exec(value.slice(0, caret))?.[1];
  // The key is just "true" or "false", so it stays the same while more letters are typed; the
  // filter below narrows the people down.
  const people = useAnswer(String(begun !== undefined), async () => (begun === undefined ? [] : repository.people()));
  // Without a mention the prefix is "@", which no login starts with, so nobody is offered. After a
  // lone @ the prefix is empty and fits everybody, up to the limit.
  const offered = (people?.value ?? [])
    .filter(({ login }) => login.toLowerCase().startsWith(begun?.toLowerCase() ?? '@'))
    .slice(0, MOST_OFFERED);
  const mention = (login: string) => {
    if (!field.current) return;
    field.current.setRangeText(`${login} `, caret - (begun?.length ?? 0), caret, 'end');
    field.current.focus();
    setCaret(field.current.selectionStart);
    // setRangeText fires no input event, so the new text has to be reported by hand.
    onChange(field.current.value);
  };
  // requestSubmit validates the form and fires its submit event, as a click on its button would.
  const submit = onSubmit ?? (() => field.current?.form?.requestSubmit());
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Tab' && !event.shiftKey && offered[0]) mention(offered[0].login);
    else if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) submit();
    else return;
    // Only a key that was used gets here. Tab with nobody offered returns earlier and moves the
    // focus as usual.
    event.preventDefault();
  };
  return (
    <div className="markdown-field">
      <textarea
        ref={field}
        className="field"
        aria-label={label}
        {...rest}
        style={{ minHeight: `calc(${rows}lh + 10px)` }}
        value={value}
        onChange={({ target }) => {
          setCaret(target.selectionStart);
          onChange(target.value);
        }}
        onSelect={({ currentTarget }) => setCaret(currentTarget.selectionStart)}
        onKeyDown={onKeyDown}
      />
      {offered.length > 0 && (
        <div className="mentions" role="group" aria-label="People">
          {offered.map(({ login }, index) => (
            <button key={login} type="button" className="quiet small" onClick={() => mention(login)}>
              @{login} {index === 0 && <kbd>Tab</kbd>}
            </button>
          ))}
        </div>
      )}
    </div>
  );
}

interface FormProps extends Omit<FieldProps, 'value' | 'onChange' | 'onSubmit'> {
  /** Names the text among all that are typed in the repository. */
  draftKey: string;
  confirm: string;
  /** The text stays when it fails. */
  onSend: (text: string) => Promise<unknown>;
  /** What was read of the conversation. Until it is read again, what was sent stands above the field. */
  conversation?: unknown;
  /** Something has to be decided before the text can go. */
  isHeld?: boolean;
  /** Further answers; with them the buttons are there before anything is typed. */
  children?: ReactNode;
}

export function CommentForm({
  draftKey,
  confirm,
  onSend,
  conversation,
  isHeld = false,
  children,
  ...field
}: FormProps) {
  const { repository } = field;
  const [text = '', setText, settle] = useDraft(repository, draftKey);
  const [isSending, setIsSending] = useState(false);
  const [sent, setSent] = useUntilRead<string>(conversation);
  const failure = useFormFailure();
  const isReady = text.trim() !== '' && !isSending && !isHeld;
  // Ctrl Enter comes here without passing the disabled button, so readiness is checked again. That
  // keeps out blank text, a second send during the first, and a held form.
  const send = async () => {
    if (!isReady) return;
    setIsSending(true);
    failure.clear();
    try {
      await onSend(text);
      setSent(text);
      settle();
    } catch (error) {
      failure.tell(error);
    }
    setIsSending(false);
  };
  return (
    <div className="comment-form">
      {conversation !== undefined && sent && <RemoteText text={sent} />}
      <MarkdownField {...field} value={text} onChange={setText} onSubmit={() => void send()} />
      {failure.line}
      {(text || children) && (
        <div className="answers">
          <button type="button" className="plain" disabled={!isReady} onClick={() => void send()}>
            {confirm}
            <kbd aria-hidden="true">{showKeys('Mod Enter', repository.api.windowInfo.platform)}</kbd>
          </button>
          {children}
        </div>
      )}
    </div>
  );
}
