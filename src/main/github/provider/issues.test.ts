import { expect, test } from 'vitest';
import { GitHubStandIn, REPOSITORY, TOKEN } from '../../../../test/support/github/github-stand-in.ts';
import { GitHubProvider } from './github-provider.ts';

test('issues are paged without pull requests, and a long conversation is read to its end', async () => {
  await using github = await new GitHubStandIn().listen();
  const { issues, issueRelationships } = new GitHubProvider({ token: TOKEN, baseUrl: github.url });
  const pull = github.items.add('PullRequest', 'ada', 'Fix');
  const [long] = ['ada', 'bob', 'ada'].map((login) => github.items.add('Issue', login, 'Bug'));
  const request = { state: 'open', filter: 'created', sort: 'oldest', page: 1, perPage: 1 } as const;
  const first = await issues.listIssuePage(REPOSITORY, request);
  const second = await issues.listIssuePage(REPOSITORY, { ...request, cursor: first.nextCursor ?? null });
  expect([first, second]).toMatchObject([
    { items: [{ number: 2 }], hasMore: true },
    { items: [{ number: 4 }], nextCursor: null },
  ]);
  github.items.add('Issue', 'ada', 'Leak');
  const found = await issues.listIssuePage(REPOSITORY, { ...request, text: 'Bug', perPage: 2 });
  expect(found).toMatchObject({ items: [{ number: 2 }, { number: 4 }], hasMore: false });
  await expect(issues.getIssue({ ...REPOSITORY, issueNumber: 1 })).rejects.toThrow(
    '#1 is a pull request, not an issue',
  );

  const target = { ...REPOSITORY, issueNumber: 2 };
  for (let index = 0; index < 101; index += 1) github.items.comment(long!, 'bob', 'Me too');
  expect(await issues.listIssueComments(target)).toHaveLength(101);
  await issues.setIssueState(target, 'open', 'completed');
  expect(github.requests.at(-1)?.body).toEqual({ state: 'open' });

  const merge = { created_at: '2026-02-01T00:00:00Z' };
  github.items.record(pull, 'ada', 'closed');
  github.items.record(pull, 'ada', 'merged', merge);
  github.items.record(pull, 'ada', 'closed', merge);
  expect((await issues.listIssueTimeline({ ...target, issueNumber: 1 })).map(({ kind }) => kind)).toEqual([
    'closed',
    'merged',
  ]);

  expect(await issueRelationships.listIssueRelationships(target)).toMatchObject({ parent: null });
  github.trouble = { kind: 'no right', only: /parent/ };
  await expect(issueRelationships.listIssueRelationships(target)).rejects.toThrow('not accessible');
});
