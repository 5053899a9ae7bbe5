import type { ClipboardEvent } from 'react';

/** For a secret in a field of one line, which would make something else of a private key: it joins the lines that are pasted. */
export function keepPastedLines(take: (text: string) => void): (event: ClipboardEvent) => void {
  return (event) => {
    const text = event.clipboardData.getData('text').trim();
    if (!/[\r\n]/.test(text)) return;
    event.preventDefault();
    // Some programs read no key whose last line lacks its end.
    take(`${text.replace(/\r\n?/g, '\n')}\n`);
  };
}
