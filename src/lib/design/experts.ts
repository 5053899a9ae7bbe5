/*
 * Decides which of the user's design assignments count as experts for a thread, and words the
 * result for people and models. Summaries, signature, availability and lookups all start from
 * `usableAssignments`, so they agree on which entries count. `effectiveExperts` joins that list
 * with the thread's decision, and `expertDelegationGuidance` turns its result into playbook text.
 * The functions keep no state between calls and leave their input unchanged.
 */
import { slugOf } from '../slug.ts';
import { DESIGN_ASSIGNMENT_OUTPUTS, type DesignAssignment } from '../types/app-config.ts';
import type { ExpertDecision, ExpertSummary } from '../types/expert.ts';
import type { AuthoredWorkKind } from '../types/thread.ts';
import { DESIGN_CRAFTS, type MediaCraft } from './crafts.ts';

/** Main process and pages work these rules out alike, so neither has to trust the other's copy. */

export type ExpertAvailability = 'available' | 'none-assigned' | 'muted';

export interface EffectiveExperts {
  availability: ExpertAvailability;
  /** In the user's order; empty unless they are available. */
  assignments: DesignAssignment[];
}

/**
 * One shared object that `effectiveExperts` hands out as it is, so a caller that pushed into its
 * list would change it for every other caller.
 */
export const NO_EXPERTS: EffectiveExperts = { availability: 'none-assigned', assignments: [] };

const SESSION_WORK: Readonly<Record<AuthoredWorkKind, string>> = {
  design: 'the design',
  video: 'the composition',
};

/** What holds wherever no expert does the work. */
export const EXPERT_FALLBACK_GUIDANCE =
  'A craft without an assigned expert or generation model stays your own job: do it with your own image, video or audio generation tools and your other capabilities. A missing assignment only rules out delegation through the app, so try your own tools before you ask the user to configure anything, and do not repeat an operation that needs an expert nobody assigned. Keep the medium that was asked for: an image request yields an image file, not markup, vector source or a description of one. Save or attach the result, and show it inline when asked. Only when no route to the medium exists, name the exact limitation and ask for the capability that is missing. Never report a success you did not have, and never offer a placeholder as the asset. Never edit the user’s assignments, and never pick a model that the app manages on the user’s behalf.';

/**
 * Keeps the user's order and any duplicates. An entry without `produces` counts as text and needs
 * a `selection`; a media craft needs a `mediaModel` that is more than spaces. So `{ id: 'x',
 * label: 'No model' }` is dropped, as is an entry with an empty id, and a missing list gives an
 * empty one.
 */
function usableAssignments(assignments: readonly DesignAssignment[] | undefined): DesignAssignment[] {
  return (assignments ?? []).filter(({ id, produces = 'text', selection, mediaModel }) =>
    id === '' ? false : produces === 'text' ? selection !== undefined : Boolean(mediaModel?.trim()),
  );
}

export function expertSummaries(assignments: readonly DesignAssignment[] | undefined): ExpertSummary[] {
  return usableAssignments(assignments).map((assignment) => {
    const { id, produces = 'text', selection, mediaModel = '', instructions = '' } = assignment;
    const { label, work, description } = DESIGN_CRAFTS[produces];
    // A text expert carries its `selection` and a media expert its trimmed `mediaModel`, never
    // both, even if the assignment holds both.
    return {
      id,
      label: labelOf(assignment),
      produces,
      craftLabel: label,
      craftWork: work,
      craftDescription: description,
      ...(produces === 'text' ? selection && { selection } : { mediaModel: mediaModel.trim() }),
      instructions: instructions.trim(),
    };
  });
}

/** Changes with the experts and their order, and not with their names or guidance. */
export function expertSignature(assignments: readonly DesignAssignment[] | undefined): string {
  // Built on the summaries, so spaces around a media model make no difference, and an entry that
  // has no model yet leaves the signature as it was. An absent part joins as an empty string,
  // which keeps the later parts in their places.
  return expertSummaries(assignments)
    .map(({ id, produces, selection, mediaModel }) =>
      [
        id,
        produces,
        selection?.harnessId,
        selection?.providerId,
        selection?.modelId,
        selection?.accountId,
        mediaModel,
      ].join(':'),
    )
    .join('|');
}

/** A thread that never answered may use them. */
export function effectiveExperts(
  assignments: readonly DesignAssignment[] | undefined,
  decision: Pick<ExpertDecision, 'choice'> | null,
): EffectiveExperts {
  // Asked before the assignments are looked at, so a thread that is switched off stays `muted`
  // even when nobody is assigned. Any other choice lets the experts through.
  if (decision?.choice === 'off') return { availability: 'muted', assignments: [] };
  const usable = usableAssignments(assignments);
  return usable.length > 0 ? { availability: 'available', assignments: usable } : NO_EXPERTS;
}

function designAssignmentIdFromLabel(label: string): string {
  return slugOf(label);
}

/** How a model is told of an assignment: by the id that it delegates to, and the user's name for it. */
export function designAssignmentReference(assignment: DesignAssignment): string {
  const { id, mediaModel } = assignment;
  const label = labelOf(assignment);
  // The name in brackets appears only where it differs from the id: `copy` is followed by (Landing
  // Copy), while an assignment with a blank label shows its id alone.
  return `\`${id}\`${label === id ? '' : ` (${label})`}${mediaModel ? ` with the model ${mediaModel.trim()}` : ''}`;
}

/** The playbook's paragraph about the experts. */
export function expertDelegationGuidance(
  { availability, assignments }: EffectiveExperts,
  kind: AuthoredWorkKind,
): string {
  const work = SESSION_WORK[kind];
  if (availability === 'muted')
    return `The user switched the experts off for this thread. Delegating work on ${work} to assigned experts is not allowed here. ${EXPERT_FALLBACK_GUIDANCE}`;
  if (availability === 'none-assigned') return `No expert is assigned for work on ${work}. ${EXPERT_FALLBACK_GUIDANCE}`;
  // Lines follow the order of `DESIGN_ASSIGNMENT_OUTPUTS`, but inside a craft the user's order
  // stays, because the text below says that alternatives are tried in that order. A craft without
  // experts gets no line.
  const crafts = DESIGN_ASSIGNMENT_OUTPUTS.flatMap((output) => {
    const experts = assignments.filter(({ produces = 'text' }) => produces === output);
    if (experts.length === 0) return [];
    const route = output === 'text' ? 'run with `delegate`' : 'produced with a generation capability';
    return [`- ${DESIGN_CRAFTS[output].label}, ${route}: ${experts.map(designAssignmentReference).join(', ')}.`];
  });
  return [
    `The user assigned these experts to work on ${work}:`,
    ...crafts,
    '',
    'Text work goes through `delegate`, whose answer is text. Pictures, clips and tracks are files that a generation capability from the app’s utilities bank makes: prefer one that reaches the model assigned to that craft, such as this capability’s `generate`, say which capability you used, and save the file with `save-media`, because the links that generators answer expire. With no such capability installed, name the capability you lack and the model the user chose. Several assignments for one craft are alternatives: `delegate` tries them in the user’s order and reports which one answered. Work outside this list stays with your own generation capabilities.',
    EXPERT_FALLBACK_GUIDANCE,
  ].join('\n');
}

/** By id, by label in any letter case, or by the id that the label would make. */
export function resolveDesignAssignment(
  { assignments }: { assignments: readonly DesignAssignment[] },
  name: string,
): DesignAssignment | null {
  const wanted = name.trim().toLowerCase();
  if (wanted === '') return null;
  // The first assignment that matches in any of the three ways wins, so an earlier one found by
  // label goes before a later one found by id.
  return (
    usableAssignments(assignments).find(
      ({ id, label }) =>
        id === wanted || label.trim().toLowerCase() === wanted || designAssignmentIdFromLabel(label) === wanted,
    ) ?? null
  );
}

/** The first one the user put on the craft. */
export function mediaModelForKind(
  assignments: readonly DesignAssignment[] | undefined,
  craft: MediaCraft,
): string | null {
  // `produces` needs no default here: a missing one means text, and `craft` is never text. Blank
  // models are already filtered out, so null means that the craft has no usable assignment.
  return (
    usableAssignments(assignments)
      .find(({ produces }) => produces === craft)
      ?.mediaModel?.trim() ?? null
  );
}

function labelOf({ id, label }: DesignAssignment): string {
  return label.trim() || id;
}
