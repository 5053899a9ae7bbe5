import { useEffect, useRef, useState } from 'react';
import { followToPage, giveBack, lastingPlace, placeAfterChoice, placeInPage } from '../window/focus-after-work.ts';

const DIALOG = '[role=dialog], [role=alertdialog]';

/** Hands the keyboard back to where it was, unless the person has taken it elsewhere. */
export function useReturningFocus(): void {
  const [before] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      if (before instanceof HTMLElement && document.activeElement === document.body) giveBack(before);
    },
    [before],
  );
}

/** Each thread has a field of its own for its message. */
const messageInPage = (): Element | null => document.querySelector('.composer textarea');

/** The same for a dialog, as its `finalFocus`. By itself it takes a field with `autoFocus` for what had the keyboard before. */
export function useFocusBefore(): () => HTMLElement | boolean {
  const [before] = useState(lastingPlace);
  const [message] = useState(messageInPage);
  return () => {
    const { activeElement, body } = document;
    if (activeElement !== body && !activeElement?.closest(DIALOG)) return false;
    if (!(before instanceof HTMLElement) || before === body) return true;
    queueMicrotask(() => {
      // The next dialog may have taken its place, and the keyboard, by then.
      if (document.activeElement?.closest(DIALOG)) return;
      // It may have led to another thread. What opened it may be gone with what was done in it, or goes a moment later, such
      // as an offer to connect.
      const isElsewhere = !before.isConnected || (messageInPage() ?? message) !== message;
      const place = isElsewhere ? placeInPage() : before;
      if (place) giveBack(place);
      if (place === before) followToPage();
    });
    return false;
  };
}

/**
 * The same for a list to choose from. It gives the keyboard back to its trigger, unless that has gone on: what an entry
 * puts in that place, as a field for a new name, has it already. Below a message, whoever has chosen goes on writing
 * instead; whoever leaves by Escape is on the way along its buttons.
 */
export function useFocusAfterList() {
  const trigger = useRef<HTMLButtonElement & HTMLDivElement>(null);
  const isLeft = useRef(false);
  const onOpenChange = (_isOpen: boolean, { reason }: { reason: string }): void => {
    isLeft.current = reason === 'escape-key';
  };
  const finalFocus = (): HTMLElement | boolean => {
    const { activeElement, body } = document;
    if (!trigger.current || (activeElement !== body && !activeElement?.closest('.menu'))) return false;
    if (isLeft.current) return true;
    // A line with a menu may hold several buttons.
    const before = lastingPlace();
    return before instanceof HTMLElement && trigger.current.contains(before)
      ? before
      : placeAfterChoice(trigger.current);
  };
  return { trigger, finalFocus, onOpenChange };
}
