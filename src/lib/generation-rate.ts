/** How much of a message's output was seen while it was generated. */
export interface GenerationWindow {
  /** Every character of output. */
  chars: number;
  /** Those that came at a speed at which models write. */
  measuredChars: number;
}

/** Below this share most of the output came in flushes, and its time says nothing about the model. */
const MIN_MEASURED_SHARE = 0.8;

/** Whether a rate may be shown for the message, live and when it is opened again. */
export function windowCoversOutput({ chars, measuredChars }: GenerationWindow): boolean {
  return chars > 0 && measuredChars / chars >= MIN_MEASURED_SHARE;
}
