/** Where somebody may be writing. */
export const TEXT_FIELDS = 'input, textarea, [contenteditable]';

/** Whoever comes past by Tab goes on with it. Whoever was led there, or has pressed another key, writes with it. */
export const isByTab = (event: FocusEvent): boolean =>
  'sourceCapabilities' in event && event.sourceCapabilities !== null;
