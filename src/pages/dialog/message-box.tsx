import { useLayoutEffect, useRef } from 'react';
import type { MessageQuestion } from '../../lib/windows/shell-dialog.ts';

/** A sentence, what more there is to know, and the answers; Escape gives the one that changes nothing. */
export function MessageBox({
  question: { message, detail, buttons, defaultId, cancelId },
}: {
  question: MessageQuestion;
}) {
  const box = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const { current } = box;
    if (!current) return;
    // Its letters may grow a moment after it is drawn.
    const observer = new ResizeObserver(() => dialog.fit(current.scrollHeight));
    observer.observe(current);
    return () => observer.disconnect();
  }, []);
  return (
    <main
      ref={box}
      className="message-box"
      role="alertdialog"
      aria-labelledby="message"
      aria-describedby="detail"
      onKeyDown={(event) => {
        if (event.key === 'Escape') dialog.answer(cancelId);
      }}
    >
      <h1 id="message">{message}</h1>
      {detail && (
        <p id="detail" className="why">
          {detail}
        </p>
      )}
      <div className="answers">
        {buttons.map((label, index) => (
          <button
            key={label}
            type="button"
            className={index === defaultId ? 'primary' : 'plain'}
            autoFocus={index === defaultId}
            onClick={() => dialog.answer(index)}
          >
            {label}
          </button>
        ))}
      </div>
    </main>
  );
}
