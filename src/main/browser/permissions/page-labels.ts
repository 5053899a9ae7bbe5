/*
 * Turns the owner of a page into a short name made of its project and conversation, for permission
 * requests and dialogs. Both labels share one lookup that logs a failure and yields no names, so
 * callers get null and no rejection. A permission label needs just the project; a dialog label
 * needs both.
 */
import { cutText } from '../../../lib/text-bounds.ts';
import type { BrowserPageOwner } from '../../../lib/types/browser/browser.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserEnvironment } from '../browser-service.ts';

const MAX_LABEL_LENGTH = 120;

type Names = Pick<BrowserEnvironment, 'projects' | 'threads'>;

/** Whose page asks for a permission: its project, and its conversation where that has a title. */
export async function permissionLabel(names: Names, owner: BrowserPageOwner): Promise<string | null> {
  const [project, thread] = await namesOf(names, owner, 'Browser permission label lookup failed:');
  return project ? bounded(thread ? `${project} - ${thread}` : project) : null;
}

export async function dialogLabel(names: Names, owner: BrowserPageOwner): Promise<string | null> {
  const [project, thread] = await namesOf(names, owner, 'Browser dialog context lookup failed:');
  return project && thread ? bounded(`${project} - ${thread}`) : null;
}

async function namesOf({ projects, threads }: Names, { projectId, threadId }: BrowserPageOwner, failure: string) {
  try {
    const [project, thread] = await Promise.all([
      projects.getProject(projectId),
      threads.getThread(projectId, threadId),
    ]);
    // A blank name trims to an empty string, which the callers' truth tests treat like a missing
    // one.
    return [project?.name.trim(), thread?.title.trim()];
  } catch (error) {
    Logger.error(failure, error);
    return [];
  }
}

/**
 * A label of exactly 120 stays whole; the ellipsis comes on top of what is kept.
 */
const bounded = (label: string): string =>
  label.length > MAX_LABEL_LENGTH ? `${cutText(label, MAX_LABEL_LENGTH)}…` : label;
