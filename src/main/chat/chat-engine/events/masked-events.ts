import type { AgentEvent, PartDeltaEvent } from '../../../../lib/types/agent-event.ts';
import { hasSecretMasks, maskContent, maskFailure, maskText, openSecretLength } from '../../../base/secret-masks.ts';

/** An agent that prints a secret does not pause so long within it. */
const PAUSE_MS = 500;
/** From so few letters nobody guesses a secret, while the reader of an answer misses them. */
const HARMLESS_LENGTH = 3;

/** The end of a stream, kept back until it is known not to begin a secret. */
interface HeldEnd {
  event: PartDeltaEvent;
  /** How many of its letters are shown all the same. */
  shown: number;
  timer?: ReturnType<typeof setTimeout>;
}

/** A driver's listener that hands on its parts without the secrets of their thread. */
export function maskingListener(
  threadOf: (sessionId: string) => string | undefined,
  deliver: (event: AgentEvent) => void,
): (event: AgentEvent) => void {
  /** By session id. */
  const held = new Map<string, HeldEnd>();
  const show = (end: HeldEnd): void => {
    const delta = end.event.delta.slice(end.shown);
    end.shown = end.event.delta.length;
    if (delta !== '') deliver({ ...end.event, delta });
  };
  const hold = (end: HeldEnd): void => {
    held.set(end.event.sessionId, end);
    if (end.event.delta.length <= HARMLESS_LENGTH) end.timer = setTimeout(show, PAUSE_MS, end).unref();
  };
  return (event) => {
    if (event.type === 'catalog.updated' || event.type === 'usage.updated') return deliver(event);
    const { sessionId } = event;
    const threadId = threadOf(sessionId);
    const before = held.get(sessionId);
    clearTimeout(before?.timer);
    held.delete(sessionId);
    if (event.type !== 'message.part.delta' || !hasSecretMasks(threadId)) {
      if (before) show(before);
      const isMasked = event.type === 'message.part.updated' && hasSecretMasks(threadId);
      return deliver(isMasked ? { ...event, part: maskContent(threadId, event.part) } : maskFailures(threadId, event));
    }
    const continues = before?.event.partId === event.partId && before.event.field === event.field;
    if (before && !continues) show(before);
    const [start, shown] = continues ? [before.event.delta, before.shown] : ['', 0];
    const text = maskText(threadId, start + event.delta);
    const known = text.startsWith(start.slice(0, shown)) ? shown : 0;
    const safe = text.length - openSecretLength(threadId, text);
    if (safe > known) deliver({ ...event, delta: text.slice(known, safe) });
    if (safe < text.length) hold({ event: { ...event, delta: text.slice(safe) }, shown: Math.max(0, known - safe) });
  };
}

/** What an agent tells of its failures, which goes on into the window, the database and notices. */
export function maskFailures(threadId: string | undefined, event: AgentEvent): AgentEvent {
  const mask = <Told extends { error?: string; message?: string; rawError?: string }>(told: Told): Told => {
    const masked = { ...told };
    for (const field of ['error', 'message', 'rawError'] as const)
      if (masked[field]) masked[field] = maskFailure(threadId, masked[field]);
    return masked;
  };
  if (event.type === 'session.status' && event.status.issue)
    return { ...event, status: { ...event.status, issue: mask(event.status.issue) } };
  if (event.type !== 'message.completed' && event.type !== 'session.error') return event;
  return { ...mask(event), ...(event.issue && { issue: mask(event.issue) }) };
}
