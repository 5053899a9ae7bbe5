import { AlertDialog } from '@base-ui/react/alert-dialog';
import { useRef, type KeyboardEvent, type ReactNode } from 'react';
import { dropSecondClick } from './second-click.ts';
import { useMeant } from './use-meant.ts';
import { useFocusBefore } from './use-returning-focus.ts';

/** A question that stands in the way until it is answered. The safe answer has the focus. */
export function Confirm({
  title,
  children,
  confirm,
  cancel = 'Cancel',
  isUnasked = false,
  onAnswer,
}: {
  title: string;
  children: ReactNode;
  confirm: string;
  cancel?: string;
  /** It comes by itself, whatever somebody is at. */
  isUnasked?: boolean;
  onAnswer: (confirmed: boolean) => void;
}) {
  const safe = useRef<HTMLButtonElement>(null);
  const finalFocus = useFocusBefore();
  const question = (
    <>
      <AlertDialog.Title>{title}</AlertDialog.Title>
      <AlertDialog.Description render={<div className="why" />}>{children}</AlertDialog.Description>
      {/* The next question may stand in the same place. */}
      <div className="answers" onClickCapture={dropSecondClick}>
        <AlertDialog.Close ref={safe} className="primary">
          {cancel}
        </AlertDialog.Close>
        <button type="button" className="plain" onClick={() => onAnswer(true)}>
          {confirm}
        </button>
      </div>
    </>
  );
  return (
    <AlertDialog.Root
      open
      onOpenChange={(open) => {
        if (!open) onAnswer(false);
      }}
    >
      <AlertDialog.Portal>
        {/* Pressing it must not take the focus from the answers. */}
        <AlertDialog.Backdrop className="backdrop" onMouseDown={(event) => event.preventDefault()} />
        <AlertDialog.Popup className="dialog" initialFocus={safe} finalFocus={finalFocus}>
          {isUnasked ? <Unasked>{question}</Unasked> : question}
        </AlertDialog.Popup>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}

/** The clicks and keys of its first moments were meant for what stood there, or had the keyboard, before. */
function Unasked({ children }: { children: ReactNode }) {
  const question = useRef<HTMLDivElement>(null);
  const isMeant = useMeant(question);
  const leaveOut = (event: KeyboardEvent) => {
    if (isMeant()) return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div ref={question} onKeyDownCapture={leaveOut}>
      {children}
    </div>
  );
}
