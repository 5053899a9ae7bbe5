import { GeneratedOutputError } from '../../../lib/planning/generated-output-error.ts';
import type { GeneratedOutput, GenerationPrompt, GenerationSession } from './generation-session.ts';

export interface RejectedAttempt {
  /** Counted from 1. */
  attempt: number;
  format: GeneratedOutput['format'];
}

export interface DocumentGeneration<Content> {
  prompt: GenerationPrompt;
  /** The first answer and its repairs. */
  attempts: number;
  /** The content of an answer. A `GeneratedOutputError` asks for a repair; any other failure ends the generation. */
  read: (output: GeneratedOutput) => Content | Promise<Content>;
  /** Keeps a refused answer and says what the model is asked next. */
  repair: (error: GeneratedOutputError, rejected: RejectedAttempt) => Promise<string>;
  onAttempt?: (attempt: number) => void | Promise<void>;
}

/** Asks until the answer is a valid document. The last refusal is thrown, after it was kept like the others. */
export async function generateDocument<Content>(
  session: Pick<GenerationSession, 'ask'>,
  { prompt, attempts, read, repair, onAttempt }: DocumentGeneration<Content>,
): Promise<Content> {
  let { text } = prompt;
  for (let attempt = 1; ; attempt += 1) {
    await onAttempt?.(attempt);
    const output = await session.ask({ ...prompt, text });
    try {
      return await read(output);
    } catch (error) {
      if (!(error instanceof GeneratedOutputError)) throw error;
      text = await repair(error, { attempt, format: output.format });
      if (attempt >= attempts) throw error;
    }
  }
}
