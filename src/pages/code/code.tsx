import { Copy } from 'lucide-react';
import { memo } from 'react';
import { useHighlighter } from './use-highlighter.ts';

export const Code = memo(function Code({ text, language }: { text: string; language: string }) {
  const highlighter = useHighlighter();
  return (
    <div className="code">
      <pre tabIndex={0}>{highlighter?.highlight(text, language) ?? text}</pre>
      <button type="button" className="icon" aria-label="Copy" title="Copy" onClick={() => void navigator.clipboard.writeText(text)}><Copy className="i" /></button>
    </div>
  );
});
