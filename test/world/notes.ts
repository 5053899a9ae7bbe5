/*
 * Lets a person write notes and throw them away by requests to the app, and checks that the
 * database still has those whose save succeeded. A note leaves the journal before a request that
 * may change it, and comes back after a save that went through. So a note whose save was cut off
 * is not held against the app.
 */
import { one } from '../support/plays.ts';
import { deed, toAnyThread } from './deeds.ts';
import type { World } from './world.ts';

// Notes that a person writes, on a thread or for themselves.

/** The app may end in the middle of it. */
async function write(world: World, id: string, save: (body: string) => Promise<unknown>): Promise<void> {
  const { journal } = computer;
  const body = `Note ${journal.nextWord().slice(5)}`;
  // Until the save is confirmed, either text may be in the database, so the journal claims
  // neither.
  journal.notes = journal.notes.filter((note) => note.id !== id);
  if (await world.workspace.notices.succeeds(() => save(body))) journal.notes.push({ id, body });
}

export const NOTE_DEEDS = {
  'writes a note on a thread': toAnyThread(2, (world, _pick, { projectId, id }) =>
    write(world, id, (body) => world.ask('note:save', projectId, id, body)),
  ),
  'writes a sticky note': deed(2, async (world) => {
    const look = { title: 'New note', color: '#888899', iconType: 'sticky-note', customSvg: null, imagePath: null };
    const note = await world.workspace.notices.attempt(() => world.ask('note:createSticky', look));
    if (note) await write(world, note.id, (body) => world.ask('note:saveStickyBody', note.id, body, look));
  }),
  'throws a sticky note away': deed(1, async (world, pick) => {
    const { id } = one(await world.ask('note:listSticky'), pick) ?? {};
    if (!id) return;
    const { journal } = computer;
    journal.notes = journal.notes.filter((note) => note.id !== id);
    await world.workspace.notices.attempt(() => world.ask('note:deleteSticky', id));
  }),
};

/**
 * A thread's note goes by the id of its thread, as it does in the journal.
 */
const NOTES = 'SELECT thread_id AS id, body FROM thread_notes UNION ALL SELECT id, body FROM sticky_notes';

export const KEPT_NOTES = {
  *'no note is gone or another without a question'({ services: { database } }: World) {
    const kept = new Map(database.all<{ id: string; body: string }>(NOTES).map(({ id, body }) => [id, body]));
    for (const { id, body } of computer.journal.notes)
      if (kept.get(id) !== body) yield `"${body}" is ${kept.get(id) ?? 'gone'}`;
  },
};
