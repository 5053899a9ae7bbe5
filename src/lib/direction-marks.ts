/** They turn round what follows, whatever it is written in. */
const TURNS = /[\u202A-\u202E\u2066-\u2069]/g;
/** Ordinary in a name of such a script. */
const HINTS = /[\u061C\u200E\u200F]/g;
const RIGHT_TO_LEFT = /[\p{Script=Arabic}\p{Script=Hebrew}]/u;

export const isRightToLeft = (text: string): boolean => RIGHT_TO_LEFT.test(text);

/** A name or a command with the invisible marks in sight that would show it in another order than it is read in. */
export function showMarks(text: string): string {
  const name = (mark: string): string => `‹U+${mark.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}›`;
  const turned = text.replace(TURNS, name);
  return isRightToLeft(text) ? turned : turned.replace(HINTS, name);
}
