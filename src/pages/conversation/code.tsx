/*
 * Shows a block of code with a button to copy it, plain at first and coloured once the highlighter
 * has loaded. All blocks share one promise, so the module is asked for once.
 */
import { Copy } from 'lucide-react';
import { memo, useEffect, useState, type ReactNode } from 'react';

type Highlight = (text: string, language: string) => ReactNode;

/** The colours come a moment after the text: their grammar files are large, and nothing waits for them. */
const highlighter: Promise<Highlight> = new Promise<void>(resolve => requestIdleCallback(() => resolve(), { timeout: 500 }))
  .then(async () => (await import('./highlight.tsx')).highlight);

export const Code = memo(function Code({ text, language }: { text: string; language: string }) {
  const [highlight, setHighlight] = useState<Highlight | null>(null);
  useEffect(() => {
    let here = true;
    // React calls a function given to a setter, so the highlighter is wrapped in another. If
    // loading fails, the text stays plain.
    highlighter.then(ready => { if (here) setHighlight(() => ready); }, () => undefined);
    return () => { here = false; };
  }, []);
  return (
    <div className="code">
      <pre tabIndex={0}>{highlight ? highlight(text, language) : text}</pre>
      <button type="button" className="icon" aria-label="Copy" title="Copy" onClick={() => void navigator.clipboard.writeText(text)}><Copy className="i" /></button>
    </div>
  );
});
