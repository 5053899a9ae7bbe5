import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { acpProviderCatalog } from './acp-catalog.ts';
import {
  acpPermissionCategory,
  AcpPermissionRegistry,
  acpPermissionRequest,
  acpReplyOptionId,
} from './acp-permission-registry.ts';
import { acpPromptBlocks, acpToolContentText, acpTurnOutcomeError, textOfChunk } from './acp-prompts.ts';
import { acpCapabilities } from './acp-protocol.ts';

const png = { mime: 'image/png', url: 'data:image/png;base64,QUI=', filename: 'shot.png' };
const all = { image: true, audio: true, embeddedContext: true };

test('an agent gets pictures only when it takes them', async () => {
  // A capability counts only when it is exactly `true`, so the string 'true' and the number 1 both
  // read as false.
  const none = acpCapabilities({ loadSession: 'true', promptCapabilities: { image: 1 } }).promptCapabilities;
  expect(none).toEqual({ image: false, audio: false, embeddedContext: false });
  expect(await acpPromptBlocks('Look', [], all)).toEqual([{ type: 'text', text: 'Look' }]);
  expect(await acpPromptBlocks('Look', [png], none)).toEqual([
    { type: 'text', text: `Look\n\nAttached:\nshot.png: ${png.url}` },
  ]);
  // The test's own source serves as a file that surely exists; its content need not be a real
  // picture.
  const staged = { ...png, url: import.meta.filename };
  // Staging changes only the name in the text. The picture's bytes still come from the original
  // data URL, hence 'QUI=' and not the content of the staged file.
  expect(await acpPromptBlocks('Look', [png], all, async () => staged)).toEqual([
    { type: 'text', text: `Look\n\nAttached:\nshot.png: ${import.meta.filename}` },
    { type: 'image', data: 'QUI=', mimeType: 'image/png' },
  ]);
  const [, picture] = await acpPromptBlocks('Look', [staged], all);
  expect(picture).toEqual({
    type: 'image',
    data: readFileSync(import.meta.filename, 'base64'),
    mimeType: 'image/png',
  });
  // The agent takes images, yet an SVG is not sent as one: the single block is the text that names
  // it.
  expect(await acpPromptBlocks('Look', [{ ...staged, mime: 'image/svg+xml' }], all)).toHaveLength(1);
  // No media bytes are read for text/plain, so this rejection comes from naming the file in the
  // text. One unreadable attachment fails the whole prompt.
  await expect(acpPromptBlocks('Look', [{ mime: 'text/plain', url: '/gone.txt' }], all)).rejects.toThrow(
    'Attachment is not a readable file: gone.txt',
  );
});

test('what an agent shows becomes text, whatever it sends', () => {
  expect(
    [
      { type: 'text', text: 'a' },
      { type: 'resource', resource: { text: 'b' } },
      { type: 'resource_link', uri: 'c' },
      { type: 'image' },
      7,
    ].map(textOfChunk),
  ).toEqual(['a', 'b', 'c', '', '']);
  // Entries that yield nothing are dropped before joining, so `null` and the unknown type leave no
  // blank lines. A diff without a path gives its new text alone.
  expect(
    acpToolContentText([
      { type: 'content', content: { text: 'out' } },
      { type: 'diff', path: 'a.ts', newText: 'x' },
      { type: 'diff', newText: 'y' },
      { type: 'terminal', terminalId: 't1' },
      null,
      { type: 'odd' },
    ]),
  ).toBe('out\na.ts\nx\ny\nterminal t1');
  expect(acpToolContentText('x')).toBe('');
});

// Unknown or non-string stop reasons count as a normal end. `byApp` matters for 'cancelled' alone:
// a refusal stays an error even when the app had cancelled.
test.each([
  ['end_turn', false, undefined],
  ['cancelled', true, undefined],
  ['something new', false, undefined],
  [7, false, undefined],
  ['cancelled', false, { message: 'The agent cancelled the turn before it finished', transient: true }],
  ['refusal', true, { message: 'The agent refused to continue this request', transient: false }],
  ['max_tokens', false, { message: 'The agent reached its token limit before finishing', transient: false }],
])('a turn that stopped with %s', (stopReason, byApp, outcome) => {
  expect(acpTurnOutcomeError({ stopReason }, byApp)).toEqual(outcome);
});

describe('a permission', () => {
  // The title is tested for web tools before the kind is looked up, but only at its start, so
  // 'echo web search' stays bash. Without a known kind the title's first word in lower case is
  // used, and '"quoted"' has none because it begins with a quote mark. 'toString' guards against
  // finding inherited object properties in the category table.
  test.each([
    ['execute', 'rm -rf x', 'bash'],
    ['execute', 'Web search: cats', 'network'],
    ['execute', 'echo web search', 'bash'],
    ['delete', undefined, 'delete'],
    ['think', 'Plan: next', 'plan'],
    ['other', undefined, 'tool'],
    [undefined, '"quoted"', 'tool'],
    ['toString', 'x', 'x'],
  ])('of kind %s titled %s is %s', (kind, title, category) => {
    expect(acpPermissionCategory(kind, title)).toBe(category);
  });

  test('is answered with what the agent offers, and a no never allows', () => {
    const options = (...kinds: string[]) =>
      kinds.map((kind) => ({ optionId: `id-${kind}`, kind: kind as 'allow_once', name: kind }));
    // Preference follows the reply, not the agent's order: `allow_once` wins although it is listed
    // second.
    expect(acpReplyOptionId(options('allow_always', 'allow_once'), 'once')).toBe('id-allow_once');
    expect(acpReplyOptionId(options('allow_always'), 'once')).toBe('id-allow_always');
    // With no rejecting option on offer, the reply is the literal 'reject_once', never the first
    // option, which would allow here.
    expect(acpReplyOptionId(options('allow_always'), 'reject')).toBe('reject_once');
    // An approval without an allowing option falls back to the first one offered, even if that
    // rejects.
    expect(acpReplyOptionId(options('reject_always'), 'once')).toBe('id-reject_always');
    expect(acpReplyOptionId([], 'once')).toBe('allow_once');
  });

  test('names what it is about, wherever the agent tells it', () => {
    // `filepath` yields no pattern of its own, so the path is taken from `locations`. Absent title
    // and options leave no keys in the metadata.
    const request = acpPermissionRequest(
      { toolCall: { kind: 'edit', rawInput: { filepath: 'x' }, locations: [{ path: '/p/x' }] } },
      'r',
      's',
      [],
    );
    expect(request).toEqual({
      id: 'r',
      sessionId: 's',
      permission: 'write',
      patterns: ['/p/x'],
      metadata: { input: { filepath: 'x' }, kind: 'edit' },
    });
    // Kind 'other' is not in the table, so the title's first word gives `apply_patch`. That makes
    // the patch text get parsed, and its deletion raises the category to 'delete'.
    const patch = {
      title: 'apply_patch: {"input":…',
      kind: 'other',
      rawInput: { input: '*** Begin Patch\n*** Delete File: /p/y\n*** End Patch' },
    };
    expect(acpPermissionRequest({ toolCall: patch }, 'r', 's', [])).toMatchObject({
      permission: 'delete',
      patterns: ['/p/y'],
    });
    const content = [{ type: 'diff', path: '/p/x', oldText: 'a', newText: 'b' }];
    expect(acpPermissionRequest({ toolCall: { kind: 'edit', content } }, 'r', 's', [])).toMatchObject({
      metadata: { input: { edits: [{ oldText: 'a', newText: 'b' }] } },
    });
    // Several commands become one, joined by line breaks, so the pattern covers them all together.
    const commands = { kind: 'execute', rawInput: { commands: ['ls', 'rm -r x'] } };
    expect(acpPermissionRequest({ toolCall: commands }, 'r', 's', [])).toMatchObject({
      patterns: ['ls\nrm -r x'],
      metadata: { input: { command: 'ls\nrm -r x' } },
    });
  });

  test('asked twice for one call is answered twice; agents that count alike stay apart', async () => {
    const registry = new AcpPermissionRegistry('Mine');
    // Of the three options only 'yes' has both an id and a known kind; the other two are dropped.
    const params = {
      sessionId: 'ses/1',
      toolCall: { toolCallId: 'call 1' },
      options: [{ optionId: 'yes', kind: 'allow_once' }, { optionId: 'odd' }, 3],
    };
    // Session 'a' reuses its pending id for the same call, while 'b' finds that id taken by
    // another session and gets the suffix 2.
    const [first, again, other] = [registry.open(params, 'a'), registry.open(params, 'a'), registry.open(params, 'b')];
    expect([first, again, other].map(({ requestId }) => requestId)).toEqual([
      'acp-ses-1-call-1',
      'acp-ses-1-call-1',
      'acp-ses-1-call-1-2',
    ]);
    registry.reply(first.requestId, 'once');
    expect(await Promise.all([first.decision, again.decision])).toEqual(
      Array(2).fill({ outcome: { outcome: 'selected', optionId: 'yes' } }),
    );
    // The first reply removed the entry, so a second one finds nothing to settle.
    expect(() => registry.reply(first.requestId, 'once')).toThrow('Mine no longer waits');
    expect([registry.cancelAll('a'), registry.cancelAll()]).toEqual([[], [other.requestId]]);
    expect(await other.decision).toEqual({ outcome: { outcome: 'cancelled' } });
    // Without a call id the registry's running count stands in. Three requests were opened before,
    // so these get 4 and 5 and do not merge.
    expect(['x', 'x'].map((sessionId) => registry.open({ sessionId }, 'a').requestId)).toEqual(['acp-x-4', 'acp-x-5']);
  });
});

test('the models of an agent, wherever it lists them', () => {
  const models = (result: object) =>
    acpProviderCatalog({ sessionId: 's', ...result }, 'Mine', 'acp-mine')[0]?.models.map(({ id, name }) => [id, name]);
  expect(
    models({ models: { availableModels: [{ modelId: 'a', name: 'A' }, { name: 'no id' }, { modelId: 'b' }] } }),
  ).toEqual([
    ['a', 'A'],
    ['b', 'b'],
  ]);
  // Choices may sit directly in the list or inside a group; both levels end up in one flat list.
  const option = {
    category: 'model',
    options: [
      { value: 'x', name: 'X' },
      { group: 'g', options: [{ value: 'y' }] },
    ],
  };
  expect(models({ configOptions: [{ category: 'mode', options: [{ value: 'plan' }] }, option] })).toEqual([
    ['x', 'X'],
    ['y', 'y'],
  ]);
  // An unreadable list still leaves one entry to choose.
  expect(models({ models: { availableModels: 'x' } })).toEqual([['default', 'Agent default']]);
});
