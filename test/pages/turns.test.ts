import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PageApi } from '../../src/lib/ipc/page-api.ts';
import { untoldRefusal } from '../../src/lib/vantles/service-refusals.ts';
import type { ThreadStatus } from '../../src/lib/workspace/thread-status.ts';
import { PageHost } from './open-pages.ts';
import { callsOf, message, open, soon } from './steps.ts';

declare const api: PageApi;

let host: PageHost;
beforeAll(async () => {
  host = await PageHost.start();
});
afterAll(() => host[Symbol.asyncDispose]());

const sent = (page: Page) =>
  page.evaluate(() => standIn.calls.filter((call) => call.channel === 'agent:sendPrompt').map((call) => call.args[3]));

test('what a first turn says before anybody knows its session is shown as soon as somebody does', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.keyboard.press('Control+n');
  await message(page).fill('Clean up');
  await page.evaluate(() => {
    standIn.failing.set('thread:get', 'Not stored yet');
  });
  await page.keyboard.press('Enter');
  await expect.poll(() => sent(page)).toEqual(['Clean up']);
  await page.getByRole('main').getByRole('button', { name: 'Stop' }).waitFor();
  await page.evaluate(() => {
    const sessionId = 'nobody-knows';
    standIn.emit('agent:event', {
      type: 'message.part.updated',
      sessionId,
      part: { type: 'text', id: 'words', messageID: 'first', text: 'The old' },
    });
    standIn.emit('agent:event', {
      type: 'message.part.delta',
      sessionId,
      messageId: 'first',
      partId: 'words',
      field: 'text',
      delta: ' reports are in the way.',
    });
    const thread = standIn.world.threads.find((each) => each.title === 'New Thread');
    if (thread) standIn.changeThread(thread.id, { sessionId, status: 'awaiting_approval' });
  });
  await page.getByText('The old reports are in the way.').waitFor();
});

test('a page that comes late also shows what was said before a steer', async () => {
  const page = await host.open({ scenario: 'busy' });
  await page.evaluate(() => {
    const says = (messageID: string, text: string) => [{ type: 'text', id: `${messageID}-text`, messageID, text }];
    const streams = ([, , query]: unknown[]) =>
      query && Object.hasOwn(query, 'completedTurns')
        ? {
            kind: 'completedTurns',
            turns: [{ startTs: 1, endTs: 2, parts: says('before', 'I begin with the tests.') }],
          }
        : { kind: 'window', turnStartTs: 2, todoParts: [], parts: says('after', 'Then the docs first.') };
    Object.assign(api, {
      invoke: async (...[channel, ...args]: Parameters<typeof standIn.invoke>) =>
        channel === 'thread:loadStreamParts' ? streams(args) : standIn.invoke(channel, ...args),
    });
  });
  await open(page, 'Stop sending accepted');
  await page.getByText('Then the docs first.').waitFor();
  await page.getByText('I begin with the tests.').waitFor();
});

test('words that wait for the current step can be taken back', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Stop sending accepted');
  await message(page).fill('Use port 4000');
  await page.keyboard.press('Enter');
  const said = page.locator('.ask', { hasText: 'Use port 4000' });
  await said.waitFor();
  await message(page).fill('And tell me');
  await said.getByRole('button', { name: 'Take it back' }).click();
  await soon(() => message(page).inputValue()).toBe('Use port 4000\n\nAnd tell me');
  await soon(() => said.count()).toBe(0);
});

test('what an agent has not read says so, and can be sent after all', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Stop sending accepted');
  await message(page).fill('Use port 4000');
  await page.keyboard.press('Enter');
  const said = page.locator('.ask', { hasText: 'Use port 4000' });
  const wait = 'The agent reads this after its current step.';
  await said.getByText(wait).waitFor();
  await page.locator('body > .spoken', { hasText: wait }).waitFor({ state: 'attached' });
  // Its card is answered or refused, and the agent goes on in a moment.
  for (const [status, heard] of [
    ['awaiting_approval', 'The agent asks you something.'],
    ['interrupted', 'The turn was stopped'],
  ] as const) {
    await page.evaluate((next) => {
      standIn.changeThread('retries', { status: next, statusAt: Date.now() });
    }, status);
    await page.getByRole('main').getByText(heard).waitFor({ state: 'attached' });
    expect(await said.textContent()).toContain(wait);
  }
  await page.evaluate(() => {
    standIn.world.messages['retries']!.at(-1)!.unread = 'stopped';
    standIn.emit(
      'thread:messagesChanged',
      standIn.world.threads.find(({ id }) => id === 'retries')!.projectId,
      'retries',
    );
  });
  await said.getByText('Not read: stopped before').waitFor();
  await said.getByRole('button', { name: 'Send it now' }).click();
  await soon(() => callsOf(page, 'agent:sendUnread')).toHaveLength(1);
});

test('who hears the window is told once that the agent asks, is at work, was stopped or has finished', async () => {
  const page = await host.open({ scenario: 'busy' });
  // In every thread the keyboard is in a field of the same name.
  for (const [title, heard] of [
    ['Stop sending accepted', /^Stop sending accepted.*: The agent is at work\.$/],
    ['Upgrade Fastify', /^Upgrade Fastify[^:]*$/],
  ] as const) {
    await open(page, title);
    await page.locator('body > .spoken p', { hasText: heard }).waitFor({ state: 'attached' });
  }
  const spoken = page.getByRole('main').locator('.spoken');
  await message(page).waitFor();
  const becomes = (status: ThreadStatus) =>
    page.evaluate((next) => void standIn.changeThread('fastify', { status: next, statusAt: Date.now() }), status);
  await spoken.waitFor({ state: 'attached' });
  expect(await spoken.textContent()).toBe('');
  for (const [status, words] of [
    ['awaiting_approval', 'The agent asks you something.'],
    ['executing', 'The agent is at work.'],
    ['interrupted', 'The turn was stopped with 1 changed file.'],
    ['completed', 'The agent has finished with 1 changed file. Done. Nothing else used the old name.'],
  ] as const) {
    await becomes(status);
    await soon(() => spoken.textContent()).toBe(words);
  }
  // The end of a turn before one that is deleted is no news.
  await page.getByRole('button', { name: 'More for this message' }).last().click();
  await page.getByRole('menuitem', { name: 'Delete from here on' }).click();
  await page
    .getByRole('alertdialog')
    .getByText(/^“.+” and everything after it go for good\./)
    .waitFor();
  // A question hides the page from those who hear it, but not what happens meanwhile.
  expect(await spoken.getAttribute('aria-hidden')).toBeNull();
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await soon(() => page.getByRole('main').locator('.ask').count()).toBe(2);
  await page.waitForTimeout(500);
  expect(await spoken.textContent()).toBe('');
  // Nor is it that of a turn that is only about to begin.
  await becomes('completed');
  await soon(() => spoken.textContent()).toMatch(/^The agent has finished/);
  await page.evaluate(() => {
    Object.assign(api, {
      invoke: (...asked: Parameters<typeof standIn.invoke>) =>
        asked[0] === 'agent:sendPrompt' ? new Promise(() => {}) : standIn.invoke(...asked),
    });
  });
  await message(page).fill('And the plug-ins');
  await page.keyboard.press('Enter');
  await soon(() => page.getByRole('main').locator('.ask').count()).toBe(3);
  await page.waitForTimeout(500);
  expect(await spoken.textContent()).toBe('');
});

test('who hears the window and has answered one of several cards is told that another one waits', async () => {
  const page = await host.open({ scenario: 'busy' });
  const { sessionId, requestId: first } = await page.evaluate(() => {
    const cards = standIn.world.questions.table!;
    cards.push({ ...cards[0]!, requestId: 'next' });
    return cards[0]!;
  });
  const settle = (requestId: string) =>
    page.evaluate((event) => standIn.emit('agent:event', event), {
      type: 'question.resolved',
      sessionId,
      requestId,
      resolution: 'answered',
    } as const);
  await settle('one before');
  await open(page, 'Make the invoice');
  await soon(() => page.getByRole('main').getByRole('region', { name: 'Question' }).count()).toBe(2);
  const next = page.locator('body > .spoken', { hasText: 'The agent asks you something else.' });
  expect(await next.count()).toBe(0);
  await page.evaluate(() => standIn.world.questions.table!.shift());
  await settle(first);
  await next.waitFor({ state: 'attached' });
});

test('a message for the next turn leaves the composer free, and comes back when the running turn breaks off', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Stop sending accepted');
  await message(page).fill('Then write the changelog');
  await page.getByRole('button', { name: 'Send next' }).click();
  const waiting = page.getByRole('status').filter({ hasText: 'Sent when this turn has ended' });
  await waiting.getByText('Then write the changelog').waitFor();
  const heard = page.locator('body > .spoken', { hasText: 'Your message waits for the end of this turn.' });
  await heard.waitFor({ state: 'attached' });
  await soon(() => message(page).inputValue()).toBe('');
  await message(page).fill('In French');
  await page.getByRole('main').getByRole('button', { name: 'Stop' }).click();
  await soon(() => message(page).inputValue()).toBe('Then write the changelog\n\nIn French');
  await waiting.waitFor({ state: 'detached' });
  expect(await sent(page)).toEqual([]);
});

test('the order to summarise a conversation reaches the app, whose agents know it by other names', async () => {
  const page = await host.open({ scenario: 'busy' });
  await using _ = await page.addInitScript(() => {
    for (const harness of standIn.world.harnesses) harness.supportsManualCompaction = true;
  });
  await page.reload();
  await page.evaluate(() => standIn.changeThread('fastify', { sessionId: 'there' }));
  await open(page, 'Upgrade Fastify');
  await message(page).fill('/compact');
  await page.keyboard.press('Enter');
  await soon(() => callsOf(page, 'agent:compactSession')).toEqual([['ledger-api', 'fastify']]);
  expect([await message(page).inputValue(), await sent(page)]).toEqual(['', []]);
});

test('a message that follows one still on its way is sent after it, and comes back behind it when that is refused', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => {
    Object.assign(api, {
      invoke: async (...asked: Parameters<typeof standIn.invoke>) => {
        if (asked[0] === 'agent:sendPrompt')
          await new Promise((resolve) => {
            addEventListener('agent-is-ready', resolve, { once: true });
          });
        return standIn.invoke(...asked);
      },
    });
  });
  const sendTwo = async (refusal: string) => {
    for (const text of ['Check the plug-ins', 'And the types']) {
      await message(page).fill(text);
      await page.keyboard.press('Enter');
      await soon(() => message(page).inputValue()).toBe('');
    }
    await page.getByRole('region', { name: 'Conversation' }).getByText('And the types').waitFor();
    await page.evaluate((reason) => {
      standIn.failing.set('agent:sendPrompt', reason);
      dispatchEvent(new Event('agent-is-ready'));
    }, refusal);
  };
  await sendTwo('Claude Code is not signed in.');
  await soon(() => message(page).inputValue()).toBe('Check the plug-ins\n\nAnd the types');
  await sendTwo('');
  await soon(() => callsOf(page, 'agent:steerPrompt')).toEqual([expect.arrayContaining(['And the types'])]);
  expect((await sent(page)).at(-1)).toBe('Check the plug-ins');
});

test('whether a turn on a machine out of reach is over is asked until that machine is heard, which is then told to stop', async () => {
  const page = await host.open({ scenario: 'busy' });
  const title = await page.evaluate(
    (reason) => {
      standIn.failing.set('agent:abort', reason);
      const thread = standIn.world.threads.find(({ status }) => status === 'executing')!;
      standIn.changeThread(thread.id, { sessionId: 'there' });
      return thread.title;
    },
    untoldRefusal('Attic', 'It is out of reach.'),
  );
  const hear = (note?: string) =>
    page.evaluate((more) => {
      const status = { state: 'working', startedAt: 1, ...more } as const;
      standIn.emit('agent:event', { type: 'session.status', sessionId: 'there', status });
    }, note && { note });
  await open(page, title);
  await page.getByRole('main').getByRole('button', { name: 'Stop' }).click();
  const question = page.getByRole('alertdialog', { name: 'End the turn all the same?' });
  await question.waitFor();
  await hear('Attic is out of reach.');
  expect(await callsOf(page, 'agent:abort')).toHaveLength(1);
  await page.evaluate(() => standIn.failing.clear());
  await hear();
  await question.waitFor({ state: 'detached' });
  await soon(async () => (await callsOf(page, 'agent:abort')).map((args) => args[3])).toEqual([false, false]);
});

test('the answer of a side chat is news in its own thread, and opens the panel', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() =>
    standIn.emit(
      'notification:show',
      {
        id: 'news',
        kind: 'chat-completed',
        title: 'Chat response available',
        body: 'It is here.',
        projectId: 'ledger-api',
        threadId: 'fastify',
        source: 'temporary-chat',
        projectName: 'ledger-api',
        temporaryChatId: 'side',
      },
      true,
    ),
  );
  const news = page.getByText(/^Chat response available in “Upgrade Fastify.*”: It is here/);
  await news.waitFor();
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  await page.getByRole('tab', { name: 'Ask', selected: true }).waitFor();
  await soon(() => news.count()).toBe(0);
});

test('a long text that is pasted goes along as a file, and back among the words when it is wanted there', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  const paste = (lines: number) =>
    message(page).evaluate((field, count) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', 'at total (src/total.ts)\n'.repeat(count));
      field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
    }, lines);
  await paste(10_000);
  await page.locator('.file', { hasText: 'Pasted text, 10,000 lines' }).waitFor();
  // No message may be as long as this.
  expect(await page.getByRole('button', { name: 'As text' }).isDisabled()).toBe(true);
  await page.getByRole('button', { name: /^Remove Pasted text/ }).click();
  await paste(200);
  await page.locator('.file', { hasText: 'Pasted text, 200 lines' }).waitFor();
  // To those who hear the window, the message is as empty as before.
  await page.locator('body > .spoken', { hasText: 'Attached: Pasted text, 200' }).waitFor({ state: 'attached' });
  await soon(() => message(page).inputValue()).toBe('');
  await page.getByRole('button', { name: 'As text' }).click();
  await soon(async () => (await message(page).inputValue()).split('\n')).toHaveLength(201);
  await soon(() => page.locator('.file').count()).toBe(0);
});

test('cells copied in an office program are pasted as words, not as the picture of them', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  const isLeftToBrowser = await message(page).evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'Paul\t12,50');
    clipboardData.setData('text/html', '<table><tr><td>Paul<td>12,50</table>');
    clipboardData.items.add(new File(['picture'], 'image.png', { type: 'image/png' }));
    return field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
  });
  expect(isLeftToBrowser).toBe(true);
});

test('a picture dragged out of a web page is attached, not the link around it', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await message(page).evaluate((field) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/html', '<a href="https://shop.test/sale"><img src="https://shop.test/chart.png"></a>');
    field.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));
  });
  await page.getByRole('button', { name: 'Remove chart.png' }).waitFor();
});

test('a diagram in an answer is drawn once it is complete, in the colours of the theme, and one that cannot be read stays text', async () => {
  const page = await host.open({ scenario: 'busy', theme: 'light' });
  await open(page, 'Stop sending accepted');
  const write = (text: string) =>
    page.evaluate((written) => {
      standIn.emit('agent:event', {
        type: 'message.part.updated',
        sessionId: 'session-retries',
        part: { type: 'text', id: 'drawn', messageID: 'drawn', text: written },
      });
    }, text);
  const source = 'flowchart LR\n  A["Sender (v2)"] --> B["Customer"]';
  await write(`\`\`\`mermaid\n${source}`);
  await page.locator('.code pre', { hasText: 'Sender (v2)' }).waitFor();
  await write(`\`\`\`mermaid\n${source}\n\`\`\`\n\n\`\`\`mermaid\nflowchart LR\n  A[Broken (v2)] -->\n\`\`\``);
  const picture = page.getByRole('img', { name: 'flowchart LR' });
  await soon(() => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth > 0)).toBe(true);
  await page.getByRole('button', { name: 'Enlarge' }).click();
  await page.getByRole('dialog', { name: 'Diagram' }).click();
  const light = await picture.getAttribute('src');
  await page.evaluate(() => {
    document.documentElement.classList.add('dark');
  });
  await soon(() => picture.getAttribute('src')).not.toBe(light);
  await soon(() => page.locator('.code pre', { hasText: 'Broken (v2)' }).count()).toBe(1);
});

test('why a turn failed stands once, beside the ways out', async () => {
  const page = await host.open({ scenario: 'busy' });
  const reason = 'The usage limit of this account is reached.';
  await page.evaluate((error) => {
    const last = standIn.world.messages['fastify']?.findLast(({ role }) => role === 'assistant');
    if (last) last.error = error;
    standIn.changeThread('fastify', { status: 'failed', lastError: error });
  }, reason);
  await open(page, 'Upgrade Fastify');
  const line = page.getByRole('main').getByRole('status').filter({ hasText: reason });
  await line.getByRole('button', { name: 'Try again' }).waitFor();
  expect(await page.getByRole('main').getByText(reason).count()).toBe(1);
  await page.evaluate(() => void standIn.changeThread('fastify', { statusAt: Date.now() }));
  await soon(() => page.getByRole('main').locator('.spoken').textContent()).toBe(
    `The turn failed with 1 changed file. ${reason}`,
  );
  await page.evaluate((message) => {
    standIn.changeThread('fastify', { status: 'working-paused', statusAt: Date.now() });
    const issue = {
      kind: 'quota',
      harnessId: 'claude-code',
      message,
      retryable: true,
      autoResumeAt: Date.now() + 60_000,
    } as const;
    const status = { state: 'waiting', issue } as const;
    standIn.emit('agent:event', { type: 'session.status', sessionId: 'session-fastify', status });
  }, reason);
  await page.locator('body > .spoken', { hasText: /by itself .+ at / }).waitFor({ state: 'attached' });
  await line.getByRole('button', { name: /^Another (?:account|agent)…$/ }).click();
  await page.getByRole('option').first().waitFor();
});

test('who has a key and no account for the only agent goes on with the one that takes it', async () => {
  const page = await host.open({ scenario: 'busy' });
  const reason = 'Claude Code sign-in required. Sign in, then retry this message.';
  await open(page, 'Upgrade Fastify');
  await page.evaluate((error) => {
    const catalogs = standIn.world.catalogs.filter(({ harnessId }) => harnessId === 'claude-code');
    standIn.emit('agent:event', { type: 'providerCatalog.updated', projectId: 'ledger-api', catalogs });
    standIn.changeThread('fastify', { status: 'failed', lastError: error, settings: { harnessId: 'claude-code' } });
    const status = {
      state: 'error',
      issue: { kind: 'authentication', harnessId: 'claude-code', message: error, retryable: false },
    } as const;
    standIn.emit('agent:event', { type: 'session.status', sessionId: 'session-fastify', status });
    // What it offers once it has a provider.
    standIn.world.catalogs.push({ ...catalogs[0]!, harnessId: 'pi', id: 'anthropic' });
  }, reason);
  await page.getByRole('button', { name: 'I have only a key…' }).click();
  const dialog = page.getByRole('dialog', { name: 'Connect a provider' });
  await dialog.getByLabel('API key').fill('4711');
  await page.keyboard.press('Enter');
  await dialog.locator(':focus[aria-label=Provider]').waitFor();
  await dialog.getByLabel('API key').fill('sk-ant-api03-4711');
  await dialog.getByRole('button', { name: 'Connect', exact: true }).click();
  await page.getByRole('combobox', { name: 'Agent' }).getByText('TDL Pi').waitFor();
  // The other agent's sign-in is no longer in the way.
  await page.getByRole('button', { name: 'Another agent…' }).waitFor();
  expect(await page.getByRole('button', { name: /^(?:Sign in|Connect the provider)$/ }).count()).toBe(0);
});

test('a thread whose only provider was deleted goes on with the one that is connected instead', async () => {
  const page = await host.open({ scenario: 'busy' });
  await open(page, 'Upgrade Fastify');
  await page.evaluate(() => {
    const [catalog] = standIn.world.catalogs;
    const catalogs = [{ ...catalog!, harnessId: 'claude-code' }];
    standIn.emit('agent:event', { type: 'providerCatalog.updated', projectId: 'ledger-api', catalogs });
    const settings = { harnessId: 'pi', providerId: 'tdl-lab', modelId: 'large' };
    const lastError = 'Pi model is unavailable: tdl-lab/large';
    standIn.changeThread('fastify', { status: 'failed', lastError, settings });
    const models = [{ ...catalog!.models[0]!, id: 'new', name: 'Newcomer' }];
    standIn.world.catalogs.splice(0, Infinity, { ...catalog!, harnessId: 'pi', id: 'anthropic', models });
  });
  // Its own agent has none to choose from.
  await page.getByRole('button', { name: 'Another agent…' }).waitFor();
  await page.getByRole('button', { name: 'Connect the provider' }).click();
  const dialog = page.getByRole('dialog', { name: 'Connect a provider' });
  await dialog.getByLabel('API key').fill('sk-ant-api03-4711');
  await dialog.getByRole('button', { name: 'Connect', exact: true }).click();
  await page.getByRole('combobox', { name: 'Model' }).getByText('Newcomer').waitFor();
});
