/*
 * Builds small conversations by hand and checks the text that another harness session would be
 * given of them. The plain transcript comes first, since recap and hand-off both wrap it; then
 * single tool calls, the choice of messages after a compaction, and the ways of cutting to a
 * limit. Much of it is about what must be admitted in the text: omitted history, shortened
 * results, calls that never finished. The expected strings are exact where wording matters to the
 * reading model, and patterns where only order and presence do.
 */
import { expect, test } from 'vitest';
import {
  describeToolPart,
  formatConversationTranscript,
  formatHistoryHandoff,
  formatHistoryRecap,
  formatInterviewDecisions,
  messagesAfterLastCompaction,
  selectHistoryTail,
} from './history-recap.ts';
import { STOPPED_BY_USER } from './tool-call-labels.ts';
import type { AgentMessage, AgentPart, ToolPart } from '../types/agent-message.ts';

const message = (
  id: string,
  createdAt: number,
  parts: AgentPart[],
  fields: Partial<AgentMessage> = {},
): AgentMessage => ({ id, role: 'user', parts, createdAt, ...fields });
const text = (words: string): AgentPart => ({ id: 't', messageID: 'm', type: 'text', text: words });
/**
 * The given state is spread over the default one field at a time, so a new input replaces the
 * command altogether.
 */
const tool = (state: Partial<ToolPart['state']>): ToolPart => ({
  id: 'c',
  messageID: 'm',
  type: 'tool',
  callID: 'c',
  tool: 'Bash',
  state: { status: 'completed', input: { command: 'npm test' }, ...state },
});
const ids = (messages: readonly AgentMessage[]) => messages.map(({ id }) => id);

test('a transcript tells who said what, without what only a harness was told or nobody read', () => {
  const selection = { label: 'a.ts', text: 'let a', comment: 'why?' };
  const messages = [
    message('1', 1, [text('Look')], {
      references: [selection],
      projectReferences: [{ path: 'src', kind: 'directory' }],
    }),
    message('2', 2, [text('secret plan')], { visibility: 'hidden' }),
    message('3', 3, [tool({ output: ' ok ' }), text('Done')], { role: 'assistant' }),
    message('stopped', 4, [text('Not that')], { unread: 'stopped' }),
  ];
  const transcript = formatConversationTranscript(messages);
  // The reference was given with its path first, yet kind leads here: the pairs are built anew
  // before they become JSON.
  expect(transcript).toMatch(
    /^USER: Look\n\n\[a\.ts\]\nUser comment: why\?\n<selection>\nlet a\n<\/selection>\n\nThe user attached .*\n\[{"kind":"directory","path":"src"}\]/,
  );
  // The result is trimmed, and ending on "Done" also proves that the message the user stopped is
  // missing.
  expect(transcript).toMatch(/ASSISTANT: \[Action\] ran a command: npm test\n→ ok\nDone$/);
  expect(formatConversationTranscript(messages, { includeHidden: true })).toContain(
    'INTERNAL ORCHESTRATION: secret plan',
  );
  const picture: AgentPart = {
    id: 'f',
    messageID: 'm',
    type: 'file',
    mime: 'image/png',
    url: 'file:///home/a%20b/x.png',
  };
  // What was sent lacks the files, so their paths must be fetched from the message's own parts and
  // added behind the text.
  const sent = { transportParts: [text('See')] };
  // A percent sign that starts no valid escape must not make the path fail or vanish.
  const plain = { ...picture, url: 'file:///home/100%.png' };
  expect(formatConversationTranscript([message('4', 4, [text('See'), picture, plain], sent)])).toBe(
    'USER: See\n\nAttached file: /home/a b/x.png\nAttached file: /home/100%.png',
  );
  // A copied conversation holds only what its reader sees.
  const reply: AgentPart = {
    id: 'r',
    messageID: 'm',
    type: 'reply',
    projectId: 'p',
    threadId: 't',
    title: 'Thread',
    speakerName: 'Codex',
    repliedMessageId: '3',
    excerpt: 'Take the ferry.\nIt is free.',
  };
  expect(formatConversationTranscript([message('5', 5, [reply, text('Why?')])])).toBe(
    'USER: The user answers these words of Codex:\n> Take the ferry.\n> It is free.\n\nWhy?',
  );
});

test('a transcript that is too long loses what tools answered before any words, and says what it lacks', () => {
  // Each result has about 2,000 characters, some 40,000 in all. Without them the twenty calls take
  // under 700, which fits into 5,000 but not into 400, so the two limits reach the two stages of
  // shortening.
  const calls = Array.from({ length: 20 }, () => tool({ output: 'line '.repeat(400) }));
  const messages = [
    message('1', 1, [text('In euros, please')]),
    message('2', 2, [...calls, text('Done')], { role: 'assistant' }),
  ];
  const told = formatConversationTranscript(messages, { maxCharacters: 5_000 });
  expect(told).toMatch(/^USER: In euros, please\n[^]*npm test[^]*Done$/);
  expect(told).not.toContain('line');
  const cut = formatConversationTranscript(messages, { maxCharacters: 400 });
  expect(cut).toMatch(/^Older history was omitted[^]*npm test[^]*Done$/);
  // The note about omitted history counts towards the limit, too.
  expect(cut.length).toBeLessThanOrEqual(400);
});

test('the files that one edit changed are named', () => {
  // None of the usual subject fields is in this input, so the subject is gathered from the paths
  // of the changes.
  const changes = ['a.py', 'b.json'].map((path) => ({ path, kind: { type: 'add' }, diff: 'x' }));
  expect(describeToolPart({ ...tool({ input: { changes } }), tool: 'file_change' })).toBe(
    '[Action] edited a file: a.py, b.json',
  );
});

test('a call that broke off is not told as done', () => {
  const told = (state: Partial<ToolPart['state']>) => describeToolPart(tool(state));
  expect(told({ status: 'error' })).toBe('[Action failed] ran a command: npm test');
  expect(told({ status: 'running' })).toBe('[Action not finished] ran a command: npm test');
  // The stored marker is swapped for a plain sentence, so that the next model learns who ended the
  // call.
  expect(told({ status: 'aborted', error: STOPPED_BY_USER })).toBe(
    '[Action not finished] ran a command: npm test\n→ The user stopped it.',
  );
});

test('what a sub-agent found is told like the result of any call', () => {
  const activity = {
    status: 'completed',
    agent: 'explore',
    description: 'Find the leak',
    output: 'In the cache',
  } as const;
  const messages = [message('1', 1, [{ id: 's', messageID: '1', type: 'subagent', activity }], { role: 'assistant' })];
  expect(formatConversationTranscript(messages)).toBe(
    'ASSISTANT: [Action] gave work to a sub-agent: Find the leak\n→ In the cache',
  );
});

test('a compaction stands for what was before it, and what its harness kept comes along', () => {
  const compaction = (fields: object): AgentPart => ({
    id: 'c',
    messageID: 'm',
    type: 'compaction',
    auto: true,
    summary: 'so far',
    ...fields,
  });
  const history = (fields: object) =>
    [1, 2, 3]
      .map((at) => message(`${at}`, at * 10, [text('x')]))
      .concat(message('c', 40, [compaction(fields)]), message('5', 50, [text('x')]));
  // Nothing was kept, so the summary replaces all that came before it.
  expect(ids(messagesAfterLastCompaction(history({})))).toEqual(['c', '5']);
  // The time 25 lies between two messages. The boundary moves back to the one at 20, so that a
  // message already begun then is not lost, and the compaction is put in front of what it kept.
  expect(ids(messagesAfterLastCompaction(history({ firstKeptEntryId: 'e', firstKeptCreatedAt: 25 })))).toEqual([
    'c',
    '2',
    '3',
    '5',
  ]);
  // Messages were kept, but without a time nobody can say which; telling too much is preferred to
  // a gap.
  expect(ids(messagesAfterLastCompaction(history({ firstKeptEntryId: 'e' })))).toEqual(['1', '2', '3', 'c', '5']);
});

test('a hand-off carries the newest messages and lists the requests it leaves behind', () => {
  const messages = Array.from({ length: 46 }, (_, index) =>
    message(`m${index}`, index * 60_000, [text(`request ${index}`)]),
  );
  // One token is too little for any message, but the newest is taken regardless. Of the 45 others
  // the index holds 40, which leaves 5 merely counted.
  const { tail, summary } = selectHistoryTail(messages, { maxInputTokens: 1 });
  expect(ids(tail)).toEqual(['m45']);
  expect(summary).toMatchObject({ droppedCount: 45, omittedRequests: 5, from: 0, to: 44 * 60_000 });
  const handoff = formatHistoryHandoff(messages, { threadId: 'T', threadTitle: 'Title', maxInputTokens: 100 });
  expect(handoff).toMatch(/^Continuation notice for thread T \("Title"\)\.\n\n.* in a fresh session, /);
  expect(handoff).toContain('USER: request 45');
  expect(handoff, 'there is nowhere to search').not.toContain('search');
  // Without a title the thread counts as known to the agent, so the notice speaks of missed turns
  // instead of a fresh session.
  const long = [message('long', 1, [text('word '.repeat(1_000))])];
  expect(formatHistoryHandoff(long, { threadId: 'T', file: '/all.txt', maxInputTokens: 100 })).toMatch(
    /has gone on without you[^]*its beginning is left out\.\n\nThe whole conversation is in the file \/all\.txt\./,
  );
  // A message without content yields no transcript, and then the notice is withheld as well.
  expect(formatHistoryHandoff([message('e', 1, [])], { threadId: 'T', maxInputTokens: 100 })).toBe('');
});

test('a hand-off has the newest results whole, and older ones in part, so that more is told', () => {
  // The full stop after the 8,000 letters shows whether a result was told to its very end.
  const ran = (id: string) => message(id, 1, [tool({ output: `${id.repeat(8_000)}.` })], { role: 'assistant' });
  const messages = [message('1', 1, [text('Begin')]), ran('a'), ran('b'), ran('c')];
  // Results stay whole while at least half of the budget, here 5,000 tokens, would remain. That
  // lasts for c and b; a is then cut to 2,000 characters, which leaves room for the first request.
  const handoff = formatHistoryHandoff(messages, { threadId: 'T', maxInputTokens: 10_000 });
  expect(handoff).toMatch(
    /Long results of older actions are cut[^]*USER: Begin[^]*a{1999,2000}…[^]*b{8000}\.[^]*c{8000}\./,
  );
  expect(formatHistoryHandoff(messages, { threadId: 'T', maxInputTokens: 20_000 })).not.toContain('are cut');
});

test('a recap that is too long loses its old end and says so', () => {
  const messages = [message('1', 1, [text('old '.repeat(5_000))]), message('2', 2, [text('the newest words')])];
  expect(formatHistoryRecap(messages)).not.toContain('Older history was omitted');
  // The opening, the note and the closing line are paid for out of the 1,000 tokens before the
  // transcript gets the rest.
  const cut = formatHistoryRecap(messages, { maxInputTokens: 1_000 });
  expect(cut).toContain('Older history was omitted');
  expect(cut).toContain("the newest words\n\nEnd of restored history. The user's actual request follows.");
});

test('decisions are listed once, and a long old one gives way to shorter ones', () => {
  const answered = (prompt: string, answer: string): AgentPart => ({
    id: 'q',
    messageID: 'm',
    type: 'question',
    question: { prompt, answer },
  });
  const messages = [
    message('1', 1, [answered('A', 'a')]),
    message('2', 2, [answered('B', 'b'.repeat(200))]),
    message('3', 3, [answered('C', 'c'), answered('A', 'a')]),
  ];
  const one = (prompt: string, answer: string) => `[Recorded question answer]\nQuestion: ${prompt}\nAnswer: ${answer}`;
  // An entry with one-letter words has 48 characters, so two and their blank line take 98 of the
  // 150. Going from the newest back, the 247 of B do not fit and are skipped without ending the
  // search, which lets A in. The repeated A keeps its first place, ahead of C.
  expect(formatInterviewDecisions(messages, 150)).toBe(`${one('A', 'a')}\n\n${one('C', 'c')}`);
});
