/*
 * Checks that a specification survives export and import, and that a damaged file is refused with
 * the right message. Nearly every case starts from the exported example and alters its text, so
 * the tests follow the exporter's exact layout.
 */
import { expect, test } from 'vitest';
import { exportEngineeringSpecMarkdown, importEngineeringSpecMarkdown } from './spec-markdown.ts';
import { EXAMPLE_CONTENT, exampleSpec } from './test-spec.ts';

test('an exported specification is read back, fences in its texts included', () => {
  // The problem holds a fence and a known heading on purpose. JSON escapes its line breaks, so
  // neither can start a line in the file.
  const content = {
    ...EXAMPLE_CONTENT,
    problem: 'It says:\n```json\n{}\n```\n## Resolution',
    additionalInfo: 'A *note*',
  };
  const markdown = exportEngineeringSpecMarkdown(exampleSpec({ content }));
  expect(importEngineeringSpecMarkdown(markdown).content).toEqual(content);
  // Stands for a file saved with Windows line ends and blanks after a heading.
  const windows = markdown.replaceAll('\n', '\r\n').replace('## Success Criteria', '## Success Criteria  ');
  expect(importEngineeringSpecMarkdown(windows).content).toEqual(content);
});

test('a file that is no specification is refused with its first fault', () => {
  const markdown = exportEngineeringSpecMarkdown(exampleSpec());
  // One more "#" makes the heading unknown to the importer.
  const without = (heading: string) => markdown.replace(`## ${heading}\n`, `### ${heading}\n`);
  // The second row spoils two headings and expects the first to be named. In the fourth, the
  // unknown heading becomes part of the section's body, which then no longer starts with a fence.
  const cases: [text: string, message: string][] = [
    [' \n', 'Specification Markdown is empty.'],
    [without('Problem').replace('## Success', '##Success'), 'Missing required heading "## Problem".'],
    [`${markdown}\n## Problem\n`, 'Section "Problem" appears more than once.'],
    [
      markdown.replace('## Test Strategy\n', '## Test Strategy\n\n## Notes\n'),
      'Section "Test Strategy" must contain exactly one fenced JSON block.',
    ],
    [markdown.replace('"operation": "edit"', '"operation": "move"'), 'operation must be one of'],
    [markdown.replace('"Every amount has a currency"', '1'), 'Success Criteria[0] must be text.'],
  ];
  for (const [text, message] of cases) expect(() => importEngineeringSpecMarkdown(text)).toThrow(message);
});

test('the summary of an older file stands in its resolution', () => {
  // Removes the summary section up to the next heading, then puts a summary member at the head of
  // the Resolution JSON.
  const markdown = exportEngineeringSpecMarkdown(exampleSpec())
    .replace(/## TL;DR[\s\S]*?(?=## Problem)/, '')
    .replace('{\n  "phases"', '{\n  "summary": "Old",\n  "phases"');
  expect(importEngineeringSpecMarkdown(markdown).content.resolutionSummary).toBe('Old');
});
