/*
 * Runs the image descriptor through a whole test engine with two scripted drivers: the worker
 * holds the conversation with a model that cannot see, and eyes answers for the vision models.
 * Each test lines up the answers that eyes will give, sends a prompt with images, and reads the
 * prompts that reached either driver, the cards that were broadcast and the thread's status. The
 * prompts of eyes show which model was asked, how often and with how many images. A sent prompt
 * stays pending while a card is open, so tests with cards keep its promise, answer the card and
 * only then await it.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test, vi } from 'vitest';
import type { EngineEvent } from '../../../../lib/types/agent-event.ts';
import type { CatalogModel } from '../../../../lib/types/provider-catalog.ts';
import type { ThreadModelSelection, ThreadSettings } from '../../../../lib/types/thread.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import type { ScriptedTurn } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { replyImageDescriptor } from './image-descriptor-cards.ts';

/**
 * The attachment flag is what tells a seeing model from a blind one here.
 */
const model = (id: string, attachment: boolean): CatalogModel => ({
  id,
  name: id,
  providerId: 'p',
  reasoning: false,
  toolcall: true,
  attachment,
});
const seeing = (modelId: string): ThreadModelSelection => ({ harnessId: 'eyes', providerId: 'p', modelId });
const BLIND: ThreadSettings = { harnessId: 'pi', providerId: 'p', modelId: 'blind' };
/**
 * Fails the call and then ends its turn, so that the driver is free for the next scripted one.
 */
const fail = (turn: ScriptedTurn) => {
  turn.fail('Model overloaded');
  turn.idle();
};

/**
 * seesSeveral gives eyes the attachments capability, which allows one call for several images.
 * Without it each image gets a call of its own.
 */
async function start(settings: Partial<ThreadSettings> = { imageDescriptor: seeing('lens') }, seesSeveral = false) {
  const [worker, eyes] = [
    new ScriptedDriver({ holdsTurns: true }),
    new ScriptedDriver({ id: 'eyes', capabilities: { attachments: seesSeveral } }),
  ];
  const running = await testEngine([worker, eyes]);
  const { engine, events } = running;
  // The same provider id stands under two harnesses, so a model is found only by harness and
  // provider together.
  engine.state.providerCache.set(TEST_PROJECT, [
    { id: 'p', name: 'P', harnessId: 'pi', models: [model('blind', false)] },
    { id: 'p', name: 'Eyes', harnessId: 'eyes', models: [model('lens', true), model('other', true)] },
  ]);
  await running.createThread('t');
  const images = await Promise.all(
    ['a.png', 'b.png'].map(async (name) => {
      await writeFile(join(engine.storage.root, name), 'x');
      return { mime: 'image/png', url: pathToFileURL(join(engine.storage.root, name)).href, filename: name };
    }),
  );
  // Reads the broadcasts, not the pending map: a card that was raised but never announced does not
  // appear.
  const cards = () =>
    events
      .filter(
        (event): event is Extract<EngineEvent, { type: 'imageDescriptor.error' }> =>
          event.type === 'imageDescriptor.error',
      )
      .map(({ request }) => request);
  return {
    ...running,
    worker,
    eyes,
    images,
    cards,
    say: () =>
      engine.sendPrompt(TEST_PROJECT, 't', { ...BLIND, ...settings }, 'What is this?', { attachments: images }),
    // The card comes some time after the prompt was sent, so this polls until one is there and
    // takes the newest.
    card: () =>
      vi.waitFor(() => {
        const card = cards().at(-1);
        if (!card) throw new Error('no card');
        return card;
      }),
    reply: (requestId: string, action: string, rest: object = {}) =>
      replyImageDescriptor(engine, {
        projectId: TEST_PROJECT,
        threadId: 't',
        requestId,
        action,
        ...rest,
      }),
  };
}

test('a model that cannot see gets words for each image, and leaves nothing of the one that looked', async () => {
  await using running = await start();
  const { engine, eyes, worker } = running;
  eyes.play(answer('A blue square.'), answer('A red circle.'));
  await running.say();
  // The pattern spans line breaks and fixes the order: the words for a.png come before those for
  // b.png.
  expect(worker.prompts[0]?.text).toMatch(/A blue square\.[^]*A red circle\./);
  expect(eyes.prompts.map(({ settings, attachments }) => [settings.modelId, attachments[0]?.filename])).toEqual([
    ['lens', 'a.png'],
    ['lens', 'b.png'],
  ]);
  // The sessions opened for looking are gone; only the conversation's own session is left.
  expect(engine.state.imageDescriptorSessions.size).toBe(0);
  expect([...engine.sessionRegistry.values()].map(({ driverId }) => driverId)).toEqual(['pi']);
  expect(running.cards()).toEqual([]);
});

test('a picture goes where the conversation goes, or where the user sends it', async () => {
  // With no vision model set anywhere and none beside the blind one, the user has to be asked.
  await using running = await start({});
  const { engine, eyes, worker, reply } = running;
  const sent = running.say();
  const card = await running.card();
  expect(card).not.toHaveProperty('selection');
  eyes.play(answer('A blue square.'), answer('A red circle.'));
  await reply(card.id, 'retry', { selection: seeing('lens') });
  await sent;
  expect(worker.prompts[0]?.text).toContain('A red circle.');

  await running.createThread('own');
  const [own] = engine.state.providerCache.get(TEST_PROJECT) ?? [];
  // Now the conversation's own provider has a model that sees, so the second thread needs neither
  // a card nor eyes.
  own?.models.push(model('seer', true));
  worker.play(answer('A green line.'));
  await engine.sendPrompt(TEST_PROJECT, 'own', BLIND, 'And this?', { attachments: running.images.slice(1) });
  // The first prompt belongs to the earlier thread. After it, seer describes the picture and blind
  // gets the words.
  expect(worker.prompts.slice(1).map(({ settings }) => settings.modelId)).toEqual(['seer', 'blind']);
  expect([eyes.prompts.length, running.cards().length]).toEqual([2, 1]);
});

test('several images are described in one call; an answer that cannot be read, or a stop, is no reason to mix them up or to look again', async () => {
  await using running = await start(undefined, true);
  const { engine, eyes, worker } = running;
  // Given in reverse, so that only matching by id, not by position, puts the words in the right
  // order.
  const both = {
    images: [
      { id: 'attached-image-2', description: 'A red circle.' },
      { id: 'attached-image-1', description: 'A blue square.' },
    ],
  };
  // One readable answer for the first message, an unreadable one and two single ones for the
  // second, and for the third a call that never ends.
  eyes.play(answer(JSON.stringify(both)), answer('Two shapes.'), answer('A green line.'), answer('A dot.'), (turn) =>
    turn.accept(),
  );
  await running.say();
  expect(eyes.prompts.map(({ attachments }) => attachments.length)).toEqual([2]);
  expect(worker.prompts[0]?.text).toMatch(/A blue square\.[^]*A red circle\./);
  await vi.waitFor(async () =>
    expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed'),
  );
  await running.say();
  // The second message costs three calls: one for both images, whose answer is no use, then one
  // for each.
  expect(eyes.prompts.map(({ attachments }) => attachments.length)).toEqual([2, 2, 1, 1]);
  expect(worker.prompts[1]?.text).toMatch(/A green line\.[^]*A dot\./);
  await vi.waitFor(async () =>
    expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('completed'),
  );
  const stopped = running.say().catch((error: unknown) => String(error));
  await vi.waitFor(() => expect(eyes.prompts).toHaveLength(5));
  await engine.abort(TEST_PROJECT, 't');
  expect(await stopped).toContain('The turn was stopped before it started.');
  // Still five: a batch ended by the stop is not followed by calls for each image.
  expect(eyes.prompts).toHaveLength(5);
});

test('the fallback is tried first, then the user chooses once for all images', async () => {
  await using running = await start({ imageDescriptor: seeing('lens'), imageDescriptorFallback: seeing('other') });
  const { engine, eyes, worker, reply } = running;
  // The first image fails on lens and on other, which raises the card; the two answers come after
  // the user's choice.
  eyes.play(fail, fail, answer('A blue square.'), answer('A red circle.'));
  const sent = running.say();
  const card = await running.card();
  expect(card).toMatchObject({
    imageId: 'attached-image-1',
    imageCount: 2,
    requestingModel: { modelId: 'blind' },
    error: expect.stringContaining('The vision model (Eyes / other) failed: Model overloaded'),
  });
  expect(engine.units['media-visual'].listImageDescriptorErrors(TEST_PROJECT, 't')).toEqual([card]);
  expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.status).toBe('awaiting_approval');
  // Neither a file that cannot be read nor an unknown action uses up the card; the retry below
  // still finds it.
  await expect(reply(card.id, 'pick_image', { imagePath: '/nowhere.png' })).rejects.toThrow('is not a readable file');
  await expect(reply(card.id, 'approve')).rejects.toThrow('Invalid image descriptor reply');
  await reply(card.id, 'retry', { selection: seeing('lens') });
  await sent;
  // The last lens is the second image, which begins with the model that the user chose for the
  // first.
  expect(eyes.prompts.map(({ settings }) => settings.modelId)).toEqual(['lens', 'other', 'lens', 'lens']);
  expect(worker.prompts[0]?.text).toContain('A red circle.');
  // The choice outlives the turn: it is written to the thread's settings.
  await vi.waitFor(async () =>
    expect((await engine.threadManager.getThread(TEST_PROJECT, 't'))?.settings?.imageDescriptor).toMatchObject({
      modelId: 'lens',
    }),
  );
  // The card is long settled; a late reply must resolve and not throw.
  await reply(card.id, 'ignore');
});

test('who goes on without descriptions is not asked again, and a model that sees after all is told nothing in their place', async () => {
  await using running = await start();
  const { engine, eyes, worker, reply } = running;
  // Two failures for each of the two turns, one for each image.
  eyes.play(fail, fail, fail, fail);
  const answerWith = async (action: string) => {
    const sent = running.say();
    await reply((await running.card()).id, action);
    await sent;
  };
  await answerWith('ignore');
  // The first image carries the answer to the card, the second the shorter sentence for a decision
  // made before.
  expect(worker.prompts[0]?.text).toMatch(
    /The user chose to continue\. [^]*The user chose to continue without descriptions for this request\./,
  );
  expect(running.cards()).toHaveLength(1);
  await vi.waitFor(() => expect(engine.threadManager.findThread('t')?.status).toBe('completed'));

  // Clears the first card, or card() would return it at once and the reply would miss the new one.
  running.events.length = 0;
  await answerWith('false_positive');
  // After the report the prompt goes out as the user wrote it, with the pictures and without
  // failure texts.
  expect(worker.prompts[1]).toMatchObject({ text: 'What is this?', attachments: running.images });
  expect(await engine.units['runtime-agents'].modelLacksVision(TEST_PROJECT, BLIND)).toBe(false);
});

test('a card that ran out is told as that, and not as what the user chose', async () => {
  await using running = await start();
  const { engine, eyes, worker } = running;
  const config = await engine.storage.getConfig();
  vi.spyOn(engine.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 30 });
  const failAlone = (turn: ScriptedTurn) => {
    // Set back just before the failure, so that the card's 30 ms run as if the user had been away.
    engine.state.lastUserActivityAt = 0;
    fail(turn);
  };
  eyes.play(failAlone, failAlone);
  await running.say();
  // Twice: once for the card that ran out, once for the second image, which raises no card of its
  // own. The case differs because the words open a sentence.
  expect(worker.prompts[0]?.text.match(/nobody has said how to go on/gi)).toHaveLength(2);
  expect(worker.prompts[0]?.text).not.toContain('chose');
});

test('a card that a stop has overtaken is not shown', async () => {
  await using running = await start({});
  const { engine } = running;
  // Holds the request between registering the card and starting its countdown, so that the stop
  // falls exactly there.
  const { promise, resolve } = Promise.withResolvers<number>();
  const asked = vi.spyOn(engine.units.questions, 'pendingQuestionTimeoutMs').mockReturnValue(promise);
  const sent = running.say().catch((error: unknown) => String(error));
  await vi.waitFor(() => expect(asked).toHaveBeenCalled());
  await engine.abort(TEST_PROJECT, 't');
  resolve(1_000);
  expect(await sent).toContain('The turn was stopped before it started.');
  expect(running.cards()).toEqual([]);
  // The thread must not be left waiting for an answer to a card that nobody can see.
  expect(running.announced.map(({ status }) => status)).not.toContain('awaiting_approval');
});

test('a stop ends the wait for a description', async () => {
  await using running = await start();
  const { engine, eyes } = running;
  // Accepts the call and never answers, so only the stop can end it.
  eyes.play((turn) => turn.accept());
  const sent = running.say().catch((error: unknown) => String(error));
  await vi.waitFor(() => expect(eyes.prompts).toHaveLength(1));
  await engine.abort(TEST_PROJECT, 't');
  expect(await sent).toContain('The turn was stopped before it started.');
  expect(eyes.prompts).toHaveLength(1);
  // The call itself was ended too, not just the wait for it.
  expect(eyes.busySessions.size).toBe(0);
});

test('a picture for a running turn arrives in words, and leaves the turn watched', async () => {
  await using running = await start();
  const { engine, eyes, worker, images } = running;
  worker.play((turn) => turn.accept());
  // The first two answers serve the opening prompt, the last two the message sent into the running
  // turn.
  eyes.play(...['A square.', 'A circle.', 'A line.', 'A dot.'].map((text) => answer(text)));
  await running.say();
  await engine.steerPrompt(TEST_PROJECT, 't', 'And these?', { attachments: images });
  // Describing switches the watchdog off; afterwards exactly the worker's busy session must be
  // watched again.
  expect([...engine.state.sessionWatchdogs.keys()]).toEqual([...worker.busySessions]);
  expect(worker.steers.map(({ text }) => text)).toEqual([expect.stringMatching(/A line\.[^]*A dot\.[^]*And these\?$/)]);
});

// Both cases keep the message from joining the running turn: one has a tool step open, the other
// lets the turn go before the message arrives.
test.for([
  { name: 'waited for a step', meets: (turn: ScriptedTurn) => void turn.tool('bash') },
  { name: 'met the end of the turn', meets: (turn: ScriptedTurn) => turn.release() },
])('a picture that $name is described once, also when its message becomes a turn of its own', async ({ meets }) => {
  await using running = await start();
  const { engine, eyes, worker, images } = running;
  // Hands the running turn out of the script, so that the test decides when it meets the message
  // and when it ends.
  const { promise, resolve } = Promise.withResolvers<ScriptedTurn>();
  worker.play((turn) => {
    turn.accept();
    resolve(turn);
  });
  eyes.play(...['A square.', 'A circle.', 'A line.', 'A dot.'].map((text) => answer(text)));
  await running.say();
  const turn = await promise;
  meets(turn);
  await engine.steerPrompt(TEST_PROJECT, 't', 'And these?', { attachments: images });
  turn.idle();
  await vi.waitFor(() => expect(worker.prompts).toHaveLength(2));
  // Two for each message. A further call would mean that the pictures were described again when
  // the message got its own turn.
  expect(eyes.prompts).toHaveLength(4);
  // The words are also put into the prompt only once.
  expect(worker.prompts[1]?.text.match(/A line\./g)).toHaveLength(1);
});
