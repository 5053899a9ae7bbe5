import { useState } from 'react';
import { failureInWords } from '../../lib/failure-words.ts';

/** Why a turn failed, in a person's words. What the program itself said is one click away. */
export function Failure({ text, raw = text, then = '' }: { text: string; raw?: string | undefined; then?: string }) {
  const [isOpen, setOpen] = useState(false);
  const words = failureInWords(raw) ?? failureInWords(text) ?? text;
  return (
    <>
      {words}
      {then && !/[.!?…]$/.test(words) && '.'}
      {then}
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
