/*
 * Tells one event of a timeline as a sentence: who, what and when. TimelineLine looks up the
 * event's kind in DEEDS, which holds either fixed words or a function that draws on the event's
 * details. Those details can be absent, so the functions and the two helpers fall back to vaguer
 * words. Each text starts with its verb, because the actor's name stands before it.
 */
import type { ReactNode } from 'react';
import type { TimelineEvent, TimelineEventKind } from '../../lib/types/source-control/github.ts';
import { useMomentOf, useNameOf } from './people.tsx';
import { isWebAddress } from './reading-lines.tsx';

/**
 * The usual short form: "1a2b3c4d5e" becomes "1a2b3c4". The fallback has its article so that it
 * still fits the sentence, as in "merged it as a commit".
 */
const commitOf = ({ commitId }: TimelineEvent): string => commitId?.slice(0, 7) ?? 'a commit';
/**
 * A request goes to a person or a team, and the person's login is preferred.
 */
const reviewerOf = (event: TimelineEvent): string => event.reviewerLogin ?? event.reviewerTeamName ?? 'somebody';
/**
 * The leading space belongs to the words, since they are put straight behind "closed it". An empty
 * text adds nothing.
 */
const CLOSED_AS = {
  completed: ' as completed',
  not_planned: ' as not planned',
  duplicate: ' as a duplicate',
  reopened: '',
};

/**
 * Typed by the kind, so a new kind does not compile without its words. The functions may return
 * elements because a cross-reference becomes a link, though only when its address is a web
 * address; otherwise it stays with general words.
 */
const DEEDS: Record<TimelineEventKind, string | ((event: TimelineEvent) => ReactNode)> = {
  labeled: ({ label }) => `added the label ${label?.name ?? ''}`,
  unlabeled: ({ label }) => `removed the label ${label?.name ?? ''}`,
  assigned: ({ assigneeLogin }) => `assigned ${assigneeLogin ?? 'somebody'}`,
  unassigned: ({ assigneeLogin }) => `unassigned ${assigneeLogin ?? 'somebody'}`,
  // Gives "closed it as not planned", or just "closed it" when no reason was told.
  closed: ({ closeReason }) => `closed it${closeReason ? CLOSED_AS[closeReason] : ''}`,
  reopened: 'reopened it',
  renamed: ({ rename }) => (rename ? `renamed it from “${rename.from}”` : 'renamed it'),
  milestoned: ({ milestoneTitle }) => `added it to ${milestoneTitle ?? 'a milestone'}`,
  demilestoned: ({ milestoneTitle }) => `removed it from ${milestoneTitle ?? 'a milestone'}`,
  locked: ({ lockReason }) => `locked the conversation${lockReason ? ` as ${lockReason}` : ''}`,
  unlocked: 'unlocked the conversation',
  pinned: 'pinned it',
  unpinned: 'unpinned it',
  referenced: (event) => `named it in ${commitOf(event)}`,
  'cross-referenced': ({ reference }) =>
    isWebAddress(reference?.url) ? (
      <>
        named it in{' '}
        <a className="link" href={reference.url} target="_blank" rel="noreferrer">
          {reference.repository}#{reference.number} {reference.title}
        </a>
      </>
    ) : (
      'named it elsewhere'
    ),
  marked_as_duplicate: 'marked it as a duplicate',
  connected: 'linked it',
  merged: (event) => `merged it as ${commitOf(event)}`,
  review_requested: (event) => `asked ${reviewerOf(event)} for a review`,
  review_request_removed: (event) => `no longer asks ${reviewerOf(event)} for a review`,
  ready_for_review: 'marked it ready for review',
  head_ref_deleted: 'deleted its branch',
  head_ref_force_pushed: (event) => `force-pushed its branch to ${commitOf(event)}`,
  base_ref_changed: 'changed its base',
  base_ref_force_pushed: (event) => `force-pushed its base to ${commitOf(event)}`,
  head_ref_restored: 'restored its branch',
  review_dismissed: 'dismissed a review',
  fields: 'changed a field',
  converted_to_draft: 'made it a draft',
};

/** One thing that happened to a pull request or an issue. */
export function TimelineLine({ event }: { event: TimelineEvent }) {
  const deed = DEEDS[event.kind];
  // Both hooks are called in the middle of the markup, which works because they run on every
  // drawing in the same order. Neither may move behind a condition.
  return (
    <article className="remark brief">
      <header>
        <b>{useNameOf()(event.actorLogin)}</b>
        <span className="cut">{typeof deed === 'string' ? deed : deed(event)}</span>
        <span className="fact">{useMomentOf()(event.createdAt)}</span>
      </header>
    </article>
  );
}
