/*
 * Takes one dictation at a time from the microphone into the draft of the thread where it began.
 * The take store holds its state: null, then opening, listening and writing, then null again.
 * start opens a recorder, stop finishes it and has it written down, and leave drops it or stops
 * waiting. Every wait can be overtaken by another action, so the code looks at the take again
 * before it acts on a result. A subscription mirrors the take into workspace.spoken for the rest
 * of the app.
 */
import type { SpeechSettings } from '../../lib/types/app-config.ts';
import type { SpeechCleanupMode, SpeechTranscription, SpeechTranscriptionJob } from '../../lib/types/speech.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { FailureWithStep, sentenceOf, type Notice } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { playNotes } from '../ui/play-notes.ts';
import { correctionsOf, speechScopeOf } from './corrections.ts';
import { noteUnderWay, showRecordings } from './interrupted.ts';
import { readAloudOf } from './read-aloud.ts';
import { recordHere, recordNatively, type Recording } from './recorder.ts';
import { noteDictated } from './recording-key.ts';
import { speechModelsOf, type SpeechModels, type UsableModel } from './speech-models.ts';
import { valueOf } from './value-of.ts';

/** In hertz. */
const CUES = {
  listeningStarted: [523, 784],
  recordingStopped: [784, 523],
  transcriptReady: [784, 1047],
} satisfies Record<string, readonly number[]>;
export type Cue = keyof typeof CUES;
/**
 * Upper bound for what playNotes gets: a volume of 0.5 becomes 0.1.
 */
const LOUDEST = 0.2;
/** What took longer to say is not dropped at one press. */
const SOON_SAID_AGAIN_MS = 10_000;
/** Remembers that a model for clean-up was offered. */
const OFFERED_KEY = 'speech-cleanup-offered';
/** The notice that nothing is heard, until something is. */
const NOT_BEGUN = 'dictation';
/**
 * A fixed id, so that the next dictation can take down the complaint of the last.
 */
const NOT_CLEANED = 'dictation-clean-up';

/** Known once the recorder has answered, which may have to open the microphone first. */
type NativeStart = Promise<{ pressedAt: number } | undefined>;

/** One dictation on its way into a composer. */
export interface Take {
  thread: Thread;
  phase: 'opening' | 'listening' | 'writing';
  /**
   * Missing only while opening; listening and writing both carry it.
   */
  recording?: Recording;
}

/** From the microphone into the composer of the thread where it began, whatever is open by then. */
export class Dictation {
  /**
   * Each phase sets a new object instead of changing the old one, because stop recognises its own
   * take by identity.
   */
  readonly take = new Store<Take | null>(null);
  readonly #workspace: Workspace;
  readonly #models: SpeechModels;
  /** The latest recording that is being written down, and the work on it. */
  #job: SpeechTranscriptionJob | undefined;
  readonly #showRecordings: NonNullable<Notice['action']>;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.#models = speechModelsOf(workspace);
    this.#showRecordings = showRecordings(workspace);
    // While opening, spoken stays null, as nothing is recorded yet. Afterwards it names the
    // thread, and has a stop function only while listening. Others tell listening from writing by
    // whether stop is there, so it must not be set in both.
    this.take.subscribe(() => {
      const take = this.take.get();
      noteUnderWay(take?.recording !== undefined);
      const isHeard = take && take.phase !== 'opening';
      workspace.spoken.set(
        isHeard
          ? { threadId: take.thread.id, ...(take.phase === 'listening' && { stop: () => void this.stop() }) }
          : null,
      );
    });
    workspace.api.on('speech:event', (event) => {
      // Jobs of any recording arrive here, not just those begun by this class, so leave compares
      // the attempt before it cancels one.
      if (event.kind === 'transcription') this.#job = event.job;
      if (event.kind === 'capture' && event.capture.state === 'stopping') this.#tellMissing(event.capture.missingMs);
    });
    // Nobody would see any more that the microphone is open.
    workspace.threads.all.subscribe(() => {
      // Stops rather than discards: the recording is finished and written down, and #insert then
      // finds the thread gone and points to the kept recording.
      const take = this.take.get();
      if (take?.phase === 'listening' && !workspace.threads.get(take.thread.id)) void this.stop();
    });
  }

  /** Begins, or ends what has begun. `native` tells when the key was pressed, if the device has a recorder of its own. */
  async toggle(thread: Thread | undefined, native?: NativeStart): Promise<void> {
    // A press while opening or writing does nothing. A locked thread can't begin a dictation, but
    // one already listening can still be stopped.
    const take = this.take.get();
    if (take?.phase === 'listening') await this.stop();
    else if (!take && thread && !thread.userInputLocked) await this.start(thread, native);
  }

  async start(thread: Thread, native?: NativeStart): Promise<void> {
    const { api, notices } = this.#workspace;
    if (this.take.get()) return;
    // Taken before the first wait, so that it covers all moving about while the microphone opens.
    const hasGoneOn = this.#workspace.navigation.watch();
    const opening: Take = { thread, phase: 'opening' };
    // Set before anything is awaited: a second call in the meantime sees it and returns.
    this.take.set(opening);
    readAloudOf(this.#workspace).stop();
    try {
      // Asked for before recording, so that nobody speaks into a dictation that no model could
      // write down.
      const model = await this.#model();
      const scope = speechScopeOf(thread);
      const inPage = () => recordHere(api, scope, (message) => this.#lost(message));
      const pressed = await native;
      // The device's own recorder is used when it reports a key press. If it fails, or there was
      // no press, the page records instead, and only a failure there ends the attempt.
      const recording = await (pressed ? recordNatively(api, scope, pressed.pressedAt).catch(inPage) : inPage());
      this.take.set({ thread, phase: 'listening', recording });
      notices.dismiss(NOT_BEGUN);
      // Enter ends it there.
      if (this.#workspace.currentThread()?.id === thread.id && !hasGoneOn()) this.#workspace.composer.current?.focus();
      this.#cue('listeningStarted');
      noteDictated();
      // Loads the model while the person is still speaking, to shorten the wait after stop.
      // Nothing depends on the answer, so it is not awaited.
      if (model) void api.invoke('speech:preloadAsr', model.runtime, model.id);
    } catch (error) {
      this.take.set(null);
      // A recorder prepared by the key press would otherwise stay armed with no take to end it.
      if (native) void api.invoke('speech:disarmNativeCapture');
      notices.fail(error, NOT_BEGUN);
    }
  }

  async stop(): Promise<void> {
    const { thread, recording, phase } = this.take.get() ?? {};
    if (!thread || !recording || phase !== 'listening') return;
    const writing: Take = { thread, recording, phase: 'writing' };
    this.take.set(writing);
    // False once leave has cleared the take or a newer dictation has replaced it. A late
    // transcript, or a late error, is then dropped without a word.
    const isWanted = () => this.take.get() === writing;
    try {
      const { id } = await recording.finish();
      if (!isWanted()) return;
      this.#cue('recordingStopped');
      const { finalTranscript, cleanupFailure } = await this.#writeDown(id, thread);
      if (!isWanted()) return;
      this.take.set(null);
      this.#insert(thread, finalTranscript.trim(), recording.startedAt);
      this.#tellCleanup(cleanupFailure);
    } catch (error) {
      if (!isWanted()) return;
      this.take.set(null);
      this.#fail(sentenceOf(error));
    }
  }

  /** Drops what is being said, or no longer waits for it to be written down. */
  leave(): void {
    // Without a recording there is nothing to drop, so a take that is still opening is left to
    // start.
    const { recording, phase } = this.take.get() ?? {};
    if (!recording) return;
    const { api, asked, notices } = this.#workspace;
    if (phase === 'writing') {
      this.take.set(null);
      // Only the job for this very recording is cancelled; the last one heard of may belong to
      // another.
      if (this.#job?.attemptId === recording.attemptId) void api.invoke('speech:cancelJob', this.#job.id);
      notices.add({ kind: 'info', message: 'Your recording is kept.', action: this.#showRecordings });
      return;
    }
    const discard = (): void => {
      // The question may be answered after the take has ended or another has begun; neither may
      // lose a recording to it.
      if (this.take.get()?.recording !== recording) return;
      this.take.set(null);
      void notices.attempt(() => recording.discard());
    };
    // After 9 seconds it is dropped at once, from 10 seconds on it asks.
    if (Date.now() - recording.startedAt < SOON_SAID_AGAIN_MS) discard();
    else
      asked.set({
        title: 'Discard the recording?',
        text: 'What you have said is gone then.',
        confirm: 'Discard',
        run: discard,
      });
  }

  /** Undefined where only the thread's model writes down what is said. */
  async #model(): Promise<UsableModel | undefined> {
    try {
      return await this.#models.require('asr');
    } catch (error) {
      // A missing local model is no obstacle when recordings go to the thread's model; otherwise
      // the error ends start.
      if (this.#sound?.voiceRecordingEnabled) return undefined;
      throw error;
    }
  }

  async #writeDown(attemptId: string, thread: Thread): Promise<SpeechTranscription> {
    const { api } = this.#workspace;
    // Models and settings are read now, not at start, so a change made while speaking counts.
    const model = this.#models.chosen('asr');
    const language = languageOf(this.#sound);
    const cleanup = cleanupModeOf(this.#sound, this.#models.chosen('cleanup')?.id);
    if (this.#sound?.voiceRecordingEnabled) {
      const answer = await api.invoke(
        'speech:transcribeAudioToLlm',
        attemptId,
        speechScopeOf(thread),
        language,
        cleanup,
      );
      // Not every model can hear.
      if (answer.ok || !model || answer.error.code === 'cancelled') return valueOf(Promise.resolve(answer));
    }
    // Reached when recordings are not sent and no local model is chosen.
    if (!model) throw new Error('Dictation needs a model that understands speech.');
    return valueOf(api.invoke('speech:transcribe', attemptId, model.runtime, model.id, language, cleanup));
  }

  #insert(thread: Thread, text: string, begunAt: number): void {
    const { drafts, notices, composer } = this.#workspace;
    if (text === '') return notices.add({ kind: 'info', message: 'Nothing was understood.' });
    if (!this.#workspace.threads.get(thread.id))
      return notices.add({
        kind: 'info',
        message: 'The thread that you dictated in is gone. What you said is kept.',
        action: this.#showRecordings,
      });
    this.#cue('transcriptReady');
    // The draft is read at this moment, so whatever was typed during the transcription stays. The
    // caret counts only in the open thread; elsewhere the words go to the end.
    const now = drafts.of(thread).get();
    const isOpen = this.#workspace.currentThread()?.id === thread.id;
    const { before, after } = roomFor(now.text, isOpen ? composer.current?.caret() : undefined);
    drafts.change(thread, { ...now, text: before + text + after }, begunAt);
    // Gets the text before the words with its added space, just as it now stands in the draft, so
    // that learn can find the same beginning in the sent message.
    correctionsOf(this.#workspace).note(thread.id, before, text);
    // Whoever writes elsewhere by then, perhaps a password, goes on there.
    const isFree = document.activeElement === document.body || composer.current?.hasKeyboard();
    if (isFree && isOpen) composer.current?.focus(before.length + text.length);
    this.#offerCleanup();
  }

  #tellCleanup(failure: string | undefined): void {
    const { notices, navigation } = this.#workspace;
    // Comes before the check, so a clean-up that worked also clears an older complaint.
    notices.dismiss(NOT_CLEANED);
    if (failure === undefined) return;
    notices.add({
      id: NOT_CLEANED,
      kind: 'error',
      message: `Your words stand as they were heard: they could not be cleaned up. ${failure}`,
      action: { label: 'Show the settings', run: () => navigation.openSettings('speech', 'dictation') },
    });
  }

  /** Once: most people don't know that there is one. */
  #offerCleanup(): void {
    const { notices, navigation } = this.#workspace;
    const isMissing = this.#sound?.localCleanupEnabled && !this.#models.chosen('cleanup');
    // Offered only if local clean-up is on without a model and no remote one does the work. The
    // mark is kept in localStorage, so it outlasts a restart.
    if (!isMissing || this.#sound?.remoteCleanupEnabled || localStorage.getItem(OFFERED_KEY)) return;
    localStorage.setItem(OFFERED_KEY, 'yes');
    notices.add({
      kind: 'info',
      message: 'This is what was heard, word for word. A small model on this computer can clean it up.',
      action: { label: 'Show the models', run: () => navigation.openSettings('speech', 'models') },
    });
  }

  #tellMissing(missingMs = 0): void {
    if (missingMs === 0) return;
    this.#workspace.notices.add({
      // Says more than that it was lost.
      id: 'microphone-lost',
      kind: 'error',
      message: `${Math.round(missingMs / 1_000)} seconds of what you said are missing from your dictation.`,
      action: this.#showRecordings,
    });
  }

  #lost(message: string): void {
    // Clearing the take also makes a stop that is still waiting give up.
    this.take.set(null);
    this.#fail(message);
  }

  /** The recording is kept, whatever went wrong with it. */
  #fail(message: string): void {
    // Ends the message with exactly one full stop, whether or not it came with one, before the
    // next sentence follows.
    this.#workspace.notices.fail(
      new FailureWithStep(`${message.replace(/\.?$/, '.')} Your recording is kept.`, this.#showRecordings),
    );
  }

  get #sound(): SpeechSettings | undefined {
    return this.#workspace.settings.config.get()?.sound;
  }

  #cue(cue: Cue): void {
    const cues = this.#sound?.cues;
    if (cues?.[cue]) playCue(cue, cues.volume);
  }
}

export const dictationOf = perWorkspace((workspace) => new Dictation(workspace));

/** What stands around words that are put at the caret, or else at the end. */
function roomFor(draft: string, caret = draft.length): { before: string; after: string } {
  // Puts spaces only where words would run together. With “Hello.” and the caret at 5, “world”
  // gives “Hello world.”: a space is added before, but none ahead of the full stop.
  const before = draft.slice(0, caret);
  const after = draft.slice(caret);
  return {
    before: before === '' || /\s$/.test(before) ? before : `${before} `,
    after: after === '' || /^[\s.,;:!?)]/.test(after) ? after : ` ${after}`,
  };
}

export function playCue(cue: Cue, volume: number): void {
  if (volume > 0) playNotes(CUES[cue], volume * LOUDEST);
}

/** Of several languages the model finds out which it is. */
export function languageOf(sound: Pick<SpeechSettings, 'preferredLanguages'> | undefined): string {
  // No language or several give “auto”; exactly one is passed on as it is.
  const [language, ...others] = sound?.preferredLanguages ?? [];
  return language !== undefined && others.length === 0 ? language : 'auto';
}

export function cleanupModeOf(sound: SpeechSettings | undefined, artifactId: string | undefined): SpeechCleanupMode {
  if (!sound) return { kind: 'disabled' };
  const { refinementFlags: flags, remoteCleanupSelection: selection, remoteCleanupModelId: modelId } = sound;
  // Remote clean-up wins when both are on. A fixed selection without a model falls back to the
  // conversation's model.
  if (sound.remoteCleanupEnabled)
    return selection === 'fixed' && modelId
      ? { kind: 'remote', selection, modelId, flags }
      : { kind: 'remote', selection: 'conversation', flags };
  // Stays local even without a chosen model; the id is then left out altogether.
  return sound.localCleanupEnabled ? { kind: 'local', flags, ...(artifactId && { artifactId }) } : { kind: 'disabled' };
}
