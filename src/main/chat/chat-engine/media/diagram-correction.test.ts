/*
 * Runs whole turns through a test engine to check when an agent is asked to redraw its diagrams.
 * The scripted driver answers with diagrams that do or don't parse, and the number of prompts it
 * received shows whether a correction was requested. The real parser is used, only with a longer
 * deadline.
 */
import { expect, test, vi } from 'vitest';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

// The parser alone takes seconds to load on a busy machine, where the app would leave the diagrams unread.
vi.mock(import('./diagram-validation.ts'), async (load) => {
  // Everything in the module stays real except the default parse, which gets 30 seconds in place
  // of 5.
  const real = await load();
  const parse = (sources: readonly string[]) => real.parseSources(sources, undefined, 30_000);
  return { ...real, validateMermaidOutput: (markdown: string) => real.validateMermaidOutput(markdown, parse) };
});

/**
 * Parentheses in a label without quotes break the Mermaid syntax; the same label in double quotes
 * parses.
 */
const drawn = (label: string) => `Here:\n\n\`\`\`mermaid\nflowchart LR\n  A[${label}] --> B\n\`\`\``;

test.for([
  { name: 'the second try is good', second: drawn('"Sender (v2)"'), notice: false },
  { name: 'the second try is no better', second: drawn('Sender (v3)'), notice: true },
])('an agent is asked once for diagrams that can be drawn: $name', async ({ second, notice }) => {
  const driver = new ScriptedDriver();
  // The third answer must never be used. It is there so that a wrong second correction would show
  // up as a third prompt.
  driver.play(answer(drawn('Sender (v2)')), answer(second), answer('Too much.'));
  await using running = await testEngine([driver]);
  const { engine, createThread } = running;
  await createThread('thread');
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Draw it');
  await vi.waitFor(async () => {
    expect(driver.prompts).toHaveLength(2);
    expect((await engine.threadManager.getThread(TEST_PROJECT, 'thread'))?.status).toBe('completed');
  }, 40_000);
  expect(driver.prompts[1]?.text).toContain('Diagram 1: Error at line 2');
  const messages = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread');
  const texts = messages
    .filter(({ role }) => role === 'assistant')
    .flatMap(({ parts }) => parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])));
  // The first answer stays in the thread beside its correction. The notice for the user follows
  // only when the second answer fails too.
  expect(texts).toEqual([
    drawn('Sender (v2)'),
    second,
    ...(notice ? [expect.stringContaining('invalid Mermaid twice')] : []),
  ]);
});

test('an agent that draws many diagrams is not asked for them again', async () => {
  const driver = new ScriptedDriver();
  // One more than the 12 diagrams that are checked. Such an answer does report a failure, yet it
  // must not lead to a second prompt.
  driver.play(answer(Array.from({ length: 13 }, () => drawn('Sender')).join('\n\n')));
  await using running = await testEngine([driver]);
  const { engine, createThread } = running;
  await createThread('thread');
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Draw it');
  await vi.waitFor(() => expect(engine.threadManager.findThread('thread')?.status).toBe('completed'));
  expect(driver.prompts).toHaveLength(1);
});
