import { expect, test } from 'vitest';
import { optionsMeant } from './words-for-cards.ts';

const file = [{ label: 'Yes, create it (recommended)' }, { label: 'No' }, { label: '10' }];

test.for([
  ['1', false, ['Yes, create it (recommended)']],
  ['yes create it', false, ['Yes, create it (recommended)']],
  ['2.', false, ['No']],
  ['10', false, ['10']],
  ['1, 2', true, ['Yes, create it (recommended)', 'No']],
  ['1, 2', false, []],
  ['4', false, []],
  ['No, only a small one', false, []],
  ['?', false, []],
] as const)('“%s” below a question (several: %s) means %s', ([words, isMultiple, meant]) => {
  expect(optionsMeant(words, file, isMultiple)).toEqual(meant);
});
