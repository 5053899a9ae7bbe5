import { useEffect, useRef } from 'react';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useReturningFocus } from '../ui/use-returning-focus.ts';

/** Has the keyboard while a new thread is being made, wherever the focus was. */
export function EarlyWordsField() {
  const { earlyWords } = useWorkspace();
  const typed = useStore(earlyWords.typed);
  return typed && <Field text={typed.text} />;
}

function Field({ text }: { text: string }) {
  const workspace = useWorkspace();
  const { composer, earlyWords } = workspace;
  const field = useRef<HTMLTextAreaElement>(null);
  // Until then the composer of the thread before stands there. Whoever opens another thread meanwhile writes to that one.
  useEffect(() => {
    const takeOver = ({ target }: FocusEvent) => {
      const isMessage = target instanceof HTMLTextAreaElement && target.closest('.composer') !== null;
      if (isMessage && workspace.isBeginning) field.current?.focus();
    };
    document.addEventListener('focusin', takeOver);
    return () => document.removeEventListener('focusin', takeOver);
  }, [workspace]);
  // The words go on in the composer, also when the new thread was open already.
  useEffect(
    () => () => {
      if (document.activeElement === document.body) composer.current?.focus();
    },
    [composer],
  );
  useReturningFocus();
  return (
    <textarea
      ref={field}
      className="early-words"
      autoFocus
      aria-label="First words of the new thread"
      value={text}
      onChange={(event) => earlyWords.write(event.target.value)}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.shiftKey) return;
        event.preventDefault();
        earlyWords.send();
      }}
    />
  );
}
