import { useEffect, useState } from 'react';

type Highlighter = typeof import('./highlight.tsx');

let loaded: Highlighter | null = null;

/** The colours come a moment after the text: their grammar files are large, and nothing waits for them. */
const loading: Promise<Highlighter> = new Promise<void>(resolve => requestIdleCallback(() => resolve(), { timeout: 500 }))
  .then(async () => (loaded = await import('./highlight.tsx')));

export function useHighlighter(): Highlighter | null {
  const [highlighter, setHighlighter] = useState(loaded);
  useEffect(() => {
    if (highlighter) return;
    let here = true;
    loading.then(ready => { if (here) setHighlighter(ready); }, () => undefined);
    return () => { here = false; };
  }, [highlighter]);
  return highlighter;
}
