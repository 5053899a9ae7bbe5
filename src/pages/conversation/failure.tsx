import { useEffect, useState } from 'react';
import { reasonInWords } from '../../lib/failure-words.ts';

/** Reasons whose details are open. One that moves from below the conversation into the answer stays open. */
const opened = new Set<string>();

/** Why a turn failed, in a person's words. What the program itself said is one click away. */
export function Failure({ text, raw = text, then = '' }: { text: string; raw?: string | undefined; then?: string }) {
  const words = reasonInWords(text, raw);
  const [isOpen, setOpen] = useState(() => opened.has(words));
  useEffect(() => {
    if (!isOpen) return;
    opened.add(words);
    return () => void opened.delete(words);
  }, [isOpen, words]);
  return (
    <>
      {/* First, as the end of a long reason finds no room. */}
      {then && `${then} `}
      {words}
      {words !== raw && (
        <>
          {' '}
          <button type="button" className="details" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
            Details
          </button>
        </>
      )}
      {words !== raw && isOpen && (
        <code className="raw" tabIndex={0}>
          {raw}
        </code>
      )}
    </>
  );
}
