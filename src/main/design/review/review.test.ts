/*
 * Exercises the two lints, the search for a motion target and the review service. The lint tables
 * pair a snippet with the rule names it must yield, in order. The service test runs against a test
 * database and a temporary folder; its steps build on one another, since the page is rewritten
 * between critiques and the stored samples are counted near the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testDatabase } from '../../database/test-database.ts';
import { lintDesignCraft, lintMotion } from './craft-lint.ts';
import { DesignReviewService } from './design-review-service.ts';
import { locateMotionTarget } from './motion-target.ts';

const rulesOf = (findings: readonly { rule: string }[]): string[] => findings.map(({ rule }) => rule);

// The near misses matter as much as the hits: two spaces in `Lorem  ipsum` escape the pattern,
// `<img-frame>` is no image, and `section` is not among the opener tags. A focus style anywhere in
// the text silences the outline rule.
test.each([
  ['<p style="font-size: 14px">a<p class="text-[14px]">', ['scalable-type', 'scalable-type']],
  ['<p style="font-size:1rem">', []],
  ['<input type="checkbox"><i role=\'checkbox\'>', ['switch-controls', 'switch-controls']],
  ['<h1>Your title here</h1>Lorem  ipsum', ['real-copy']],
  ['<style>a{outline:none}</style>', ['focus-visible']],
  ['<style>a{outline:0} a:focus-visible{box-shadow:0 0 2px}</style>', []],
  ['<a class="outline-none focus:ring-2">a</a>', []],
  ['<img src="a.png"><img src="b.png" alt=""><img-frame>', ['image-alt']],
  ['<button aria-label="Close"><svg><title>x</title></svg></button>', ['icon-button-name']],
  ['<button aria-label="Close" title="Close"><svg></svg></button><button>Close</button>', []],
  ['<div onclick="open()">a</div>', ['state-intent']],
  [
    '<div onclick="a()" aria-expanded="false">a</div><section onclick="a()">b</section><a popover onclick="b()">c</a>',
    [],
  ],
])('the craft lint reads %s', (html, rules) => {
  expect(rulesOf(lintDesignCraft(html))).toEqual(rules);
});

// The last row pins that one declaration is measured by its first time: 300ms is read, and the
// 700ms after it adds no duration warning.
test.each([
  ['<style>a{transition:opacity .3s}@media (prefers-reduced-motion:reduce){a{transition:none}}</style>', []],
  ['<style>a{animation: spin 2s infinite}</style>', ['motion-fallback', 'motion-cost', 'motion-duration']],
  ['<style>a{transition: width 300ms, height 700ms}</style>', ['motion-fallback', 'motion-cost']],
])('the motion lint reads %s', (html, rules) => {
  expect(rulesOf(lintMotion(html))).toEqual(rules);
});

test('a finding names its line, and a page full of them ends at a hundred', () => {
  const findings = lintDesignCraft('<p>\n'.repeat(4) + '<img src=a>\n'.repeat(150));
  expect([findings.length, findings[0]?.line, findings[99]?.line]).toEqual([100, 5, 104]);
});

test('the one element with an id is found among comments, scripts and quoted brackets', () => {
  const block = '<style data-tdl-motion="hero">#hero{}</style>';
  // The id also appears in a comment, in a script string and as `data-id`, none of which may
  // count. The quoted `>` must not end the last tag before its unquoted id is read.
  const source = `<!-- <p id="hero"> --><script>'<p id="hero">'</script>${block}<p title=">" id=hero data-id="hero">`;
  const { styleRange } = locateMotionTarget({ source, id: 'hero' });
  expect(source.slice(styleRange?.start, styleRange?.end)).toBe(block);
  // A block that belongs to another id is passed over, so the element is found without a style
  // range.
  expect(locateMotionTarget({ source: `${block}<i id='x'>`, id: 'x' })).toEqual({ styleRange: null });
  // Attribute names are compared without regard to case, so `ID` makes a second element with the
  // same id.
  expect(() => locateMotionTarget({ source: `${source}<b ID="hero">`, id: 'hero' })).toThrow('exactly one element');
  expect(() => locateMotionTarget({ source: source + block, id: 'hero' })).toThrow('Duplicate motion blocks');
});

test('a critique is the mean of its scores, blocked by findings, and counts each state of a screen once', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'review-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  using database = await testDatabase();
  const service = new DesignReviewService({
    database,
    places: {
      // Answers with the same folder whatever is asked, so the checks on the entry are what the
      // refusals below depend on.
      find: async () => ({
        root: { path: folder, appOwned: false, gitMode: false, assistantId: null },
        absolute: folder,
        relative: 'shop',
        display: 'shop',
      }),
    },
    modelOf: async () => ({ harnessId: 'claude-code', modelId: 'maker' }),
  });
  // Names no harness or model, so the recorded ones must come from `modelOf`.
  const context = { projectId: 'p', threadId: 't' };
  const dimension = (score: number): object => ({ score, evidence: 'Seen' });
  const input = {
    directory: 'shop',
    entry: 'index.html',
    dimensions: {
      philosophy: dimension(9),
      hierarchy: dimension(8),
      detail: dimension(8),
      functionality: dimension(9),
      innovation: dimension(7),
    },
    fixes: [],
    criticalIssues: [],
  };
  writeFileSync(join(folder, 'index.html'), '<h1>Shop</h1>');
  expect(await service.critique(input, context)).toMatchObject({ score: 8.2, passed: true, rubric: 'design-v1' });
  // The text and model are unchanged, so this critique must not add a second row.
  await service.critique(input, context);
  // New text means a new hash and thus a second sample. The score is still 8.2, so the missing alt
  // text alone makes it fail.
  writeFileSync(join(folder, 'index.html'), '<h1>Shop</h1><img src="a.png">');
  expect(await service.critique(input, context)).toMatchObject({ passed: false, findings: [{ rule: 'image-alt' }] });
  await expect(service.critique({ ...input, fixes: 'none' }, context)).rejects.toThrow('fixes must be a list');
  await expect(service.lint({ directory: 'shop', entry: '../x.html' }, context)).rejects.toThrow('is not a page');
  // Two samples for three successful critiques. The two rejected calls left no row.
  expect(
    database.get('SELECT COUNT(*) AS samples, MIN(harness) AS harness, MIN(model) AS model FROM design_reviews'),
  ).toEqual({
    samples: 2,
    harness: 'claude-code',
    model: 'maker',
  });
  // One byte over the limit, as each space is a single byte in UTF-8.
  writeFileSync(join(folder, 'index.html'), ' '.repeat(512 * 1024 + 1));
  await expect(service.lint(input, context)).rejects.toThrow('Craft review accepts screens up to 512 KiB');
});
