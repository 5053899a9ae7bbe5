/*
 * Sends one call to the app through the turn's relay and returns the value of its answer. Each way
 * to fail becomes an HTTP error: 503 when the turn has no relay, 502 when the relay cannot be
 * reached or its answer is not a success.
 */
import { randomUUID } from 'node:crypto';
import { errorText } from '../../../lib/error-text.ts';
import { callVantleUtility, VantleUtilityHttpError } from './host-http.ts';
import type { VantleUtilityTurnInput } from './turn-input.ts';

/** The user may take a day over a card; how long a call waits is the app's to decide. */
const RELAY_CALL_TIMEOUT_MS = 25 * 3_600_000;

export async function askVantleUtilityRelay(
  turn: VantleUtilityTurnInput,
  route: string,
  input: unknown,
): Promise<unknown> {
  const { turnId, relayUrl } = turn;
  if (relayUrl === undefined)
    throw new VantleUtilityHttpError(503, `${route} needs the app, which is not connected to this turn.`);
  const call = { kind: 'ask', id: randomUUID(), turnId, route, input };
  const { status, answer } = await callVantleUtility(relayUrl, call, { timeoutMs: RELAY_CALL_TIMEOUT_MS }).catch(
    (error: unknown) => {
      const reason = errorText(error) || 'the relay is gone.';
      throw new VantleUtilityHttpError(502, `The app could not be reached for ${route}: ${reason}`);
    },
  );
  if (answer?.ok) return answer.value;
  // The app's own error text is preferred; the status is named only without one.
  throw new VantleUtilityHttpError(
    502,
    answer?.error ?? `The app answered ${route} with something the host cannot read (HTTP ${status}).`,
  );
}
