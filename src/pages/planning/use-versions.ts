/*
 * Lets a reader move between the versions of a document and puts each version into words. One hook
 * fetches the list and keeps track of which version is chosen, another turns versions into lines
 * with a mark, a status and their authors. The lines take the names of models from a third hook,
 * which looks them up in the workspace's catalogs.
 */
import { useState } from 'react';
import type { DocumentAnnotation } from '../../lib/types/planning/document.ts';
import { FailureWithStep, sentenceOf } from '../state/notices.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { DocumentVersion } from '../ui/patterns/document.tsx';
import { useAnswer } from '../ui/use-answer.ts';

interface Versioned {
  id: string;
  version: number;
  status: string;
  annotations: readonly DocumentAnnotation[];
  provenance: { source: string; actor: string; providerId?: string; modelId?: string };
  updatedAt: number;
  editedAt?: number | undefined;
}

interface WrittenVersion extends Versioned {
  /** Of this version, where the document itself may be older. */
  provenance: Versioned['provenance'] & { createdAt: number };
}

/** The version that is read: the newest, until another is chosen. Old ones are read only. */
export function useVersions<T extends Versioned>(newest: T, list: (id: string) => Promise<T[]>) {
  const { id, version, updatedAt } = newest;
  const [chosen, choose] = useState<number | null>(null);
  const { notices } = useWorkspace();
  const [tries, setTries] = useState(0);
  const read = () =>
    list(id).catch((error: unknown) => {
      // Trying again raises `tries`, which is part of the last argument to `useAnswer` below. That
      // string then differs although the document has not changed.
      const message = `The older versions could not be read. ${sentenceOf(error)}`;
      throw new FailureWithStep(message, { label: 'Try again', run: () => setTries(tries + 1) });
    });
  // Until this answers, or if it gives no value, the list holds the newest version alone. An
  // answer is sorted with the highest version first.
  const answer = useAnswer(id, () => notices.attempt(read, `versions ${id}`), `${version} ${updatedAt} ${tries}`);
  const all = answer?.value?.toSorted((a, b) => b.version - a.version) ?? [newest];
  const shown = (chosen !== null && all.find((each) => each.version === chosen)) || newest;
  return {
    all,
    shown: shown.version === version ? newest : shown,
    isOld: shown.version !== version,
    // Choosing the newest stores null, not its number. With version 4 newest, `show(4)` moves on
    // to 5 when that arrives, while `show(3)` stays at 3.
    show: (next: number) => choose(next === version ? null : next),
  };
}

const STATUSES: Readonly<Record<string, { name: string; mark: DocumentVersion['mark'] }>> = {
  draft: { name: 'In review', mark: 'review' },
  in_review: { name: 'In review', mark: 'review' },
  superseded: { name: 'Superseded', mark: 'done' },
  finalized: { name: 'Final', mark: 'done' },
  approved: { name: 'Approved', mark: 'done' },
};

/** How each version stands, and who wrote it. */
export function useVersionLines(versions: readonly WrittenVersion[]): DocumentVersion[] {
  const nameOf = useModelName();
  // Expects the newest first, as any index above 0 counts as older. A `draft` at index 1 reads
  // "Superseded", but an `approved` one keeps its own name. A status that is not in the table
  // reads "Signed off".
  return versions.map(({ version, status, provenance, editedAt }, index) => {
    // Nothing marks an old draft but that there is a newer one.
    const { name, mark } = (index && status !== 'approved' && status !== 'finalized'
      ? STATUSES['superseded']
      : STATUSES[status]) ?? {
      name: 'Signed off',
      mark: 'done' as const,
    };
    // Both can apply: an agent's version that was edited later names the agent and adds "edited by
    // you".
    const authors = [
      provenance.source === 'agent' && `by ${nameOf(provenance)}`,
      (editedAt || provenance.source !== 'agent') && 'edited by you',
    ];
    const under = [name, ...authors].filter(Boolean).join(', ');
    return { version, mark, markLabel: name, time: provenance.createdAt, under };
  });
}

/** An agent's own choice among its models goes by the agent. */
const OWN_CHOICE = /^default\b/i;

/** As the agent's own list of models has it. */
export function useModelName(): (model: {
  modelId?: string | undefined;
  providerId?: string | undefined;
  actor?: string;
}) => string {
  const { catalogs, harnesses } = useWorkspace();
  const list = useSelected(catalogs.list, (all) => all);
  const agents = useSelected(harnesses.rows, (rows) => rows);
  return ({ modelId, providerId, actor = 'an agent' }) => {
    // Without a provider id all catalogs are searched, and the first that has the model wins.
    const [known] = list
      .filter(({ id }) => !providerId || id === providerId)
      .flatMap(({ models, harnessId }) => {
        const model = models.find(({ id }) => id === modelId);
        return model ? { name: model.name, harnessId } : [];
      });
    // A name such as "Default (large)" gives way to the agent's name, if that agent is found.
    // Otherwise the model's name is used, then its id, then the actor.
    const agent = known && OWN_CHOICE.test(known.name) && agents?.find(({ id }) => id === known.harnessId);
    return (agent ? agent.name : known?.name) ?? modelId ?? actor;
  };
}
