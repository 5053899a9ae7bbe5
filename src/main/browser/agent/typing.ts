import type { UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, textOf } from '../../../lib/wire-readers.ts';
import type { AgentTarget } from './agent-document.ts';
import type { AgentPage } from './agent-page.ts';
import { pressAgentKey } from './keyboard.ts';

const MAX_TYPED_KEYSTROKES = 200;
/** As keys, Enter would submit the form and Tab would leave the field. */
const NO_KEYSTROKES = /\p{Cc}/u;

/** As a hand would, so that the page hears every key; the answer says what the field has kept. */
export async function typeWithKeys(
  { view, isWanted }: AgentPage,
  { document, selector }: AgentTarget,
  text: string,
  append = false,
): Promise<UnknownRecord> {
  const begun = performance.now();
  const field = (await document.run('prepareTyping', { selector, append })) ?? {};
  if (field['ok'] !== true) return { typed: false, reason: textOf(field, 'reason') ?? 'element is not editable' };
  const characters = Array.from(text);
  const takesKeys = field['takesKeys'] === true && !NO_KEYSTROKES.test(text);
  const keys = characters.splice(0, takesKeys ? MAX_TYPED_KEYSTROKES : 0);
  for (const [index, key] of keys.entries()) {
    // The rest would land where the person is now, among their own words. An error also ends the steps that follow.
    if (view.input.pressedAt > begun) throw new Error(stopped('The user stepped in on this page', index, text));
    if (!isWanted()) throw new Error(stopped('The user ended the turn or took the page back', index, text));
    await pressAgentKey(view, key);
  }
  // What the field held is selected.
  const empties = text === '' && !append && numberOf(field, 'previousLength') !== 0;
  if (empties && takesKeys) await pressAgentKey(view, 'Backspace');
  else if (empties || characters.length > 0)
    await document.run('type', { selector, text: characters.join(''), append: append || keys.length > 0 });

  const kept = (await document.run('fieldValue', { selector })) ?? {};
  const length = numberOf(kept, 'length');
  const applied = length === text.length + (append ? (numberOf(field, 'previousLength') ?? 0) : 0);
  return {
    typed: true,
    mode: characters.length > 0 ? 'inserted' : 'keys',
    keystrokes: keys.length,
    inserted: characters.length,
    applied,
    length,
    value: kept['value'],
    label: textOf(field, 'label'),
    ...document.mention,
    ...(!applied && { reason: 'the field did not keep the text it was given; check its type or its validation' }),
  };
}

const stopped = (why: string, typed: number, text: string): string =>
  `${why}, so typing stopped after ${typed} of ${Array.from(text).length} characters. Read the page again before you go on.`;
