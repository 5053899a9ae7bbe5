/*
 * Collects the code actions that language servers offer at the caret, and applies a chosen one to
 * the text of the open document. Listing asks the providers at the same time and merges their
 * answers, and each entry carries the raw action with the id of its server. That pair comes back
 * as the payload when the user chooses, and leads to the same server for the edit. Edits for other
 * files are not made but reported by name. The result is new text; nothing is written to disk
 * here.
 */
import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { toPosixPath } from '../../lib/path-text.ts';
import type { IdeAnswer, IdeCodeAction, IdePosition, IdeRequest, IdeTextEdit } from '../../lib/types/ide.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { documentKey } from './document-key.ts';
import { INTELLIGENCE_TIMEOUT_MS } from './limits.ts';
import { providersOf, type Entry, type OpenDocument } from './open-document.ts';
import type { Session } from './session.ts';
import { applyTextEdits, readRange, workspaceEdits } from './text-edits.ts';

/**
 * The first limit holds for the answer of each server, the second for the merged list.
 */
const MAX_READ = 60;
const MAX_ANSWERED = 40;

/** Code that moves to another file would be lost: only the open one is changed. */
const MOVES = /^refactor\.move\b/;

type Range = IdeTextEdit['range'];

/** The word at a place, or the empty range there. */
export function wordRangeAt(text: string, line: number, character: number): Range {
  const lines = text.split('\n');
  const row = Math.min(line, lines.length - 1);
  const words = lines[row] ?? '';
  const at = Math.min(character, words.length);
  // One match ends at the caret and the other starts there. In `let foo = 1` with the caret at 5,
  // one letter lies before it and two behind, which gives 4 to 7. Between two blanks both are
  // empty and the range has no width.
  const before = /[A-Za-z0-9_$]*$/.exec(words.slice(0, at))?.[0].length ?? 0;
  const behind = /^[A-Za-z0-9_$]*/.exec(words.slice(at))?.[0].length ?? 0;
  return { start: { line: row, character: at - before }, end: { line: row, character: at + behind } };
}

/** The fixes and changes that servers offer for the word at the caret. */
export async function codeActionsFor(
  { uri, text, entries }: OpenDocument,
  { line = 0, character = 0 }: Pick<IdeRequest, 'line' | 'character'>,
): Promise<IdeAnswer> {
  const asked = providersOf(entries, 'codeActionProvider');
  const range = wordRangeAt(text, line, character);
  // The diagnostics of all asked servers go into one list that each of them receives. Those
  // without a readable range are left out by `touches`.
  const diagnostics = asked.flatMap(({ session }) =>
    (session.diagnostics.get(documentKey(uri)) ?? []).filter((each) => touches(readRange(each['range']), range)),
  );
  // A server that fails or times out yields undefined and costs only its own actions. Promise.all
  // keeps the order of `asked`, which the index below relies on.
  const answers = await Promise.all(
    asked.map(({ session }) =>
      session
        .request(
          'textDocument/codeAction',
          { textDocument: { uri }, range, context: { diagnostics, triggerKind: 1 } },
          INTELLIGENCE_TIMEOUT_MS,
        )
        .catch(() => undefined),
    ),
  );
  // Keyed by title, so when two servers offer the same one, the server that comes first in `asked`
  // keeps it.
  const actions = new Map<string, IdeCodeAction>();
  for (const [index, answer] of answers.entries())
    for (const action of Array.isArray(answer) ? answer.slice(0, MAX_READ).filter(isRecord) : []) {
      const { title, kind } = action;
      // `refactor.move.newFile` is dropped and `refactor.extract` stays. A missing kind turns into
      // the text 'undefined', which does not match either.
      if (typeof title === 'string' && title !== '' && !actions.has(title) && !MOVES.test(String(kind)))
        actions.set(title, describe(title, action, asked[index]?.server.id ?? ''));
    }
  // Preferred actions are moved to the front before the cut, so they are the last to fall victim
  // to the limit of 40.
  const all = [...actions.values()];
  return {
    codeActions: [...all.filter((each) => each.isPreferred), ...all.filter((each) => !each.isPreferred)].slice(
      0,
      MAX_ANSWERED,
    ),
  };
}

/** The document with the action's edits. Other files stay as they are, and are named. */
export async function applyCodeAction(
  { uri, text, entries }: OpenDocument,
  root: string,
  payload: unknown,
): Promise<IdeAnswer> {
  // A payload that is no record becomes an empty one and so ends in the error of the next line.
  const { action, serverId, title } = isRecord(payload) ? payload : {};
  if (!isRecord(action)) throw new Error('This action carried no edit');
  const session = sessionOf(entries, serverId);
  const groups = workspaceEdits(await editOf(session, action));
  if (groups.size === 0)
    throw new Error(`${typeof title === 'string' ? title : 'This action'} returned no edit to apply`);
  // Addresses are compared by their document key and not as raw strings, the same key under which
  // diagnostics are looked up.
  const own = documentKey(uri);
  const isOwn = (address: string): boolean => documentKey(address) === own;
  const edits = [...groups].flatMap(([address, group]) => (isOwn(address) ? group : []));
  // When all edits belong to other files the text comes back unchanged, and `skippedFiles` tells
  // what was left out.
  const changed = edits.length > 0 ? applyTextEdits(text, edits) : text;
  if (changed === undefined) throw new Error('The language server answered with changes that do not fit the text');
  return {
    text: changed,
    skippedFiles: [...groups.keys()].filter((address) => !isOwn(address)).map((address) => nameOf(root, address)),
  };
}

/**
 * Without an id the first entry is taken. An id that matches none is an error and does not fall
 * back to another server, which could not be expected to know the action.
 */
function sessionOf(entries: readonly Entry[], serverId: unknown): Session {
  const entry = serverId === undefined ? entries[0] : entries.find(({ server }) => server.id === serverId);
  if (!entry) throw new Error('The language server is no longer available');
  return entry.session;
}

/** Some actions bring their edit, some tell it when they are chosen, and some have a command that asks for it. */
async function editOf(session: Session, given: UnknownRecord): Promise<unknown> {
  const provider = session.capabilities['codeActionProvider'];
  // Asks for the rest only if the action carries `data` and the server announced that it can
  // resolve.
  const mustResolve = given['data'] !== undefined && isRecord(provider) && provider['resolveProvider'] === true;
  const resolved = mustResolve ? await session.request('codeAction/resolve', given, INTELLIGENCE_TIMEOUT_MS) : given;
  // If the answer is no record, the action as first given is used.
  const action = isRecord(resolved) ? resolved : given;
  // Servers may send an action with a nested command or a bare command, whose `command` is itself
  // a string. In the second case the action serves as the command.
  const command = isRecord(action['command']) ? action['command'] : action;
  // An edit that is already there wins and the command is not run. With neither, undefined is
  // returned and the caller reports that there is no edit.
  if (action['edit'] || typeof command['command'] !== 'string') return action['edit'];
  let asked: unknown;
  // Set before the request is sent, because the server sends its edit while the command is still
  // running. If it sends several, the last one counts.
  session.applyEditHandler = (edit) => {
    asked = edit;
  };
  try {
    await session.request(
      'workspace/executeCommand',
      { command: command['command'], arguments: Array.isArray(command['arguments']) ? command['arguments'] : [] },
      INTELLIGENCE_TIMEOUT_MS,
    );
  } finally {
    // Cleared after a failure or timeout too, so an edit that arrives later does not reach this
    // finished call.
    session.applyEditHandler = undefined;
  }
  return asked;
}

function describe(title: string, action: UnknownRecord, serverId: string): IdeCodeAction {
  const { kind, isPreferred, disabled } = action;
  // `disabled` comes out true only with a reason that is not empty: { reason: '' } gives false,
  // and an action without the field gets no key.
  const reason = isRecord(disabled) ? disabled['reason'] : undefined;
  return {
    title,
    ...(typeof kind === 'string' && { kind }),
    ...(isPreferred === true && { isPreferred }),
    ...(disabled !== undefined && { disabled: typeof reason === 'string' && reason !== '' }),
    action,
    serverId,
  };
}

function touches(one: Range | undefined, other: Range): boolean {
  // Ranges that only meet count as touching: one that ends at column 5 touches one that starts
  // there. This lets an empty range at the caret find the diagnostic beside it.
  return one !== undefined && !isBefore(one.end, other.start) && !isBefore(other.end, one.start);
}

function isBefore(one: IdePosition, other: IdePosition): boolean {
  return one.line < other.line || (one.line === other.line && one.character < other.character);
}

function nameOf(root: string, uri: string): string {
  // fileURLToPath throws for addresses that are not file URLs; those are shown as they came.
  try {
    return toPosixPath(relative(root, fileURLToPath(uri)));
  } catch {
    return uri;
  }
}
