import { expect, test } from 'vitest';
import { strictSchema } from './strict-schema.ts';

test('an optional property becomes one that may be null, at any depth', () => {
  const name = { type: 'string', minLength: 1 };
  const entry = { type: 'object', properties: { name, note: name }, required: ['name'], additionalProperties: false };
  const strictEntry = {
    type: 'object',
    properties: { name: { type: 'string' }, note: { anyOf: [{ type: 'string' }, { type: 'null' }] } },
    required: ['name', 'note'],
    additionalProperties: false,
  };
  expect(strictSchema({ ...entry, properties: { name: { type: 'array', minItems: 1, items: entry } } })).toEqual({
    ...strictEntry,
    properties: { name: { type: 'array', minItems: 1, items: strictEntry } },
    required: ['name'],
  });
});
