/*
 * Checks the speech requests against a test engine whose scripted driver answers with queued text
 * and keeps the prompts it was given. The first three tests queue replies with `driver.play` and
 * read `driver.prompts`; the last spies on `provideCheapModel`, because lessons don't go through a
 * session. Each test builds its own fixture, which creates the thread `basket` first, since model
 * settings are read from that thread.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { answer, ScriptedDriver } from '../chat/chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../chat/chat-engine/test-engine.ts';
import { ChatEngineSpeech } from './chat-engine-speech.ts';

const scope = { kind: 'project', projectId: TEST_PROJECT, threadId: 'basket' } as const;

async function fixture(capabilities = { attachments: true, audio: true }) {
  const driver = new ScriptedDriver({ capabilities });
  const { engine, createThread, ...rest } = await testEngine([driver]);
  // Registered before the thread is created, so the engine is also disposed of when that step
  // fails.
  onTestFinished(() => rest[Symbol.asyncDispose]());
  await createThread('basket');
  const usage = { recordAuxiliaryUsage: vi.fn<() => void>() };
  return { driver, engine, usage, speech: new ChatEngineSpeech(engine, usage) };
}

test('the thread’s model cleans a transcript in a session that knows and may do nothing else', async () => {
  const { driver, engine, speech } = await fixture();
  driver.play(answer('Buy milk.'));
  const request = { transcript: 'um "buy" milk', scope, selection: 'fixed', modelId: 'small' } as const;
  expect(await speech.cleanupSpeechTranscript(request)).toEqual({ text: 'Buy milk.', modelId: 'small' });
  // The quotes arrive escaped inside one JSON string. `small` comes from the fixed selection,
  // while the two levels are set for every speech request, whatever the thread says.
  expect(driver.prompts[0]).toMatchObject({
    text: 'TRANSCRIPT_JSON: {"transcript":"um \\"buy\\" milk"}',
    allowedTools: [],
    readOnly: true,
    settings: { modelId: 'small', thinkingLevel: 'low', permissionLevel: 'auto_review' },
  });
  // The session is disposed of before the answer is returned, so none may be left in the registry.
  expect([...engine.sessionRegistry.values()]).toEqual([]);

  driver.play(answer(''));
  await expect(speech.cleanupSpeechTranscript(request)).rejects.toThrow('The cleanup model returned');
  await expect(speech.cleanupSpeechTranscript({ ...request, scope: { kind: 'inbox' } })).rejects.toThrow(
    'Remote cleanup requires an active conversation.',
  );
});

test('a recording goes along as sound, and only that', async () => {
  const { driver, speech } = await fixture();
  driver.play(answer('Hello.'));
  const audio = Uint8Array.of(1, 2, 3);
  expect(await speech.transcribeSpeechAudio({ audio, language: 'de', scope })).toMatchObject({ text: 'Hello.' });
  expect(driver.prompts[0]?.systemPrompt).toContain('The speaker speaks German.');
  // The bytes 1, 2, 3 are `AQID` in base64. `toEqual` also fails if a second attachment goes
  // along.
  expect(driver.prompts[0]?.attachments).toEqual([
    { mime: 'audio/wav', filename: 'recording.wav', url: 'data:audio/wav;base64,AQID' },
  ]);
});

test('an agent that can’t hear is not taken at its word', async () => {
  const { driver, speech } = await fixture();
  const request = { audio: Uint8Array.of(1), language: 'auto', scope };
  // Here the driver claims to hear, and only the reply tells otherwise.
  driver.play(answer('NO_AUDIO'));
  await expect(speech.transcribeSpeechAudio(request)).rejects.toThrow('can’t hear');
  const deaf = await fixture({ attachments: true, audio: false });
  await expect(deaf.speech.transcribeSpeechAudio(request)).rejects.toThrow('Scripted agent can’t hear');
  // The capability is checked before a session opens, so no prompt was sent.
  expect(deaf.driver.prompts).toEqual([]);
});

test('lessons come from the cheapest model, and what they cost is counted', async () => {
  const { driver, speech, usage } = await fixture();
  const correction = { insertedText: 'hello', sentText: 'Hello!', scope };
  // Without a queued result the spy calls the driver's own method, which gives the first case its
  // missing response.
  const ask = vi.spyOn(driver, 'provideCheapModel');
  await expect(speech.learnSpeechLessons(correction)).rejects.toThrow('The learning model returned no response.');
  ask.mockResolvedValueOnce({ text: 'none', attempts: [] });
  await expect(speech.learnSpeechLessons(correction)).rejects.toThrow('could not be parsed');
  const lessons = [{ kind: 'style', instruction: 'Greet with a mark.', examples: [] }];
  ask.mockResolvedValueOnce({ text: JSON.stringify({ lessons }), attempts: [] });
  expect(await speech.learnSpeechLessons(correction)).toEqual(lessons);
  // The failed attempts count too: one without a response, one unreadable, one that taught a
  // lesson.
  expect(usage.recordAuxiliaryUsage).toHaveBeenCalledTimes(3);
});
