import { describe, expect, it } from 'vitest';
import {
  assertEnum,
  assertRecord,
  MAX_GITHUB_NUMERIC_ID,
  rejectUnknownFields,
  requireString,
  validateBoundedInteger,
  validateBoundedString,
  validateEntityId,
  validateSortOrder,
  validateStringArray,
  validateStringList,
} from './validation.ts';

describe('validation', () => {
  it('trims a bounded text and states its bounds', () => {
    expect(validateBoundedString('  abc  ', 'Name', 1, 3)).toBe('abc');
    expect(validateBoundedString(' \n ', 'Name', 0, 3)).toBe('');
    for (const bad of ['    ', 'a\0c', 'abcd', 3, null]) {
      expect(() => validateBoundedString(bad, 'Name', 1, 3)).toThrow(
        new TypeError('Name must be a string between 1 and 3 characters'),
      );
    }
    expect(() => validateBoundedString('abc', 'Name', 5, 2)).toThrow(
      'Name must be a string between 5 and 2 characters',
    );
  });

  it('converts no number', () => {
    expect([1, 10].map((value) => validateBoundedInteger(value, 'Limit', 1, 10))).toEqual([1, 10]);
    for (const bad of [1.5, 0, 11, NaN, '5']) {
      expect(() => validateBoundedInteger(bad, 'Limit', 1, 10)).toThrow('Limit must be an integer between 1 and 10');
    }
    expect(() => validateBoundedInteger(0, 'Issue', 1, MAX_GITHUB_NUMERIC_ID)).toThrow(
      'between 1 and 9007199254740991',
    );
    expect([0, 1_700_000_000_000.5].map(validateSortOrder)).toEqual([0, 1_700_000_000_000.5]);
    for (const bad of [-1, Infinity, NaN, '1'])
      expect(() => validateSortOrder(bad)).toThrow('Sort order must be a finite non-negative number');
  });

  it('admits only ids that are safe as folder names', () => {
    for (const id of ['0197a3c2-7b1e-7c55-8f6e-2b0a3d4e5f60', 'a.b-c_d'])
      expect(validateEntityId(id, 'Thread ID')).toBe(id);
    for (const bad of ['-a', '.a', '..', '_a', 'a/b', 'a b', 'a\n', 'é', '', 7])
      expect(() => validateEntityId(bad, 'Thread ID')).toThrow(/Thread ID/);
  });

  it('narrows records, words and lists', () => {
    expect(() => assertRecord([], 'push options')).toThrow(/push options/);
    expect(() => rejectUnknownFields({ force: true }, ['branch'], 'push options')).toThrow(/push options/);
    expect(assertEnum('merge', ['merge', 'rebase'], 'Method')).toBe('merge');
    expect(() => assertEnum('Merge', ['merge', 'rebase'], 'Method')).toThrow(/Method/);
    expect(requireString(' a ', 'Query')).toBe(' a ');
    expect(requireString('', 'Contents', true)).toBe('');
    expect(() => requireString(' ', 'Query')).toThrow(/Query/);
    expect(validateStringList(['a', ' b'], 'Paths')).toEqual(['a', ' b']);
    expect(() => validateStringList(['a', 1], 'Paths')).toThrow(/Paths/);
    expect(validateStringArray([' a '], 'Label name', 1, 5)).toEqual(['a']);
    expect(() => validateStringArray([], 'Label name', 1, 5)).toThrow('Label name must be an array of 1–512 entries');
    expect(() => validateStringArray(['a', 'toolong'], 'Label name', 0, 5)).toThrow(
      'Label name[1] must be a string between 0 and 5 characters',
    );
  });
});
