import { parse } from 'dotenv';
import { expect, test } from 'vitest';
import {
  envAssignment,
  filesFor,
  filledIn,
  normalizeGroup,
  parseProjectEnvFile,
  sortFiles,
  validateEnvFileName,
} from './project-env.ts';

const TEXT = `\uFEFF# Keys
export API_KEY = abc#def
URL: postgres://u:p@localhost/db?a=b

PEM="-----BEGIN KEY-----
a=b
-----END KEY-----" # the old one
ONE_LINE="a\\nb"
LITERAL='a\\nb # no comment'
JSON={"a":"b"}
BACKTICK=\`it's "so"\`
INNER="say \\"so\\""
TWO="x" "y"
WITH-DASH=1
EMPTY=
SPACED =   two words  \t
TWICE=1
TWICE=2
last=x`;

test.each([TEXT, TEXT.replaceAll('\n', '\r\n'), `${TEXT}\n`])('reads what a program reads: %#', (text) => {
  const lines = parseProjectEnvFile(text);
  const read = lines.flatMap((line) => (line.kind === 'assignment' ? [[line.name, line.value]] : []));
  expect(Object.fromEntries(read)).toEqual(parse(text));
  expect(lines.map((line) => line.text).join('\n')).toBe(text.replaceAll('\r\n', '\n'));
  expect(lines.find(({ text: own }) => own.startsWith('ONE_LINE'))?.line).toBe(8);
});

test('a line that cannot be read is reported and never quoted', () => {
  expect(parseProjectEnvFile('A="hunter2\nhunter2 is it\nB\n')).toEqual([
    { line: 1, text: 'A="hunter2', kind: 'invalid', reason: 'A quotation mark is not closed' },
    { line: 2, text: 'hunter2 is it', kind: 'invalid', reason: 'This line is not of the form NAME=value' },
    { line: 3, text: 'B', kind: 'assignment', name: 'B', value: '' },
    { line: 4, text: '', kind: 'blank' },
  ]);
});

test.each(['plain', '', ' ends ', 'a#b', `it's`, '"quoted"', 'two\nlines', 'back\\nslash', `it's "so"\n`, 'tab\t'])(
  'the value %j is written as programs read it',
  (value) => expect(parse(envAssignment('A', value)!)).toEqual({ A: value }),
);

test('a value that no env file can hold is not written', () => {
  expect(envAssignment('A', '\'"`\n')).toBeUndefined();
});

test('a value that names others holds them', () => {
  const values = {
    HOST: 'db.test',
    USER: 'me$',
    URL: 'postgres://${USER}@$HOST:${PORT:-5432}/${HOST}_a',
    LOOP: '$LOOP$A',
  };
  expect(filledIn({ ...values, COPY: '<$URL>', PRICE: '\\$HOST $5 ${GONE} $HOSTS' })).toEqual({
    HOST: 'db.test',
    USER: 'me$',
    URL: 'postgres://me$@db.test:5432/db.test_a',
    LOOP: '$LOOP$A',
    COPY: '<postgres://me$@db.test:5432/db.test_a>',
    PRICE: '\\$HOST $5 ${GONE} $HOSTS',
  });
});

test('a value may also name what is known beside the others, which stands as it is', () => {
  const values = { HOST: 'db', DATA: '${HOME}/$HOST', CACHE: '${TMPDIR:-/tmp}/x', SHARE: '${TEMP}' };
  expect(filledIn(values, { HOME: '/home/$HOST', HOST: 'other', TMPDIR: undefined })).toEqual({
    HOST: 'db',
    DATA: '/home/$HOST/db',
    CACHE: '/tmp/x',
    SHARE: '${TEMP}',
  });
});

test('values that name each other again and again stay small enough to start a program with', () => {
  const values = Object.fromEntries(Array.from({ length: 60 }, (_, at) => [`V${at}`, `$V${at + 1}$V${at + 1}`]));
  expect(filledIn({ ...values, V60: 'x' })['V0']?.length).toBeLessThan(1_000_000);
});

test('files apply from the project down to the folder', () => {
  const files = ['apps/web/src', 'apps/webby', 'apps/api', 'apps', '', 'apps/web'].flatMap((group) => [
    { group, fileName: '.env.local' },
    { group, fileName: '.env' },
  ]);
  expect(sortFiles(files).map(({ group, fileName }) => `${group}:${fileName}`)).toEqual(
    ['', 'apps', 'apps/api', 'apps/web', 'apps/webby', 'apps/web/src'].flatMap((group) => [
      `${group}:.env`,
      `${group}:.env.local`,
    ]),
  );
  expect(new Set(filesFor(files, 'apps/web/src').map(({ group }) => group))).toEqual(
    new Set(['', 'apps', 'apps/web', 'apps/web/src']),
  );
});

test('a group and a file name stay inside the project', () => {
  expect(normalizeGroup('  \\apps\\web\\  ')).toBe('apps/web');
  for (const group of ['apps//web', './apps', 'apps/../x', '..'])
    expect(() => normalizeGroup(group)).toThrow(TypeError);
  for (const name of ['.env', '.env.a-1', 'dev.vars']) expect(validateEnvFileName(name)).toBe(name);
  for (const name of ['', '..', 'a/b', 'a\\b', '.gitignore', 'a\nb'])
    expect(() => validateEnvFileName(name)).toThrow(TypeError);
});
