import { toolKindOf } from '../../../lib/conversation/tool-names.ts';
import type { ToolPart } from '../../../lib/types/agent-message.ts';
import { isRecord } from '../../../lib/validation.ts';
import { countLines, type Sides } from '../../diff/diff-lines.ts';
import { firstText, pathOf } from './tool-line.ts';

export interface LineChanges {
  added: number;
  removed: number;
}

/** How many lines an edit added and removed, when its own arguments tell it. */
export function changesOf(part: ToolPart): LineChanges | undefined {
  const { input } = part.state;
  // In how many places it has replaced a word, only the file tells.
  if ([input, ...listOf(input.edits)].some((edit) => edit['replace_all'] ?? edit['replaceAll'])) return undefined;
  const counts = editsOf(part).map(countLines);
  return counts.length
    ? {
        added: counts.reduce((sum, each) => sum + each.additions, 0),
        removed: counts.reduce((sum, each) => sum + each.deletions, 0),
      }
    : undefined;
}

/** What stood in each changed place and what stands there now; nothing when a finished edit's own arguments don't tell it. */
export function editsOf(part: ToolPart): Sides[] {
  const { input, status, output = '' } = part.state;
  if (status !== 'completed') return [];
  // What a written file held before isn't told. The file itself may be called so.
  const isKnown = toolKindOf(part.tool) !== 'write' || /created/i.test(output.replaceAll(pathOf(part), ''));
  return isKnown ? editsIn(part.tool, input) : [];
}

/** What a call puts in the place of what, as far as its arguments tell. A whole file has no former text here. */
export function editsIn(tool: string, input: Record<string, unknown>): Sides[] {
  switch (toolKindOf(tool)) {
    case 'write':
      return [{ before: '', after: firstText(input, 'content') }];
    case 'edit': {
      const patch = firstText(input, 'patch', 'diff', 'patchText', 'input');
      const patched = [...listOf(input['changes']).flatMap(readChange), ...readPatch(patch)];
      return patched.length ? patched : replacements(listOf(input['edits']), input);
    }
    default:
      return [];
  }
}

/** What a call that is asked for would do. Agents name it as they like: only its arguments tell whether it puts a whole file in place. */
export function editsAsked(input: Record<string, unknown>): { edits: Sides[]; isWhole: boolean } {
  const cell = firstText(input, 'new_source');
  const edits = cell ? [{ before: '', after: cell }] : editsIn('edit', input);
  const isWhole = edits.length === 0;
  return {
    edits: (isWhole ? editsIn('write', input) : edits).filter(({ before, after }) => before !== after),
    isWhole,
  };
}

const listOf = (value: unknown): Record<string, unknown>[] => (Array.isArray(value) ? value.filter(isRecord) : []);

function replacements(edits: readonly Record<string, unknown>[], input: Record<string, unknown>): Sides[] {
  const known = (edits.length ? edits : [input]).map((edit) => ({
    before: textIn(edit, 'old_string', 'oldString', 'oldText'),
    after: textIn(edit, 'new_string', 'newString', 'newText'),
  }));
  return known.every(
    (sides): sides is { before: string; after: string } => sides.before !== undefined && sides.after !== undefined,
  )
    ? known
    : [];
}

function textIn(record: Record<string, unknown>, ...keys: string[]): string | undefined {
  return keys.map((key) => record[key]).find((value) => typeof value === 'string');
}

/** Of a file that came or went, Codex tells the content in place of a patch. */
function readChange({ kind, diff }: Record<string, unknown>): Sides[] {
  if (typeof diff !== 'string' || !diff) return [];
  const type = isRecord(kind) ? kind['type'] : kind;
  if (type === 'add') return [{ before: '', after: diff }];
  return type === 'delete' ? [{ before: diff, after: '' }] : readPatch(diff);
}

/** A line that went may begin with `-- ` itself, and then looks like half of a head. */
const HEADS = /^(?:--- .*\n\+\+\+ |@@|\*\*\* |diff --git |index ).*$/m;

function readPatch(patch: string): Sides[] {
  const side = (lines: readonly string[], other: string) =>
    lines
      .filter((line) => !line.startsWith(other))
      .map((line) => line.slice(1))
      .join('\n');
  return patch
    .split(HEADS)
    .map((hunk) => hunk.replace(/^\n|\n$/g, ''))
    .filter((hunk) => hunk.trim())
    .map((hunk) => hunk.split('\n'))
    .map((lines) => ({ before: side(lines, '+'), after: side(lines, '-') }));
}
