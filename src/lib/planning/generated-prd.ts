import { errorText } from '../error-text.ts';
import type { PrdContent } from '../types/planning/prd.ts';
import { GeneratedOutputError } from './generated-output-error.ts';
import { parseGeneratedPrdContent } from './prd-content.ts';

export class GeneratedPrdOutputError extends GeneratedOutputError {
  override readonly name = 'GeneratedPrdOutputError';
}

/** A document as a model submitted it. Every fault becomes the one error that asks for a repair. */
export function parsePrdGeneratedOutput(value: unknown): PrdContent {
  try {
    return parseGeneratedPrdContent(value);
  } catch (error) {
    throw new GeneratedPrdOutputError(errorText(error), JSON.stringify(value, null, 2));
  }
}
