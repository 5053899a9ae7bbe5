/*
 * Covers the small helpers around speech: reading lessons from model output, collapsing repeated
 * words, naming models by path, classifying errors, resolving a runtime and validating the
 * recording shortcut. Each is called directly with plain values, mostly from tables of input and
 * expected result.
 */
import { expect, test } from 'vitest';
import { parseLessonExtraction } from './lesson-extraction.ts';
import { parseModelIdentityFromPath } from './model-identity.ts';
import { speechError } from './speech-error.ts';
import { resolveSpeechRuntime, speechTarget } from './speech-runtimes.ts';
import { normalizeVoiceRecordingShortcut } from './voice-shortcut.ts';
import { collapseWordRuns } from './word-runs.ts';

/**
 * `examples` is unknown so that malformed ones can be passed in too.
 */
const lesson = (instruction: string, examples: unknown = []) => ({ kind: 'style', instruction, examples });

test('lessons are read out of whatever a model writes around them', () => {
  // Four lessons go in and three come out, so the number is capped.
  const lessons = ['a', 'b', 'c', 'd'].map((each) => lesson(each));
  expect(parseLessonExtraction(`Sure:\n\`\`\`json\n${JSON.stringify({ lessons })}\n\`\`\``)).toHaveLength(3);
  // Braces and quotes inside a string must not end the object early, nor may the stray brace after
  // it spoil the result.
  expect(parseLessonExtraction(`I found ${JSON.stringify({ lessons: [lesson('keep "} " and {')] })} {`)).toEqual([
    lesson('keep "} " and {'),
  ]);
  // Undefined means that no lessons could be read, while an empty list is a valid answer.
  expect(parseLessonExtraction('```\nnothing\n``` {"lessons":[]}')).toBeUndefined();
  expect(parseLessonExtraction('{"lessons":[]}')).toEqual([]);
  // Bad entries are dropped one by one: the lesson survives with its single usable example and its
  // instruction trimmed.
  const examples = [{ from: 'a', to: 'x'.repeat(401) }, { from: 'a', to: 'b' }, 3];
  const mixed = { lessons: [lesson('x'.repeat(301)), { kind: 'other', instruction: 'a' }, lesson(' b ', examples)] };
  expect(parseLessonExtraction(JSON.stringify(mixed))).toEqual([lesson('b', [{ from: 'a', to: 'b' }])]);
});

// With a minimum of three, the four forms of "yes" are one run, as case and commas don't count.
// Two "ha" are too few, and dashes have no letters or digits to compare, so they stay with their
// spacing.
test.each([
  ['yes yes, Yes yes no', 'yes no'],
  ['ha ha  no  - - - -', 'ha ha  no  - - - -'],
])('stuck words of "%s" are said once', (text, expected) => expect(collapseWordRuns(text, 3)).toBe(expected));

test.each([
  ['/models/parakeet-tdt-0.6b-v2/', 'Parakeet TDT 0.6B v2', 'high', 'English'],
  ['whisper-large-v3.gguf', 'Whisper large v3', 'high', undefined],
  ['C:\\models\\my-qwen2-q8_0.gguf', 'Qwen', 'medium', undefined],
  ['something.onnx', 'something', 'low', undefined],
])('%s is called %s', (path, displayName, confidence, languageHint) => {
  // Rows without a language assert nothing about it, because `toMatchObject` ignores further
  // properties.
  expect(parseModelIdentityFromPath(path)).toMatchObject({
    displayName,
    confidence,
    ...(languageHint && { languageHint }),
  });
  expect(parseModelIdentityFromPath('/x/Encoder.onnx')).toBeUndefined();
});

// The kind is told by the message. A thrown value that is not an Error is accepted too and ends as
// a general failure that may be retried.
test.each([
  [new Error('The selected model is not installed.'), 'model-unavailable', true],
  [new Error('The selected model is incompatible with this operation.'), 'model-incompatible', false],
  [new RangeError('Speech runtime is invalid.'), 'invalid-request', false],
  [new Error('Capture session is stale or unknown.'), 'capture-session-stale', true],
  ['something broke', 'backend-failed', true],
])('%s is a failure of its kind', (cause, code, retryable) => {
  expect(speechError(cause)).toMatchObject({ code, retryable });
});

test('a device without its engine says so', () => {
  const windows = speechTarget('win32', 'ia32');
  // The empty list offers no reason to quote, so the message is built from the runtime's label.
  expect(resolveSpeechRuntime(windows, [], 'mlx')).toMatchObject({
    ok: false,
    error: { code: 'runtime-unsupported', message: 'MLX is not available on this device.' },
  });
  const linux = speechTarget('freebsd', 'arm64');
  expect(resolveSpeechRuntime(linux, [{ runtime: 'sherpa-onnx', available: true }])).toEqual({
    ok: true,
    value: { runtime: 'sherpa-onnx', source: 'platform-default', target: { platform: 'linux', architecture: 'arm64' } },
  });
});

// Shift alone doesn't make a letter valid, since that is how capitals are typed. The last code
// fails twice: it begins with a small letter and is longer than 32 characters.
test.each([
  ['a tap of a modifier, twice', { code: 'ShiftLeft', doubleTap: true }, true],
  ['the same with another key held', { code: 'ShiftLeft', doubleTap: true, shift: true }, false],
  ['a letter, twice', { code: 'KeyA', doubleTap: true }, false],
  ['a capital letter', { code: 'KeyA', shift: true }, false],
  ['a letter with Alt', { code: 'KeyA', alt: true }, true],
  ['a modifier alone', { code: 'ShiftLeft' }, true],
  ['no key code', { code: 'a'.repeat(33), alt: true }, false],
])('%s as the recording key: %o is %s', (_name, given, isValid) => {
  // The normalizer rejects a missing flag, so every one gets a default that the row can override.
  const shortcut = { ctrl: false, meta: false, alt: false, shift: false, doubleTap: false, ...given };
  expect(normalizeVoiceRecordingShortcut(shortcut)).toEqual(isValid ? shortcut : undefined);
});
