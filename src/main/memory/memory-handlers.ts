/*
 * Registers the IPC channels through which memory is read, edited, searched, proposed, exported
 * and imported. Arguments arrive as unknown values, so the handlers turn them into strings, IDs
 * and entries, partly through the helpers at the bottom, before the memory service, its files or
 * its proposals see them. An import takes two calls: the first reads the chosen file and answers a
 * preview without storing anything, and the second takes that preview back and applies it. The
 * service keeps the state; nothing is remembered here between calls.
 */
import { readFile } from 'node:fs/promises';
import { APP_NAME } from '../../lib/brand.ts';
import { memoryAudienceForContainer } from '../../lib/memory/memory-scopes.ts';
import { MEMORY_CATEGORIES, MEMORY_PRIORITIES, type MemoryEntry, type MemoryOwners } from '../../lib/types/memory.ts';
import { assertEnum, isRecord, requireString, validateEntityId } from '../../lib/validation.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { Shell } from '../../shell/index.ts';
import type { Core } from '../core/core.ts';
import { replaceFile } from '../base/replace-file.ts';
import { dialogParent } from '../editor/dialog-parent.ts';
import type { MemoryService, NewEntry } from './memory-service.ts';
import { validateMemoryEntries } from './memory-records.ts';
import {
  exportEntries,
  importEntries,
  parseMemoryExport,
  serializeMemoryExport,
  validateMemoryExportKind,
} from './memory-transfer.ts';
import { type PreviewContext, promptLayersOf } from './prompt-preview.ts';

const EXPORT_FILES = { name: 'Memory Export', extensions: ['json'] };

interface MemoryHandlerContext extends PreviewContext {
  ipc: Pick<Core['ipc'], 'handle'>;
  shell: Pick<Shell, 'dialogs' | 'windows'>;
  database: Pick<Core['database'], 'get'>;
  memory: MemoryService;
}

export function registerMemoryHandlers(context: MemoryHandlerContext): void {
  const { ipc, shell, database, memory, projectManager } = context;
  const { files, proposals } = memory;

  ipc.handle('memory:getLayers', (_event, projectId, threadId) =>
    promptLayersOf(context, validateEntityId(projectId, 'Project ID'), validateEntityId(threadId, 'Thread ID')),
  );

  // The rest parameter gathers project ID and thread ID in this order. Either may be missing, in
  // which case `placeOf` yields undefined for it.
  ipc.handle('memory:getRaw', (_event, ...place) => memory.getRawMarkdown(...placeOf(place)));
  ipc.handle('memory:saveRaw', (_event, markdown, from, ...place) =>
    memory.saveFromMarkdown(
      requireString(markdown, 'Memory markdown', true),
      requireString(from, 'Former memory markdown', true),
      ...placeOf(place),
    ),
  );
  ipc.handle('memory:getEntries', (_event, ...place) => memory.getEntries(...placeOf(place)));
  ipc.handle('memory:saveEntries', (_event, entries, projectId, threadId, from) => {
    const [project, thread] = placeOf([projectId, threadId]);
    // Something other than an array gives undefined, while an empty array stays an empty list. A
    // malformed item is dropped here, whereas one bad item in `entries` makes
    // `validateMemoryEntries` reject the whole save.
    const before = Array.isArray(from) ? from.filter(isStoredEntry) : undefined;
    return memory.saveEntries(validateMemoryEntries(entries), project, thread, before);
  });
  ipc.handle('memory:getMergedEntries', (_event, projectId) =>
    memory.getMergedEntries(validateEntityId(projectId, 'Project ID')),
  );
  ipc.handle('memory:addEntry', (_event, label, content, options) =>
    memory.addEntry(requireString(label, 'Memory label'), requireString(content, 'Memory content'), optionsOf(options)),
  );
  ipc.handle('memory:removeEntry', (_event, entryId, ...place) =>
    memory.removeEntry(requireString(entryId, 'Entry ID'), ...placeOf(place)),
  );
  ipc.handle('memory:searchEntries', (_event, query, options) => {
    // Options that are no record count as none, so the search then runs without filters. A
    // category or priority that is no string is ignored as well, but a string has to pass
    // `assertEnum`.
    const { category, priority, projectId } = isRecord(options) ? options : {};
    return memory.searchEntries(
      requireString(query, 'Search query', true),
      withoutAbsent({
        category: typeof category === 'string' ? assertEnum(category, MEMORY_CATEGORIES, 'Memory category') : undefined,
        priority: typeof priority === 'string' ? assertEnum(priority, MEMORY_PRIORITIES, 'Memory priority') : undefined,
        projectId: optionalMemoryEntityId(projectId, 'Project ID'),
      }),
    );
  });

  // Without a project ID this reads the queue for what several containers share, not the queues of
  // all projects together.
  ipc.handle('memory:getPendingProposals', (_event, projectId) =>
    proposals.getPendingProposals(optionalMemoryEntityId(projectId, 'Project ID')),
  );
  // Approval goes through the service because the queue's own `approveProposal` needs a callback
  // that uses the proposal. A rejection only changes its status, so it can go to the queue
  // directly.
  ipc.handle('memory:approveProposal', (_event, proposalId, projectId) =>
    memory.approveProposal(requireString(proposalId, 'Proposal ID'), optionalMemoryEntityId(projectId, 'Project ID')),
  );
  ipc.handle('memory:rejectProposal', (_event, proposalId, projectId) =>
    proposals.rejectProposal(requireString(proposalId, 'Proposal ID'), optionalMemoryEntityId(projectId, 'Project ID')),
  );
  ipc.handle('memory:createProposal', (_event, label, content, options) => {
    // A proposal has no source, so that field is taken out here. `optionsOf` copies neither
    // `learnedIn` nor `learnedFrom`, so a page cannot set where a proposal was learned.
    const { source: _source, ...given } = optionsOf(options);
    return proposals.createProposal(
      requireString(label, 'Memory label'),
      requireString(content, 'Memory content'),
      given,
    );
  });

  ipc.handle('memory:export', async (_event, kind, projectId) => {
    // Checked first, so that a wrong kind or project fails before a dialog opens.
    const selection = validateMemoryExportKind(kind, projectId);
    const leftOut: string[] = [];
    // The entries are read before the dialog, so the file holds memory as it was then, even if it
    // changes while the user picks a place.
    const entries = await exportEntries(files, selection, (what) => leftOut.push(what));
    // The date in the suggested name is the UTC day: at 00:30 in a zone two hours ahead of UTC it
    // still shows the day before.
    const path = await shell.dialogs.showSave({
      title: `Export ${APP_NAME} Memory`,
      defaultPath: `reroruv-memory-${selection.kind}-${new Date().toISOString().slice(0, 10)}.json`,
      filters: [EXPORT_FILES],
      ...dialogParent(shell.windows),
    });
    if (!path) return null;
    await replaceFile(path, serializeMemoryExport(selection, entries));
    // Thrown only after the file is written, so a failed call can still leave a usable export
    // behind. Throwing any earlier would withhold the entries that could be read.
    if (leftOut.length > 0) throw new Error(`Memory is saved as ${path}, but this is missing: ${leftOut.join(' ')}`);
    return path;
  });
  ipc.handle('memory:import', async () => {
    // A cancelled dialog that answers null or undefined becomes an empty list, which leaves `path`
    // undefined and makes the handler answer null.
    const [path] =
      (await shell.dialogs.showOpen({
        title: `Import ${APP_NAME} Memory`,
        choose: 'file',
        filters: [EXPORT_FILES],
        ...dialogParent(shell.windows),
      })) ?? [];
    return path === undefined ? null : parseMemoryExport(parseJson(await readFile(path, 'utf8')));
  });
  // The preview has been with the page since the first call, so it is parsed again like a file.
  // `isOwnerHere` is handed over to tell whether the owner of an entry exists in this
  // installation.
  ipc.handle('memory:importApply', (_event, preview, kind, projectId) =>
    importEntries(files, parseMemoryExport(preview).entries, validateMemoryExportKind(kind, projectId), isOwnerHere),
  );

  /** Whom an entry is for may have stayed on another machine, or be deleted. */
  async function isOwnerHere({ projectId, threadId, assistantId }: MemoryOwners): Promise<boolean> {
    // The narrowest owner decides and the others are not looked at: an entry with both an
    // assistant and a project is judged by the assistant alone.
    if (assistantId !== undefined)
      return database.get('SELECT id FROM assistants WHERE id = ?', assistantId) !== undefined;
    // `threadId` may hold the ID of a thread or of an assistant's task, hence the comparison with
    // both columns.
    if (threadId !== undefined)
      return database.get('SELECT id FROM threads WHERE ? IN (id, assistant_task_id)', threadId) !== undefined;
    // Only containers whose audience is `projects` are looked up as projects. An entry without a
    // project, or in another container, needs no owner to be found.
    if (projectId === undefined || memoryAudienceForContainer(projectId) !== 'projects') return true;
    return Boolean(await projectManager.getProject(projectId));
  }
}

/** As it was read: a file that people wrote may hold what nobody may save, until that is put right. */
function isStoredEntry(value: unknown): value is MemoryEntry {
  // These are the two fields `mergeEntries` needs in order to work at all: it maps entries by `id`
  // and puts `scopes` in order. The others are not checked, whatever the type says.
  return isRecord(value) && typeof value['id'] === 'string' && Array.isArray(value['scopes']);
}

function placeOf([projectId, threadId]: readonly unknown[]): [projectId?: string, threadId?: string] {
  return [optionalMemoryEntityId(projectId, 'Project ID'), optionalMemoryEntityId(threadId, 'Thread ID')];
}

function optionalMemoryEntityId(value: unknown, label: string): string | undefined {
  // Null counts as absent just like undefined; any other value, an empty string included, has to
  // pass `validateEntityId`.
  return value === undefined || value === null ? undefined : validateEntityId(value, label);
}

/** What is not of the expected kind counts as absent; the service checks the values. */
function optionsOf(value: unknown): NewEntry {
  // Text and lists of the wrong type are dropped, so `category: 5` ends up as the default category
  // of a proposal. IDs are stricter: a bad one goes to `validateEntityId` instead of being
  // ignored, since dropping it would change whom the memory is for.
  const options = isRecord(value) ? value : {};
  const text = (key: string): unknown => (typeof options[key] === 'string' ? options[key] : undefined);
  const list = (key: string): unknown => (Array.isArray(options[key]) ? options[key] : undefined);
  return {
    category: text('category'),
    priority: text('priority'),
    source: text('source'),
    scopes: list('scopes'),
    modelKeys: list('modelKeys'),
    ...withoutAbsent({
      projectId: optionalMemoryEntityId(options['projectId'], 'Project ID'),
      scopeBucketId: optionalMemoryEntityId(options['scopeBucketId'], 'Scope bucket ID'),
      threadId: optionalMemoryEntityId(options['threadId'], 'Thread ID'),
      assistantId: optionalMemoryEntityId(options['assistantId'], 'Assistant ID'),
    }),
  };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new TypeError('The selected file is not valid JSON', { cause });
  }
}
