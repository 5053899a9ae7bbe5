import { Dialog } from '@base-ui/react/dialog';
import { useEffect, useId, useRef, useState, type ReactNode } from 'react';
import { isSecondClick } from './second-click.ts';
import { useFormFailure } from './use-form-failure.tsx';
import { WorkingLine } from './state-line.tsx';
import { useIsShown } from './use-is-shown.ts';
import { useFocusBefore } from './use-returning-focus.ts';

/** Whether the dialog is still there. */
export interface Shown {
  readonly current: boolean;
}

/** A few fields in front of the page. It closes when `onSubmit` is done. It stays when that answers false, or fails: then it says why. */
export function FormDialog({
  title,
  confirm,
  harmful = false,
  ready = true,
  onSubmit,
  onClose,
  onCancel,
  children,
}: {
  title: string;
  confirm: string;
  /** Enter goes nowhere then: whoever wants it presses its button. */
  harmful?: boolean;
  ready?: boolean;
  /** What comes of it leads nobody anywhere who has left the dialog meanwhile. */
  onSubmit: (isShown: Shown) => Promise<unknown>;
  onClose: () => void;
  /** Its button was pressed: what was written is not wanted. Esc closes the dialog, too. */
  onCancel?: () => void;
  children: ReactNode;
}) {
  const [busy, setBusy] = useState(false);
  const failure = useFormFailure();
  const isShown = useIsShown();
  const safe = useRef<HTMLButtonElement>(null);
  const answer = useRef<HTMLButtonElement>(null);
  // A dialog that has to look something up first opens with nothing but its way out.
  useEffect(() => {
    if (ready && !harmful && document.activeElement === safe.current) answer.current?.focus();
  }, [ready, harmful]);
  const finalFocus = useFocusBefore();
  const id = useId();
  // What has begun goes on without the dialog.
  const wayOut = busy && !onCancel ? 'Close' : 'Cancel';
  const submit = () => {
    if (!ready || busy) return;
    setBusy(true);
    failure.clear();
    void onSubmit(isShown)
      .then((done) => {
        // Whoever has left it may write in the next one by now.
        if (done !== false && isShown.current) onClose();
      }, failure.tell)
      .finally(() => setBusy(false));
  };
  return (
    <Dialog.Root
      open
      onOpenChange={(open, { event }) => {
        // That of the double click that opened it falls on what lies behind.
        if (!open && !(event instanceof MouseEvent && isSecondClick(event))) onClose();
      }}
    >
      <Dialog.Portal>
        {/* Pressing it must not take the focus from the first field. */}
        <Dialog.Backdrop className="backdrop" onMouseDown={(event) => event.preventDefault()} />
        <Dialog.Popup
          // The first stop is the way out: what the other would do has to be heard before.
          ref={(dialog: HTMLElement | null) => {
            if (harmful && dialog) describe(dialog, id);
          }}
          className="dialog form-dialog"
          initialFocus={harmful ? safe : undefined}
          finalFocus={finalFocus}
        >
          <Dialog.Title>{title}</Dialog.Title>
          <form
            onSubmit={(event) => {
              event.preventDefault();
              if (!harmful) submit();
            }}
            // Nothing is sent before all is chosen: Enter leads to what is not.
            onKeyDown={(event) => {
              const { key, target, currentTarget } = event;
              // The field of an open list is no part of the form.
              if (key !== 'Enter' || ready || !(target instanceof HTMLInputElement && target.form === currentTarget))
                return;
              // It would open the list at once.
              event.preventDefault();
              currentTarget.querySelector<HTMLElement>('[role=combobox][data-placeholder]')?.focus();
            }}
          >
            {harmful ? <div className="told">{children}</div> : children}
            {failure.line}
            {harmful && busy && <WorkingLine>This goes on, also when you close it.</WorkingLine>}
            <div className="answers">
              {harmful && (
                <Dialog.Close ref={safe} className="primary">
                  {wayOut}
                </Dialog.Close>
              )}
              <button
                ref={answer}
                type={harmful ? 'button' : 'submit'}
                className={harmful ? 'plain' : 'primary'}
                disabled={!ready || busy}
                onClick={harmful ? submit : undefined}
              >
                {confirm}
              </button>
              {!harmful && (
                <Dialog.Close ref={safe} className="quiet" onClick={onCancel}>
                  {wayOut}
                </Dialog.Close>
              )}
            </div>
          </form>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/** Its sentences describe it. What can be ticked between them would be heard as something that happens. */
function describe(dialog: HTMLElement, prefix: string): void {
  const lines = [...dialog.querySelectorAll('.told p')];
  for (const [index, line] of lines.entries()) line.id ||= `${prefix}-${index}`;
  dialog.setAttribute('aria-describedby', lines.map(({ id }) => id).join(' '));
}
