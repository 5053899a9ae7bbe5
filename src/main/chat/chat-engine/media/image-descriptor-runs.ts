/*
 * Turns the images of a message into words through a model that can see, for a model that cannot.
 * A run first settles on a vision model, then tries one call for all images, then the same on the
 * fallback model, and at last goes image by image, where a failure may raise a card for the user.
 * The model in use and the user's decision carry over from one image to the next, so the per-image
 * calls run in sequence. Failures come back as results with an error text, and the turn goes on.
 * The session's watchdog is off while the run works and is started again at the end if a turn is
 * running.
 */
import { uuidv7 } from '../../../../lib/ids.ts';
import { classifyProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { Thread, ThreadModelSelection } from '../../../../lib/types/thread.ts';
import { ImageSourceError } from '../../../drivers/attachment-staging.ts';
import {
  batchCapabilityOf,
  runImageDescriptorBatch,
} from '../../../utilities/utility-orchestration-service/image-descriptor.ts';
import type {
  BatchCapability,
  DescriptorImage,
  DescriptorResult,
} from '../../../utilities/utility-orchestration-service/image-descriptor.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { threadAccountId } from '../threads/thread-session.ts';
import { runningTurn } from '../turns/running-turn.ts';
import { isCutShort } from '../turns/stops.ts';
import type { ImageContext } from './image-evidence.ts';
import { describeImageOnVisionModel, describeImagesOnVisionModelBatch, VisionInactivityError } from './vision-calls.ts';
import type { VisionCall } from './vision-calls.ts';
import { startSessionWatchdog } from '../sessions/session-watchdog.ts';
import { type ImageDescriptorAnswer, requestImageDescriptorDecision } from './image-descriptor-cards.ts';

export const IMAGE_DESCRIPTOR_CANCELLED_MESSAGE = 'The description of this image was cancelled.';
/**
 * Counts every call for one image, whichever model takes it. With a fallback that makes: set model
 * fails, fallback fails, the user answers the card, third call.
 */
const ATTEMPTS = 3;

export interface DescriptorRequest extends ImageContext {
  images: readonly DescriptorImage[];
  /** The model that the utility is set to. */
  pinnedSelection?: ThreadModelSelection;
}

/** Never rejects: every failure is a sentence that the asking model reads. */
export async function executeImageDescriptor(
  host: ChatEngine,
  request: DescriptorRequest,
): Promise<DescriptorResult[]> {
  const { projectId, threadId, sessionId, images } = request;
  try {
    return await new ImageDescriptorRun(host, request).describe();
  } catch (error) {
    host.log.error(
      'Image descriptor failed; continuing the thread without image descriptions',
      { projectId, threadId },
      error,
    );
    const reason =
      error instanceof Error && error.message
        ? error.message
        : 'The vision model could not describe the attached image.';
    // Each image gets a result, so the caller can still match results to images by id.
    return images.map((image) => failed(image, reason));
  } finally {
    // A turn that is only being prepared is not watched yet.
    if (runningTurn(host, sessionId)) startSessionWatchdog(host, sessionId);
  }
}

/**
 * Silence gets a text of its own, because its cure is waiting longer or a better network. A first
 * attempt with a longer window ahead names that window; later attempts say that the extended one
 * was not enough.
 */
export function imageDescriptorFailureMessage(error: unknown): string {
  if (!(error instanceof VisionInactivityError))
    return error instanceof Error ? error.message : 'Image description failed';
  const silence = `No image-upload or vision-model activity was received for ${duration(error.timeoutMs)}`;
  return error.attempt === 0 && error.nextTimeoutMs !== undefined
    ? `${silence}. A slow or unstable network may have stalled the file upload. Retry will use a longer ${duration(error.nextTimeoutMs)} inactivity window, which resets whenever the provider reports progress.`
    : `${silence}, even with the extended retry window. Check the network connection and retry; the file upload or provider response may have stalled.`;
}

/** One request: what the user decides about one image holds for the others too. */
class ImageDescriptorRun {
  readonly #host: ChatEngine;
  readonly #request: DescriptorRequest;
  /**
   * One id for the whole run, so that its calls belong together; a batch call replaces it with the
   * id it is handed.
   */
  readonly #featureCallId = uuidv7();
  /**
   * Empty until describe has chosen a model; no call is made before that.
   */
  #parentTurnId = '';
  #fallback: ThreadModelSelection | undefined;
  /**
   * What the user said about an earlier failure. A picked image is left out of the type, since it
   * fits one image only.
   */
  #decision: Exclude<ImageDescriptorAnswer, { action: 'pick_image' }> | undefined;

  constructor(host: ChatEngine, request: DescriptorRequest) {
    this.#host = host;
    this.#request = request;
  }

  async describe(): Promise<DescriptorResult[]> {
    const { threadManager, storage, units, log } = this.#host;
    const { projectId, threadId, sessionId, images } = this.#request;
    const thread = await threadManager.getThread(projectId, threadId);
    const settings = thread?.settings;
    // Asked afresh on each run, so a model that was reported as seeing since then is not described
    // to again. Without settings the run goes on.
    if (settings && !(await units['runtime-agents'].modelLacksVision(projectId, settings))) {
      log.info('Image descriptor skipped: executing model can see images', { modelId: settings.modelId, threadId });
      return images.map((image) =>
        failed(
          image,
          'You can see images yourself, so the image descriptor was not run. Inspect the image directly instead of requesting a description.',
        ),
      );
    }
    const { agentDefaults } = await storage.getConfig();
    this.#fallback = settings?.imageDescriptorFallback ?? agentDefaults.imageDescriptorFallback;
    // The nearest choice wins: what the user picked on a card, the thread's setting, the utility's
    // own model, the default. Only when all are missing is the thread's own provider searched, and
    // the user asked last, since that holds up the turn.
    const selection =
      units['media-visual'].rememberedSelection(threadId) ??
      settings?.imageDescriptor ??
      this.#request.pinnedSelection ??
      agentDefaults.imageDescriptor ??
      (thread && (await this.#ownModel(thread))) ??
      (await this.#askForModel());
    if (!selection) return images.map((image) => failed(image, 'No vision model was selected to describe the image.'));
    // The silence of the turn that waits is no stall.
    this.#host.state.sessionWatchdogs.delete(sessionId);
    // With no user message stored yet, the session's id stands in as the parent.
    this.#parentTurnId = (await threadManager.loadUserMessages(projectId, threadId)).at(-1)?.id ?? sessionId;
    return this.#describeTogether(selection);
  }

  /** The answer of one call for all images; where that fails, each image is tried by itself. */
  async #describeTogether(selection: ThreadModelSelection): Promise<DescriptorResult[]> {
    const { images } = this.#request;
    let current = selection;
    // Keeps the model that was used last. If image 1 ended on the fallback, image 2 begins there
    // and does not fail on the first model again.
    const one = async (image: DescriptorImage): Promise<DescriptorResult> => {
      const { result, used } = await this.#describeOne(image, current);
      current = used;
      return result;
    };
    // The account's driver decides what a batch may hold; one is handed along for images that have
    // to go singly.
    const together = async (on: ThreadModelSelection): Promise<DescriptorResult[]> =>
      runImageDescriptorBatch(
        images,
        await this.#capability(on),
        (batch, featureCallId) =>
          describeImagesOnVisionModelBatch(this.#host, { ...this.#call(on, 0), featureCallId }, batch),
        one,
      );
    try {
      // The await is needed: a bare return would let the rejection slip past this catch.
      return await together(current);
    } catch (error) {
      this.#host.log.dev('Image descriptor batch failed; falling back to per-image calls:', error);
    }
    // A stop makes the batch fail too. Without this check the images would be sent again, one by
    // one, for a turn that is over.
    if (this.#isCancelled()) return images.map((image) => failed(image, IMAGE_DESCRIPTOR_CANCELLED_MESSAGE));
    if (this.#fallback && !isSameModel(this.#fallback, current)) {
      current = this.#fallback;
      try {
        return await together(current);
      } catch (error) {
        this.#host.log.dev('Image descriptor batch failed on the fallback model; degrading to per-image calls:', error);
      }
    }
    const results: DescriptorResult[] = [];
    // One after another, because a card answered for this image changes the model and the decision
    // for the next.
    for (const image of images) results.push(await one(image));
    return results;
  }

  /** Answers the model too, with which the next image begins. */
  async #describeOne(
    given: DescriptorImage,
    selection: ThreadModelSelection,
  ): Promise<{ result: DescriptorResult; used: ThreadModelSelection }> {
    let image = given;
    let used = selection;
    let triedFallback = false;
    const end = (error: string) => ({ result: failed(image, error), used });
    for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
      if (this.#isCancelled()) return end(IMAGE_DESCRIPTOR_CANCELLED_MESSAGE);
      // Repeated for each attempt, as an answered card has started the watchdog again.
      this.#host.state.sessionWatchdogs.delete(this.#request.sessionId);
      try {
        const description = await describeImageOnVisionModel(this.#host, this.#call(used, attempt), image);
        return { result: { id: image.id, source: image.source, description }, used };
      } catch (error) {
        // A call that was cut off by a stop must not raise a card or move on to another model.
        if (this.#isCancelled()) return end(IMAGE_DESCRIPTOR_CANCELLED_MESSAGE);
        // The file itself cannot be used, so another model would not help and the user is not
        // asked.
        if (error instanceof ImageSourceError) return end(error.message);
        const reason = imageDescriptorFailureMessage(error);
        const kind = error instanceof VisionInactivityError ? 'network' : classifyProviderIssue(reason);
        const { harnessId, providerId, modelId } = used;
        this.#host.log.dev('Image description failed', { harnessId, providerId, modelId, error: reason });
        const message = `The vision model (${this.#host.units['runtime-agents'].visionModelLabel(this.#request.projectId, used)}) failed: ${reason}`;

        // Once the user has let one image go, or nobody answered, later failures end here without
        // a new card.
        if (this.#decision?.action === 'ignore')
          return end(`${message} ${whyIgnored(this.#decision)} without descriptions for this request.`);
        if (this.#decision) {
          const chosen = this.#decision.selection ?? used;
          // The chosen model gets one call per image. If lens was chosen for image 1 and image 2
          // fails on lens, image 2 ends; had it failed on another model, it would move to lens
          // first.
          if (isSameModel(chosen, used))
            return end(`${message} The model that the user chose also failed for this image.`);
          used = chosen;
          continue;
        }
        // Tried once per image and before the user is disturbed.
        if (!triedFallback && this.#fallback && !isSameModel(this.#fallback, used)) {
          triedFallback = true;
          used = this.#fallback;
          continue;
        }
        const answer = await requestImageDescriptorDecision(this.#host, this.#request, used, message, kind, image.id);
        // A stop settles the card as ignored, so this comes before the answer is read; otherwise
        // the stop would be told as a decision.
        if (this.#isCancelled()) return end(IMAGE_DESCRIPTOR_CANCELLED_MESSAGE);
        if (answer.action === 'retry') {
          used = answer.selection ?? used;
          // Stored with the model filled in, so that a plain retry also tells the next images
          // which model was meant.
          this.#decision = { action: 'retry', selection: used };
          continue;
        }
        // After a picked image the others count as ignored, and so does the replacement itself if
        // it fails: no second card is raised.
        this.#decision = answer.action === 'ignore' ? answer : { action: 'ignore' };
        if (answer.action === 'ignore') {
          return end(
            `${message} ${whyIgnored(answer)}. Work with the partial description above if it is usable; otherwise tell the user what is missing and suggest how to fix it.`,
          );
        }
        ({ image } = answer);
      }
    }
    return end('Image description failed after retry');
  }

  /** Under the thread's own account. Nobody else is shown a picture unless the user says so. */
  async #ownModel(thread: Thread): Promise<ThreadModelSelection | undefined> {
    const { settings = {}, projectId } = thread;
    const model = this.#host.units['runtime-agents'].ownVisionModel(projectId, settings);
    return model && { ...model, accountId: await threadAccountId(this.#host, thread, settings) };
  }

  async #askForModel(): Promise<ThreadModelSelection | undefined> {
    // No image id is given, so the card cannot be answered with another picture. A retry that
    // names no model leaves the run without one, and each image then gets an error.
    const answer = await requestImageDescriptorDecision(
      this.#host,
      this.#request,
      undefined,
      'A vision model is required to describe the image for this text-only model.',
      'unknown',
    );
    return answer.action === 'retry' ? answer.selection : undefined;
  }

  async #capability({ harnessId, providerId, accountId }: ThreadModelSelection): Promise<BatchCapability> {
    const account = await this.#host.state.accountRegistry.resolveForProvider(harnessId, providerId, accountId);
    return batchCapabilityOf(
      (await this.#host.units['providers-accounts'].driverForAccount(harnessId, account.id)).capabilities,
    );
  }

  #call(selection: ThreadModelSelection, attempt: number): VisionCall {
    const { projectId, threadId, projectPath, sessionId } = this.#request;
    return {
      projectId,
      threadId,
      projectPath,
      sessionId,
      selection,
      attempt,
      parentTurnId: this.#parentTurnId,
      featureCallId: this.#featureCallId,
    };
  }

  #isCancelled(): boolean {
    return isCutShort(this.#host, this.#request.sessionId);
  }
}

/**
 * The asking model passes these words on, so a timeout must not read as the user's choice.
 */
const whyIgnored = ({ isChosen }: { isChosen?: boolean }): string =>
  isChosen ? 'The user chose to continue' : 'Nobody has said how to go on, so the turn continues';

/**
 * An empty description together with an error marks an image that nobody described.
 */
function failed({ id, source }: DescriptorImage, error: string): DescriptorResult {
  return { id, source, description: '', error };
}

/**
 * The account is left out: the same model under another account counts as the same.
 */
function isSameModel(left: ThreadModelSelection, right: ThreadModelSelection): boolean {
  return left.harnessId === right.harnessId && left.providerId === right.providerId && left.modelId === right.modelId;
}

/**
 * Seconds up to 119, whole minutes from there: 90,000 ms gives "90 seconds", 150,000 ms gives 2.5
 * and so "3 minutes".
 */
function duration(ms: number): string {
  const seconds = Math.round(ms / 1_000);
  if (seconds < 120) return `${seconds} seconds`;
  return `${Math.round(seconds / 60)} minutes`;
}
