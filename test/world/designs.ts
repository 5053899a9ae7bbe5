/*
 * Plays a person who writes pages of one design and goes back to earlier steps of it, then checks
 * that none of it is lost. Both deeds work on the same target, and the journal notes each page
 * once it is written. The truth holds those pages against the files, and the step ids it has seen
 * against the database.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DesignHistoryTarget } from '../../src/main/design/history/design-history-service.ts';
import { another, one } from '../support/plays.ts';
import { deed } from './deeds.ts';
import type { World } from './world.ts';

// Designs, whose every state is a step that people can go back to.

const PAGES = ['index.html', 'about.html'];

function targetOf({ project, projectId }: World): DesignHistoryTarget {
  const directory = '.tdl/designs/shop';
  const absolute = join(project, directory);
  return { projectId, projectPath: project, folder: directory, directory, absolute, gitMode: false };
}

/** On a full disk nothing can be kept. */
const isPossible = ({ projectId }: World): boolean => projectId !== '' && !computer.disk.isFull;

export const DESIGN_DEEDS = {
  'changes a design': deed(2, async (world, pick) => {
    // Asked first, as the write below stands outside the attempt: on a full disk it would stop
    // half done and throw.
    if (!isPossible(world)) return;
    const target = targetOf(world);
    const page = one(PAGES, another(pick)) ?? '';
    mkdirSync(target.absolute, { recursive: true });
    // The number makes each text new, and without its prefix the journal's `wordsIn` does not take
    // it for a word of a message: `word-12` gives `Design 12`.
    writeFileSync(join(target.absolute, page), `Design ${computer.journal.nextWord().slice(5)}`);
    computer.journal.designs.add(join(target.absolute, page));
    await world.workspace.notices.attempt(() => world.during(world.designHistory.state(target, 'user')));
  }),
  'goes back to a step of a design': deed(1, async (world, pick) => {
    if (!isPossible(world)) return;
    const target = targetOf(world);
    await world.workspace.notices.attempt(async () => {
      const { revisions } = await world.during(world.designHistory.state(target, 'user'));
      const wanted = one(revisions, pick);
      // A page may not have been there yet.
      computer.journal.designs.clear();
      if (wanted) await world.during(world.designHistory.restore(target, wanted.id));
    });
  }),
};

export const KEPT_DESIGNS = {
  *'no design and no step of one is gone without a question'({ services: { database } }: World) {
    const { designs, designSteps } = computer.journal;
    for (const path of designs) if (!existsSync(path)) yield `${path} is gone`;
    const steps = new Set(database.all<{ id: string }>('SELECT id FROM design_revisions').map(({ id }) => id));
    for (const id of designSteps) if (!steps.has(id)) yield `step ${id} is gone`;
    // A step is demanded once a look has found it: if s1 and s2 are noted now and only s2 is there
    // next time, s1 is told as gone.
    for (const id of steps) designSteps.add(id);
  },
};
