import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import type { DeclaredPrototype } from '../../../lib/planning/generated-brainstorm.ts';
import { prototypeFidelity, SAFE_PROTOTYPE_ID } from '../../../lib/planning/prototype-plan.ts';
import type { PlannedPrototype } from '../../../lib/planning/prototype-plan.ts';
import { featureArtifactDirectory } from '../../../lib/slug.ts';
import type { PrototypeArtifact, PrototypeFidelity } from '../../../lib/types/planning/brainstorm.ts';
import { join } from 'node:path';
import { finalizePrototypeArtifact, resolvePrototypeArtifactPaths } from '../prototypes/prototype-artifacts.ts';
import type { PrototypePreviewService } from '../prototypes/prototype-preview-service.ts';

export interface PrototypeRequest {
  fidelity: PrototypeFidelity;
  count: number;
}

const ENTRY = 'index.html';
const REQUEST = /^\W*Prototypes:\W*(\d+)\s+(LoFi|HiFi)\W*$/im;

/** What the notes of an interview ask for, in a line of its own such as "Prototypes: 2 LoFi". */
export function requestedPrototypes(notes: string): PrototypeRequest | undefined {
  const [, count, fidelity] = REQUEST.exec(notes) ?? [];
  if (!count || !fidelity) return undefined;
  return { count: Number(count), fidelity: fidelity.toLowerCase() === 'lofi' ? 'lofi' : 'hifi' };
}

export type PrototypePreviews = Pick<PrototypePreviewService, 'register'>;

export interface WrittenPrototypes {
  projectRoot: string;
  featureSlug: string;
  /** In the groups in which they were made. */
  plan: readonly (readonly PlannedPrototype[])[];
  declared: ReadonlyMap<string, DeclaredPrototype>;
  previews: PrototypePreviews;
  /** Of one that can't be recorded. What this throws ends it all. */
  onFailure: (prototypeId: string, error: unknown) => void;
}

/** The files that the planned prototypes begin with and lack, relative to the project. */
export async function unwrittenPrototypes({
  projectRoot,
  featureSlug,
  plan,
}: Pick<WrittenPrototypes, 'projectRoot' | 'featureSlug' | 'plan'>): Promise<string[]> {
  const written = plan.length > 0 ? await prototypeFolders({ projectRoot, featureSlug }) : [];
  return plan
    .flat()
    .filter(({ id }) => !written.includes(id))
    .map(({ id }) => `${featureArtifactDirectory(featureSlug)}/prototypes/${id}/${ENTRY}`);
}

/** Records the prototypes that an agent wrote: the planned ones, then whatever else lies in the feature's folder. */
export async function finalizePrototypes(written: WrittenPrototypes): Promise<PrototypeArtifact[]> {
  const records: PrototypeArtifact[] = [];
  for (const batch of written.plan) {
    records.push(
      ...(
        await Promise.all(
          batch.map(({ id, fidelity }) => finalize(written, id, `${fidelity === 'lofi' ? 'LoFi' : 'HiFi'} ${id}`)),
        )
      ).flat(),
    );
  }
  const planned = new Set(written.plan.flat().map(({ id }) => id));
  for (const id of await prototypeFolders(written))
    if (!planned.has(id)) records.push(...(await finalize(written, id, `Prototype ${id}`)));
  return records;
}

/** Its record, if it could be made. */
async function finalize(written: WrittenPrototypes, id: string, name: string): Promise<PrototypeArtifact[]> {
  try {
    return [await record(written, id, name)];
  } catch (error) {
    written.onFailure(id, error);
    return [];
  }
}

async function record(written: WrittenPrototypes, id: string, name: string): Promise<PrototypeArtifact> {
  const { projectRoot, featureSlug, declared, previews } = written;
  const { title = name, parentPrototypeId } = declared.get(id) ?? {};
  const artifact = await finalizePrototypeArtifact({
    projectRoot,
    featureSlug,
    prototypeId: id,
    // A sketch of an earlier round stays one in a round of finished looks.
    fidelity: prototypeFidelity(id),
    title,
    entryFile: ENTRY,
    ...(parentPrototypeId !== undefined && { parentPrototypeId }),
  });
  const { previewSlug, canonicalRoot } = resolvePrototypeArtifactPaths(projectRoot, featureSlug, id);
  previews.register(previewSlug, canonicalRoot);
  return artifact;
}

/** Of prototypes that can be opened: an agent may have been stopped before it wrote more than parts of one. */
async function prototypeFolders({
  projectRoot,
  featureSlug,
}: Pick<WrittenPrototypes, 'projectRoot' | 'featureSlug'>): Promise<string[]> {
  const folder = join(projectRoot, featureArtifactDirectory(featureSlug), 'prototypes');
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter(
      (entry) =>
        entry.isDirectory() && SAFE_PROTOTYPE_ID.test(entry.name) && existsSync(join(folder, entry.name, ENTRY)),
    )
    .map(({ name }) => name)
    .toSorted();
}
