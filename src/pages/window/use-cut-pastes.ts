/*
 * Measures a paste against the room left in its field and adds a notice when the end won't fit.
 * The paste itself goes on unchanged.
 */
import { useEffect } from 'react';
import type { Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';

/** A field that takes only so much drops the end of what is pasted, which nobody sees in a long text. */
export function useCutPastes({ notices }: Workspace): void {
  useEffect(() => {
    const tell = ({ target: field, defaultPrevented, clipboardData }: ClipboardEvent) => {
      // Without a limit `maxLength` is -1, while 0 is a real limit.
      const isLimited =
        (field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) && field.maxLength >= 0;
      if (!isLimited || defaultPrevented) return;
      const { value, selectionStart, selectionEnd, maxLength } = field;
      // A paste replaces the selection: 10 characters with 4 selected keep 6, so with a limit of
      // 12 a paste of 7 is reported.
      const kept = value.length - ((selectionEnd ?? 0) - (selectionStart ?? 0));
      const pasted = clipboardData?.getData('text').trimEnd().replaceAll('\r\n', '\n') ?? '';
      if (kept + pasted.length <= maxLength) return;
      notices.add({
        kind: 'info',
        message: `Only the beginning of the text was pasted: this field takes ${count(maxLength, 'character')}.`,
      });
    };
    addEventListener('paste', tell);
    return () => removeEventListener('paste', tell);
  }, [notices]);
}
