import type { PromptAttachment } from '../../../lib/types/driver.ts';
import { assertRecord, requireString } from '../../../lib/validation.ts';

const MAX_ATTACHMENTS = 100;
/** A picture may come as text inside its own address. */
const MAX_URL_LENGTH = 100 * 1024 * 1024;

/** The files a page sends along with a prompt. */
export function validatePromptAttachments(value: unknown): PromptAttachment[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw new TypeError('Attachments must be an array');
  if (value.length > MAX_ATTACHMENTS)
    throw new TypeError(
      `A message takes at most ${MAX_ATTACHMENTS} files. Put the others into a folder, and name that.`,
    );
  return value.map((entry: unknown, index) => {
    const label = `Attachment ${index + 1}`;
    const { mime, url, filename } = assertRecord(entry, label);
    return {
      mime: text(mime, `${label} type`, 255),
      url: text(url, `${label} address`, MAX_URL_LENGTH),
      ...(filename !== undefined && filename !== null && { filename: text(filename, `${label} name`, 1_024) }),
    };
  });
}

/** As it came: a file's name may begin or end with a blank. */
function text(value: unknown, label: string, maximum: number): string {
  const given = requireString(value, label);
  if (given.length > maximum || given.includes('\0')) throw new TypeError(`${label} is invalid`);
  return given;
}
