/*
 * Checks how a model's reply becomes specification content: what is filled in or left out, how a
 * refusal is reported, and how the generation schema compares with the parser. The cases are small
 * changes to one shared example, so a change to that example reaches all three tests.
 */
import { Ajv } from 'ajv';
import { expect, test } from 'vitest';
import { SPEC_GENERATION_SCHEMA } from '../../../lib/planning/document-contracts.ts';
import { EXAMPLE_CONTENT } from '../../../lib/planning/test-spec.ts';
import { parseGeneratedSpecContent, validateGeneratedSpecContent } from './generated-spec.ts';

const [phase] = EXAMPLE_CONTENT.phases;
/**
 * A graph of one phase and one task. The title and checklist of the task reappear below as the
 * checkpoint expected for a phase that came without any.
 */
const assignment = {
  title: 'Exports',
  summary: 'Currencies',
  phases: [{ id: 'export', title: 'Export', description: 'All of it' }],
  tasks: [
    {
      id: 'column',
      phaseId: 'export',
      title: 'Add the column',
      description: 'In the export',
      prompt: 'Add it',
      owner: 'worker',
      dependsOn: [],
      expectedFiles: ['src/export.ts'],
      auditChecklist: ['The column exists', 'Tests pass'],
    },
  ],
};

test('a reply becomes a specification, with what the model may leave out filled in', () => {
  // The stray brace in the prose comes before the fenced block, so a parser that simply started at
  // the first brace would fail here. The null additionalInfo has to vanish from the result.
  const reply = `Here it is, with a } in it:\n\`\`\`json\n${JSON.stringify({ ...EXAMPLE_CONTENT, additionalInfo: null })}\n\`\`\``;
  expect(parseGeneratedSpecContent(reply)).toEqual(EXAMPLE_CONTENT);

  const { constraints: _constraints, risks: _risks, ...sparse } = EXAMPLE_CONTENT;
  const { fileOperations: _operations, checkpoints: _checkpoints, ...bare } = phase ?? {};
  // The second argument turns on assignment mode, without which this sparse phase would have no
  // task to take its checkpoint from.
  const content = validateGeneratedSpecContent({ ...sparse, additionalInfo: '', phases: [bare], assignment }, true);
  expect(content).toMatchObject({ constraints: [], risks: [], phases: [{ fileOperations: [] }] });
  expect(content).not.toHaveProperty('additionalInfo');
  // The task's title becomes the description, and its two checklist entries are joined with a
  // semicolon as evidence. The id is generated, so any string will do.
  expect(content.phases[0]?.checkpoints).toEqual([
    { id: expect.any(String), description: 'Add the column', evidence: 'The column exists; Tests pass' },
  ]);
});

test('a refused answer says what is wrong with it and is kept whole', () => {
  // Without its last 20 characters the JSON is no longer closed. The error must carry exactly this
  // text, since a repair needs the whole answer.
  const cut = JSON.stringify(EXAMPLE_CONTENT).slice(0, -20);
  // Each case is a function, so that the throw happens inside the expectation and not while the
  // table is built.
  const cases: [output: () => unknown, diagnostic: string | RegExp][] = [
    [() => parseGeneratedSpecContent(''), 'The spec agent returned invalid JSON: The response was empty.'],
    [() => parseGeneratedSpecContent('7'), 'The spec agent returned an invalid object'],
    [() => validateGeneratedSpecContent({}, true), 'The Sr. Engineer did not return the required Assignment graph'],
    [
      () => validateGeneratedSpecContent({ ...EXAMPLE_CONTENT, problem: '' }),
      'The specification is missing its problem',
    ],
    [
      () =>
        validateGeneratedSpecContent({
          ...EXAMPLE_CONTENT,
          phases: [{ ...phase, fileOperations: [{ path: 'a', operation: 'rename', reason: 'b' }] }],
        }),
      'A generated file operation has an invalid type',
    ],
  ];
  for (const [read, diagnostic] of cases)
    expect(read).toThrow(expect.objectContaining({ name: 'GeneratedSpecOutputError', diagnostic }));
  expect(() => parseGeneratedSpecContent(cut)).toThrow(expect.objectContaining({ rejectedOutput: cut }));
});

test('the schema that models are held to admits what the app accepts', () => {
  // With strict mode off, Ajv does not throw on schema keywords it does not know.
  const admits = new Ajv({ strict: false }).compile(SPEC_GENERATION_SCHEMA);
  const withPhase = (changes: object) => ({ ...EXAMPLE_CONTENT, phases: [{ ...phase, ...changes }] });
  expect(admits({ ...EXAMPLE_CONTENT, assignment })).toBe(true);
  expect(admits(withPhase({ fileOperations: [] }))).toBe(true);
  // The schema is the stricter side in one case: an empty additionalInfo is refused here, though
  // the validator above accepts it and drops the field.
  for (const refused of [
    { ...EXAMPLE_CONTENT, title: 'Extra' },
    { ...EXAMPLE_CONTENT, additionalInfo: '' },
    withPhase({ fileOperations: [{ path: 'a', operation: 'move', reason: 'b' }] }),
  ])
    expect(admits(refused)).toBe(false);
});
