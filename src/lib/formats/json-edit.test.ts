/*
 * Checks that `removeJsonMember` takes out one member with one comma beside it, and that a path
 * that leads to no member changes nothing.
 */
import { expect, test } from 'vitest';
import { removeJsonMember } from './json-edit.ts';

/**
 * A `}` within a string, an escaped quote in a key and a string that ends in a backslash could
 * each mislead the search for a value's end.
 */
const text = '{\n  "a" : { "x.y": [1, {"q": "}"}], "z\\"": -1.5e3 },\n\t"b":true , "c": "\\\\"}\n';

test.each([
  [['a', 'x.y'], '{\n  "a" : { "z\\"": -1.5e3 },\n\t"b":true , "c": "\\\\"}\n'],
  [['a', 'z"'], '{\n  "a" : { "x.y": [1, {"q": "}"}] },\n\t"b":true , "c": "\\\\"}\n'],
  [['b'], '{\n  "a" : { "x.y": [1, {"q": "}"}], "z\\"": -1.5e3 },\n\t"c": "\\\\"}\n'],
  [['c'], '{\n  "a" : { "x.y": [1, {"q": "}"}], "z\\"": -1.5e3 },\n\t"b":true}\n'],
  [['b', 'x'], text],
  [['none'], text],
])('%j goes and nothing else changes', (path, expected) => {
  expect(removeJsonMember(text, path)).toBe(expected);
});

test('an object may become empty', () => {
  expect(removeJsonMember('{ "a": {"b": 1} }', ['a', 'b'])).toBe('{ "a": {} }');
});
