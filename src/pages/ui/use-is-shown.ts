import { useEffect, useRef, type RefObject } from 'react';

/** For what comes after a wait: whether its part of the page is still there. */
export function useIsShown(): RefObject<boolean> {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => void (isShown.current = false);
  }, []);
  return isShown;
}
