/**
 * Runs tables of text patterns over a page's HTML and turns matches into findings that carry a
 * rule name, a message and a line. Two exported functions share one private loop: the first
 * applies the craft table, the second applies the motion table and marks its results as warnings.
 * A rule can filter its matches through a callback or be dropped for a page whose text meets its
 * exemption. Nothing is parsed as a document, so matches inside comments or scripts count too.
 */
export interface CraftFinding {
  rule: string;
  /** Counted from 1. */
  line: number;
  message: string;
}

export interface MotionWarning extends CraftFinding {
  severity: 'warning';
}

const MAX_FINDINGS = 100;
const MAX_WARNINGS = 50;
const LONG_MOTION_MS = 500;
const OPENER_TAGS = 'button|a|summary|div|span|label|li';
const OPENER_ATTRIBUTES =
  'onclick|data-toggle|data-target|data-modal|data-open|data-menu|data-sheet|data-dialog|data-popover|data-state';
const DECLARATIONS = 'aria-expanded|aria-haspopup|aria-controls|popover';
/** The one that needs no value. */
const PLAIN_POPOVER = /\spopover(?=[\s/>])/i;

/** A hyphen is a boundary, so `data-title` counts as a title. */
const hasAttribute = (tag: string, names: string): boolean => new RegExp(`\\b(?:${names})\\s*=`, 'i').test(tag);

/**
 * `pattern` needs the `g` flag, because `matchAll` throws without it. `unless` must do without,
 * since `test` on a global pattern remembers its last position and would carry it over to the next
 * page.
 */
interface Rule {
  rule: string;
  message: string;
  pattern: RegExp;
  /** Of several matches only those count that this admits. */
  admits?: (match: RegExpExecArray) => boolean;
  /** The text has what makes the whole rule needless. */
  unless?: RegExp;
}

const CRAFT_RULES: readonly Rule[] = [
  {
    rule: 'scalable-type',
    message: 'Use rem for font sizes.',
    pattern: /font-size\s*:\s*[\d.]+px\b|text-\[[\d.]+px\]/gi,
  },
  {
    rule: 'switch-controls',
    message: 'Use a switch control instead of checkbox semantics.',
    pattern: /<[a-z][a-z\d-]*\b[^>]*?(?:type|role)\s*=\s*["']checkbox["']/gi,
  },
  {
    rule: 'real-copy',
    message: 'Replace placeholder copy with product content.',
    pattern: /\b(?:lorem ipsum|your (?:title|headline|text) here)\b/gi,
  },
  {
    rule: 'focus-visible',
    message: 'Verify that removing the outline has an equivalent visible focus ring.',
    pattern: /outline\s*:\s*(?:none|0)\b|outline-none\b/gi,
    unless: /:focus|focus(?:-visible)?:[\w-]*(?:ring|outline|border)/i,
  },
  {
    rule: 'image-alt',
    message: 'Provide alt text, or an empty alt for decorative images.',
    pattern: /<img(?=[\s/>])[^>]*>/gi,
    admits: ([tag]) => !hasAttribute(tag, 'alt'),
  },
  {
    rule: 'icon-button-name',
    message: 'An icon-only button needs an action-specific title and aria-label.',
    pattern: /(<button\b[^>]*>)(.*?)<\/button\s*>/gis,
    // Icons go first, together with any `<title>` inside them, then the remaining tags. If no text
    // is left, the button needs both attributes, so `aria-label` alone is still reported.
    admits: ([, tag = '', content = '']) =>
      content
        .replaceAll(/<svg\b.*?<\/svg\s*>/gis, '')
        .replaceAll(/<[^>]*>/g, '')
        .trim() === '' && !(hasAttribute(tag, 'aria-label') && hasAttribute(tag, 'title')),
  },
  {
    rule: 'state-intent',
    message: 'Declare what this control opens with aria-expanded, aria-haspopup, aria-controls or popover.',
    pattern: new RegExp(`<(?:${OPENER_TAGS})(?=[\\s/>])[^>]*>`, 'gi'),
    admits: ([tag]) =>
      hasAttribute(tag, OPENER_ATTRIBUTES) && !hasAttribute(tag, DECLARATIONS) && !PLAIN_POPOVER.test(tag),
  },
];

const MOTION_RULES: readonly Rule[] = [
  {
    rule: 'motion-cost',
    message: 'Review layout animation or a continuous loop for purpose, visibility gating and cost.',
    pattern: /transition(?:-property)?\s*:[^;{}]*?\b(?:all|width|height|top|left)\b|animation[^;{}]*?\binfinite\b/gi,
  },
  {
    rule: 'motion-duration',
    message: 'Long motion may delay repeated interaction. Check context; film timing may be intentional.',
    pattern: /\b(?:animation|transition)(?:-duration)?\s*:[^;{}]*?([\d.]+)(ms|s)\b/gi,
    // Seconds become milliseconds before the comparison: `.3s` gives 300 and stays quiet, `2s`
    // gives 2000 and is reported. Exactly 500 is still admitted as short.
    admits: ([, number = '', unit = '']) => Number(number) * (unit.toLowerCase() === 's' ? 1_000 : 1) > LONG_MOTION_MS,
  },
];

/** What can be told of a screen from its text alone, wherever in it that stands. */
export function lintDesignCraft(html: string): CraftFinding[] {
  return lint(html, CRAFT_RULES, MAX_FINDINGS);
}

/** Advice: whether a motion is right shows only in the preview. */
export function lintMotion(html: string): MotionWarning[] {
  const moves = /@keyframes|(?:animation|transition)\s*:|\.animate\s*\(/i.test(html);
  const fallback: CraftFinding[] =
    moves && !/prefers-reduced-motion/i.test(html)
      ? [
          {
            rule: 'motion-fallback',
            line: 1,
            message: 'Motion detected without an explicit reduced-motion fallback. Verify behavior in the preview.',
          },
        ]
      : [];
  // The fallback warning stands first, so when the table alone yields 50 warnings, the cut drops
  // the last of those and keeps it.
  return [...fallback, ...lint(html, MOTION_RULES, MAX_WARNINGS)]
    .slice(0, MAX_WARNINGS)
    .map((finding) => ({ ...finding, severity: 'warning' }));
}

function lint(html: string, rules: readonly Rule[], most: number): CraftFinding[] {
  const findings: CraftFinding[] = [];
  for (const { rule, message, pattern, admits = () => true, unless } of rules) {
    if (unless?.test(html)) continue;
    let line = 1;
    let counted = 0;
    for (const match of html.matchAll(pattern)) {
      if (!admits(match)) continue;
      // The limit is shared by the whole table, so rules further down may go unreported on a page
      // that has many matches for earlier ones.
      if (findings.length >= most) return findings;
      // Matches come in ascending order, so the count resumes where the last one stopped instead
      // of starting at the top for each finding. It starts afresh for the next rule.
      for (; counted < match.index; counted += 1) if (html[counted] === '\n') line += 1;
      findings.push({ rule, line, message });
    }
  }
  return findings;
}
