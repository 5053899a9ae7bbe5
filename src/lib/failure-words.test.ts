/*
 * Feeds failures, worded as programs word them, to three functions that build on one another. One
 * swaps only the system messages inside a text and leaves the rest as it was. The next looks for
 * the app's own terms, silent agents and ended programs first, and falls back on the first. The
 * last chooses between a stored sentence and what the program said, and puts the absence of a file
 * into the past.
 */
import { expect, test } from 'vitest';
import { failureInWords, reasonInWords, systemFailuresInWords } from './failure-words.ts';
import { CRASHED_TURN_MESSAGE } from './types/checkpoint.ts';
import { ScopeRootUnavailableError } from './workspace/scope-worktree-health.ts';

// An exit is judged by its code or signal: 143 is 128 and the 15 of SIGTERM, so it reads as ended
// from outside. Code 101 has no such meaning, so the last line of the output, `panicked`, is
// quoted. Where the driver's text already holds advice, that advice replaces the general sentence.
test.each([
  [
    'Harness process exited with code 143. Try again, or pick a different harness.',
    /^The agent was ended from outside before/,
  ],
  ['Codex app-server exited (SIGKILL): a warning', /memory ran out/],
  ['Codex app-server exited (101): a warning\npanicked', /choose another agent\. It said: panicked$/],
  ['The ACP agent process exited', /^The agent ended before it had finished\. Try again, or choose another agent\.$/],
  [
    'The ACP agent exited with code 1. Check its command under Settings, Harnesses.',
    /^The agent’s program ended\. Check its command/,
  ],
  [
    'Harness process was ended by SIGILL before it produced any output, so Pi could not start on this machine.',
    /^Pi could not start on this machine\.$/,
  ],
  [
    'Harness process exited with code 2: unknown option. This release of Pi may be too old. Update it.',
    /^This release of Pi may be too old\. Update it\.$/,
  ],
  [
    'The codex session reported itself busy but produced no output for 33 minutes. The turn was stopped',
    /^The agent said nothing for 33 minutes/,
  ],
  [`${CRASHED_TURN_MESSAGE} Change capture failed: EIO`, /^Reroruv ended before the agent had finished\. Change/],
  [
    new ScopeRootUnavailableError({ category: 'missing' }).message,
    /^This scope’s folder can’t be used: The folder is gone\. Run "Repair worktree"/,
  ],
  ['Pi model is unavailable: tdl-lab/open/large-2.1', /^TDL Pi can’t use the model open\/large-2\.1: its provider/],
  [
    "Codex ran out of room in the model's context window. Start a new thread or clear earlier history before retrying.",
    /^The conversation is longer than the model can read at once\.$/,
  ],
  ['Prompt is too long', /^The conversation is longer/],
  ['exceeded retry limit, last status: 429 Too Many Requests', /takes no more requests/],
  ["ENOENT: no such file or directory, lstat '/home/ada/shop'", /^\/home\/ada\/shop is not there\.$/],
])('%s', (raw, words) => {
  // `undefined` would fail here too, so each row must be recognised.
  expect(failureInWords(raw)).toMatch(words);
});

// The name of a waiting file is never shown. Without a target its folder `/srv/shop` is named;
// with one, as in the rename to `/etc/hosts`, the target is. An ordinary rename names its first
// path. Words begin with a capital only where a sentence begins, so not after `saved: `, and a
// code without words stays untouched.
test.each([
  ['ENOSPC: no space left on device, write', 'The disk is full. Make room there, then try again.'],
  [
    "a.md could not be saved: EACCES: permission denied, open '/home/ada/a.md'",
    'a.md could not be saved: the system gives no access to /home/ada/a.md.',
  ],
  ["ENOENT: no such file or directory, rename 'a' -> 'b'", 'a is not there.'],
  [
    "EACCES: permission denied, open '/srv/shop/.a.md.812.01a2d129-9139-7787-af11-f51ae79daf6a.tmp'",
    'The system gives no access to /srv/shop.',
  ],
  [
    "EBUSY: resource busy or locked, rename '/etc/.hosts.812.01a2d129-9139-7787-af11-f51ae79daf6a.tmp' -> '/etc/hosts'",
    '/etc/hosts is in use by another program.',
  ],
  ['The thread could not be saved: database or disk is full', /: the disk is full\./],
  ['It is lost. UNKNOWN: unknown error, write', /^It is lost\. The disk is full\./],
  ['disk I/O error', /^The disk fails to read or write\. Copy /],
  ['Unknown system error -122: Unknown system error -122, write', /^The disk is full\./],
  ['It is lost. ENOSPC: no space left on device, write', /^It is lost\. The disk is full\./],
  ['EWHAT: something new, open', 'EWHAT: something new, open'],
])('%s, in words', (raw, words) => {
  expect(systemFailuresInWords(raw)).toEqual(typeof words === 'string' ? words : expect.stringMatching(words));
});

test('what is a sentence already stays as it is', () => {
  // `undefined` tells the caller that there was nothing to reword; `systemFailuresInWords` would
  // give the text back.
  expect(failureInWords('Logout failed (codex exited with code 2): No way')).toBeUndefined();
});

test('what a program said is the reason if it is a sentence, and no whole log', () => {
  const text = 'The agent on Attic stopped: the disk there is full.';
  // The middle line can be put into words, but the result still has line breaks and differs from
  // the stored text, so it counts as a log and the sentence wins.
  expect(reasonInWords(text, 'Reading from stdin...\nERROR database or disk is full\nERROR again')).toBe(text);
  expect(reasonInWords("ENOENT: no such file or directory, lstat '/media/shop'")).toBe('/media/shop was not there.');
  // A single line that is recognised goes before the stored sentence.
  expect(reasonInWords('The turn failed.', 'exceeded retry limit, last status: 429')).toMatch(/takes no more requests/);
});
