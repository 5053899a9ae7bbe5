/*
 * Asks a vision model to describe images, one at a time or several in one request. Both ways run
 * through ask, which opens a separate session, sends the prompt with the images, waits for the
 * session to end, reads the last assistant message and discards the session again. Silence beyond
 * the allowed time surfaces as an error that carries the attempt and, if it is longer, the next
 * time limit. Batched answers are then parsed from JSON.
 */
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { IsolatedSession } from '../../../../lib/types/driver.ts';
import type { ThreadModelSelection } from '../../../../lib/types/thread.ts';
import {
  assertReadablePartSource,
  IMAGE_DESCRIPTOR_PROMPT,
  imageDescriptorInactivityTimeoutMs,
} from '../../../utilities/utility-orchestration-service/image-descriptor.ts';
import type { DescriptorImage } from '../../../utilities/utility-orchestration-service/image-descriptor.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { discardSession } from '../sessions/disposable-session.ts';
import { isCutShort } from '../turns/stops.ts';
import type { ImageContext } from './image-evidence.ts';
import { waitForSessionCompletion } from '../sessions/session-completion.ts';
import { recordAuxiliaryUsageEvent } from '../events/usage-events.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { registerSession } from '../sessions/session-registry.ts';

/** A vision model at work. */
export interface ImageDescriptorSession {
  sessionId: string;
  /** The session whose turn asked. */
  parentSessionId: string;
  threadId: string;
  driverId: string;
  accountId?: string | undefined;
  projectPath: string;
  isolated?: IsolatedSession | undefined;
}

/** Neither the upload of an image nor the model has moved for as long as either may rest. */
export class VisionInactivityError extends Error {
  override readonly name = 'VisionInactivityError';
  readonly timeoutMs: number;
  readonly attempt: number;
  /** Absent when another try would get no more time. */
  readonly nextTimeoutMs?: number;

  constructor(timeoutMs: number, attempt: number, nextTimeoutMs: number) {
    super('The vision model was silent for too long');
    this.timeoutMs = timeoutMs;
    this.attempt = attempt;
    // With limits of 60000 now and 90000 next, 90000 is kept; with 60000 for both, the field stays
    // unset.
    if (nextTimeoutMs > timeoutMs) this.nextTimeoutMs = nextTimeoutMs;
  }
}

/**
 * The inherited sessionId belongs to the session that asks; ask creates the vision session and
 * gives it an id of its own.
 */
export interface VisionCall extends ImageContext {
  selection: ThreadModelSelection;
  /** The user's message for which the images are described. */
  parentTurnId: string;
  featureCallId: string;
  /** Counted from 0. */
  attempt: number;
}

export async function describeImageOnVisionModel(
  host: ChatEngine,
  call: VisionCall,
  image: DescriptorImage,
): Promise<string> {
  const description = await ask(host, call, [image], IMAGE_DESCRIPTOR_PROMPT);
  // ask yields an empty text both when there is no assistant message and when its text is blank,
  // so either case becomes a failure here.
  if (description === '') throw new Error('The vision model returned no description for this image.');
  return description;
}

export async function describeImagesOnVisionModelBatch(
  host: ChatEngine,
  call: VisionCall,
  images: readonly DescriptorImage[],
): Promise<object> {
  return parseBatchedDescriptorJson(await ask(host, call, images, imageDescriptorBatchPrompt(images)));
}

export function imageDescriptorBatchPrompt(images: readonly Pick<DescriptorImage, 'id' | 'source'>[]): string {
  // Data URLs are left out because they would repeat the whole picture as text; such an image is
  // listed by id alone, as in "2. id=attached-image-2".
  const list = images.map(
    ({ id, source }, index) => `${index + 1}. id=${id}${source && !/^data:/i.test(source) ? ` (${source})` : ''}`,
  );
  return [
    IMAGE_DESCRIPTOR_PROMPT,
    `This message contains ${images.length} image(s), presented in the numbered order below. Describe each image separately and tag every description with its exact id. Return exactly one result per id, in this order:\n${list.join('\n')}`,
    'Answer with JSON alone, in this form: {"images":[{"id":"…","description":"…"}]}',
  ].join('\n\n');
}

/** One question to a session that exists for nothing else. */
async function ask(
  host: ChatEngine,
  call: VisionCall,
  images: readonly DescriptorImage[],
  prompt: string,
): Promise<string> {
  // Checked before any session exists: one unreadable image rejects the whole request with nothing
  // to clean up.
  await Promise.all(images.map(assertReadablePartSource));
  const { projectId, threadId, selection, sessionId: parentSessionId, attempt } = call;
  const { harnessId, providerId, accountId } = selection;
  const { state } = host;
  const account = await state.accountRegistry.resolveForProvider(harnessId, providerId, accountId);
  const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, account.id);
  // A driver without isolated sessions, or one that returns none, falls back to an ordinary
  // session below.
  const isolated = await driver.createIsolatedSession?.(projectPath, 'Image description');
  const sessionId = isolated?.sessionId ?? (await driver.createSession(projectPath, 'Image description'));
  const session: ImageDescriptorSession = {
    sessionId,
    parentSessionId,
    threadId,
    driverId: harnessId,
    accountId: account.id,
    projectPath,
    isolated,
  };
  state.imageDescriptorSessions.set(sessionId, session);
  registerSession(host, {
    sessionId,
    projectId,
    threadId,
    projectPath,
    permissionLevel: 'auto_review',
    driverId: harnessId,
    ephemeral: true,
  });
  // The image that is granted the longest time sets the limit for the whole request: 60 and 90
  // seconds give 90. At least one image is needed, since Math.max of nothing is -Infinity.
  const window = (at: number) =>
    Math.max(...images.map(({ attachment }) => imageDescriptorInactivityTimeoutMs(attachment, at)));
  // The wait is set up before the prompt goes out, so that a quick end finds someone waiting.
  const ended = waitForSessionCompletion(host, sessionId, {
    timeoutMs: window(attempt),
    label: 'Image description',
    errorFactory: () => new VisionInactivityError(window(attempt), attempt, window(attempt + 1)),
  });
  // If the code below throws before it awaits this promise, a later rejection would go unhandled.
  // The empty handler prevents that, and awaiting the promise still throws.
  ended.catch(() => {});
  let answer: AgentMessage | undefined;
  let failure: string | null = null;
  try {
    // The asking turn may have been stopped during the awaits above. Thrown inside the try, this
    // still records usage and discards the session.
    if (isCutShort(host, parentSessionId)) throw new Error('The image descriptor was cancelled');
    // Not awaited here: a failed send ends the wait below at once, while a send that never returns
    // holds nothing up once the session has ended.
    const sent = driver.sendPrompt(
      projectPath,
      {
        sessionId,
        settings: { ...selection, permissionLevel: 'auto_review' },
        text: prompt,
        attachments: images.map(({ attachment }) => attachment),
        readOnly: true,
        allowedTools: [],
        minimalContext: true,
      },
      isolated,
    );
    // Some harnesses answer only at the end, and none may keep a stopped call waiting.
    await Promise.all([ended, Promise.race([sent, ended])]);
    answer = (await driver.loadMessages(projectPath, sessionId, isolated)).findLast(({ role }) => role === 'assistant');
    // A session can end normally and still leave an error in its message, so that is raised as a
    // failure too.
    if (answer?.error) throw new Error(answer.error);
    return answer ? textOfParts(answer.parts).trim() : '';
  } catch (error) {
    failure = errorText(error);
    throw error;
  } finally {
    // Runs after success and failure alike; without a loaded answer the response is undefined.
    // Attempts are recorded from 1, so attempt 0 becomes 1.
    recordAuxiliaryUsageEvent(host, {
      feature: 'image_descriptor',
      parentTurnId: call.parentTurnId,
      featureCallId: call.featureCallId,
      attempt: attempt + 1,
      threadId,
      harnessId,
      settings: selection,
      inputText: prompt,
      response: answer,
      failure,
    });
    await discardSession(host, { sessionId, projectPath, driver, isolated });
  }
}

/** The answer to a request about several images. */
export function parseBatchedDescriptorJson(reply: string): object {
  // Takes off a Markdown code fence around the reply, with or without the json tag. Prose before
  // or after the JSON is not removed.
  const text = reply
    .trim()
    .replace(/^```(?:json)?\s*/, '')
    .replace(/\s*```$/, '')
    .trim();
  const value = parseJson(text);
  // The object form that was asked for and a bare array both pass; ids and descriptions are left
  // for the caller to check.
  if (isRecord(value) || Array.isArray(value)) return value;
  throw new Error('The vision model returned output that could not be read as the batched image description result.');
}
