import { AlertDialog } from '@base-ui/react/alert-dialog';
import { useRef } from 'react';

/** A question that stands in the way until it is answered. The safe answer has the focus. */
export function Confirm({
  title,
  children,
  confirm,
  cancel = 'Cancel',
  onAnswer,
}: {
  title: string;
  children: React.ReactNode;
  confirm: string;
  cancel?: string;
  onAnswer: (confirmed: boolean) => void;
}) {
  const safe = useRef<HTMLButtonElement>(null);
  return (
    <AlertDialog.Root
      open
      onOpenChange={(open) => {
        if (!open) onAnswer(false);
      }}
    >
      <AlertDialog.Portal>
        <AlertDialog.Backdrop className="backdrop" />
        <AlertDialog.Popup className="dialog" initialFocus={safe}>
          <AlertDialog.Title>{title}</AlertDialog.Title>
          <AlertDialog.Description render={<div className="why" />}>{children}</AlertDialog.Description>
          <div className="answers">
            <AlertDialog.Close ref={safe} className="primary">
              {cancel}
            </AlertDialog.Close>
            <button type="button" className="plain" onClick={() => onAnswer(true)}>
              {confirm}
            </button>
          </div>
        </AlertDialog.Popup>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
