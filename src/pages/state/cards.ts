/*
 * Sorts out answers and events of unknown shape before they are treated as cards or engine events,
 * and sets the deadline of a card. The guards look at a few fields only, so a value that passes
 * may still differ from its type elsewhere.
 */
import type { EngineEvent, PermissionRequest } from '../../lib/types/agent-event.ts';
import type { ImageDescriptorCard } from '../../lib/types/tools/image-descriptor.ts';
import type { PendingQuestionRequest } from '../../lib/types/pending-question.ts';
import { isRecord } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';

/** One thing an agent waits for. */
export type WaitingCard =
  | { kind: 'permission'; id: string; request: PermissionRequest }
  | { kind: 'question'; id: string; request: PendingQuestionRequest }
  | { kind: 'picture'; id: string; request: ImageDescriptorCard };

/**
 * Anything but an array gives an empty list. An item that fails the guard is dropped, and the
 * others stay.
 */
export function readQuestionCards(answer: unknown): PendingQuestionRequest[] {
  return Array.isArray(answer) ? answer.filter(isQuestionCard) : [];
}

export function readPictureCards(answer: unknown): ImageDescriptorCard[] {
  return Array.isArray(answer)
    ? answer.filter(
        (value): value is ImageDescriptorCard =>
          isRecord(value) && typeof value.id === 'string' && typeof value.error === 'string',
      )
    : [];
}

export function readPermissions(answer: unknown): PermissionRequest[] {
  return Array.isArray(answer) ? answer.filter(isPermissionRequest) : [];
}

/**
 * Looks at whether both lists are there, not at what they hold.
 */
export function isQuestionCard(value: unknown): value is PendingQuestionRequest {
  return (
    isRecord(value) &&
    typeof value.requestId === 'string' &&
    Array.isArray(value.questions) &&
    Array.isArray(value.answers)
  );
}

function isPermissionRequest(value: unknown): value is PermissionRequest {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.permission === 'string' &&
    Array.isArray(value.patterns)
  );
}

export function isEngineEvent(value: unknown): value is EngineEvent {
  return isRecord(value) && typeof value.type === 'string';
}

/**
 * Answers a copy and leaves the given card alone. Questions and pictures carry the deadline on the
 * request, permissions inside its `policy`.
 */
export function withDeadline(card: WaitingCard, expiresAt: number | undefined): WaitingCard {
  if (card.kind === 'question') return { ...card, request: withoutAbsent({ ...card.request, expiresAt }) };
  if (card.kind === 'picture') return { ...card, request: withoutAbsent({ ...card.request, expiresAt }) };
  // Without a policy there is no place for a deadline, so the same card comes back.
  if (!card.request.policy) return card;
  return { ...card, request: { ...card.request, policy: withoutAbsent({ ...card.request.policy, expiresAt }) } };
}
