/*
 * Works out the size of a finished edit from the arguments of the tool call, without reading a
 * file. A new file counts its content, a patch counts its marked lines, and pairs of old and new
 * text are compared and summed. Whatever can't be told in full gives undefined rather than a
 * partial number.
 */
import type { ToolPart } from '../../lib/types/agent-message.ts';
import { isRecord } from '../../lib/validation.ts';
import { countLines, linesOf } from '../diff/diff-lines.ts';
import { firstText, kindOf } from './tools.ts';

export interface LineChanges {
  added: number;
  removed: number;
}

/** How many lines an edit added and removed, when its own arguments tell it. */
export function changesOf(part: ToolPart): LineChanges | undefined {
  const { input, status } = part.state;
  if (status !== 'completed') return undefined;
  const kind = kindOf(part.tool);
  // Only a file that was created has a known count, as all its lines are new. For one written
  // over, the arguments don't hold the former text.
  if (kind === 'write') return /created/i.test(part.state.output ?? '') ? { added: linesOf(firstText(input, 'content')).length, removed: 0 } : undefined;
  if (kind !== 'edit') return undefined;
  const patch = firstText(input, 'patch', 'diff', 'patchText') || (typeof input.input === 'string' ? input.input : '');
  if (patch) return countPatch(patch);
  // Without a list of edits, the input itself is taken as the single edit.
  const edits = Array.isArray(input.edits) ? input.edits.filter(isRecord) : [input];
  const counts = edits.map(edit => compare(textIn(edit, 'old_string', 'oldString', 'oldText'), textIn(edit, 'new_string', 'newString', 'newText')));
  const known = counts.filter(each => each !== undefined);
  // One edit without both of its texts makes the whole sum unknown.
  if (!known.length || known.length < counts.length) return undefined;
  return { added: known.reduce((sum, each) => sum + each.added, 0), removed: known.reduce((sum, each) => sum + each.removed, 0) };
}

function textIn(record: Record<string, unknown>, ...keys: string[]): string | undefined {
  return keys.map(key => record[key]).find(value => typeof value === 'string');
}

function countPatch(patch: string): LineChanges {
  // The two lines that name the files go first, as they too begin with a sign: `--- a/x`, `+++
  // b/x`, `-old`, `+new`, `+more` gives 2 added and 1 removed.
  const lines = patch.split('\n').filter(line => !/^(\+\+\+|---) /.test(line));
  return { added: lines.filter(line => line.startsWith('+')).length, removed: lines.filter(line => line.startsWith('-')).length };
}

function compare(before: string | undefined, after: string | undefined): LineChanges | undefined {
  if (before === undefined || after === undefined) return undefined;
  const { additions, deletions } = countLines({ before, after });
  return { added: additions, removed: deletions };
}
