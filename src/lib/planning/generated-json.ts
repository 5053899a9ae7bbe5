import { errorText } from '../error-text.ts';
import { isRecord } from '../validation.ts';

/** A reply in which no JSON was found. */
export class GeneratedJsonParseError extends Error {
  override readonly name = 'GeneratedJsonParseError';
  /** The whole reply. */
  readonly rawOutput: string;

  constructor(message: string, rawOutput: string) {
    super(message);
    this.rawOutput = rawOutput;
  }
}

/** The JSON of a model's reply, which often stands in prose or in a code fence: the first object that parses. */
export function parseGeneratedJson(raw: string, invalidMessage: string): unknown {
  let failure = '';
  const attempt = (candidate: string): { value: unknown } | undefined => {
    try {
      if (candidate === '') throw new Error('The response was empty.');
      return { value: withoutNullMembers(JSON.parse(candidate)) };
    } catch (error) {
      failure = errorText(error) || 'The JSON parser rejected the response.';
      return undefined;
    }
  };
  const whole = attempt(raw.trim());
  if (whole) return whole.value;
  for (let start = raw.indexOf('{'); start !== -1; start = raw.indexOf('{', start + 1)) {
    const end = findJsonObjectEnd(raw, start);
    const found = end === -1 ? undefined : attempt(raw.slice(start, end + 1));
    if (found) return found.value;
  }
  throw new GeneratedJsonParseError(`${invalidMessage}: ${failure}`, raw);
}

/** Some harnesses hold a model to a schema in which null stands for what is left out. */
function withoutNullMembers(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutNullMembers);
  if (!isRecord(value)) return value;
  const given = Object.entries(value).filter(([, member]) => member !== null);
  return Object.fromEntries(given.map(([name, member]) => [name, withoutNullMembers(member)]));
}

/** Where the object that opens at `start` closes; -1 when it never does. */
function findJsonObjectEnd(text: string, start: number): number {
  let depth = 0;
  let inString = false;
  for (let at = start; at < text.length; at += 1) {
    const character = text[at];
    if (inString) {
      if (character === '\\') at += 1;
      else if (character === '"') inString = false;
    } else if (character === '"') inString = true;
    else if (character === '{') depth += 1;
    else if (character === '}') {
      depth -= 1;
      if (depth === 0) return at;
    }
  }
  return -1;
}
