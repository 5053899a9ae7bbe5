import { createContext, useContext, useEffect, useState, type RefObject } from 'react';

/** Hands the keyboard back to where it was, unless the person has taken it elsewhere. */
export function useReturningFocus(): void {
  const [before] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      if (before instanceof HTMLElement && document.activeElement === document.body)
        before.focus({ preventScroll: true });
    },
    [before],
  );
}

/** The same for a dialog, as its `finalFocus`. By itself it takes a field with `autoFocus` for what had the keyboard before. */
export function useFocusBefore(): () => HTMLElement | boolean {
  const [before] = useState(() => document.activeElement);
  return () => {
    const { activeElement, body } = document;
    if (activeElement !== body && !activeElement?.closest('[role="dialog"]')) return false;
    return before instanceof HTMLElement && before !== body && before.isConnected ? before : true;
  };
}

/** The form in which a message is written, for the lists that stand in it. */
export const MessageForm = createContext<RefObject<HTMLElement | null> | null>(null);

/**
 * The same for a list to choose from. It gives the keyboard back to its button, unless that has gone on: what an entry
 * puts in that place, as a field for a new name, has it already. Beside a message one goes on writing instead; on the
 * button the first letters would choose something else.
 */
export function useFocusAfterList(): () => HTMLElement | boolean {
  const form = useContext(MessageForm);
  return () => {
    const { activeElement, body } = document;
    if (activeElement !== body && !activeElement?.closest('.menu')) return false;
    return form?.current?.querySelector<HTMLElement>('textarea:enabled') ?? true;
  };
}
