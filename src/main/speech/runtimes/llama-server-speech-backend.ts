/*
 * Runs transcripts and corrections through a llama.cpp server and reads the text out of its
 * answers. warmup has to come first: it obtains the server from the registry and keeps the handle
 * that cleanup and learnFromCorrection share through #complete. Answers lose their thinking part
 * before either method interprets them. dispose gives the handle back, after which requests fail
 * until the next warmup.
 */
import { buildCleanupSystemPrompt, DEFAULT_REFINEMENT_FLAGS } from '../../../lib/speech/cleanup-prompt.ts';
import {
  formatLessons,
  LESSON_SYSTEM_PROMPT,
  lessonUserPrompt,
  parseLessonExtraction,
} from '../../../lib/speech/lesson-extraction.ts';
import type { ExtractedLesson, SpeechCapability } from '../../../lib/types/speech.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { LocalAiRuntimeRegistry, LocalAiServerHandle } from '../../local-ai/llama/local-ai-runtime-registry.ts';
import { postToModel } from '../../local-ai/llama/model-request.ts';
import { locateGgufModel } from '../../search/models/model-files.ts';
import type { CleanupContext, CleanupModelReference, SpeechBackend, SpeechModelReference } from '../speech-backend.ts';

const LESSON_INSTRUCTIONS = `You get a JSON object with the transcript. It may also hold lessons, which were learned from how this person edits their dictations: follow each one that applies.`;
/** For models that are trained on nothing but this. */
const NORMALIZER_SYSTEM_PROMPT = 'Normalize the transcript. Return the normalized text only.';
/**
 * Stands on its own line above the transcript; other cleanup models get a JSON object instead.
 */
const NORMALIZER_CONTROL_LINE = 'Transcript:';

interface ServerRequest {
  runtimes: Pick<LocalAiRuntimeRegistry, 'ensureServer' | 'isAlive' | 'isLoaded' | 'release'>;
  /** The llama.cpp server of this machine. */
  program(): Promise<string | undefined>;
  /** Hears of each server that starts. */
  onSpawn(pid: number, command: string, cwd: string): void;
}

/** Cleans transcripts and learns from corrections with a language model on this machine. */
export class LlamaServerSpeechBackend implements SpeechBackend {
  readonly runtime = 'gguf';
  readonly #options: ServerRequest;
  /**
   * Set by warmup and cleared by dispose together with the model file, which tells whether the
   * next warmup asks for another model.
   */
  #handle: LocalAiServerHandle | undefined;
  #modelFile: string | undefined;

  constructor(options: ServerRequest) {
    this.#options = options;
  }

  /**
   * Depends on the program alone: without an executable nothing is offered, whatever models are
   * installed.
   */
  async capabilities(): Promise<SpeechCapability[]> {
    return (await this.#options.program()) === undefined ? [] : ['cleanup'];
  }

  /** Keeps the server that runs for the same model. */
  async warmup(artifact: SpeechModelReference): Promise<void> {
    const modelFile = await locateGgufModel(artifact.directory, 'cleanup');
    const executable = await this.#options.program();
    if (executable === undefined) throw new Error('No llama.cpp runtime is available.');
    // The server of another model is released before the new one is requested. If that request
    // then fails, no handle is left, and #complete reports that nothing is running.
    if (this.#handle && this.#modelFile !== modelFile) await this.dispose();
    this.#handle = await this.#options.runtimes.ensureServer({
      runtime: 'llama.cpp',
      modelFile,
      executable,
      args: serverArguments(modelFile),
      cwd: process.cwd(),
      label: 'speech-cleanup',
      onSpawn: this.#options.onSpawn,
    });
    // Noted only after the server was obtained, so a failed start isn't remembered as the current
    // model.
    this.#modelFile = modelFile;
  }

  async transcribe(): Promise<string> {
    throw new Error('The GGUF runtime does not provide speech-to-text.');
  }

  async synthesize(): Promise<void> {
    throw new Error('The GGUF runtime does not provide speech synthesis.');
  }

  async cleanup(
    transcript: string,
    { cleanupProfile }: CleanupModelReference,
    signal: AbortSignal,
    { flags = DEFAULT_REFINEMENT_FLAGS, lessons = [] }: Partial<CleanupContext> = {},
  ): Promise<string> {
    // This profile gets neither flags nor lessons, and an empty answer is passed on as it is,
    // while the path below treats one as a failure.
    if (cleanupProfile === 'normalizer')
      return this.#complete(NORMALIZER_SYSTEM_PROMPT, `${NORMALIZER_CONTROL_LINE}\n${transcript}`, signal);
    const system = `${buildCleanupSystemPrompt(flags)}\n\n${LESSON_INSTRUCTIONS}`;
    // The key is left out when there are no lessons, as the instructions allow. JSON keeps the
    // words of the transcript apart from the lessons.
    const request = { transcript, ...(lessons.length > 0 && { lessons: formatLessons(lessons) }) };
    const text = await this.#complete(system, JSON.stringify(request), signal);
    // An answer that held nothing but thinking is empty by now and fails here too, rather than
    // replacing the transcript with nothing.
    if (text === '') throw new Error('The cleanup model returned an empty transcript.');
    return text;
  }

  /** Undefined when the model's answer can't be read. Asks only a server that runs already. */
  async learnFromCorrection(
    insertedText: string,
    sentText: string,
    mode: 'project' | 'chat',
    signal: AbortSignal,
  ): Promise<ExtractedLesson[] | undefined> {
    const answer = await this.#complete(LESSON_SYSTEM_PROMPT, lessonUserPrompt(insertedText, sentText, mode), signal);
    return parseLessonExtraction(answer);
  }

  isResident(): boolean {
    return this.#handle !== undefined && this.#options.runtimes.isLoaded(this.#handle);
  }

  async dispose(): Promise<void> {
    // The fields are cleared before the wait, so a request that comes during the release fails at
    // once and doesn't reach a server that is going away.
    const handle = this.#handle;
    this.#handle = undefined;
    this.#modelFile = undefined;
    if (handle) await this.#options.runtimes.release(handle);
  }

  async #complete(system: string, user: string, signal: AbortSignal): Promise<string> {
    const handle = this.#handle;
    if (!handle || !this.#options.runtimes.isAlive(handle)) throw new Error('The cleanup runtime is not running.');
    // Temperature 0 makes the model take its likeliest words rather than vary them. The answer has
    // to come whole because contentOf reads a finished object. The prompt cache lets the server
    // reuse the part that a request shares with the one before, such as the same system prompt.
    const request = {
      messages: [
        { role: 'system', content: system },
        { role: 'user', content: user },
      ],
      temperature: 0,
      stream: false,
      cache_prompt: true,
    };
    const answer = await postToModel(handle, '/v1/chat/completions', request, { model: 'cleanup', signal });
    return withoutThinking(contentOf(answer));
  }
}

function serverArguments(modelFile: string): string[] {
  // The template has to be the last argument, as the value of the flag that ends the settings. The
  // model path stays out of the split because it may contain spaces. Port 0 lets the system choose
  // a free port.
  const template = JSON.stringify({ enable_thinking: false });
  const settings = '--host 127.0.0.1 --port 0 --ctx-size 8192 --parallel 1 --jinja --chat-template-kwargs';
  return ['--model', modelFile, ...settings.split(' '), template];
}

/** Fails for an answer that breaks off: the rest of what was said would be lost. */
function contentOf(answer: unknown): string {
  // An answer of another shape gives an empty list and thus an empty text; the callers decide what
  // that means.
  const choices = isRecord(answer) && Array.isArray(answer['choices']) ? answer['choices'].filter(isRecord) : [];
  // The server reports this reason when it ran out of tokens before the model had finished.
  if (choices.some((choice) => choice['finish_reason'] === 'length'))
    throw new Error('The text is too long for the cleanup model.');
  return choices
    .map(({ message }) => (isRecord(message) ? message['content'] : undefined))
    .filter((content) => typeof content === 'string')
    .join('');
}

/** Some models think aloud although they are told not to. */
function withoutThinking(text: string): string {
  // Drops everything up to the first closing tag, even when the opening one is missing: both
  // "<think>hm</think> Hello." and "hm</think> Hello." become "Hello.". Without a closing tag the
  // text is only trimmed.
  return text.replace(/^\s*(?:<think>)?[\s\S]*?<\/think>/, '').trim();
}
