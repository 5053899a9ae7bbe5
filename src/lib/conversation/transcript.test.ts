/*
 * Pins the exact Markdown that a conversation turns into, with and without the working trace, and
 * the sentence shown when a history sync fails. Messages are built from small helpers sharing one
 * `base`, since the ids play no part in the output. Whole strings are compared, so a changed blank
 * line fails a test.
 */
import { expect, test } from 'vitest';
import { buildTranscriptMarkdown, historyMirrorFailureMessage } from './transcript.ts';
import type { AgentMessage, AgentPart } from '../types/agent-message.ts';

const base = { id: 'p', messageID: 'm' };
/**
 * `phase` is spread in only when given, so an ordinary text has no such key.
 */
const text = (value: string, phase?: 'commentary'): AgentPart => ({
  ...base,
  type: 'text',
  text: value,
  ...(phase && { phase }),
});
const said = (role: AgentMessage['role'], ...parts: AgentPart[]) => ({ role, parts });

test('a conversation becomes one section per turn', () => {
  // The first message has no turn to join and is dropped. The compaction comes under the user role
  // but opens no turn, so `See the file.` still joins the answer `Done.`, while the commentary
  // stays out.
  const messages = [
    said('assistant', text('before anyone asked')),
    said('user', text('Add a test  ')),
    said('assistant', text('looking around', 'commentary')),
    said('assistant', text('Done.')),
    said('user', { ...base, type: 'compaction', auto: true }),
    said('assistant', text('See the file.')),
    said(
      'user',
      { ...base, type: 'user-presentation', presentation: { action: 'Answered agent question', body: 'Yes' } },
      text('raw'),
    ),
  ];
  // The presentation replaces the `raw` text beside it. The last turn has no answer, so its
  // section ends at the bare heading.
  expect(buildTranscriptMarkdown(messages)).toBe(
    [
      '### User:',
      'Add a test',
      '',
      '---',
      '',
      '### Agent:',
      '',
      'Done.',
      'See the file.',
      '',
      '### User:',
      'Answered agent question',
      '',
      'Yes',
      '',
      '---',
      '',
      '### Agent:',
      '',
    ].join('\n'),
  );
  expect(buildTranscriptMarkdown(messages.slice(0, 1))).toBe('');
});

test('the working trace shows reasoning, tool calls and sub-agents', () => {
  const markdown = buildTranscriptMarkdown(
    [
      said('user', text('Go')),
      said(
        'assistant',
        { ...base, type: 'reasoning', text: 'First\nthen' },
        { ...base, type: 'reasoning', text: '  ' },
        {
          ...base,
          type: 'tool',
          callID: 'c',
          tool: 'bash',
          state: { status: 'aborted', input: { command: 'ls' }, output: ' a \n', error: 'stopped' },
        },
        {
          ...base,
          type: 'tool',
          callID: 'd',
          tool: 'bash',
          state: { status: 'completed', input: {}, title: 'List', output: '```\nx\n```' },
        },
        {
          ...base,
          type: 'subagent',
          activity: { status: 'running', agent: 'scout', description: 'Look', output: 'found' },
        },
      ),
    ],
    { includeTrace: true },
  );
  // The blank reasoning leaves no trace. The first call has no title and shows its tool name; the
  // second has empty input, hence no JSON block, and its output is already fenced, so it is not
  // wrapped again.
  expect(markdown).toBe(`### User:
Go

---

### Agent:

<details>
<summary>Working trace</summary>

> **Reasoning**
>
> First
> then

**Tool call: bash** _(stopped)_

\`\`\`json
{
  "command": "ls"
}
\`\`\`

\`\`\`
a
\`\`\`

> Error: stopped

**Tool call: List** _(completed)_

\`\`\`
x
\`\`\`

**Sub-agent: scout** _(running)_
> Look

\`\`\`
found
\`\`\`

</details>
`);
});

// A payload is cut off only when words precede it: `: {` is found at 10 in the first case but at 0
// in the second, which stays whole. 300 characters become 239 plus the ellipsis, 240 in all.
test.each([
  ['Bad answer: {"a":1}', 'Bad answer'],
  [': {"a":1}', ': {"a":1}'],
  ['one\n  two', 'one two'],
  ['x'.repeat(300), `${'x'.repeat(239)}…`],
  ['', ''],
])('a failed sync names its cause: %j', (raw, detail) => {
  expect(historyMirrorFailureMessage(raw)).toBe(
    `The agent finished, but Reroruv could not sync the conversation history. ${detail} Retry the connection to load the latest messages.`,
  );
});
