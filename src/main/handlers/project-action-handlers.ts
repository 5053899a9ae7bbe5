/*
 * Keeps the actions of each project in a JSON file of its own and lets pages list, save, delete,
 * reorder and mark them. Every handler checks the project id first or before it touches the store,
 * and each change runs inside `store.update` on the list as stored. After a change that took
 * effect, the new list goes to all windows, the asking one included. The same validation serves
 * input from pages and entries read back from disk.
 */
import { randomUUID } from 'node:crypto';
import type { ProjectAction, ProjectActionInput, ProjectActionVariable } from '../../lib/types/project-action.ts';
import {
  assertRecord,
  isRecord,
  validateBoolean,
  validateBoundedString,
  validateEntityId,
} from '../../lib/validation.ts';
import type { Windows } from '../../shell/index.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';
import type { Log } from '../base/logger.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

interface ProjectActionHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  windows: Pick<Windows, 'all'>;
  storage: JsonStoreStorage;
  log: Log;
}

/**
 * Measured over the whole save, from the handler's start until the update has resolved.
 */
const SLOW_PROJECT_ACTION_SAVE_MS = 500;
/**
 * Holds for stored actions too: lowering it would make files with longer lists fail to parse.
 */
const MAX_VARIABLES = 30;
/**
 * `API_KEY` and `_x1` pass, `2FA` and `MY-KEY` do not.
 */
const ENVIRONMENT_NAME = /^[A-Za-z_][A-Za-z0-9_]*$/;
const COLOR = /^#[0-9a-f]{6}$/i;

/** The scripts that a project keeps for runs with one click. */
function projectActionStore(storage: JsonStoreStorage, projectId: string): JsonStore<{ actions: ProjectAction[] }> {
  return new JsonStore(storage, {
    path: `projects/${projectId}/project-actions.json`,
    parse: parseActions,
    empty: () => ({ actions: [] }),
    damaged: 'aside',
  });
}

export function registerProjectActionHandlers({ ipc, windows, storage, log }: ProjectActionHandlerContext): void {
  // The id becomes part of a file path, so it must be validated before a store is made from it.
  const storeOf = (projectId: unknown) => {
    const id = validateEntityId(projectId, 'Project ID');
    return { id, store: projectActionStore(storage, id) };
  };
  const announce = (projectId: string, actions: ProjectAction[]): void => {
    for (const { contents } of windows.all()) sendToRenderer(contents, 'projectActions:changed', projectId, actions);
  };

  ipc.handle('projectActions:list', async (_event, projectId) => (await storeOf(projectId).store.read()).actions);

  // A known `actionId` updates that action in place. Any other value creates an action under a
  // fresh random id; the id that was sent is not adopted.
  ipc.handle('projectActions:save', async (_event, projectId, actionId, value, insertAfterId) => {
    const began = performance.now();
    // Bad input throws here, before the store is opened.
    const input = validateProjectActionInput(value);
    const { id, store } = storeOf(projectId);
    // Starts at `began` and is overwritten once the store hands over the stored list, which marks
    // the end of the read phase.
    const times = { read: began };
    const now = Date.now();
    // Assumes a new action; the update below replaces it when the id turns out to exist.
    let saved: ProjectAction = { ...input, id: randomUUID(), createdAt: now, updatedAt: now };
    const { actions } = await store.update(({ actions: stored }) => {
      times.read = performance.now();
      const existing = stored.find((action) => action.id === actionId);
      if (existing) {
        // The order of the spreads matters: `id`, `createdAt` and `lastRunAt` survive from the
        // stored action, while the input wins for what the person edited. `insertAfterId` has no
        // effect here.
        saved = { ...existing, ...input, updatedAt: now };
        return { actions: stored.map((action) => (action === existing ? saved : action)) };
      }
      const before = stored.findIndex((action) => action.id === insertAfterId);
      // With stored actions a, b, c and `insertAfterId` b, `before` is 1 and the new one lands at
      // index 2, between b and c. An unknown or absent id gives -1, which appends.
      return { actions: stored.toSpliced(before === -1 ? stored.length : before + 1, 0, saved) };
    });
    const total = performance.now() - began;
    if (total >= SLOW_PROJECT_ACTION_SAVE_MS) {
      // The write time is the difference of rounded figures so that the parts add up: a read of
      // 200.6 ms in a total of 612.4 ms logs 201, 411 and 612.
      const readMs = Math.round(times.read - began);
      log.info('Project action save was slow', {
        projectId: id,
        actionId: saved.id,
        created: saved.id !== actionId,
        readMs,
        writeMs: Math.round(total) - readMs,
        totalMs: Math.round(total),
      });
    }
    announce(id, actions);
    return saved;
  });

  ipc.handle('projectActions:delete', async (_event, projectId, actionId) => {
    const { id, store } = storeOf(projectId);
    const deleted = validateEntityId(actionId, 'Action ID');
    let found = false;
    const { actions } = await store.update(({ actions: stored }) => {
      const left = stored.filter((action) => action.id !== deleted);
      found = left.length < stored.length;
      // Without a match there is no new list to store, and the handler answers false without
      // telling the windows.
      return found ? { actions: left } : undefined;
    });
    if (found) announce(id, actions);
    return found;
  });

  ipc.handle('projectActions:reorder', async (_event, projectId, orderedIds) => {
    const { id, store } = storeOf(projectId);
    if (!Array.isArray(orderedIds)) throw new TypeError('Action order is invalid');
    // The set drops repeated ids but keeps the order in which they first came.
    const order = new Set(orderedIds.map((actionId) => validateEntityId(actionId, 'Action ID')));
    const { actions } = await store.update(({ actions: stored }) => {
      const byId = new Map(stored.map((action) => [action.id, action]));
      const sorted = [...order].flatMap((actionId) => byId.get(actionId) ?? []);
      // Only a full permutation passes. For stored a, b, c, the order a, b, b sorts just two
      // actions, and a, b, c, x sorts three but sent four. A page with an outdated list is thus
      // refused instead of losing an action.
      if (sorted.length !== stored.length || orderedIds.length !== stored.length)
        throw new TypeError('Action order is invalid');
      return { actions: sorted };
    });
    announce(id, actions);
    return actions;
  });

  ipc.handle('projectActions:markRun', async (_event, projectId, actionId) => {
    const { id, store } = storeOf(projectId);
    const run = validateEntityId(actionId, 'Action ID');
    let marked: ProjectAction | null = null;
    const { actions } = await store.update(({ actions: stored }) => {
      const action = stored.find((candidate) => candidate.id === run);
      if (!action) return undefined;
      // `updatedAt` stays as it was, since a run is not an edit. An unknown id leaves `marked`
      // null, which is also the answer.
      const ran = (marked = { ...action, lastRunAt: Date.now() });
      return { actions: stored.map((candidate) => (candidate === action ? ran : candidate)) };
    });
    if (marked) announce(id, actions);
    return marked;
  });
}

/**
 * The name may be empty, the script may not. Returns a new object with the known fields only, so
 * extra keys from a page never reach the file.
 */
function validateProjectActionInput(value: unknown): ProjectActionInput {
  if (!isRecord(value)) throw new TypeError('Action is invalid');
  const { variables, color } = value;
  const name = validateBoundedString(value.name, 'Action name', 0, 120);
  const script = validateBoundedString(value.script, 'Action script', 1, 100_000);
  if (!Array.isArray(variables) || variables.length > MAX_VARIABLES)
    throw new TypeError('Action variables are invalid');
  const checked = variables.map(validateVariable);
  // The comparison is exact: `Token` and `TOKEN` count as two names.
  if (new Set(checked.map((variable) => variable.name)).size < checked.length)
    throw new TypeError('Variable names must be unique');
  // Undefined, null and '' all mean no color and are stored as null; a real color is stored in
  // lower case.
  if (color === undefined || color === null || color === '') return { name, script, variables: checked, color: null };
  if (typeof color !== 'string' || !COLOR.test(color)) throw new TypeError('Action color is invalid');
  return { name, script, variables: checked, color: color.toLowerCase() };
}

function validateVariable(value: unknown): ProjectActionVariable {
  if (!isRecord(value)) throw new TypeError('Action variable is invalid');
  const name = validateBoundedString(value.name, 'Variable name', 1, 64);
  if (!ENVIRONMENT_NAME.test(name)) throw new TypeError('Variable names must be valid shell environment names');
  // A missing or empty label falls back to the variable's name, so the result always has one to
  // show.
  const label = validateBoundedString(value.label ?? '', 'Variable label', 0, 120);
  return { name, label: label || name, required: validateBoolean(value.required, 'Variable required') };
}

/**
 * One invalid action makes the whole file fail to parse, not just that entry.
 */
function parseActions(value: unknown): { actions: ProjectAction[] } {
  const { actions } = assertRecord(value, 'The actions of a project');
  if (!Array.isArray(actions)) throw new TypeError('The actions of a project must be a list');
  return {
    actions: actions.map((stored) => {
      // Times are read leniently: a missing or non-numeric `createdAt` or `updatedAt` becomes 0,
      // and a `lastRunAt` that is no number is left out.
      const { id, lastRunAt, createdAt, updatedAt } = assertRecord(stored, 'An action');
      return {
        ...validateProjectActionInput(stored),
        id: validateEntityId(id, 'Action ID'),
        ...(typeof lastRunAt === 'number' && { lastRunAt }),
        createdAt: Number(createdAt) || 0,
        updatedAt: Number(updatedAt) || 0,
      };
    }),
  };
}
