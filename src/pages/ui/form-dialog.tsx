import { Dialog } from '@base-ui/react/dialog';
import { useRef, useState, type ReactNode } from 'react';

/** A few fields in front of the page. It closes when `onSubmit` is done, or stays when that answers false. */
export function FormDialog({
  title,
  confirm,
  harmful = false,
  ready = true,
  onSubmit,
  onClose,
  children,
}: {
  title: string;
  confirm: string;
  /** Enter goes nowhere then: whoever wants it presses its button. */
  harmful?: boolean;
  ready?: boolean;
  onSubmit: () => Promise<boolean | void>;
  onClose: () => void;
  children: ReactNode;
}) {
  const [busy, setBusy] = useState(false);
  const safe = useRef<HTMLButtonElement>(null);
  const submit = () => {
    if (!ready || busy) return;
    setBusy(true);
    void onSubmit()
      .then((done) => {
        if (done !== false) onClose();
      })
      .finally(() => setBusy(false));
  };
  return (
    <Dialog.Root
      open
      onOpenChange={(open, { event }) => {
        // The second half of the double click that opened it falls on what lies behind.
        const isSecondClick = event instanceof MouseEvent && event.detail > 1;
        if (!open && !isSecondClick) onClose();
      }}
    >
      <Dialog.Portal>
        {/* Pressing it must not take the focus from the first field. */}
        <Dialog.Backdrop className="backdrop" onMouseDown={(event) => event.preventDefault()} />
        <Dialog.Popup className="dialog form-dialog" initialFocus={harmful ? safe : undefined}>
          <Dialog.Title>{title}</Dialog.Title>
          <form
            onSubmit={(event) => {
              event.preventDefault();
              if (!harmful) submit();
            }}
          >
            {children}
            <div className="answers">
              {harmful && (
                <Dialog.Close ref={safe} className="primary">
                  Cancel
                </Dialog.Close>
              )}
              <button
                type={harmful ? 'button' : 'submit'}
                className={harmful ? 'plain' : 'primary'}
                disabled={!ready || busy}
                onClick={harmful ? submit : undefined}
              >
                {confirm}
              </button>
              {!harmful && <Dialog.Close className="quiet">Cancel</Dialog.Close>}
            </div>
          </form>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
