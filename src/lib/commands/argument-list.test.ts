import { expect, test } from 'vitest';
import { joinArguments, splitArguments } from './argument-list.ts';

test('arguments survive the way through a line of text', () => {
  expect(splitArguments('  acp --config="my file.json"  \'a "b"\' ')).toEqual([
    'acp',
    '--config=my file.json',
    'a "b"',
  ]);
  const args = ['acp', 'with space', '', "it's", 'say "it\'s"', 'C:\\agents\\run.mjs'];
  expect(splitArguments(joinArguments(args))).toEqual(args);
});
