/*
 * Checks the assignment files against a real temporary repository, and the reading of drafts
 * against answers given as plain text. The first test mixes complete, damaged and old files with
 * symbolic links; the second varies how a JSON object is wrapped in words.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { repositories } from '../../../test/support/git-repository.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import { createPrAgentAssignment, listPrAgentReports, summarizePrAgentAssignments } from './pr-agent-assignments.ts';
import { prComposeResponse } from './pr-compose.ts';

test('assignments are listed newest first, whatever is left of them, and no link is followed to a file', async () => {
  using folders = repositories();
  const { repo } = folders;
  const { id, directory, reportPath } = await createPrAgentAssignment(repo.path, 5, 'thread', {
    kind: 'check',
    title: 'Types',
  });
  writeFileSync(reportPath, 'Found it');
  // `odd` has an unknown kind and an empty title, so both must fall back to defaults.
  // `thread.json` carries no time, which puts it last.
  repo.write({
    secret: 'key',
    '.tdl/git/pr/5/assignment-odd.json': '{"kind":"bogus","title":"","createdAt":1}',
    '.tdl/git/pr/5/thread.json': '{"threadId":"old"}',
  });
  // The link bears the name of `odd`'s report. Were it followed, `key` would show up as that
  // report's content.
  symlinkSync(join(repo.path, 'secret'), join(directory, 'report-odd.md'));
  expect(await listPrAgentReports(repo.path, 5)).toMatchObject([
    { id, kind: 'check', content: 'Found it', updatedAt: expect.any(Number) },
    { kind: 'triage', title: 'Agent assignment', content: '', updatedAt: null },
    { title: 'Agent review', threadId: 'old', createdAt: null },
  ]);
  // Number 4 has no folder, so the result must have no entry for it.
  expect(await summarizePrAgentAssignments(repo.path, [4, 5])).toEqual({
    5: expect.objectContaining({ count: 3, title: 'Types', threadId: 'thread' }),
  });

  mkdirSync(folders.at('elsewhere'));
  // Here the pull request's folder is itself a link out of the repository, and creation has to
  // refuse it.
  symlinkSync(folders.at('elsewhere'), join(directory, '../6'));
  await expect(createPrAgentAssignment(repo.path, 6, 'thread', { kind: 'triage', title: 'All' })).rejects.toThrow(
    'a link leads it out',
  );
});

const DRAFT = '{"title": " Mend it ", "description": "With ``` and {braces}"}';
/**
 * The cast is enough because the reader looks at the text parts, and at a structured output that
 * is absent here.
 */
const answer = (text: string) => ({ parts: [{ type: 'text', text }] }) as AgentMessage;

test('an agent’s draft is found in its words, or said to be missing', () => {
  // A bare object, one between sentences, and one in a fence after `{this}`. In the last, the span
  // from the first brace to the last is no JSON, so the fence has to be found. The draft's own
  // backticks and braces must do no harm.
  for (const text of [DRAFT, `Here: ${DRAFT} Enjoy.`, 'Of {this}:\n```JSON\n{"title":"Mend it","description":""}\n```'])
    expect(prComposeResponse(answer(text)).title).toBe('Mend it');
  // With two objects, the span from the first brace to the last covers both and the `or` between
  // them, which doesn't parse.
  expect(() => prComposeResponse(answer('{"title":"A","description":""} or {"title":"B","description":""}'))).toThrow(
    'invalid JSON',
  );
  expect(() => prComposeResponse(answer('{"title":" ","description":""}'))).toThrow('no title');
});
