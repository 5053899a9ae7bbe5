import { parseJson } from '../../lib/formats/parse-json.ts';

/** What a column holds as JSON; nothing when it is empty or damaged. */
export function storedJson(value: unknown): unknown {
  return typeof value === 'string' ? parseJson(value) : undefined;
}
