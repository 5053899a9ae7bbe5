/*
 * Prepares a refused specification for repair and remembers what was wrong with it. Preparing a
 * repair first saves the refused output among the feature's files, then records a lesson in
 * storage, and finally returns an error that carries the saved path. Later prompts read those
 * lessons back from the same storage path, which depends on the project and the settings. Both
 * saving steps are best effort: a failure is logged and the repair goes on.
 */
import { DEFAULT_AGENT_ID } from '../../../lib/agents.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { Log } from '../../base/logger.ts';
import { specGenerationLesson } from '../../chat/chat-engine/pure/document-repair.ts';
import {
  formatSpecGenerationMemory,
  MAX_SPEC_LESSONS,
  parseSpecGenerationMemory,
  specGenerationMemoryPath,
} from '../../memory/spec-lessons.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import type { FeatureFiles } from '../documents/feature-files.ts';
import { saveRejectedOutput } from '../generation/rejected-output.ts';
import type { RejectedOutput } from '../generation/rejected-output.ts';
import { GeneratedSpecOutputError } from './generated-spec.ts';

export interface RejectedSpec extends RejectedOutput {
  error: GeneratedSpecOutputError;
}

/** Refused specifications are kept for the model that mends them, and what was wrong is told to it in advance next time. */
export class SpecRejections {
  readonly #storage: Pick<StorageEngine, 'read' | 'write'>;
  readonly #files: FeatureFiles;
  readonly #log: Log;

  constructor(storage: Pick<StorageEngine, 'read' | 'write'>, files: FeatureFiles, log: Log) {
    this.#storage = storage;
    this.#files = files;
    this.#log = log;
  }

  /** The error to repair with. Never rejects. */
  async prepareRejectedSpecRepair(rejected: RejectedSpec): Promise<GeneratedSpecOutputError> {
    const { projectId, threadId, attempt, format, settings, error } = rejected;
    const ids = { projectId, threadId };
    // A failed save resolves to undefined after logging, so the repair error below is still built,
    // only without a path to the artifact.
    const path = await this.#persistRejectedSpecOutput(rejected).catch((failure: unknown) => {
      this.#log.error('Rejected specification artifact persistence failed', {
        ...ids,
        attempt,
        format,
        error: errorText(failure),
      });
      return undefined;
    });
    // This has its own catch, so that a lesson that can't be stored does not cost the caller the
    // repair error.
    await this.#rememberSpecGenerationLesson(projectId, settings, error).catch((failure: unknown) => {
      this.#log.error('Specification generation lesson persistence failed', { ...ids, error: errorText(failure) });
    });
    // The diagnostic and the refused output are carried over unchanged; a new error is made to add
    // the path, which was not known when the first one was thrown.
    return new GeneratedSpecOutputError(error.diagnostic, error.rejectedOutput, path);
  }

  /** Answers where it lies, relative to the project. */
  #persistRejectedSpecOutput(rejected: RejectedSpec): Promise<string> {
    return saveRejectedOutput(this.#files, 'err-spec', rejected, { generationVersion: 1 });
  }

  async #rememberSpecGenerationLesson(
    projectId: string,
    settings: RejectedSpec['settings'],
    error: GeneratedSpecOutputError,
  ): Promise<void> {
    const path = specGenerationMemoryPath(projectId, settings);
    const memory = parseSpecGenerationMemory(await this.#storage.read(path), settings);
    const lesson = specGenerationLesson(error);
    const earlier = memory?.lessons ?? [];
    // Lessons are told apart by their code. One already stored with 2 observations becomes 3, and
    // one not seen before starts at 0 + 1 = 1.
    const observations = (earlier.find(({ code }) => code === lesson.code)?.observations ?? 0) + 1;
    const now = Date.now();
    // The lesson just observed is taken out of its old place and appended, which keeps the list
    // ordered from longest unseen to most recent. The slice from the end below relies on that
    // order: over the limit, the lessons not seen for longest are the ones dropped.
    const lessons = [
      ...earlier.filter(({ code }) => code !== lesson.code),
      { ...lesson, observations, lastObservedAt: now },
    ];
    await this.#storage.write(path, {
      schemaVersion: 1,
      harnessId: settings.harnessId ?? DEFAULT_AGENT_ID,
      providerId: settings.providerId,
      modelId: settings.modelId,
      lessons: lessons.slice(-MAX_SPEC_LESSONS),
      updatedAt: now,
    });
  }

  /** A block of the prompt; empty for a model that did nothing wrong yet. */
  async lessons(projectId: string, settings: ThreadSettings): Promise<string> {
    const stored = await this.#storage.read(specGenerationMemoryPath(projectId, settings));
    return formatSpecGenerationMemory(parseSpecGenerationMemory(stored, settings));
  }
}
