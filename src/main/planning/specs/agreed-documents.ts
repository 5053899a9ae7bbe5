/*
 * Gathers what a thread has settled so far as text for a prompt: the paths of its documents, each
 * followed by its parting remarks. One function serves a new specification and also returns which
 * PRD and Brainstorm versions it rests on. The other serves an approved specification and looks
 * for a Brainstorm finalized after it. Both return undefined when nothing applies.
 */
import type { EngineeringSpec } from '../../../lib/types/planning/spec.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { SpecRequest } from '../../chat/chat-engine/workflows/spec-units.ts';
import { brainstormFile } from '../brainstorm/brainstorm-engine.ts';
import { partingRemarks } from '../documents/annotations.ts';
import { brainstormInput } from '../documents/authorship.ts';
import { prdFile } from '../prd/prd-engine.ts';
import type { SpecServices } from './spec-services.ts';

/** What comes next rests on the thread's finalized documents, and on what their user still said of them. */
export async function agreedDocuments(
  { prds, brainstorms, files }: Pick<SpecServices, 'prds' | 'brainstorms' | 'files'>,
  thread: Thread,
): Promise<(Pick<SpecRequest, 'prd' | 'brainstorm'> & { text: string }) | undefined> {
  const { projectId, id: threadId } = thread;
  const prd = prds.getActive(projectId, threadId);
  const report = brainstorms.getActive(projectId, threadId);
  const brainstorm = brainstormInput(report);
  const documents: string[] = [];
  // An active PRD that is not finalized is left out, of the text here and of the returned origin
  // below.
  if (prd?.status === 'finalized')
    documents.push(`PRD document: ${await files.pathFor(thread, prdFile(prd.id, prd.version))}`, partingRemarks(prd));
  if (report && brainstorm)
    documents.push(
      `Brainstorm document: ${await files.pathFor(thread, brainstormFile(report.id, report.version))}`,
      partingRemarks(report),
    );
  if (documents.length === 0) return undefined;
  // Spreading false or undefined adds nothing, so an absent document leaves its key out
  // altogether.
  return {
    text: documents.join('\n\n'),
    ...(prd?.status === 'finalized' && { prd: { id: prd.id, version: prd.version } }),
    ...(brainstorm && { brainstorm }),
  };
}

/** A Brainstorm that was agreed on after the approved specification holds for whoever builds, and for whoever judges that. */
export async function laterBrainstorm(
  { brainstorms }: Pick<SpecServices, 'brainstorms'>,
  { projectId, threadId, approvedAt = 0 }: EngineeringSpec,
): Promise<string | undefined> {
  const later = brainstorms.getActive(projectId, threadId);
  // Only a strictly later time counts: approved at 500, a Brainstorm finalized at 500 is ignored
  // and one at 501 is returned. Without an approval time the limit is 0.
  if (!later?.finalizedAt || later.finalizedAt <= approvedAt) return undefined;
  const path = await brainstorms.markdownPath(projectId, threadId, later.id, later.version);
  return `The Brainstorm that was finalized after it, and holds where they differ: ${path}\n\n${partingRemarks(later)}`;
}
