/*
 * Turns one line of relay output into a typed event, or throws a RelayFrameError that says what
 * was wrong with it. The line is parsed as JSON, must be a record, and is then checked by its
 * kind. Each event is built anew from the checked fields, so extra fields in the frame do not pass
 * through.
 */
import { isRecord } from '../../../lib/validation.ts';
import type { RelayEvent } from '../../../lib/vantles/utility-turn.ts';

export class RelayFrameError extends Error {
  override readonly name = 'RelayFrameError';

  constructor(said: string) {
    super(`The Vantle utility relay ${said}`);
  }
}

/** Refuses all it does not know: to pass over a call would leave the turn waiting for its answer. */
export function parseRelayEvent(line: string): RelayEvent {
  const event = jsonOf(line);
  if (!isRecord(event)) throw new RelayFrameError('sent a frame that is not a relay event.');
  const { kind } = event;
  if (kind === 'ready') {
    const { port, hostProtocolVersion } = event;
    // Port 0 is refused as well: the range is 1 to 65535.
    if (typeof port !== 'number' || !Number.isInteger(port) || port < 1 || port > 65_535)
      throw new RelayFrameError('reported an invalid port.');
    if (typeof hostProtocolVersion !== 'number') throw new RelayFrameError('reported no host protocol version.');
    return { kind, port, hostProtocolVersion };
  }
  if (kind === 'ask') {
    // A call without input carries null; its content is not checked here.
    const { id, turnId, route, input = null } = event;
    if (!isText(id) || !isText(route)) throw new RelayFrameError('sent a call with no route or no id.');
    if (!isText(turnId)) throw new RelayFrameError('sent a call bound to no turn.');
    return { kind, id, turnId, route, input };
  }
  if (kind === 'failed') {
    const { error } = event;
    // A failure report is never refused for its wording: missing, non-text or blank errors get the
    // general sentence.
    return { kind, error: isText(error) && error.trim() ? error : 'The Vantle utility relay failed.' };
  }
  throw new RelayFrameError('sent a frame this app does not understand.');
}

function jsonOf(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    throw new RelayFrameError('sent a frame that is not JSON.');
  }
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
