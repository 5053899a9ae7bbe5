/** Where somebody may be writing. */
export const TEXT_FIELDS = 'input, textarea, [contenteditable]';
