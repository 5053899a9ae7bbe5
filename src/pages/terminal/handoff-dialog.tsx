/*
 * Shows the running handoff in a modal terminal until it is closed. TerminalView starts the
 * command through startHandoff once it knows its size, and reports the exit code to end, which
 * switches the mark, the text and the buttons. Closing goes through leaveHandoff, where the unseen
 * field decides whether the command goes on or is ended.
 */
import { Dialog } from '@base-ui/react/dialog';
import { lazy, Suspense, useRef, useState } from 'react';
import { terminalsOf, type RunningHandoff } from './terminals.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { WayOut } from './way-out.tsx';
import './terminal.css';

const TerminalView = lazy(() => import('./terminal-view.tsx'));

/** An install or a sign-in that asks its questions in a terminal. */
export function HandoffDialog({ running }: { running: RunningHandoff }) {
  const terminals = terminalsOf(useWorkspace());
  // Null means still running. Compare with null, not by truth: 0 is the exit code of success.
  const [exitCode, setExitCode] = useState<number | null>(null);
  const close = useRef<HTMLButtonElement>(null);
  const { handoff } = running;
  const end = (code: number) => {
    setExitCode(code);
    // The terminal would keep every key, though nothing reads them any more.
    close.current?.focus();
    // Settles the promise that run or runUnseen handed out. The dialog stays open, so that the
    // output can still be read.
    running.onEnd(code);
  };
  return (
    <Dialog.Root
      open
      onOpenChange={(open) => {
        // Without unseen this calls onEnd with -1. After a regular end that changes nothing, as
        // the promise already has its code.
        if (!open) terminals.leaveHandoff();
      }}
      disablePointerDismissal
    >
      <Dialog.Portal>
        <Dialog.Backdrop className="backdrop" />
        <Dialog.Popup className="dialog terminal-dialog">
          <Dialog.Title>{handoff.title}</Dialog.Title>
          <Suspense fallback={null}>
            <TerminalView id={running.id} start={(size) => terminals.startHandoff(running, size)} onEnd={end} />
          </Suspense>
          <div className="answers">
            {exitCode === null ? (
              <>
                <Mark name="run" />
                <span>If it asks something, answer above.</span>
              </>
            ) : (
              <>
                <Mark name={exitCode === 0 ? 'done' : 'fail'} />
                <span>{exitCode === 0 ? 'Done.' : 'It did not work; the reason stands above.'}</span>
              </>
            )}
            <span className="push" />
            <WayOut />
            {exitCode === null && running.unseen && (
              <button type="button" className="plain" onClick={() => terminals.endHandoff()}>
                Stop it
              </button>
            )}
            <Dialog.Close ref={close} className={exitCode === null ? 'plain' : 'primary'}>
              {exitCode !== null ? 'Close' : running.unseen ? 'Go on in the background' : 'Stop it'}
            </Dialog.Close>
          </div>
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
