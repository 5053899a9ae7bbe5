/*
 * Tests how Brainstorm content is parsed and exported as Markdown. The fixtures form a small valid
 * document, and each test spreads it and changes the part in question. Covered are the order of
 * sections, the prototype list, the message for each kind of fault and the looser form with
 * sections as named members.
 */
import { expect, test } from 'vitest';
import { BRAINSTORM_SECTION_DEFINITIONS } from '../types/planning/brainstorm.ts';
import { parseGeneratedBrainstormContent, parseGeneratedBrainstormFallbackContent } from './brainstorm-content.ts';
import { exportBrainstormMarkdown } from './brainstorm-markdown.ts';

/**
 * Taken from the definitions, so the fixture has the required sections in document order and
 * follows when they change.
 */
const CORE = BRAINSTORM_SECTION_DEFINITIONS.filter(({ required }) => required);
const sections = CORE.map(({ id, title }) => ({ id, title, markdown: `About ${id}` }));
const brainstorm = { title: 'Shared lists', summary: 'People plan together.', sections };
/**
 * Its Markdown is blank on purpose: the parser takes such a note but leaves it out of the result.
 */
const additional = { id: 'additional_info', title: 'Additional Notes', markdown: ' ' };
/**
 * Meets each rule for a prototype, so a test that changes one member meets the fault of that
 * member alone. Sixty-four times "a" has the form of a SHA-256 in lowercase hex.
 */
const sketch = {
  id: 'L1',
  fidelity: 'lofi',
  title: 'One list',
  entryFile: 'index.html',
  artifactPath: '.tdl/specs/lists/prototypes/L1',
  previewPath: 'tdl/lists-l1/',
  contentHash: 'a'.repeat(64),
  createdAt: 5,
};

test('sections come in the order of the document, and an empty note is left out', () => {
  // Three things are off here and none is a fault: an unknown member, a blank note and the
  // reversed order. The result must equal the plain document.
  const parsed = parseGeneratedBrainstormContent({
    ...brainstorm,
    mood: 'good',
    sections: [additional, ...sections.toReversed()],
  });
  expect(parsed).toEqual(brainstorm);
  // [^]* also matches line breaks and skips the sections in the middle. Without the m flag, $ is
  // the end of the whole text, so exactly one line break may follow the last section.
  expect(exportBrainstormMarkdown({ content: parsed })).toMatch(
    /^# Shared lists\n\n## Session Snapshot\n\nPeople plan together\.\n\n## What We Learned\n\nAbout context\n\n[^]*About proposed_direction\n$/,
  );
});

test('prototypes are listed with what they are based on', () => {
  // Only a prototype with a parent gets the "Based on" line; L1 has none and shows that the line
  // is left out.
  const finished = { ...sketch, id: 'H1', fidelity: 'hifi', parentPrototypeId: 'L1', previewPath: 'tdl/lists-h1/' };
  const content = parseGeneratedBrainstormContent({ ...brainstorm, prototypes: [sketch, finished] });
  expect(exportBrainstormMarkdown({ content })).toMatch(
    /## Prototypes\n\n### L1: One list\n\n- Fidelity: LoFi\n- Preview: tdl\/lists-l1\/\n\n### H1: One list\n\n- Fidelity: HiFi\n- Based on: L1\n- Preview: tdl\/lists-h1\/\n$/,
  );
});

// The expected text need only be part of the message. Two blank notes are still a duplicate, since
// repeats are looked for before blanks are dropped. The wrong title is named although other
// sections are missing too, because each section is read before the set is judged.
test.each([
  [{ ...brainstorm, title: ' ' }, 'Brainstorm title'],
  [{ ...brainstorm, sections: {} }, 'Brainstorm sections must be an array'],
  [{ ...brainstorm, sections: sections.slice(2) }, 'Brainstorm section context is required'],
  [{ ...brainstorm, sections: [...sections, additional, additional] }, 'additional_info must appear at most once'],
  [
    { ...brainstorm, sections: [{ ...sections[0], title: 'Learnings' }] },
    'Brainstorm section context title must be "What We Learned" or "Context"',
  ],
  [{ ...brainstorm, prototypes: [] }, 'non-empty array when present'],
  [{ ...brainstorm, prototypes: [sketch, sketch] }, 'Invalid or duplicate Brainstorm prototype ID: L1'],
  [{ ...brainstorm, prototypes: [{ ...sketch, id: 'H01' }] }, 'Invalid or duplicate Brainstorm prototype ID: H01'],
  [{ ...brainstorm, prototypes: [{ ...sketch, id: 'H1' }] }, 'fidelity does not match its ID'],
  [{ ...brainstorm, prototypes: [{ ...sketch, parentPrototypeId: 'H1' }] }, 'parent must be a LoFi identifier'],
  [{ ...brainstorm, prototypes: [{ ...sketch, createdAt: '5' }] }, 'createdAt must be a timestamp'],
])('a fault is named: %#', (value, message) => {
  expect(() => parseGeneratedBrainstormContent(value)).toThrow(message);
});

test('a model without a schema may name the sections as members', () => {
  const named = Object.fromEntries(sections.map(({ id, markdown }) => [id, markdown]));
  // The members carry no titles, so the equality also shows that these are filled in from the
  // definitions.
  expect(parseGeneratedBrainstormFallbackContent({ ...brainstorm, sections: named })).toEqual(brainstorm);
  // Takes out the two sections that come back below under other names, so that the aliases
  // findings and aligned_decisions are really used.
  const { context, decisions: _decisions, ...rest } = named;
  const loose = {
    title: 'Shared lists',
    summary: 'People plan together.',
    ...rest,
    findings: { markdown: context },
    aligned_decisions: ['Offline first', { choice: 'SQLite', reason: 'It is there' }],
  };
  // The list becomes bullets, and the object in it becomes one bullet with its members joined by
  // semicolons.
  expect(parseGeneratedBrainstormFallbackContent(loose).sections.slice(0, 3)).toEqual([
    sections[0],
    sections[1],
    { ...sections[2], markdown: '- Offline first\n- choice: SQLite; reason: It is there' },
  ]);
  // An alias that is present but holds no text counts as a missing section.
  for (const empty of [[], ' ', { markdown: '' }])
    expect(() => parseGeneratedBrainstormFallbackContent({ ...loose, aligned_decisions: empty })).toThrow(
      'Brainstorm section decisions is required',
    );
});
