/*
 * Translates a form of OpenCode V2 into the questions of a card, and the answers of the card back
 * into the reply to the form. Answers come by position, not by key: answer 0 belongs to the first
 * usable field. Both directions therefore go through `usableFields` and must go on filtering
 * alike, or answers would land on the wrong fields. Options are shown by label and sent back by
 * value.
 */
import type { QuestionRequest } from '../../../../lib/types/agent-event.ts';
import type { AgentQuestion, QuestionOption } from '../../../../lib/types/agent-message.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { listOf, textOf } from '../../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { fieldsOf, questionOption, recordsIn } from '../wire.ts';

// The second generation asks by forms: each field is one question.

const MAX_HEADER_LENGTH = 30;

type Field = UnknownRecord & { key: string; type: string };
type FieldValue = string | string[] | number | boolean;

/** Nothing for a form that no card could answer. */
export function mapOpenCodeV2FormToQuestionRequest(form: UnknownRecord): QuestionRequest | undefined {
  const [requestId, sessionId] = [textOf(form, 'id'), textOf(form, 'sessionID')];
  const fields = usableFields(form);
  if (!requestId || !sessionId || fields.length === 0) return undefined;
  // The tool is named in the request if at least one of the two ids is there; the other may then
  // be empty.
  const [messageID = '', callID = ''] = ['messageID', 'id'].map((key) =>
    textOf(fieldsOf(form, 'metadata', 'tool'), key),
  );
  return {
    requestId,
    sessionId,
    questions: fields.map((field) => ({ ...questionOf(field), requestId })),
    ...((messageID || callID) && { tool: { messageID, callID } }),
    metadata: withoutAbsent({
      title: textOf(form, 'title'),
      kind: textOf(fieldsOf(form, 'metadata'), 'kind') || undefined,
    }),
  };
}

/** A question without an answer is left out. */
export function buildOpenCodeV2FormReply(
  form: UnknownRecord,
  answers: readonly (readonly string[])[],
): { answer: Record<string, FieldValue> } {
  // With usable fields `a` and `b` and the answers `[[], ['x']]`, the reply is `{ b: 'x' }`.
  const given = usableFields(form).flatMap((field, index) => {
    const texts = answers[index] ?? [];
    return texts.length > 0 ? [[field.key, answerValue(field, texts)] as const] : [];
  });
  return { answer: Object.fromEntries(given) };
}

/**
 * A field without a key could not be answered and one without a type could not be read, so both
 * are dropped before positions are counted.
 */
function usableFields(form: UnknownRecord): Field[] {
  return recordsIn(form['fields']).flatMap((field) => {
    const [key, type] = [textOf(field, 'key'), textOf(field, 'type')];
    return key && type ? [{ ...field, key, type }] : [];
  });
}

function questionOf(field: Field): AgentQuestion {
  const title = textOf(field, 'title');
  const words = {
    prompt: textOf(field, 'description') || title || field.key,
    ...(title && { header: title.slice(0, MAX_HEADER_LENGTH) }),
  };
  // `answerValue` reads these labels back: `Yes` becomes true and `No` becomes false.
  if (field.type === 'boolean') return { ...words, options: ['Yes', 'No'], custom: false };
  if (field.type !== 'string' && field.type !== 'multiselect') return { ...words, custom: true, isForProgram: true };
  const richOptions = optionsOf(field).map(({ shown }) => shown);
  // Free text is allowed when there are no options, even if the field forbids it, as the question
  // could not be answered otherwise.
  return {
    ...words,
    ...(richOptions.length > 0 && { options: richOptions.map(({ label }) => label), richOptions }),
    multiple: field.type === 'multiselect',
    custom: field['custom'] !== false || richOptions.length === 0,
  };
}

/**
 * An option may be a bare string, which is then both value and label. One without a value is left
 * out.
 */
function optionsOf(field: Field): { value: string; shown: QuestionOption }[] {
  return (listOf(field, 'options') ?? []).flatMap((entry) => {
    const option = typeof entry === 'string' ? { value: entry } : fieldsOf(entry);
    const value = textOf(option, 'value');
    return value ? [{ value, shown: questionOption(textOf(option, 'label') || value, option) }] : [];
  });
}

function answerValue(field: Field, texts: readonly string[]): FieldValue {
  // For a field that takes one value, just the first text counts.
  const [first = ''] = texts;
  // A card shows labels, and the form wants values.
  const valueOf = (text: string) => optionsOf(field).find(({ shown }) => shown.label === text)?.value ?? text;
  switch (field.type) {
    case 'string':
      return valueOf(first);
    case 'multiselect':
      return texts.map(valueOf);
    case 'boolean':
      return /^(?:true|yes|y|1)$/i.test(first.trim());
    case 'number':
    case 'integer': {
      // `3.7` stays 3.7 for a number and becomes 3 for an integer. `abc` gives NaN and throws, so
      // no reply is built at all.
      const number = Number(first);
      if (!Number.isFinite(number)) throw new Error(`Answer for form field "${field.key}" must be a number`);
      return field.type === 'integer' ? Math.trunc(number) : number;
    }
    default:
      return first;
  }
}
