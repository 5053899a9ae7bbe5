import { useEffect } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { fetchLaterParts } from './later.tsx';

/** Tells the app that what the reader left is on the screen again. */
export function Ready({ mounted }: { mounted: number }) {
  const { navigation } = useWorkspace();
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      navigation.arrived(mounted);
      void fetchLaterParts();
    });
    return () => cancelAnimationFrame(frame);
  }, [navigation, mounted]);
  return null;
}
