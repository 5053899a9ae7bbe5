/*
 * Turns one entry of GitHub's issue timeline into the app's event. The event's name is first
 * matched to a known kind, and entries of other kinds give null. The fields common to all events
 * are then read, and those that belong to the kind are added last.
 */
import {
  TIMELINE_EVENT_KINDS,
  type TimelineEvent,
  type TimelineEventKind,
  type TimelineReference,
} from '../../../lib/types/source-control/github.ts';
import { toAuthor, toBareLabel, toStateReason } from './mappers.ts';
import { oneOf, readId, readRecord, readString, readText } from '../../../lib/formats/payload.ts';

/** Null also for comments, reviews and commits, which are read whole from their own lists. */
export function toTimelineEvent(payload: unknown): TimelineEvent | null {
  const kind = toTimelineKind(readString(payload, 'event'));
  if (!kind) return null;
  const createdAt = readText(payload, 'created_at');
  const actor = toAuthor(readRecord(payload, 'actor'));
  // An event without an ID is given one made of its kind and time, joined by a colon, which comes
  // out the same at each reading.
  return {
    id: String(readId(payload, 'id') ?? `${kind}:${createdAt}`),
    kind,
    actorLogin: actor.authorLogin,
    actorAvatarUrl: actor.authorAvatarUrl,
    actorIsBot: actor.authorIsBot,
    createdAt,
    ...fieldsOfKind(kind, payload),
  };
}

/**
 * Two of GitHub's names differ from the kinds used here and are translated before the check:
 * `convert_to_draft` becomes `converted_to_draft`. Without this they would have to be in the list
 * of kinds under GitHub's names or be dropped.
 */
function toTimelineKind(event: string | null): TimelineEventKind | null {
  if (event === 'issue_field_added') return 'fields';
  if (event === 'convert_to_draft') return 'converted_to_draft';
  return oneOf(TIMELINE_EVENT_KINDS, event);
}

/**
 * Gives only what the kind adds, so the other optional fields stay absent and not null. A kind
 * without a case, such as `converted_to_draft`, adds nothing.
 */
function fieldsOfKind(kind: TimelineEventKind, event: unknown): Partial<TimelineEvent> {
  switch (kind) {
    case 'labeled':
    case 'unlabeled':
      return { label: toBareLabel(readRecord(event, 'label')) };
    case 'assigned':
    case 'unassigned':
      return { assigneeLogin: readString(event, 'assignee', 'login') };
    case 'closed':
      return { closeReason: toStateReason(readString(event, 'state_reason')) };
    case 'renamed': {
      const rename = readRecord(event, 'rename');
      // Stays null when the payload has no rename record, so the event is kept without its two
      // titles.
      return { rename: rename && { from: readText(rename, 'from'), to: readText(rename, 'to') } };
    }
    case 'milestoned':
    case 'demilestoned':
      return { milestoneTitle: readString(event, 'milestone', 'title') };
    case 'locked':
      return { lockReason: readString(event, 'lock_reason') };
    case 'head_ref_force_pushed':
    case 'base_ref_force_pushed':
    case 'referenced':
    case 'merged':
      return { commitId: readString(event, 'commit_id') };
    case 'cross-referenced':
      return { reference: toTimelineReference(readRecord(event, 'source', 'issue')) };
    // GitHub names either a person or a team as the reviewer, so one of these two fields is
    // normally null.
    case 'review_requested':
    case 'review_request_removed':
      return {
        reviewerLogin: readString(event, 'requested_reviewer', 'login'),
        reviewerTeamName: readString(event, 'requested_team', 'name'),
      };
    default:
      return {};
  }
}

function toTimelineReference(subject: unknown): TimelineReference | null {
  const number = readId(subject, 'number');
  const url = readString(subject, 'html_url');
  // Without a number and a link there is nothing to point to. Only the reference becomes null; the
  // event that holds it is still shown.
  if (!number || !url) return null;
  // GitHub describes the source as an issue even when it is a pull request, and the presence of a
  // `pull_request` record tells the two apart.
  return {
    url,
    number,
    title: readString(subject, 'title') ?? `#${number}`,
    repository: readText(subject, 'repository', 'full_name'),
    isPullRequest: readRecord(subject, 'pull_request') !== null,
  };
}
