/*
 * Feeds short invented conversations, oldest message first, to the functions that decide what an
 * agent must be told again after an interruption. The `message` helper builds the records, and the
 * expectations compare the resulting texts or the messages left over. All records share one id and
 * one creation time, so what tells them apart is their position, role, origin, error and object
 * identity.
 */
import { expect, test } from 'vitest';
import type { AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import { CRASHED_TURN_MESSAGE } from '../../../../lib/types/checkpoint.ts';
import {
  continuationRequestPrompt,
  lostRequestsNote,
  openQuestionNote,
  pendingContinuationRequest,
  requestToContinue,
  withoutRelays,
} from './continuation-request.ts';
import { unfinishedAnswer } from './unfinished-answer.ts';

/**
 * A plain string becomes a single text part. `fields` is spread last and so may override the
 * defaults, while parts need only the properties that a test relies on, because of the cast.
 */
function message(
  role: 'user' | 'assistant',
  content: string | Partial<AgentPart>[],
  fields: Partial<AgentMessage> = {},
): AgentMessage {
  const parts = (typeof content === 'string' ? [{ type: 'text', text: content }] : content).map(
    (part, index) => ({ id: `${index}`, messageID: 'm', ...part }) as AgentPart,
  );
  return { id: 'm', role, parts, createdAt: 1, ...fields };
}

test('a continuation carries everything the user asked since the last answer', () => {
  const file = { type: 'file', mime: 'image/png', url: 'file:///a.png', filename: 'a.png' } as const;
  // Seen from the end, the error on "half" also marks the tool call and "Let me see" above it as
  // cut short, up to the user's "First". So "Answered." stays the last answer, and the search for
  // requests starts below it.
  const request = pendingContinuationRequest([
    message('user', 'Old'),
    message('assistant', 'Answered.'),
    message('user', 'First'),
    message('assistant', 'Let me see'),
    message('assistant', [{ type: 'tool' }]),
    message('assistant', 'half', { error: 'Limit reached' }),
    message('user', [file], { references: [{ label: 'a.ts', text: 'code' }] }),
    message('user', [{ type: 'user-presentation', presentation: { action: 'Continue' } }]),
    message('user', [{ type: 'user-presentation', presentation: { action: 'Pawn finished', body: 'Sorted.' } }]),
    message('user', 'hidden nudge', { origin: 'orchestrator' }),
    message('user', [{ type: 'compaction', auto: true }]),
  ]);
  // The file message has no words and adds no blank paragraph, only its attachment and reference.
  // "Continue" has no body and counts as a pressed button, while "Pawn finished" has one and is
  // kept with its title. The nudge drops out by its origin.
  expect(request).toEqual({
    text: 'First\n\nPawn finished\nSorted.',
    attachments: [{ mime: 'image/png', url: 'file:///a.png', filename: 'a.png' }],
    references: [{ label: 'a.ts', text: 'code' }],
  });
  expect(pendingContinuationRequest([message('user', 'Old'), message('assistant', 'Answered.')])).toBeUndefined();
  // A cleared compaction ends the search just as an answer does, so neither "Old" nor "/clear" is
  // asked again.
  const cleared = message('assistant', [{ type: 'compaction', isCleared: true }]);
  const since = [message('user', 'Old'), message('user', '/clear'), cleared, message('user', 'First')];
  expect(pendingContinuationRequest(since)?.text).toBe('First');
});

test('an order is said again until an agent has begun with it, whatever the app itself shows below', () => {
  // The conversation shows only "Rework", which without a body is no request. The words come from
  // `transportParts`, which count as long as no work of an agent stands below.
  const order = message('user', [{ type: 'user-presentation', presentation: { action: 'Rework' } }], {
    origin: 'user',
    transportOrigin: 'orchestrator',
    transportParts: [{ type: 'text', id: 't', messageID: 'm', text: 'Mend the roof' }],
  });
  const leftOut = message('assistant', 'Left out: a damaged file', { inlineArtifact: true });
  expect(requestToContinue([order, leftOut])?.text).toBe('Mend the roof');
  // A tool call without a word is enough to show that the agent has begun.
  expect(requestToContinue([order, message('assistant', [{ type: 'tool' }])])).toBeUndefined();
});

test('whoever is told of failed tries hears the question once, from the message that relays it or from the conversation', () => {
  const [question, failed] = [message('user', 'Why?'), message('assistant', 'half', { error: 'Limit reached' })];
  const order = message('user', continuationRequestPrompt({ text: 'Why?', attachments: [] }), {
    origin: 'orchestrator',
  });
  const report = message('user', 'The helper is done', { origin: 'orchestrator' });
  const tries = [question, failed, order, report, failed, order, failed];
  // The next message relays nothing here, so only the two orders go: seven messages become five.
  // The report has the same origin but not the opening words of an order, and stays.
  expect(withoutRelays(tries, message('user', 'And now?'))).toEqual([question, failed, report, failed, failed]);
  // Here the next message itself contains "Why?", so the question goes as well and four are left.
  expect(withoutRelays(tries, order)).toEqual([failed, report, failed, failed]);
});

test('a half answer is told to agents that forget it, which one does only when it was killed', () => {
  const [half, killed] = [message('assistant', 'Ash or'), message('assistant', [], { error: CRASHED_TURN_MESSAGE })];
  const isTold = (id: string, ...said: AgentMessage[]) => unfinishedAnswer(id, said).endsWith('\nAsh or');
  expect([isTold('codex', half), isTold('opencode', half), isTold('opencode', half, killed)]).toEqual([
    true,
    false,
    true,
  ]);
});

test('a long request still fits what a prompt may hold', () => {
  // The nudge takes 8 characters and the separators 4, which leaves 199,920 - 12 = 199,908 for the
  // text with its ellipsis. With the 45 of the preamble the whole comes to at most 199,965.
  const prompt = continuationRequestPrompt({ text: 'x'.repeat(300_000), attachments: [] });
  expect(prompt.endsWith('…\n\nContinue')).toBe(true);
  expect(prompt.length).toBeLessThanOrEqual(200_000);
});

test('what the app lost as it ended is said again with its files, unless an agent had begun with it', () => {
  const ended = message('assistant', [], { error: CRASHED_TURN_MESSAGE });
  const file = { type: 'file', mime: 'image/png', url: 'file:///a.png', filename: 'a.png' } as const;
  const lost = [message('assistant', 'half'), message('user', 'And this?'), message('user', [file]), ended];
  // Words marked `unread` wait for the next turn. They are skipped in the search for the crash and
  // are not repeated in the note.
  for (const next of [[], [message('user', 'And then that', { unread: 'turn' })]])
    expect(lostRequestsNote([...lost, ...next])).toMatch(/:\nAnd this\?\n\nAttached file: \/a\.png$/);
  // The half reply below "Read" shows that an agent had taken it up, so nothing is lost.
  expect(lostRequestsNote([message('user', 'Read'), message('assistant', 'half'), ended])).toBe('');
});

test('a question that ended with the app is told as open, and one that the user stopped is not', () => {
  const state = { status: 'aborted', input: {} } as const;
  const asked = (tool: string) => message('assistant', [{ type: 'tool', tool, state }]);
  const ended = message('assistant', [], { error: CRASHED_TURN_MESSAGE });
  const isTold = (...said: AgentMessage[]) => openQuestionNote(said) !== '';
  // Only the last two messages count, after hidden and unread ones are dropped: the question, then
  // the crash. In the third case no crash follows, in the fourth the tool asks nothing, and in the
  // fifth "Go on" pushes the question out of that pair.
  expect([
    isTold(asked('AskUserQuestion'), ended),
    isTold(asked('AskUserQuestion'), message('user', 'A worker reports', { visibility: 'hidden' }), ended),
    isTold(asked('AskUserQuestion')),
    isTold(asked('Bash'), ended),
    isTold(asked('AskUserQuestion'), ended, message('user', 'Go on')),
  ]).toEqual([true, true, false, false, false]);
});
