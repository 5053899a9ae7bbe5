import { lstat } from 'node:fs/promises';
import { relative } from 'node:path';
import { succeeds } from '../../../../lib/async/succeeds.ts';
import type { BrowserActionReview } from '../../../../lib/types/browser/browser-agent.ts';
import { canonicalPath } from '../../../base/contained-path.ts';
import { openForWriting } from '../../../base/open-for-writing.ts';

/**
 * Why the user is asked before new files take the place of these. A program that has one of them open, as one that logs its
 * results, goes on writing to the old one, which nobody finds any more.
 */
export async function reviewReplaced(
  projectPath: string,
  replaced: Iterable<string>,
): Promise<BrowserActionReview | undefined> {
  const paths = new Set<string>();
  for (const path of replaced) if (await succeeds(lstat(path))) paths.add(await canonicalPath(path));
  const [written] = (await openForWriting(paths)).keys();
  if (written === undefined) return undefined;
  const name = relative(await canonicalPath(projectPath), written);
  const reason = `A running program writes to ${name}. This puts a new file in its place, and what the program writes from then on is lost.`;
  return { approved: false, risk: 'critical', reason };
}
