/*
 * Dictates to the running app, reads an answer aloud, and checks that an unfinished recording
 * survives the death of the program. Speech models, the cleaning model and the microphone are set
 * up in a test home before the app starts, so the recognised words are known in advance. A first
 * app learns from a correction, dictates into different places and is killed while recording; a
 * second one, started on the same home, then writes down what was left.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { resolveFfmpegPath } from '../src/main/base/ffmpeg-path.ts';
import { RunningApp, TestHome } from './running-app.ts';
import { writeLlamaServer } from './support/llama-server.ts';
import { ModelServer } from './support/model-server.ts';
import { choose, conversationIn } from './support/person.ts';
import { installSpeech } from './support/speech-home.ts';
import { canSpeak } from './support/speech-model.ts';
import { fieldOf, look, openTab, PATIENCE, press, see } from './support/window-steps.ts';

const MICROPHONE = {
  RERORUV_BROWSER_FLAGS: '--remote-debugging-port=0 --use-fake-device-for-media-stream',
};

/**
 * One second of recording: 16,000 samples of 4 bytes make 64,000 bytes, so the eleven seconds
 * awaited below are 704,000.
 */
const SECOND_BYTES = 16_000 * Float32Array.BYTES_PER_ELEMENT;

/** Puts a microphone there that takes a moment to open. */
async function connectMicrophone(home: TestHome): Promise<void> {
  // Makes a sine tone of 16,000 samples a second, written as 32-bit floats. Because of -re it
  // comes at the pace of real time, so the size of a recording tells its length.
  const hum = '-re -loglevel error -f lavfi -i sine=r=16000 -f f32le -flush_packets 1 -';
  // A call that mentions pulse waits a second and then gets the tone's arguments; other calls go
  // to the real ffmpeg unchanged. With exec, ffmpeg takes over the script's process, so a signal
  // to that process reaches it.
  const program = `#!/bin/sh
case "$*" in *pulse*) sleep 1; set -- ${hum};; esac
exec ${await resolveFfmpegPath()} "$@"
`;
  writeFileSync(join(home.makeFolder('.programs'), 'ffmpeg'), program, { mode: 0o755 });
}

/** How much there is of the dictation under way, in bytes. */
function recorded(home: TestHome): number {
  const staging = join(home.configRoot, 'speech/staging');
  // The largest file counts. The leading 0 covers an empty folder, for which Math.max would give
  // -Infinity.
  return Math.max(0, ...readdirSync(staging).map((name) => statSync(join(staging, name)).size));
}

/** Beside the models of `installSpeech` one that cleans up. */
async function installCleanup(home: TestHome): Promise<void> {
  const programs = join(home.folder, '.local/bin');
  mkdirSync(programs, { recursive: true });
  await writeLlamaServer(programs);
  const id = 'qwen3-0.6b-q8-0';
  const speech = join(home.configRoot, 'speech');
  // Not recursive, so the models folder must exist already; installSpeech has to run first.
  mkdirSync(join(speech, 'models', id));
  writeFileSync(join(speech, 'models', id, 'model.gguf'), 'GGUF');
  const index = join(speech, 'installed-models.json');
  const installed = JSON.parse(readFileSync(index, 'utf8')) as { artifacts: object[] };
  // Fields not named here are copied from the first entry of the index.
  installed.artifacts.push({
    ...installed.artifacts[0],
    artifactId: id,
    runtime: 'gguf',
    capability: 'cleanup',
  });
  writeFileSync(index, JSON.stringify(installed));
}

async function dictate(page: Page): Promise<void> {
  await press(page, 'Dictate');
  // The timer shows that the microphone is open, which takes it a second or more after the click.
  await page.getByRole('timer', { name: 'Length of the recording' }).waitFor(PATIENCE);
}

const composerHolds = (page: Page, text: string) =>
  expect.poll(() => fieldOf(page, 'Message').inputValue(), PATIENCE).toBe(text);

test.skipIf(!canSpeak)(
  'a spoken message is corrected and teaches the next one, its answer is read aloud, and a recording outlives the app',
  { timeout: 300_000 },
  async () => {
    await using agent = await ModelServer.start();
    using home = new TestHome();
    const speech = installSpeech(home, 'um buy milk');
    await installCleanup(home);
    await connectMicrophone(home);
    const start = (dialogAnswers: unknown[] = []) =>
      RunningApp.start(home, {
        dialogAnswers,
        environment: { ...agent.claudeEnvironment, ...speech, ...MICROPHONE },
      });
    {
      await using app = await start([[home.makeFolder('shop')]]);
      const { page } = app;
      await page.getByRole('button', { name: /^Open a folder/ }).click();
      await choose(page, 'Agent', 'Claude Code');
      await dictate(page);
      await look(app, 'dictation');
      await press(page, 'Stop');
      // The recogniser hears "um buy milk", and the cleanup drops the filler word.
      await composerHolds(page, 'buy milk');

      agent.script({ text: 'Milk is on the list.\n\n```\nmilk\n```\n\nBread is, too.' });
      // Changing the dictated text before sending it is the correction. Later dictations of the
      // same words are expected in capitals.
      await fieldOf(page, 'Message').fill('BUY MILK');
      await page.keyboard.press('Enter');
      await conversationIn(page).getByText('Bread is, too.').waitFor(PATIENCE);
      await see(page, 'Your correction taught the next dictation “Shout.”');

      await press(page, 'Read aloud');
      await press(page, 'Stop reading');
      await page.getByRole('button', { name: 'Read aloud' }).waitFor(PATIENCE);
      // From here on the page finds no audio devices at all, so reading aloud has nothing to play
      // on.
      await page.evaluate(() => {
        navigator.mediaDevices.enumerateDevices = () => Promise.resolve([]);
      });
      await press(page, 'Read aloud');
      await see(page, 'No loudspeaker or headphones were found.');

      await fieldOf(page, 'Message').fill('Please. Today.');
      await page.keyboard.press('Home');
      // Seven steps from the start put the caret right behind "Please.", and the dictated words
      // have to land there, between the two sentences.
      for (let at = 0; at < 'Please.'.length; at += 1) await page.keyboard.press('ArrowRight');
      // Twice the left Alt key, as anywhere in the window, and impatiently once more.
      for (let press = 0; press < 3; press += 1) await page.keyboard.press('AltLeft');
      // Can be seen because the microphone needs its second to open.
      await see(page, 'One moment');
      await page.getByRole('timer', { name: 'Length of the recording' }).waitFor(PATIENCE);
      // For longer than a microphone stays open that nobody records.
      await expect.poll(() => recorded(home), PATIENCE).toBeGreaterThan(11 * SECOND_BYTES);
      await page.keyboard.press('Enter');
      // An impatient second one sends nothing before the words are there.
      await page.keyboard.press('Enter');
      await composerHolds(page, 'Please. BUY MILK Today.');

      // Whoever writes elsewhere when the words come goes on there.
      await fieldOf(page, 'Message').fill('');
      await dictate(page);
      await page.keyboard.press('Control+Shift+A');
      await fieldOf(page, 'Side question').fill('Is it');
      for (let press = 0; press < 2; press += 1) await page.keyboard.press('AltLeft');
      // The words go to the field in which the dictation began, while the focus stays in the side
      // question, where the typing goes on.
      await composerHolds(page, 'BUY MILK');
      await page.keyboard.type(' open?');
      expect(await fieldOf(page, 'Side question').inputValue()).toBe('Is it open?');

      await fieldOf(page, 'Message').fill('');
      await dictate(page);
      // Makes sure that some sound is on disk before the kill, about a sixth of a second. SIGKILL
      // gives the app no chance to save anything.
      await expect.poll(() => recorded(home), PATIENCE).toBeGreaterThan(10_000);
      await app.stop('SIGKILL');
    }
    // The same home with a new process, so what it knows of the recording has to come from disk.
    await using app = await start();
    const { page } = app;
    await page.getByRole('button', { name: 'Settings' }).first().waitFor();
    await page.keyboard.press('Control+,');
    await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Speech' }).click();
    await see(page, 'Recording key');
    await openTab(page, 'Speech', /Recordings/);
    await press(page, 'Write it down');
    // The third one is what the dead app had heard.
    const written = page.getByRole('region', { name: 'Recordings' }).getByRole('button', { name: /BUY MILK/ });
    // Counted from zero, so this waits for three recordings with these words.
    await written.nth(2).waitFor(PATIENCE);
    await look(app, 'recordings');
  },
);
