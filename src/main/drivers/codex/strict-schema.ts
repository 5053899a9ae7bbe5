import { isRecord } from '../../../lib/validation.ts';

/** OpenAI's service refuses a schema that has them. */
const REFUSED = new Set(['minLength', 'maxLength']);

/**
 * A schema in the form that OpenAI's service asks for, to which Codex holds every answer: each property is required, and
 * null stands for one that may be left out.
 */
export function strictSchema(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(strictSchema);
  if (!isRecord(schema)) return schema;
  const { properties, required, ...rest } = schema;
  const kept = Object.entries(rest).filter(([name]) => !REFUSED.has(name));
  const strict = Object.fromEntries(kept.map(([name, value]) => [name, strictSchema(value)]));
  if (!isRecord(properties)) return strict;
  const names = Object.keys(properties);
  const needed = Array.isArray(required) ? required : [];
  return {
    ...strict,
    properties: Object.fromEntries(
      names.map((name) => {
        const property = strictSchema(properties[name]);
        return [name, needed.includes(name) ? property : { anyOf: [property, { type: 'null' }] }];
      }),
    ),
    required: names,
  };
}
