/*
 * Checks which layers an assembler produces for different scopes, modes and harnesses, and which
 * of them reach the text that is sent. The tests compare the titles and content of the layers with
 * the joined prompt and the separate memory text. Most cases start from the same input and change
 * a few fields.
 */
import { expect, test } from 'vitest';
import { APP_CUA_DRIVER_BEHAVIOR_CLAUSE, DEFAULT_AGENT_BEHAVIOR_PROMPT } from '../../../lib/agent-behavior.ts';
import { layerDevHash, PromptAssembler } from './prompt-assembler.ts';
import type { PromptInput } from './prompt-assembler.ts';

const input: PromptInput = {
  projectId: 'p',
  threadId: 't',
  projectPath: '/home/maria/shop',
  driver: { id: 'codex', name: 'Codex CLI' },
};
const constants = { SPEC_IMPLEMENT_SYSTEM_PROMPT: 'IMPLEMENT', SPEC_BRAINSTORM_SYSTEM_PROMPT: 'BRAINSTORM' };
const assembler = new PromptAssembler();

test('a project thread is told where it works, how, what the app expects and what is remembered', async () => {
  const remembering = new PromptAssembler({
    formatCurrent: async (_project, _thread, modelKey) => `Remember ${modelKey}.`,
  });
  const { prompt, memory, layers } = await remembering.getAssembledPromptWithLayers({
    ...input,
    systemPromptConstants: constants,
    modelKey: 'codex/openai/x',
    extraContent: ' x ',
  });
  expect(layers.map(({ title, editable }) => [title, editable])).toEqual([
    ['Harness: Codex CLI', false],
    ['Agent behavior (Project thread)', true],
    ['Application: Reroruv (Implement mode)', false],
    ['Memory', false],
  ]);
  // The spaces around `x` survive: extra content is sent as given, while layers are trimmed. The
  // `s` flag lets `.*` run across line breaks.
  expect(prompt).toMatch(/The project is \/home\/maria\/shop\..*IMPLEMENT\n\n x $/s);
  expect(memory).toBe('Remember codex/openai/x.');
  expect(prompt).not.toContain('BRAINSTORM');
});

test('placeholders are listed and never sent', async () => {
  // Rules that read like a placeholder are held back just as the assembler's own memory
  // placeholder is, and blank extra content adds nothing.
  const { prompt, memory, layers } = await assembler.getAssembledPromptWithLayers({
    ...input,
    agentBehaviorPrompt: 'No rules are configured.',
    mode: 'chat',
    extraContent: ' ',
  });
  expect(layers.at(-1)).toMatchObject({
    title: 'Memory',
    content: 'No memory entries configured.',
    characters: 29,
    estimatedTokens: 8,
  });
  expect(prompt + memory).not.toMatch(/ configured\./);
});

test("the user's rules are bounded, fall back to the shipped ones, and suit the harness", async () => {
  // The workspace layer comes first in these scopes, so index 1 is the behaviour layer.
  const behavior = async (change: Partial<PromptInput>) =>
    (await assembler.getLayers({ ...input, ...change }))[1]?.content ?? '';
  expect(await behavior({ agentBehaviorPrompt: ' \n ' })).toBe(DEFAULT_AGENT_BEHAVIOR_PROMPT);
  expect(await behavior({ agentBehaviorPrompt: 'x'.repeat(40_000) })).toHaveLength(32_000);
  const native = { id: 'codex', name: 'Codex CLI', nativeComputerUse: true };
  expect(await behavior({ driver: native })).toBe(
    DEFAULT_AGENT_BEHAVIOR_PROMPT.replace(APP_CUA_DRIVER_BEHAVIOR_CLAUSE, ''),
  );
  // The clause about the app's computer use is dropped for a project thread only; an assistant
  // keeps it even on a harness that has its own.
  expect(await behavior({ driver: native, executionScope: 'assistant', workspaceScope: 'assistant' })).toBe(
    DEFAULT_AGENT_BEHAVIOR_PROMPT,
  );
});

test('a chat hears only of the app and its memory, and nobody selected is said so', async () => {
  expect(
    (
      await assembler.getLayers({ ...input, executionScope: 'inbox-chat', workspaceScope: 'omitted', mode: 'chat' })
    ).map(({ title }) => title),
  ).toEqual(['Application: Reroruv (Chat mode)', 'Memory']);
  // With neither a harness nor a path, the guard must still name a boundary: the open project.
  const [guard] = await assembler.getLayers({
    ...input,
    driver: null,
    projectPath: ' ',
    workspaceScope: 'abbreviated',
  });
  expect(guard).toMatchObject({ title: 'Harness: Agent Harness (scope guard)' });
  expect(guard?.content).toMatch(/No agent harness is selected.*Work only in the project the user has open\./);
  // Both texts shrink to `a b c` before they are hashed.
  expect(layerDevHash('a  b\n c ')).toBe(layerDevHash('a b c'));
});
