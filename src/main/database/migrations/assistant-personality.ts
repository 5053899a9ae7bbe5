/*
 * Merges an assistant's separate personality text into its knowledge document, and splits
 * documents in which both had run together. The repair has to run before the fold: the fold turns
 * a personality of two paragraphs without knowledge into one section, which the repair would cut
 * at its blank line.
 */
import type { DatabaseSync } from 'node:sqlite';
import { tableColumns } from './migration-helpers.ts';

const PERSONALITY_HEADING = '## Personality';
const INSTRUCTIONS_HEADING = '## Instructions';

const hasHeading = (text: string) => /^#{1,6}[ \t]+\S/m.test(text);
const hasPersonality = (knowledge: string) =>
  knowledge.split('\n').some((line) => line.trimEnd() === PERSONALITY_HEADING);

/** Assistants once kept their personality apart; it becomes the first section of their knowledge. */
export function foldPersonalityIntoKnowledge(connection: DatabaseSync): void {
  if (!tableColumns(connection, 'assistants').has('personality')) return;
  const save = connection.prepare('UPDATE assistants SET knowledge = ? WHERE id = ?');
  for (const row of connection
    .prepare("SELECT id, personality, knowledge FROM assistants WHERE trim(COALESCE(personality, '')) <> ''")
    .all()) {
    const knowledge = String(row.knowledge ?? '');
    // A document that has the heading already is left alone, so a second run adds nothing.
    if (!hasPersonality(knowledge)) save.run(personalityDocument(String(row.personality), knowledge), row.id ?? null);
  }
}

function personalityDocument(personality: string, knowledge: string): string {
  const section = `${PERSONALITY_HEADING}\n${personality.trim()}`;
  if (knowledge.trim() === '') return section;
  // 'Do the work.' gets the Instructions heading; text that opens with a heading of its own keeps
  // that one instead.
  return `${section}\n\n${/^\s*#{1,6}[ \t]/.test(knowledge) ? '' : `${INSTRUCTIONS_HEADING}\n`}${knowledge}`;
}

/** An earlier fold left documents without headings as one long personality: the rest gets its heading back. */
export function repairCollapsedPersonality(connection: DatabaseSync): void {
  const save = connection.prepare('UPDATE assistants SET knowledge = ? WHERE id = ?');
  for (const { id, knowledge } of connection
    .prepare('SELECT id, knowledge FROM assistants WHERE knowledge LIKE ?')
    .all(`${PERSONALITY_HEADING}%`)) {
    const repaired = separateInstructions(String(knowledge));
    if (repaired !== undefined) save.run(repaired, id ?? null);
  }
}

function separateInstructions(knowledge: string): string | undefined {
  const start = `${PERSONALITY_HEADING}\n`;
  if (!knowledge.startsWith(start)) return undefined;
  const body = knowledge.slice(start.length);
  const seam = body.search(/\n[ \t]*\n/);
  // Without a blank line there is nowhere to cut, and a heading further down means the parts are
  // separate already. In 'Brisk.', blank line, 'Sort the mail.' the first blank line is the seam.
  if (seam === -1 || hasHeading(body)) return undefined;
  const personality = body.slice(0, seam).trim();
  const rest = body.slice(seam).trim();
  return personality && rest ? `${start}${personality}\n\n${INSTRUCTIONS_HEADING}\n${rest}` : undefined;
}
