/*
 * Exercises the Claude Code driver's helpers with hand-made input: stream records, transcript
 * files, control answers and model lists go in, and the resulting events, messages, usage, issues
 * or written lines are compared. Stream records pass through mapClaudeCodeRecord together with a
 * context of session, paths and a ClaudeTurn. The turn carries knowledge from one record to the
 * next, so a test that sends several records keeps one context, and a fresh turn plays the part of
 * a newly started program. Tests of files, sign-in and storage work in temporary folders, and
 * callbacks that collect lines take the place of a running conversation.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { driverServices } from '../../../../test/support/driver-services.ts';
import { formatConversationTranscript, messagesAfterLastCompaction } from '../../../lib/conversation/history-recap.ts';
import type { AgentMessage, ToolPart } from '../../../lib/types/agent-message.ts';
import { isRecord } from '../../../lib/validation.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { claudeAuthenticationResult, ClaudeSignInGate } from './claude-auth.ts';
import { ClaudeCodeDriver } from './claude-code-driver.ts';
import {
  claudeApiRetryKind,
  claudeResultIssue,
  claudeSessionLimitIssue,
  claudeSessionLimitResetAt,
} from './claude-errors.ts';
import { withCustomProvider } from './claude-environment.ts';
import { claudeStreamInput } from './claude-input.ts';
import { ClaudeInteractions } from './claude-interactions.ts';
import { messageFromAssistant, settledParts } from './claude-messages.ts';
import { mapClaudeModel } from './claude-models.ts';
import { ClaudeTurn, mapClaudeCodeRecord, unreportedUsage } from './claude-stream.ts';
import { ClaudeTranscripts } from './claude-transcripts.ts';
import { ClaudeTurnInput } from './claude-turn-input.ts';
import { ClaudeUsageProbes } from './claude-usage-probe.ts';
import { aggregateModelUsage, mapAccountUsage, rateLimitWindows } from './claude-usage.ts';

/**
 * A logger that drops what it gets; the sign-in gate and the storage engine ask for one when they
 * are built.
 */
const log = { dev: () => undefined, info: () => undefined, error: () => undefined };

// The number in a made-up id counts blocks of the same kind, not places in the content.
// AskUserQuestion yields no part but still takes number 0 among the tool calls, so the Bash call
// without an id becomes claude-call-m-1. The string between the blocks is skipped and shifts
// nothing: text b stays number 1.
test('parts are named by their place among blocks of their kind', () => {
  const block = (type: string, rest: object = {}) => ({ type, ...rest });
  const { parts, tokens } = messageFromAssistant({
    id: 'm',
    usage: { input_tokens: 1, output_tokens: 5, output_tokens_details: { thinking_tokens: 3 } },
    content: [
      block('text', { text: 'a' }),
      block('tool_use', { id: 'q', name: 'AskUserQuestion' }),
      'noise',
      block('text', { text: 'b' }),
      block('tool_use', { name: 'Bash', input: { command: 'ls' } }),
      block('tool_use', { id: 's', name: 'Task', input: { subagent_type: 'Explore', run_in_background: true } }),
    ],
  });
  expect(parts.map(({ id }) => id)).toEqual([
    'claude-text-m-0',
    'claude-text-m-1',
    'claude-tool-claude-call-m-1',
    'claude-subagent-s',
  ]);
  // The call brings no description, so the name of the agent fills that place too.
  expect(parts[3]).toMatchObject({
    activity: { status: 'pending', agent: 'Explore', description: 'Explore', background: true },
  });
  // Thinking tokens are already part of the output tokens: the total is 1 + 5 = 6, not 9.
  expect(tokens).toEqual({ input: 1, output: 5, reasoning: 3, cacheRead: 0, cacheWrite: 0, total: 6 });
});

// The id msg_cut_msg_1 names the message it was cut from. Its text must join msg_1 under the next
// free number, 1; with number 0 it would take the id of the text that came before, and with its
// own message id it would appear as a second answer.
test('what had arrived of an answer when its connection broke is told once', () => {
  const session = { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0 };
  // Both calls share this turn. The session's messages stay empty throughout, so the next number
  // cannot be read from them.
  const context = { session, sessionId: 's', projectPath: '/p', turn: new ClaudeTurn() };
  const text = (id: string, words: string) => {
    const message = { id, role: 'assistant', content: [{ type: 'text', text: words }] };
    return mapClaudeCodeRecord({ type: 'assistant', message }, context)?.events;
  };
  expect([text('msg_1', 'First.'), text('msg_cut_msg_1', 'And th')].flat()).toMatchObject([
    { part: { id: 'claude-text-msg_1-0', text: 'First.' } },
    { part: { id: 'claude-text-msg_1-1', messageID: 'msg_1', text: 'And th' } },
  ]);
});

// Neither record brings text or a tool result, yet each must give a sign of life, or a long silent
// step would look like a turn that does nothing.
test.for([{ type: 'system', subtype: 'task_progress' }, { type: 'tool_progress' }])(
  'a turn is at work as long as a sub-agent or a tool is: $type',
  (record) => {
    const session = { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0 };
    const context = { session, sessionId: 's', projectPath: '/p', turn: new ClaudeTurn() };
    expect(mapClaudeCodeRecord(record, context)?.events).toEqual([
      { type: 'session.status', sessionId: 's', status: { state: 'working' } },
    ]);
  },
);

test('a command in the background is left running until it is known to have ended', () => {
  const session = {
    id: 's',
    title: '',
    projectPathHash: '',
    messages: [] as AgentMessage[],
    createdAt: 0,
    updatedAt: 0,
  };
  // Replaced further down by a context with a new turn, while the session and its messages stay
  // the same.
  let context = { session, sessionId: 's', projectPath: '/p', turn: new ClaudeTurn() };
  const call = {
    type: 'tool_use',
    id: 'c',
    name: 'Bash',
    input: { command: 'python clean.py', run_in_background: true },
  };
  // The call has to be in the session first, because a later result or notice names it just by its
  // id, c.
  session.messages = [{ ...messageFromAssistant({ id: 'm', content: [call] }), role: 'assistant', createdAt: 0 }];
  // Feeds one record in and puts the changed part back into the session, so that the next record
  // meets the state the last one left. Gives undefined when the record changes no tool part.
  const hear = (record: object) => {
    const [event] = mapClaudeCodeRecord(record, context)?.events ?? [];
    if (event?.type !== 'message.part.updated' || event.part.type !== 'tool') return undefined;
    session.messages = session.messages.map((message) => ({ ...message, parts: [event.part] }));
    const { status, error, metadata } = event.part.state;
    // A command left running shows true here; otherwise the error text appears, or undefined when
    // there is neither.
    return [status, metadata?.['leftRunning'] ?? error];
  };
  const content = [{ type: 'tool_result', tool_use_id: 'c', content: 'Command running in background with ID: b1.' }];
  const end = { type: 'system', subtype: 'task_notification', tool_use_id: 'c' };
  const start = { type: 'user', message: { content }, tool_use_result: { backgroundTaskId: 'b1' } };
  // The tool call itself is completed once the command is launched, so the mark leftRunning is
  // what tells that the command goes on.
  expect(hear(start)).toEqual(['completed', true]);
  expect(hear({ ...end, status: 'stopped' }), 'by the agent itself').toEqual(['aborted', undefined]);
  // Puts the part back to completed and left running, as the notice before had made it aborted.
  hear(start);
  // A new turn has not seen the launch of b1. A notice of stopped then proves nothing about the
  // command and must leave the part alone, while a notice of failed, with its exit code, is still
  // taken as its end.
  context = { ...context, turn: new ClaudeTurn() };
  expect(hear({ ...end, status: 'stopped' }), 'by the next program, which knows nothing of it').toBeUndefined();
  expect(hear({ ...end, status: 'failed', summary: 'Exit code 1' })).toEqual(['error', 'Exit code 1']);
});

test('what works in the background can report and ask, however long an answer takes', () => {
  // Set before the input is built, so that whatever timers it starts are ones this test can move.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // hasOpenCards is asked anew as time passes; the test switches its answer to play a question
  // that is open and then settled.
  const owner = { closeInput: vi.fn(), kill: vi.fn(), hasOpenCards: vi.fn(() => false) };
  const input = new ClaudeTurnInput(new ClaudeTurn(), owner);
  const tasks = [{ task_type: 'local_workflow' }, { task_type: 'local_bash' }];
  // Says which tasks run in the background. It has to come before the result, since it is the
  // reason why the result does not close the input.
  input.follow({ type: 'system', subtype: 'background_tasks_changed', tasks }, []);
  input.follow({ type: 'result' }, []);
  expect(owner.closeInput).not.toHaveBeenCalled();
  owner.hasOpenCards.mockReturnValue(true);
  // Eight hours with an open card: a person may take that long, and closing the input would leave
  // the answer nowhere to go.
  vi.advanceTimersByTime(8 * 3_600_000);
  expect(owner.closeInput).not.toHaveBeenCalled();
  // With the card gone, one overdue timer alone must not close the input; a further stretch of
  // quiet has to pass first.
  owner.hasOpenCards.mockReturnValue(false);
  // The computer slept for hours: what fell due meanwhile rings before the agent can say anything.
  vi.advanceTimersToNextTimer();
  expect(owner.closeInput).not.toHaveBeenCalled();
  // An hour more without any word from the tasks is enough, and the input is closed one single
  // time.
  vi.advanceTimersByTime(3_600_000);
  expect(owner.closeInput).toHaveBeenCalledOnce();
});

test('an answer is held once its last text is written down', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'projects/p'), { recursive: true });
  const line = (type: string, id: string, text: string) =>
    JSON.stringify({ type, message: { id, content: [{ type: 'text', text }] } });
  // About 400,000 characters, written twice ahead of the answer, so the answer lies more than
  // 800,000 characters into the file. The quote marks also stand escaped in the JSON, as does the
  // line break in the answer.
  const question = `Which? ${'ash '.repeat(100_000)}`;
  const queued = JSON.stringify({ type: 'queue-operation', content: question });
  // The answer is the last line and has no line break after it, so a reader must not wait for one.
  const written = [queued, line('user', 'u', question), line('assistant', 'msg_1', 'The "ash".\nIt is tall.')];
  writeFileSync(join(folder, 'projects/p/s.jsonl'), written.join('\n'));
  const transcripts = new ClaudeTranscripts({ CLAUDE_CONFIG_DIR: folder });
  const isHeld = (id: string, text: string) =>
    transcripts.holdsAnswer('s', { id, parts: [{ type: 'text', id: 't', messageID: id, text }] });
  // Both the message id and the whole text have to match. The beginning of the text under the
  // right id is not enough, as the rest could still be on its way, and neither is the right text
  // under another id.
  expect(await isHeld('msg_1', 'The "ash".\nIt is tall.')).toBe(true);
  expect(await isHeld('msg_1', 'The "ash"')).toBe(false);
  expect(await isHeld('msg_2', 'The "ash".\nIt is tall.')).toBe(false);
});

test('a copy has the pictures that its agent is told of, and with a conversation go its own', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Pictures lie in a folder named after the conversation, so a copy under a new id needs a folder
  // of its own.
  const picture = (id: string) => join(folder, 'claude-0/p', id, 'images/1.png');
  for (const path of [join(folder, 'projects/p'), dirname(picture('former'))]) mkdirSync(path, { recursive: true });
  writeFileSync(picture('former'), 'swan');
  // The transcript names the picture by its full path, which includes the old id. Copying the line
  // unchanged would leave the copy pointing into the folder of the former conversation.
  const line = JSON.stringify({ type: 'user', text: `[Image: source: ${picture('former')}]` });
  writeFileSync(join(folder, 'projects/p/former.jsonl'), line);
  const transcripts = new ClaudeTranscripts({ CLAUDE_CONFIG_DIR: folder });
  // The copy is made before the former conversation is removed; the other way round there would be
  // no picture left to take.
  await transcripts.write('former', 'copy', [line]);
  await transcripts.remove('former', folder);
  // The path in the copied line has been rewritten to the new id, and the file exists there, while
  // the former picture went with its conversation.
  expect(await transcripts.read('copy')).toContain(picture('copy'));
  expect([existsSync(picture('copy')), existsSync(picture('former'))]).toEqual([true, false]);
});

// The boundary record lists messages that were kept word for word beside the summary. They were
// said before the summary, so reading on from the summary alone would lose them.
test('whoever goes on after a summary also hears what the program had kept beside it', () => {
  const said = ['First.', 'Second.', 'Third.'].map((text, createdAt): AgentMessage => {
    const part = { id: text, messageID: text, type: 'text', text } as const;
    return { id: text, role: 'assistant', createdAt, parts: [part] };
  });
  const session = { id: 's', title: '', projectPathHash: '', messages: said, createdAt: 0, updatedAt: 0 };
  const context = { session, sessionId: 's', projectPath: '/p', turn: new ClaudeTurn() };
  // Sends the boundary first, which makes the compaction message, and then the synthetic user
  // record, whose text becomes the part of that message. The two are joined by hand, as a session
  // would hold them.
  const heard = (uuids: string[]) => {
    const record = { type: 'system', subtype: 'compact_boundary', compact_metadata: { preserved_messages: { uuids } } };
    const summary = { type: 'user', isSynthetic: true, message: { content: 'Summary.' } };
    const [compaction] = mapClaudeCodeRecord(record, context)?.messages ?? [];
    const [event] = mapClaudeCodeRecord(summary, context)?.events ?? [];
    const parts = event?.type === 'message.part.updated' ? [event.part] : [];
    // Reduces the transcript to the words that end in a full stop, which are the summary and the
    // messages.
    return formatConversationTranscript(messagesAfterLastCompaction([...said, { ...compaction!, parts }])).match(
      /\w+\./g,
    );
  };
  // The ids a and b match no message here, so it is their number that counts: one id brings back
  // the last message, two ids the last two. The summary stands first although the kept messages
  // are older.
  expect([heard([]), heard(['a']), heard(['a', 'b'])]).toEqual([
    ['Summary.'],
    ['Summary.', 'Third.'],
    ['Summary.', 'Second.', 'Third.'],
  ]);
});

test('a result tells its failure in plain words and shows the pictures that no file holds', () => {
  const tool = (callID: string, input: Record<string, unknown>): ToolPart => ({
    type: 'tool',
    id: `part-${callID}`,
    messageID: 'm',
    callID,
    tool: 'any',
    state: { status: 'running', input },
  });
  // The calls differ in what they offer the result: read names a file that holds its picture, shot
  // names none, and cut is a shell command.
  const messages: AgentMessage[] = [
    {
      id: 'm',
      role: 'assistant',
      createdAt: 0,
      parts: [
        tool('shot', {}),
        tool('read', { file_path: 'a.png' }),
        tool('gone', {}),
        tool('cut', { command: 'make' }),
      ],
    },
  ];
  const session = { id: 's', title: '', projectPathHash: '', messages, createdAt: 0, updatedAt: 0 };
  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/jpeg', data: 'AAAA' } };
  const content = [
    { type: 'tool_result', tool_use_id: 'shot', content: [{ type: 'text', text: 'Here' }, picture] },
    { type: 'tool_result', tool_use_id: 'read', content: [picture] },
    {
      type: 'tool_result',
      tool_use_id: 'gone',
      is_error: true,
      content: '<tool_use_error>No such tool</tool_use_error>',
    },
    {
      type: 'tool_result',
      tool_use_id: 'cut',
      is_error: true,
      content: 'Exit code 137\nHalf\n\nThis command was cut off: it was killed while Claude Code was shutting down.',
    },
  ];
  const turn = new ClaudeTurn();
  // The folder a command ran in is known to the turn, not to the call, and is looked up by call
  // id. It is added to the input as cwd, both when a result arrives and when settledParts ends a
  // call that never got one.
  turn.shellFolders.set('cut', '/elsewhere');
  const result = mapClaudeCodeRecord(
    { type: 'user', message: { content } },
    { session, sessionId: 's', projectPath: '', turn },
  );
  // The picture of shot becomes a file part of its own, because nothing else holds it; that of
  // read leaves just the mark [Image]. The error of gone loses its tags. The result of cut loses
  // its exit code and closing notice, keeps the output Half, and counts as aborted, not as an
  // error.
  expect(result?.events?.map((event) => ('part' in event ? event.part : event.type))).toMatchObject([
    { callID: 'shot', state: { output: 'Here\n[Image]' } },
    { type: 'file', messageID: 'm', mime: 'image/jpeg', url: 'data:image/jpeg;base64,AAAA' },
    { callID: 'read', state: { output: '[Image]' } },
    { callID: 'gone', state: { error: 'No such tool' } },
    { callID: 'cut', state: { status: 'aborted', output: 'Half', input: { command: 'make', cwd: '/elsewhere' } } },
  ]);
  // The program itself may be gone before any result.
  expect(settledParts(messages, turn.shellFolders).at(-1)).toMatchObject({
    state: { status: 'aborted', input: { cwd: '/elsewhere' } },
  });
});

test('a provider that refuses its key is told from a sign-in that ended', () => {
  const session = { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0 };
  // The flag given to ClaudeTurn is the sole difference between the two calls. The same 401 then
  // asks for another key with a foreign provider, or for a new sign-in with an account.
  const told = (isForeign: boolean) =>
    mapClaudeCodeRecord(
      { type: 'result', is_error: true, result: 'Failed to authenticate. API Error: 401' },
      { session, sessionId: 's', projectPath: '', turn: new ClaudeTurn(isForeign) },
    )?.events?.map((event) => ('issue' in event ? event.issue?.message : event.type));
  expect([told(true), told(false)]).toEqual([
    [expect.stringContaining('refused the API key')],
    [expect.stringContaining('sign-in expired')],
  ]);
});

test('a turn that failed tells why, without the notes that the program makes for itself', () => {
  const session = { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0 };
  // A note of this form is left out wherever a real reason stands beside it. If nothing else
  // remains, a general sentence takes its place, so the turn never ends with an empty error.
  const note = '[ede_diagnostic] result_type=assistant last_content_type=none stop_reason=end_turn';
  const told = (...errors: string[]) =>
    mapClaudeCodeRecord(
      { type: 'result', subtype: 'error_during_execution', is_error: true, errors },
      { session, sessionId: 's', projectPath: '', turn: new ClaudeTurn() },
    )?.events?.map((event) => ('error' in event ? event.error : event.type));
  expect([told(note, 'Out of memory'), told(note)]).toEqual([
    ['Out of memory'],
    ['Claude Code ended the turn with an error.'],
  ]);
});

test('attachments travel in the form the program takes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'claude-input-'));
  const path = join(folder, 'notes.txt');
  writeFileSync(path, 'Grüße');
  // Returns the second content block, which is the attachment. If the line has another shape, the
  // whole line comes back, so that a failed comparison shows what was written.
  const blocks = async (mime: string, url: string) => {
    const line: unknown = JSON.parse(await claudeStreamInput(folder, 'look', [{ mime, url }], { priority: 'now' }));
    return isRecord(line) && isRecord(line['message']) && Array.isArray(line['message']['content'])
      ? line['message']['content'][1]
      : line;
  };
  // The media type is put in lower case and loses its parameters: IMAGE/PNG; x=1 becomes
  // image/png.
  expect(await blocks('IMAGE/PNG; x=1', 'data:image/png;base64,QUI=')).toEqual({
    type: 'image',
    source: { type: 'base64', media_type: 'image/png', data: 'QUI=' },
  });
  // A remote PDF is passed on as its address, and its title is the last piece of the path.
  expect(await blocks('application/pdf', 'https://x.test/a.pdf')).toEqual({
    type: 'document',
    source: { type: 'url', url: 'https://x.test/a.pdf' },
    title: 'a.pdf',
  });
  // A local text file is read and its words are put into the block, with umlauts intact.
  expect(await blocks('text/plain', pathToFileURL(path).href)).toMatchObject({
    source: { type: 'text', data: 'Grüße' },
    title: 'notes.txt',
  });
  // A type with no block of its own is not sent as data; the agent is told in words where the file
  // lies.
  expect(await blocks('application/zip', path)).toMatchObject({
    type: 'text',
    text: expect.stringContaining(`Location: ${path}`),
  });
  // Text has to be put into the line itself, so a remote text file is refused with an error
  // instead of being left out silently.
  await expect(blocks('text/plain', 'https://x.test/a.txt')).rejects.toThrow(
    'Claude cannot attach remote text files directly: a.txt',
  );
  await expect(blocks('image/png', join(folder, 'gone.png'))).rejects.toThrow(
    'Claude attachment is not readable: gone.png',
  );
  // The folder exists, but existing is not enough: the path must be that of a file.
  await expect(blocks('application/zip', folder)).rejects.toThrow('Attachment is not a readable file');
  // Without attachments the content is a plain string, and without options the line has no
  // priority field.
  expect(JSON.parse(await claudeStreamInput(folder, 'hi', []))).toEqual({
    type: 'user',
    message: { role: 'user', content: 'hi' },
    parent_tool_use_id: null,
  });
  rmSync(folder, { recursive: true });
});

describe('usage', () => {
  // Input includes what came from the cache: 1 + 2 + 3 = 6. Reasoning is part of the output, so
  // the total is 6 + 10 = 16 and not 20. No model reported cache writes, which is kept as null in
  // the normalized usage, apart from a real zero.
  test('of several models is summed, reasoning once', () => {
    const usage = aggregateModelUsage({
      a: { inputTokens: 1, outputTokens: 10, thinkingTokens: 4, costUSD: 0.5, contextWindow: 5 },
      b: { inputTokens: 2, cacheReadInputTokens: 3, costUSD: 1 },
    });
    expect(usage).toMatchObject({
      tokens: { input: 6, output: 10, reasoning: 4, cacheRead: 3, total: 16 },
      cost: 1.5,
      contextWindow: 5,
      normalizedUsage: { reasoning: 4, cacheWrite: null },
    });
    // With a cost and no token counts, the token fields are missing altogether and do not pose as
    // zeros.
    expect(aggregateModelUsage({ a: { costUSD: 2 } })).toEqual({ cost: 2 });
  });

  test('of an answer that is cut short is what the request had read by then', () => {
    const session = { id: 's', title: '', projectPathHash: '', messages: [], createdAt: 0, updatedAt: 0 };
    const context = { session, sessionId: 's', projectPath: '/p', turn: new ClaudeTurn() };
    const told = (event: object) => mapClaudeCodeRecord({ type: 'stream_event', event }, context);
    // Each request reads 10 + 90,000 = 90,010 tokens, counting the cache.
    const read = { input_tokens: 10, cache_read_input_tokens: 90_000, output_tokens: 1 };
    told({ type: 'message_start', message: { id: 'a', usage: read } });
    // The delta repeats the input and gives the output so far. It has to replace the counts from
    // the start of message a; adding it would count the input twice.
    told({ type: 'message_delta', usage: { ...read, output_tokens: 50 } });
    told({ type: 'message_start', message: { id: 'b', usage: read } });
    // No result arrived, so the sum is made from the two requests: input 2 × 90,010 = 180,020 and
    // output 50 + 1 = 51. It is credited to b, the latest message.
    expect(unreportedUsage(context)?.events).toMatchObject([
      { messageId: 'b', tokens: { input: 180_020, cacheRead: 180_000, output: 51 } },
    ]);
  });

  test('of a plan comes in many spellings', () => {
    // A utilization of 0.42 is a share and becomes 42 percent, while 130 is already a percentage
    // and is capped at 100. Reset times turn from seconds into milliseconds. An entry without a
    // utilization is dropped.
    const windows = rateLimitWindows({
      five_hour: { utilization: 0.42, resets_at: 1_800_000_000 },
      seven_day_big_model: { utilization: 130 },
      none: { status: 'allowed' },
    });
    expect(windows).toEqual([
      { id: 'five_hour', label: '5-hour limit', usedPercent: 42, resetsAt: 1_800_000_000_000, windowMinutes: 300 },
      {
        id: 'seven_day_big_model',
        label: 'Weekly big model limit',
        usedPercent: 100,
        windowMinutes: 10_080,
        model: 'big_model',
      },
    ]);
    // The hint percent settles what the number alone cannot: 0.42 stays 0.42. Without a key the id
    // comes from the place in the list, and the label from the length: 2,880 minutes are two days.
    expect(rateLimitWindows([{ utilization: 0.42, window_duration_mins: 2_880 }], 'percent')).toMatchObject([
      { id: 'claude-rate-limit-0', usedPercent: 0.42, label: '2-day limit' },
    ]);
  });

  test('is asked of a running conversation once for all who want it', async () => {
    const lines: string[] = [];
    const probes = new ClaudeUsageProbes(async (_session, line) => void lines.push(line));
    const reads = [probes.read('s'), probes.read('s')];
    // One line asks for the context and one for the plan usage. A second round of questions for
    // the second reader would make four.
    expect(lines).toHaveLength(2);
    // The two answers are told apart by request id and can come separately; the read is done when
    // both are in.
    const answer = (request_id: string, response: object) =>
      probes.capture('s', { type: 'control_response', response: { request_id, response } });
    answer('reroruv-context-1', { totalTokens: 7, maxTokens: 9 });
    answer('reroruv-usage-1', { rate_limits_available: true, rate_limits: { five_hour: { utilization: 50 } } });
    const [first, second] = await Promise.all(reads);
    // Both readers get the very same object, which shows that they shared one round.
    expect(second).toBe(first);
    expect(mapAccountUsage(first!, { sessionId: 's' })).toMatchObject({
      rateLimits: [{ usedPercent: 50 }],
      contextUsed: 7,
      contextWindow: 9,
    });
    // How full the context is belongs to one conversation, so it is left out when the usage is
    // read for none.
    expect(mapAccountUsage(first!, null)).not.toHaveProperty('contextUsed');
  });
});

test('failures are told apart, with the time they end', () => {
  // Local time on 5 May 2026. Hours past 23 roll into the following days: hour 39 is 3 pm on 6
  // May.
  const at = (hour: number, minute = 0) => new Date(2026, 4, 5, hour, minute).getTime();
  expect(claudeSessionLimitResetAt('resets 3:05 pm', at(14))).toBe(at(15, 5));
  // At 4 pm, 3:05 pm has passed, so the next day is meant. An hour such as 13 pm gives no time at
  // all.
  expect(claudeSessionLimitResetAt('resets 3:05pm', at(16))).toBe(at(39, 5));
  expect(claudeSessionLimitResetAt('resets 13:05 pm', at(1))).toBeUndefined();
  // Due already, but perhaps not on every server.
  expect(claudeSessionLimitResetAt('resets 3pm', at(15, 2))).toBe(at(15, 3));
  const weekly = "You've hit your weekly limit · resets May 8, 10am";
  // Hour 10 + 72 is 10 am on 8 May. Unlike a bare hour, a date that has just passed is not moved
  // on to its next occurrence, which would be a year away.
  expect([at(9), at(10 + 72, 1)].map((now) => claudeSessionLimitResetAt(weekly, now))).toEqual([
    at(10 + 72),
    undefined,
  ]);
  // Read on 30 December, Jan 2 has to fall in the following year.
  const newYear = new Date(2027, 0, 2, 1, 26).getTime();
  expect(claudeSessionLimitResetAt('resets Jan 2, 1:26am', newYear - 86_400_000 * 3)).toBe(newYear);
  // On another machine the clock may be another one.
  const noon = Date.UTC(2026, 4, 5, 12);
  // The zone in brackets decides, not the local clock: 9:30 pm in Tokyo is 12:30 UTC, and 2 am in
  // New York is 06:00 UTC in May. A time that could not be read would show up as 1970.
  expect(
    ['1pm (UTC)', '9:30pm (Asia/Tokyo)', 'May 6, 2am (America/New_York)'].map((time) =>
      new Date(claudeSessionLimitResetAt(`resets ${time}`, noon) ?? 0).toISOString(),
    ),
  ).toEqual(['2026-05-05T13:00:00.000Z', '2026-05-05T12:30:00.000Z', '2026-05-06T06:00:00.000Z']);
  expect(claudeSessionLimitIssue("You've hit your 5-hour limit · resets 1pm (UTC)")).toMatchObject({
    kind: 'quota',
    retryAt: expect.any(Number),
  });
  // A spend limit is not a session limit, so no retry time is made up for it.
  expect(claudeSessionLimitIssue("You've hit your monthly spend limit")).toBeUndefined();
  // The text has a curly apostrophe and names no time; the reset then comes from the known limit
  // windows.
  expect(
    claudeSessionLimitIssue('You’ve hit your session limit', [{ id: 'x', label: 'x', resetsAt: 5 }]),
  ).toMatchObject({ kind: 'quota', retryAt: 5, retryable: true });
  expect(claudeResultIssue('Something odd')).toBeUndefined();
  // A status is enough without an error name, as with 429. With neither, no answer came from the
  // server, and the failure counts as one of the network.
  expect(
    [
      ['overloaded', 529],
      [undefined, undefined],
      [undefined, 429],
      ['oauth_org_not_allowed', 403],
    ].map(([error, status]) => claudeApiRetryKind(error as string | undefined, status as number | undefined)),
  ).toEqual(['provider_unavailable', 'network', 'rate_limit', 'authentication']);
});

// The description supplies a name when its first piece holds one, as in Opus 9.1. The notice about
// a newer version is no name, so Sonnet 4 keeps its display name, and an entry with nothing else
// is called by its value.
test('models are named as people know them', () => {
  const names = [
    {
      value: 'default',
      displayName: 'Default (recommended)',
      description: 'Use the default model',
      resolvedModel: 'x',
    },
    {
      value: 'opus',
      displayName: 'Opus',
      description: 'Opus 9.1 · For complex work',
      resolvedModel: 'claude-opus-9-1',
    },
    {
      value: 'sonnet-4',
      displayName: 'Sonnet 4',
      description: 'Newer version available · select Sonnet',
      resolvedModel: 'sonnet-4',
    },
    { value: 'bare' },
  ].map((entry) => mapClaudeModel(entry).name);
  expect(names).toEqual(['Default (recommended)', 'Opus 9.1 (latest)', 'Sonnet 4', 'bare']);
  // A list of effort levels does not count unless supportsEffort is set as well.
  expect(mapClaudeModel({ value: 'x', supportedEffortLevels: ['low'] })).toMatchObject({
    reasoning: false,
    fastSupported: false,
  });
  // Levels come out from low to high whatever their order in the list, and the unknown one is
  // dropped.
  expect(
    mapClaudeModel({
      value: 'x',
      supportsEffort: true,
      supportedEffortLevels: ['max', 'low', 'odd'],
    }).thinkingPresets?.map(({ id }) => id),
  ).toEqual(['low', 'max']);
});

test('answers find the request they belong to', async () => {
  const lines: unknown[] = [];
  // Stands for the running conversation, which is ended further down by setting this to false.
  let active = true;
  const interactions = new ClaudeInteractions(
    { isActive: () => active, write: async (_session, line) => void lines.push(JSON.parse(line)) },
    'Claude Code',
  );
  const questions = [{ prompt: 'A?' }, { prompt: 'B?' }];
  const asked = { type: 'question.asked', sessionId: 's', questions } as const;
  // The same questions arrive twice, first as a tool call and then as a control request. They must
  // end up as one card that keeps the first id, call, but is answered under the id the program
  // waits on, control.
  interactions.record('s', [{ ...asked, requestId: 'call', tool: { messageID: 'm', callID: 'c' } }]);
  const [again] = interactions.record('s', [
    {
      ...asked,
      requestId: 'control',
      metadata: { transport: 'control', input: { questions: [] }, controlRequestId: 'control' },
    },
  ]);
  expect(again).toMatchObject({ requestId: 'call' });
  // A request id is valid within its own session; from another one the reply is refused and
  // nothing is written.
  await expect(interactions.replyToQuestion('other', 'call', [])).rejects.toThrow('no longer waits');
  // Answers go by the order of the questions. Two choices for A? are joined to x, y, and B?, which
  // got none, is sent as an empty string.
  await interactions.replyToQuestion('s', 'call', [['x', 'y']]);
  expect(lines).toEqual([
    {
      type: 'control_response',
      response: {
        subtype: 'success',
        request_id: 'control',
        response: { behavior: 'allow', updatedInput: { questions: [], answers: { 'A?': 'x, y', 'B?': '' } } },
      },
    },
  ]);

  // The call id c was used by the question just answered, yet this is a new request and waits by
  // itself.
  interactions.record('s', [{ ...asked, requestId: 'late', tool: { messageID: 'm', callID: 'c' } }]);
  expect(interactions.questions()).toHaveLength(1);
  active = false;
  expect(interactions.questions(), 'nobody waits for it').toEqual([]);
  await expect(interactions.rejectQuestion('s', 'late')).rejects.toThrow('has ended');
  expect(interactions.hasPending('s')).toBe(false);
});

// The number is how many minutes the sign-in still lasts; without one no credentials file is
// written. Of the values tried, 60 minutes count as fresh and 10 do not, and not knowing is
// handled like being about to renew.
test.for<[string, boolean, Record<string, string>, number?]>([
  ['with a key', true, { ANTHROPIC_API_KEY: 'key' }],
  ['while the sign-in is fresh', true, { ANTHROPIC_API_KEY: '' }, 60],
  ['when it is about to be renewed', false, {}, 10],
  ['when nobody knows', false, {}],
])('%s, processes start side by side: %s', async ([, sideBySide, environment, minutes]) => {
  const root = mkdtempSync(join(tmpdir(), 'claude-gate-'));
  const claudeAiOauth = { expiresAt: Date.now() + (minutes ?? 0) * 60_000 };
  if (minutes) writeFileSync(join(root, '.credentials.json'), JSON.stringify({ claudeAiOauth }));
  const gate = new ClaudeSignInGate({ root, configFolder: root, environment: async () => environment, log });
  let running = 0;
  const start = () =>
    gate.runAuthSerialized(async () => {
      // The 50 ms leave time for a second start to enter. The count is returned as it was before
      // going down, so overlapping starts report 2, and starts that follow one another report 1
      // each.
      running += 1;
      await sleep(50);
      return running--;
    });
  expect(Math.max(...(await Promise.all([start(), start()])))).toBe(sideBySide ? 2 : 1);
  rmSync(root, { recursive: true });
});

test('one process at a time is in its start, until it has shown that it is signed in', async () => {
  const root = mkdtempSync(join(tmpdir(), 'claude-gate-'));
  // Two gates on the same root act as two copies of the app would. The order has to hold between
  // them as well, so it cannot rest on the memory of one gate.
  const gates = [0, 1].map(
    () => new ClaudeSignInGate({ root, configFolder: root, environment: async () => ({}), log }),
  );
  const order: string[] = [];
  const start = (gate: ClaudeSignInGate, session: string) =>
    gate.runAuthSerialized(async () => {
      // Announced before anything can confirm it, so that the later wait has something to wait
      // for.
      gate.expectConfirmation(session);
      order.push(`${session} starts`);
      setTimeout(() => {
        order.push(`${session} confirmed`);
        gate.confirm(session);
      }, 30);
      // Keeps the start from ending before its session is confirmed, and so holds back the next
      // one.
      await gate.waitForAuthConfirmation(session);
    });
  await Promise.all([start(gates[0]!, 'a'), start(gates[0]!, 'b'), start(gates[1]!, 'c')]);
  // Starts stand at even places and confirmations at odd ones, so each pair must carry the same
  // letter. Which session goes first is left open. If b started before a was confirmed, the even
  // places would read a, a and the odd ones b, b.
  expect(order.filter((_, index) => index % 2 === 0).map((entry) => `${entry[0]} confirmed`)).toEqual(
    order.filter((_, index) => index % 2 === 1),
  );

  // Readiness has to begin before anyone waits for it. Whoever is waiting gets the outcome, true;
  // whoever asks after it is settled gets false, as nothing is pending any more.
  gates[0]!.beginAuthenticationReadiness('a');
  const waiting = gates[0]!.waitForParentAuthentication('a');
  gates[0]!.settleAuthenticationReadiness('a', true);
  expect([await waiting, await gates[0]!.waitForParentAuthentication('a')]).toEqual([true, false]);
  // An assistant message proves the sign-in, unless it carries the authentication error. A bare
  // result proves neither and gives undefined.
  expect(
    [{ type: 'assistant' }, { type: 'assistant', error: 'authentication_failed' }, { type: 'result' }].map(
      claudeAuthenticationResult,
    ),
  ).toEqual([true, false, undefined]);
  rmSync(root, { recursive: true });
});

test('words that the program has count as read, also where the disk has no room for them', async () => {
  const root = mkdtempSync(join(tmpdir(), 'claude-steer-'));
  const storage = new StorageEngine({ root, log });
  const sent: string[] = [];
  // Pretends that a turn is open for input and collects the lines meant for it. These overrides
  // are instance fields, set after the parent constructor has run, so that constructor does not
  // see them yet.
  class AtWork extends ClaudeCodeDriver {
    protected override activeInputOpen = () => true;
    protected override writeActiveInput = async (_sessionId: string, line: string) => void sent.push(line);
  }
  const driver = new AtWork({ ...driverServices(), storage, environment: { HOME: root } });
  const sessionId = await driver.createSession(root, 'Import');
  // Comes after createSession, so that the session is made with a working disk and the writes
  // after it fail.
  vi.spyOn(storage, 'write').mockRejectedValue(new Error('ENOSPC: no space left on device, write'));
  // Must resolve although nothing can be stored: the line has reached the program, and reporting a
  // failure would invite sending the same words again.
  await driver.steerPrompt(root, { sessionId, text: 'Skip the old ones', attachments: [], settings: {} });
  expect(sent).toEqual([expect.stringContaining('Skip the old ones')]);
  rmSync(root, { recursive: true });
});

test.each([
  ['https://api.anthropic.com/v1', { ANTHROPIC_API_KEY: 'its own' }],
  ['https://gateway.test/v1', { ANTHROPIC_AUTH_TOKEN: 'its own' }],
])('%s gets its key as it takes one, and nobody else’s', (baseURL, access) => {
  const provider = { id: 'p', harnessId: 'claude-code', npm: '', name: '', models: [], enabled: true };
  // Both keys of the surrounding environment must disappear. If one stayed, the person's own key
  // would travel to somebody else's server.
  const own = { ANTHROPIC_API_KEY: 'mine', ANTHROPIC_AUTH_TOKEN: 'mine' };
  const given = withCustomProvider(own, { ...provider, baseURL, createdAt: 0, updatedAt: 0 }, 'its own');
  // The Anthropic address takes the key as ANTHROPIC_API_KEY, the gateway as ANTHROPIC_AUTH_TOKEN,
  // and the other variable is absent. The base address loses its /v1.
  expect(given).toEqual({
    ...access,
    ANTHROPIC_BASE_URL: baseURL.replace('/v1', ''),
    CLAUDE_CODE_PROVIDER_MANAGED_BY_HOST: '1',
  });
});
