/** Every document comes from elsewhere: what is read and made of it is bounded. */
export const MAX_DOCUMENT_BYTES = 16 * 1024 * 1024;
export const MAX_ARCHIVE_BYTES = 64 * 1024 * 1024;
export const MAX_EXTRACTED_CHARACTERS = 200_000;
export const MAX_PREVIEW_CHARACTERS = 4_000_000;
export const MAX_SHEET_ROWS = 5_000;
export const MAX_SHEET_COLUMNS = 200;
/** Also the slides of one presentation. */
export const MAX_SHEETS = 30;

/** At the top: whoever looks for a line further down would not see it below thousands of rows. */
export const CUT_NOTE = '<p>Only the beginning of this document is shown here.</p>';
