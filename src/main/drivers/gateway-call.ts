import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { json } from 'node:stream/consumers';
import type { UtilityGatewayEndpoint } from '../../lib/types/utility.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { textOf } from '../../lib/wire-readers.ts';

const GATEWAY_CALL_TIMEOUT_MS = 120_000;
export const GATEWAY_CALL_FAILED = 'Utility tool call failed';

/**
 * For a harness that calls the gateway itself. Any tool may wait for the user, a command for its approval and a server for
 * its sign-in, so this is no `fetch`, which gives up after five minutes.
 */
export async function callGateway(
  { url, token, timeoutMs = GATEWAY_CALL_TIMEOUT_MS }: UtilityGatewayEndpoint,
  route: string,
  input: UnknownRecord,
  cancelled?: AbortSignal,
): Promise<unknown> {
  const signal = AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(cancelled ? [cancelled] : [])]);
  const sent = request(`${url}${route}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    // A proxy that the process uses for models must not see the token.
    agent: false,
    signal,
  });
  sent.end(JSON.stringify(input));
  try {
    const [response] = (await once(sent, 'response')) as [IncomingMessage];
    const body = await json(response);
    if (response.statusCode === 200) return body;
    throw new Error((isRecord(body) && textOf(body, 'error')) || GATEWAY_CALL_FAILED);
  } catch (error) {
    throw signal.aborted ? signal.reason : error;
  }
}
