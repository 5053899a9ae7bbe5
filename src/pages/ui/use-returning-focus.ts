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
