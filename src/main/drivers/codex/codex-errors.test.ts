/*
 * Pins down how Codex's failure words and error codes become a reset time or a provider issue. The
 * first table passes a fixed clock, so no result depends on when the tests run. The other cases
 * use partial matching, so fields that a row does not name go unchecked.
 */
import { expect, test } from 'vitest';
import { codexFailureIssue, codexRetryIssue, codexUsageLimitResetAt } from './codex-errors.ts';

/**
 * Months count from zero, so 8 is September, and the default day 4 is the date that the dated rows
 * write out.
 */
const at = (hour: number, minute = 0, day = 4) => new Date(2026, 8, day, hour, minute).getTime();

test.each([
  ['try again at 3:15 PM.', at(14), at(15, 15)],
  ['Try again at 12:05 a.m.', at(0, 1), at(0, 5)],
  ['try again at 12:30 p.m.', at(9), at(12, 30)],
  ['try again at 9:00 AM', at(14), at(9, 0, 5)],
  // Due already, but perhaps not on every server.
  ['try again at 2:00 PM', at(14, 2), at(14, 3)],
  ['try again at Friday, Sep 4th, 2026 5:52 PM', at(9), at(17, 52)],
  ['try again at Sept 4, 2026 5:52 PM', at(18), undefined],
  ['try again at 13:00 pm', at(9), undefined],
  ['try again at 9:75 am', at(7), undefined],
  ['try again at Xyz 4th, 2026 5:52 PM', at(9), undefined],
  ['try again later', at(9), undefined],
])('%s', (message, now, reset) => {
  expect(codexUsageLimitResetAt(message, { at: now })).toBe(reset);
});

// Each row gives the error code, the fallback text and the part of the issue that must hold.
test.each([
  ['serverOverloaded', 'x', { kind: 'provider_unavailable', retryable: true }],
  ['unauthorized', 'x', { kind: 'authentication', retryable: false }],
  [{ responseStreamDisconnected: { httpStatusCode: null } }, 'odd', { kind: 'network' }],
  [{ responseStreamDisconnected: { httpStatusCode: 429 } }, 'odd', { kind: 'rate_limit', statusCode: 429 }],
  [undefined, 'billing problem', { kind: 'billing', message: 'Codex is retrying the provider request.' }],
])('a retry for %j', (codexErrorInfo, text, issue) => {
  expect(codexRetryIssue({ codexErrorInfo }, text)).toMatchObject(issue);
});

test('an exhausted limit is told by its words alone, other failures by their kind', () => {
  expect(codexFailureIssue(undefined, 'You hit your USAGE LIMIT')).toMatchObject({ kind: 'quota', retryable: true });
  expect(codexFailureIssue({ codexErrorInfo: 'other' }, 'Something odd')).toBeUndefined();
  // The code settles this one: the word "connection" must not make it a network failure, and the
  // status 400 keeps it from being dropped as unknown.
  expect(codexFailureIssue({ codexErrorInfo: 'badRequest' }, 'No such connection')).toMatchObject({
    kind: 'unknown',
    retryable: false,
  });
});
