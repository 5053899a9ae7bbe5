import { browserJarFor } from '../browser/partitions.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../types/thread.ts';

const PROJECT_PREFIX = 'project:';
/** The global browser's own jar. */
const GLOBAL_JAR = '';

/** Names the jar of a project's own browser in an extension's list. */
export const projectExtensionJar = (projectId: string): string =>
  projectId === GLOBAL_BROWSER_PROJECT_ID ? GLOBAL_JAR : `${PROJECT_PREFIX}${projectId}`;

/** Names a jar in an extension's list: a box by its id. */
export function extensionJarIdFor(projectId: string, boxId: string | null): string {
  const jar = browserJarFor(projectId, boxId);
  return jar.boxId ?? projectExtensionJar(jar.projectId);
}

export const extensionRunsInJar = ({ boxes }: { readonly boxes: readonly string[] }, jarId: string): boolean =>
  boxes.includes(jarId);

/**
 * The jars that a page chose for an extension. The page names the boxes, and by the empty text the own browser of the
 * project that it shows; the own browsers of others keep what they have.
 */
export function jarsChosenIn(projectId: string, chosen: readonly string[], current: readonly string[]): string[] {
  const own = projectExtensionJar(projectId);
  const others = current.filter((jar) => jar !== own && (jar === GLOBAL_JAR || jar.startsWith(PROJECT_PREFIX)));
  return [...new Set([...chosen.map((jar) => extensionJarIdFor(projectId, jar || null)), ...others])];
}
