import { expect, test } from 'vitest';
import { resolveRepositoryIdentity } from '../../../lib/github/github-remote.ts';
import { capJobLog } from './job-log.ts';
import { toComment, toGraphqlSummary, toLabels, toSummary } from './mappers.ts';
import { findStacks } from './pull-request-stacks.ts';
import { toTimelineEvent } from './timeline-mapper.ts';

const TARGET = { owner: 'acme', repo: 'ledger' };

test.each([
  ['git@github.com:acme/ledger.git', 'acme/ledger'],
  ['https://ada:token@github.com/acme/ledger/', 'acme/ledger'],
  ['ssh://git@ssh.github.com:443/acme/ledger.js.git', 'acme/ledger.js'],
  ['https://notgithub.com/acme/ledger', null],
  ['https://host.invalid/github.com/acme/ledger', null],
  ['https://github.com@host.invalid/acme/ledger', null],
  ['https://github.com/acme/..', null],
])('the remote %s', (url, name) => {
  const identity = resolveRepositoryIdentity(url);
  expect(identity && `${identity.owner}/${identity.repo}`).toBe(name);
});

test('what doesn’t identify itself is dropped, and what is missing or undocumented has a default', () => {
  for (const number of ['7', 1.5, 2 ** 53, -1])
    expect([toSummary({ number }, TARGET), toComment({ id: number })]).toEqual([null, null]);
  expect(toGraphqlSummary({ __typename: 'Issue', number: 7 }, TARGET)).toBeNull();
  expect(
    toSummary({ number: 7, url: 'https://api.github.com/x', merged_at: '2026', user: [], labels: 'bug' }, TARGET),
  ).toMatchObject({
    title: 'Pull request #7',
    url: 'https://github.com/acme/ledger/pull/7',
    state: 'merged',
    authorLogin: 'unknown',
    labels: [],
    mergeable: null,
  });
  expect(toLabels([' bug ', { name: 'Bug', color: 'f00' }, { name: ' ' }, 3])).toEqual([
    { name: 'bug', color: '', description: null },
  ]);
  expect(toComment({ id: 1, author_association: 'owner', user: { login: 'ci[bot]' } })).toMatchObject({
    authorAssociation: null,
    authorIsBot: true,
  });
  const events = [
    { event: 'commented' },
    { event: 'convert_to_draft', created_at: 'noon' },
    { event: 'closed', id: 2, state_reason: 'not_planned' },
    { event: 'cross-referenced', source: { issue: { number: 3 } } },
  ];
  expect(events.map(toTimelineEvent)).toMatchObject([
    null,
    { id: 'converted_to_draft:noon' },
    { id: '2', closeReason: 'not_planned' },
    { reference: null },
  ]);
});

test('a circle of pull requests is one stack, and a fork’s branch of the same name joins none', () => {
  const side = (name: string) => ({ ref: name.split(':')[1], repo: { full_name: name.split(':')[0] } });
  const pulls = [
    ['a/r:x', 'a/r:y'],
    ['A/R:y', 'a/r:x'],
    ['fork/r:z', 'a/r:main'],
    ['a/r:w', 'a/r:z'],
  ].map(([head = '', base = ''], index) =>
    toSummary({ number: index + 1, head: side(head), base: side(base) }, TARGET)!,
  );
  expect([...findStacks(pulls)].map(([number, stack]) => [number, stack.length])).toEqual([
    [2, 2],
    [1, 2],
  ]);
});

test('a long log keeps whole lines of its start and its end, and begins its end with a section', () => {
  const lines = Array.from(
    { length: 1_000 },
    (_, index) => `2026-01-01T00:00:00Z ${index === 975 ? '##[group]' : ''}line ${index}`,
  );
  const text = lines.join('\n');
  expect(capJobLog(text, text.length)).toEqual({ log: text, truncated: false });
  const { log } = capJobLog(text, 2_256);
  expect(log.split('\n')).toEqual([
    ...lines.slice(0, 41),
    expect.stringMatching(/^\[934 lines are left out/),
    ...lines.slice(975),
  ]);
  expect(capJobLog('x'.repeat(3_000), 2_256).log).toMatch(/^\[1 lines[^\n]*$/);
});
