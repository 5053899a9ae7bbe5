import { useEffect, useState } from 'react';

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
