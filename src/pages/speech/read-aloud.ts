/*
 * Speaks a text through the workspace's sound player, from segments that the API prepares and
 * synthesizes one by one. The store `now` holds the reading under way and is also what cancels it:
 * stopping, or starting another, replaces its value, and the older loop leaves at its next check.
 */
import type { SynthesizedSegment } from '../../lib/types/speech.ts';
import { answerForm } from '../conversation/answer-words.ts';
import { answerOf, makeTurnReader } from '../conversation/turns.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { soundPlayerOf } from './sound-player.ts';
import { speechModelsOf } from './speech-models.ts';
import { valueOf } from './value-of.ts';

interface Reading {
  /** Of the message. */
  id: string;
  /** Where its words stand. */
  threadId: string | undefined;
}

/** Reads one text at a time, a piece after the other; the next one is made while one is heard. */
export class ReadAloud {
  readonly now = new Store<Reading | null>(null);
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  stop(): void {
    if (!this.now.get()) return;
    // Cleared before the player stops, so a loop that is woken by the silence already finds itself
    // outdated.
    this.now.set(null);
    soundPlayerOf(this.#workspace).stop();
  }

  /** Stops, or reads the newest answer of the open conversation. */
  async toggle(): Promise<void> {
    if (this.now.get()) return this.stop();
    const thread = this.#workspace.currentThread();
    const messages = this.#workspace.open.get()?.conversation.shown.get().messages ?? [];
    const said = thread ? answerForm(this.#workspace, thread).said : String;
    // Turns with an empty answer are passed over, so an older one may be read.
    const turn = makeTurnReader()(messages).findLast((each) => answerOf(each, said) !== '');
    if (!turn) throw new Error('There is no answer to read yet.');
    await this.read(turn.lastId, answerOf(turn, said));
  }

  async read(id: string, markdown: string): Promise<void> {
    const { api, settings } = this.#workspace;
    this.stop();
    const reading = { id, threadId: this.#workspace.currentThread()?.id };
    this.now.set(reading);
    const models = speechModelsOf(this.#workspace);
    const player = soundPlayerOf(this.#workspace);
    // Compared as an object, not by id: reading the same message again makes a new one, and the
    // older run still ends.
    const isCurrent = () => this.now.get() === reading;
    let sessionId: string | undefined;
    try {
      const { runtime, id: artifactId } = await models.require('tts');
      const voice = String(models.voice);
      const withCode = settings.config.get()?.sound.includeCodeBlocksInSpeech ?? false;
      const session = await valueOf(api.invoke('speech:preparePlayback', id, markdown, withCode));
      sessionId = session.sessionId;
      const make = (index: number): Promise<SynthesizedSegment> => {
        const segment = valueOf(
          api.invoke('speech:synthesizePlaybackSegment', session.sessionId, index, runtime, artifactId, voice),
        );
        // One that is no longer waited for fails unheard.
        segment.catch(() => undefined);
        return segment;
      };
      // With three segments, 0 is asked for here, 1 once 0 has arrived and before it is played,
      // and 2 once 1 has arrived. So no more than one is made ahead.
      let next = make(0);
      for (const { index } of session.segments) {
        const { audio } = await next;
        if (!isCurrent()) break;
        if (index + 1 < session.segments.length) next = make(index + 1);
        if (!(await player.play(`read ${id}`, audio, 'audio/wav'))) break;
      }
    } catch (error) {
      // After a stop or a newer reading, a failure concerns nobody and is dropped.
      if (isCurrent()) throw error;
    } finally {
      if (sessionId !== undefined) void api.invoke('speech:cancelPlayback', sessionId);
      // A newer reading has its own entry here, which must not be wiped.
      if (isCurrent()) this.now.set(null);
    }
  }
}

export const readAloudOf = perWorkspace((workspace) => new ReadAloud(workspace));
