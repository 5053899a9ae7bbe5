/*
 * Cleans raw transcripts with either the conversation's model or a local one, and asks the same
 * two sources what a correction teaches. A clean-up branches on its mode; both branches collapse
 * repetitive artifacts first and report in the provenance which lessons were given to the model.
 * Local work goes through the shared queue under the cleanup capability, after #installedModel has
 * picked an artifact. When a clean-up fails the raw text is returned with the error beside it, so
 * a dictation is not lost to its clean-up.
 */
import { errorText } from '../../../lib/error-text.ts';
import { DEFAULT_REFINEMENT_FLAGS } from '../../../lib/speech/cleanup-prompt.ts';
import { speechError } from '../../../lib/speech/speech-error.ts';
import { RUNTIMES_BY_CAPABILITY } from '../../../lib/speech/speech-runtimes.ts';
import { collapseRepetitiveArtifacts } from '../../../lib/speech/word-runs.ts';
import type {
  CleanupProvenance,
  ExtractedLesson,
  SpeechCleanupMode,
  SpeechCorrection,
  SpeechLesson,
  SpeechModelArtifact,
  SpeechModelCatalog,
  SpeechScope,
} from '../../../lib/types/speech.ts';
import { Logger } from '../../base/logger.ts';
import { LlamaServerSpeechBackend } from '../runtimes/llama-server-speech-backend.ts';
import type { CleanupModelReference } from '../speech-backend.ts';
import { requireBackend, type SpeechContext } from '../speech-context.ts';

export interface CleanedTranscript {
  text: string;
  provenance: CleanupProvenance;
}

interface TranscriptCleanerOptions {
  context: SpeechContext;
  catalog: SpeechModelCatalog;
  /** The surest first. */
  lessonsFor(scope: SpeechScope): SpeechLesson[];
}

/** Makes a text of a raw transcript, and finds out what the user's corrections teach. Neither ever fails. */
export class TranscriptCleaner {
  readonly #context: SpeechContext;
  readonly #catalog: SpeechModelCatalog;
  readonly #lessonsFor: (scope: SpeechScope) => SpeechLesson[];

  constructor({ context, catalog, lessonsFor }: TranscriptCleanerOptions) {
    this.#context = context;
    this.#catalog = catalog;
    this.#lessonsFor = lessonsFor;
  }

  async clean(raw: string, mode: SpeechCleanupMode, scope: SpeechScope): Promise<CleanedTranscript> {
    if (mode.kind === 'disabled') return untouched(raw);
    try {
      // The await matters: without it a rejected promise would leave the method directly and skip
      // the catch below.
      return await (mode.kind === 'remote'
        ? this.#cleanRemotely(raw, mode, scope)
        : this.#cleanLocally(raw, mode, scope));
    } catch (error) {
      // The spread comes first, so the message of the original error survives while its code and
      // retry flag are replaced.
      const failure = { ...speechError(error), code: 'cleanup-failed', retryable: true } as const;
      return {
        text: raw,
        provenance: { mode: mode.kind, appliedLessonIds: [], failed: true, error: failure },
      };
    }
  }

  /** What the thread's model makes of it, or else the local one. */
  async learn({ insertedText, sentText, scope }: SpeechCorrection): Promise<ExtractedLesson[]> {
    try {
      // Only a failure leads on to the local model. An empty list from the conversation is an
      // answer and is returned as it is.
      return await this.#context.conversation.learnSpeechLessons({ insertedText, sentText, scope });
    } catch (error) {
      Logger.dev('The conversation could not learn from a correction; asking the local model', errorText(error));
    }
    return this.#learnLocally(insertedText, sentText, scope.kind === 'project' ? 'project' : 'chat');
  }

  async #cleanRemotely(
    raw: string,
    { selection, modelId, flags = DEFAULT_REFINEMENT_FLAGS }: Extract<SpeechCleanupMode, { kind: 'remote' }>,
    scope: SpeechScope,
  ): Promise<CleanedTranscript> {
    const lessons = this.#lessonsFor(scope);
    const answer = await this.#context.conversation.cleanupSpeechTranscript({
      transcript: collapseRepetitiveArtifacts(raw),
      scope,
      selection,
      flags,
      ...(modelId !== undefined && { modelId }),
      ...(lessons.length > 0 && { lessons }),
    });
    return {
      text: answer.text,
      provenance: {
        mode: 'remote',
        modelId: answer.modelId,
        appliedLessonIds: lessons.map(({ id }) => id),
        failed: false,
      },
    };
  }

  async #cleanLocally(
    raw: string,
    { artifactId, flags = DEFAULT_REFINEMENT_FLAGS }: Extract<SpeechCleanupMode, { kind: 'local' }>,
    scope: SpeechScope,
  ): Promise<CleanedTranscript> {
    // Without an installed model the raw text comes back marked modelMissing but not failed, so
    // callers can tell "nothing to clean with" from "cleaning went wrong".
    const artifact = this.#installedModel(artifactId);
    if (!artifact) {
      const { text, provenance } = untouched(raw);
      return { text, provenance: { ...provenance, modelMissing: true } };
    }
    const { runtime } = artifact;
    const backend = requireBackend(this.#context, runtime);
    const reference: CleanupModelReference = {
      ...this.#context.models.require(artifact.id, runtime, 'cleanup'),
      cleanupProfile: cleanupProfileFor(artifact),
    };
    // Only the instruct profile can be told anything besides the transcript. For the normalizer no
    // lessons are looked up, so appliedLessonIds stays empty, and its options are undefined.
    const isInstruct = reference.cleanupProfile === 'instruct';
    const lessons = isInstruct ? this.#lessonsFor(scope) : [];
    // Comes before queueing, while the matching touch waits in finally until the job has settled,
    // so a failed or cancelled job reaches it as well.
    this.#context.eviction.clearEvict('cleanup');
    const job = this.#context.queue.enqueue({
      capability: 'cleanup',
      runtime,
      run: async (signal) => {
        // Warming up is optional for a backend, and it runs inside the job so that it shares the
        // job's turn in the queue and its abort signal.
        await backend.warmup?.(reference, signal);
        const transcript = collapseRepetitiveArtifacts(raw);
        return backend.cleanup(transcript, reference, signal, isInstruct ? { lessons, flags } : undefined);
      },
    });
    const cleaned = await job.result.finally(() => this.#context.eviction.touch('cleanup', runtime));
    // A blank answer would wipe out what the user said, so the raw transcript takes its place. Any
    // other answer is passed on untrimmed.
    return {
      text: cleaned.trim() === '' ? raw : cleaned,
      provenance: {
        mode: 'local',
        runtime,
        artifactId: artifact.id,
        appliedLessonIds: lessons.map(({ id }) => id),
        failed: false,
      },
    };
  }

  /** The preferred one, or else the first of the catalog for its runtime, if that is installed. */
  #installedModel(preferred?: string): SpeechModelArtifact | undefined {
    const isInstalled = ({ id, runtime }: SpeechModelArtifact): boolean =>
      this.#context.models.find(id, runtime) !== undefined;
    // One list for each runtime, in the order of RUNTIMES_BY_CAPABILITY. Retired artifacts are
    // left out here, so not even a preferred id can bring one back.
    const candidates = RUNTIMES_BY_CAPABILITY.cleanup.map((runtime) =>
      this.#catalog.artifacts.filter(
        (each) => each.capability === 'cleanup' && each.runtime === runtime && each.qualification.status !== 'retired',
      ),
    );
    // The preferred id may stand anywhere in the lists, but the fallback looks only at the head of
    // each. With a1 and a2 for one runtime and b1 for the next, and only a2 and b1 installed, no
    // preference gives b1; a2 has to be asked for by id.
    return (
      candidates.flat().find((each) => each.id === preferred && isInstalled(each)) ??
      candidates.flatMap(([first]) => first ?? []).find(isInstalled)
    );
  }

  /** Asks only a model that is loaded anyway, for a clean-up. */
  async #learnLocally(inserted: string, sent: string, mode: 'project' | 'chat'): Promise<ExtractedLesson[]> {
    const artifact = this.#installedModel();
    const backend = artifact && this.#context.backends.get(artifact.runtime);
    // Learning needs both the instruct family and the one backend class that offers
    // learnFromCorrection. With anything else the correction teaches nothing, and no job is
    // queued.
    if (artifact?.familyId !== 'qwen-cleanup' || !(backend instanceof LlamaServerSpeechBackend)) return [];
    const job = this.#context.queue.enqueue({
      capability: 'cleanup',
      runtime: artifact.runtime,
      run: (signal) => backend.learnFromCorrection(inserted, sent, mode, signal),
    });
    // A missing answer and a failed or cancelled job both become an empty list, since learning is
    // an extra that must not disturb the caller.
    return job.result.then(
      (lessons) => lessons ?? [],
      () => [],
    );
  }
}

function untouched(text: string): CleanedTranscript {
  return { text, provenance: { mode: 'none', appliedLessonIds: [], failed: false } };
}

/**
 * Families other than this one are treated as plain normalizers, so a new instruct family has to
 * be added here before it receives lessons and flags.
 */
function cleanupProfileFor({ familyId }: SpeechModelArtifact): CleanupModelReference['cleanupProfile'] {
  return familyId === 'qwen-cleanup' ? 'instruct' : 'normalizer';
}
