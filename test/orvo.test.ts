/*
 * Lets agents of the running app hand work to one another while a scripted model plays them all.
 * The steps given to `model.script` or `work.ask` are the turns of the agent that hands out the
 * work; `model.decide` sees the text of a request and supplies the steps of the other agent, or
 * undefined to leave the request to the script. Ids are made up by the app during the run, so
 * steps take functions that read them from the latest request when their turn comes. The tests
 * then check both what the page shows and what the model was sent.
 */
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import type { UnknownRecord } from '../src/lib/validation.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import type { ModelStep } from './support/model-server.ts';

declare const api: PageApi;

/**
 * Five minutes for a whole test; the long waits within have shorter limits of their own, 180 and
 * 90 seconds.
 */
const LONG = { timeout: 300_000 };
const SONNET = { harnessId: 'claude-code', providerId: 'anthropic', modelId: 'claude-sonnet-4-5' };

/** A tool that an agent finds in the gateway's catalog. */
const orchestrate = (work: AgentAtWork, tool: string, input: () => UnknownRecord = () => ({})): ModelStep =>
  work.call('tdl_util_use', () => ({
    utility_id: 'tdl:gateway',
    operation: 'call',
    input: { tool: `tdl_orchestrate_${tool}`, arguments: input() },
  }));

/** What the agent was told last under a name, in a tool's answer or in an instruction. */
const told = (work: AgentAtWork, name: string): string => {
  // Answers can be JSON within JSON, so quotes carry several backslashes. Line breaks are restored
  // first: were the backslashes dropped before, the `n` of each break would stick to the next
  // word. So `\\"threadId\\": \\"t-1\\"` becomes `"threadId": "t-1"`.
  const heard = work.model.lastRequest.text.replaceAll(/\\+n/g, '\n').replaceAll('\\', '');
  // The last match wins, so a newer id replaces an older one. Quotes are optional, and both
  // `"threadId": "t-1"` and `threadId: t-1` give `t-1`. A name that was not mentioned gives an
  // empty string, not an error.
  return [...heard.matchAll(new RegExp(`"?${name}"?: ?"?([\\w-]+)`, 'g'))].at(-1)?.[1] ?? '';
};

test('Orvo hires an assistant, hands it the work, answers its question and reports back', LONG, async () => {
  await using work = await AgentAtWork.start('Claude Code');
  const { page, model } = work;
  // Must match the name given to `tdl_create_assistant` below, or Kim's requests would use up the
  // script of Orvo.
  const isTeammate = (text: string) => text.includes('You are Kim');
  // Kim's steps in order: first the question, then the result. The conversation is expected to
  // show only what stands between the result tags.
  const teammate: ModelStep[] = [
    {
      tool: 'AskUserQuestion',
      input: {
        questions: [
          {
            question: 'Do capitals count?',
            header: 'Capitals',
            multiSelect: false,
            options: ['Yes', 'No'].map((label) => ({ label, description: label })),
          },
        ],
      },
    },
    { text: 'Counted. <assistant_result>Seven letters.</assistant_result>' },
  ];
  // The question may still reach the turn that handed out the work.
  const answers = [
    work.call('tdl_answer_teammate', () => ({
      threadId: told(work, 'threadId'),
      requestId: told(work, 'requestId'),
      answers: [['Yes']],
      note: 'Capitals count.',
    })),
  ];
  // Kim's requests are sorted out first, as they can contain the question too. An emptied list
  // yields undefined, so the question is answered just once.
  model.decide = ({ text }) => {
    if (isTeammate(text)) return teammate.shift();
    return text.includes('Do capitals count?') ? answers.shift() : undefined;
  };
  // The function runs in the page and can't see `SONNET`, hence the argument. The defaults are set
  // before the conversation is created, and the spread keeps the other ones.
  const orvo = await page.evaluate(async (seniorEngineer) => {
    const { agentDefaults } = await api.invoke('config:get');
    await api.invoke('config:update', { agentDefaults: { ...agentDefaults, seniorEngineer } });
    const thread = await api.invoke('assistant:createOrvoConversation');
    return thread;
  }, SONNET);
  expect(orvo).toMatchObject({ title: 'New Thread', pinned: true, settings: { permissionLevel: 'auto_review' } });
  let assistantId = '';
  model.script(
    orchestrate(work, 'targets'),
    work.call('tdl_create_assistant', { name: 'Kim', purpose: 'Counts letters', request: 'Count the letters' }),
    orchestrate(work, 'dispatch', () => {
      // Runs only when this step is due, after the assistant was created. The pattern is tied to
      // `"assistant"` because a plain `id` could belong to anything.
      assistantId = /"assistant":\{"id":"([^"]+)"/.exec(work.heard)?.[1] ?? '';
      return { projectId: 'assistant', assistantId, prompt: 'Count the letters of Reroruv', title: 'Letters' };
    }),
    { text: 'Kim has the work.' },
    { text: 'Settled.' },
  );
  await page.evaluate(
    ([id, settings]) => api.invoke('agent:sendPrompt', 'assistant', id, settings, 'Count the letters', []),
    [orvo.id, orvo.settings ?? {}] as const,
  );
  // Turns each message into its author's name and the first line of each text part, such as
  // `['Kim', 'Seven letters.']`; other parts fall away.
  const lines = () =>
    page.evaluate(async (id) => {
      const messages = await api.invoke('agent:loadMessages', 'assistant', id);
      return messages.map(({ author, parts }) => [
        author?.name,
        ...parts.flatMap((part) => (part.type === 'text' ? [part.text.split('\n')[0]] : [])),
      ]);
    }, orvo.id);
  // The result is the last thing to arrive, so the earlier messages can be read once after it.
  await expect.poll(lines, { timeout: 180_000 }).toContainEqual(['Kim', 'Seven letters.']);
  expect(await lines()).toEqual(
    expect.arrayContaining([
      ['Kim', expect.stringContaining("I'm Kim. I was built for this: Counts letters.")],
      ['Kim', 'Do capitals count?'],
      ['Kim', 'Capitals count.'],
    ]),
  );
  // The latest request of Kim is taken, as it has to hold the answer to the question as well.
  const asked = model.requests.findLast(({ text }) => isTeammate(text))?.text ?? '';
  expect(asked).toContain('hired by the orchestrator');
  expect(asked).toContain('Yes');
  expect(await page.evaluate((id) => api.invoke('assistant:get', id), assistantId)).toMatchObject({ name: 'Kim' });
});

test('a thread sets another to work, hands it a secret by its name and hears of the outcome', LONG, async () => {
  await using work = await AgentAtWork.start('Claude Code');
  const { page, model, conversation } = work;
  const secret = 'sesame-4711-open';
  // Both agents use this step: the first gets the value from the form, the other gets it from the
  // first.
  const askForKey = work.call('tdl_ask_secret', {
    secrets: [{ title: 'Deploy key', environment_variable: 'DEPLOY_KEY' }],
  });
  const heard: string[] = [];
  const other: ModelStep[] = [askForKey, { text: 'Deployed.' }];
  model.decide = ({ text, tools }) => {
    // The first thread is known by the mention in its opening message. Requests without tools are
    // passed over too, so they neither count as heard nor use up a step of the other thread.
    if (text.includes('@tdl-hey') || !tools.length) return undefined;
    heard.push(text);
    return other.shift();
  };
  const projectId = await page.evaluate(async () => (await api.invoke('project:list'))[0]?.id ?? '');
  // The first dispatch asks for full access and has to be refused, as checked below; the second
  // leaves the level out and goes through.
  await work.ask(
    '@tdl-hey Have it deployed',
    askForKey,
    orchestrate(work, 'dispatch', () => ({ projectId, prompt: 'Deploy the ledger', permissionLevel: 'full_access' })),
    orchestrate(work, 'dispatch', () => ({ projectId, prompt: 'Deploy the ledger', title: 'Deployment' })),
    { text: 'It is on its way.' },
  );
  await conversation.getByLabel('DEPLOY_KEY').fill(secret);
  await conversation.getByRole('button', { name: 'Save secret' }).click();
  await work.answered('It is on its way.');
  expect(work.heard).toContain('an agent gives no thread a higher permission level than its own');
  const threadId = told(work, 'threadId');
  // The other thread must have reached the model, or there would be no question to answer yet.
  await expect.poll(() => heard.length).toBeGreaterThan(0);

  // Stands after the step that ends the turn, so it answers a further request: the one that brings
  // the news of the finished work.
  const outcome = { text: 'The ledger is deployed.' };
  // The status is asked first so that the ids are among what the agent was told when the answer is
  // put together.
  await work.ask(
    'Give it the key that I gave you',
    orchestrate(work, 'status', () => ({ threadId })),
    orchestrate(work, 'answer', () => ({
      kind: 'secret',
      projectId,
      threadId,
      requestId: told(work, 'requestId'),
      secrets: [{ secretId: told(work, 'secretId'), environmentVariable: 'DEPLOY_KEY' }],
    })),
    { text: 'It has the key.' },
    outcome,
  );
  await conversation.getByText(outcome.text).waitFor({ timeout: 90_000 });
  expect(work.heard).toContain('The work you dispatched as "Deployment" on this computer has finished successfully.');
  expect(heard.at(-1)).toContain('DEPLOY_KEY');
  // Covers the requests of both threads: the agents may see the name and the id of the secret, but
  // not its value.
  expect(model.requests.filter(({ text }) => text.includes(secret))).toEqual([]);
  await work.app.screenshot('work-handed-on');
});
