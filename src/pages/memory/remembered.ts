/*
 * Carries out what the pages do to memory, and tells them when to read again. Entries and
 * proposals are not held here: they are asked for each time, and version goes up after a change.
 * keep, discard and remove go through #change, which leaves a failure to the notices, while add,
 * save and import let it reach the caller. Saves wait for one another, as each reads a whole list
 * and writes it back.
 */
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import {
  MEMORY_PROPOSAL_NOTICE,
  type MemoryEntry,
  type MemoryImportPreview,
  type MemoryExportKind,
  type MemoryOwners,
  type MemoryProposal,
  type NewMemory,
} from '../../lib/types/memory.ts';
import { memoryLocationForScopes } from '../../lib/memory/memory-scopes.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { EditedFiles } from '../files/edited-files.ts';
import { UnsavedTexts } from '../files/unsaved-texts.ts';
import { count } from '../ui/count.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { memoryDisk } from './memory-disk.ts';

/** What this window does to memory. */
export class Remembered {
  /** Counts the changes: whoever shows memory asks anew. */
  readonly version = new Store(0);
  /** The texts behind it, for whoever would rather write than click. */
  readonly files: EditedFiles;
  readonly #workspace: Workspace;
  readonly #saves = new KeyedQueue();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    // Another instance of the app may have changed it.
    addEventListener('focus', () => this.changed());
    // Saving a file as text raises the counter too, so that the lists of entries follow it.
    const disk = memoryDisk(workspace.api, () => this.changed());
    this.files = new EditedFiles(disk, workspace.notices, new UnsavedTexts(workspace.keptTexts, 'memory'));
  }

  changed(): void {
    this.version.update((version) => version + 1);
  }

  /** Everything that is kept, and everything that waits for a word. */
  async all(): Promise<{ entries: MemoryEntry[]; proposals: MemoryProposal[] }> {
    const { api, projects } = this.#workspace;
    // Three containers are not among the projects and are named here. If the projects are not
    // loaded yet, these three alone are asked.
    const containers = [
      INBOX_PROJECT_ID,
      ASSISTANT_SPACE_ID,
      GLOBAL_BROWSER_PROJECT_ID,
      ...(projects.list.get() ?? []).map(({ id }) => id),
    ];
    // One question that fails makes the whole fail, rather than giving a list with gaps. The
    // undefined asks for proposals without naming a container.
    const [shared, own, waiting] = await Promise.all([
      api.invoke('memory:getEntries'),
      Promise.all(containers.map((id) => api.invoke('memory:getMergedEntries', id))),
      Promise.all([undefined, ...containers].map((id) => api.invoke('memory:getPendingProposals', id))),
    ]);
    // What several containers share comes with the entries of each.
    const isShared = new Set(shared.map(({ id }) => id));
    // With [a] shared, and [a, b] and [a, c] from two containers, the entries are a, b and c.
    return { entries: [...shared, ...own.flat().filter(({ id }) => !isShared.has(id))], proposals: waiting.flat() };
  }

  /** Those that were learned in the thread. */
  async offersOf({ projectId, id }: { projectId: string; id: string }): Promise<MemoryProposal[]> {
    const { api } = this.#workspace;
    // What was learned in a thread may wait under its project or under no container, so both
    // queues are asked and learnedIn picks from them.
    const queues = await Promise.all([
      api.invoke('memory:getPendingProposals'),
      api.invoke('memory:getPendingProposals', projectId),
    ]);
    return queues.flat().filter(({ learnedIn }) => learnedIn === id);
  }

  /** Answers what is remembered from now on. */
  keep({ id, projectId }: MemoryProposal): Promise<MemoryEntry | undefined> {
    return this.#change(async () => {
      const kept = await this.#workspace.api.invoke('memory:approveProposal', id, projectId);
      // An offer that is gone comes back as nothing, not as an error. Throwing makes it a failure
      // that attempt handles like the others.
      if (!kept) throw new Error('This offer has run out, or was answered elsewhere.');
      return kept;
    });
  }

  discard({ id, projectId }: MemoryProposal): Promise<boolean | undefined> {
    return this.#change(() => this.#workspace.api.invoke('memory:rejectProposal', id, projectId));
  }

  /** Fails with the reason. */
  async add(label: string, content: string, options: NewMemory): Promise<MemoryEntry> {
    const entry = await this.#workspace.api.invoke('memory:addEntry', label, content, options);
    // Not reached when the call fails, as nothing was added then.
    this.changed();
    return entry;
  }

  remove({ id, projectId, threadId }: MemoryEntry): Promise<boolean | undefined> {
    return this.#change(() => this.#workspace.api.invoke('memory:removeEntry', id, projectId, threadId));
  }

  /** An entry that is for somebody else now moves to their file. Fails with the reason. */
  save(entry: MemoryEntry, fields: Partial<MemoryEntry>): Promise<void> {
    // Each stores whole files, and leaving a field for a switch saves both.
    return this.#saves.run('', () => this.#save(entry, fields));
  }

  async #save(entry: MemoryEntry, fields: Partial<MemoryEntry>): Promise<void> {
    const { api } = this.#workspace;
    const from = fileOf(entry);
    // Reads what is stored now: the entry given may be out of date by the time its turn comes.
    const stored = await api.invoke('memory:getEntries', from.projectId, from.threadId);
    const now = stored.find(({ id }) => id === entry.id);
    // The page goes on showing it, with what is typed there.
    if (!now) throw new Error('This memory was moved or forgotten elsewhere, so nothing is saved.');
    // Guards the text alone. A new label or a switch goes onto the stored entry even if its text
    // changed elsewhere. The counter goes up before the error, so that the newer text is fetched.
    if (fields.content !== undefined && now.content !== entry.content) {
      this.changed();
      throw new Error('This memory was changed elsewhere since you began, so nothing is saved yet.');
    }
    // Builds on the stored entry, not on the given one. After a save of the label 'Money', a save
    // of enabled as false keeps that label.
    const changed = { ...now, ...fields, updatedAt: Date.now() };
    const to = fileOf(changed);
    // The fields may change scopes or owners, and with them the file that the entry belongs in.
    const isMoved = from.projectId !== to.projectId || from.threadId !== to.threadId;
    const present = await api.invoke('memory:getEntries', to.projectId, to.threadId);
    // Where [x, m] is stored, a change to m keeps its place in the list. Moved to a file that
    // holds [y], it comes after y.
    const next = isMoved ? [...present, changed] : present.map((each) => (each.id === entry.id ? changed : each));
    // present goes along as the list that next was made from.
    await api.invoke('memory:saveEntries', next, to.projectId, to.threadId, present);
    // Comes after the saving: if that fails, the entry still lies in its old file.
    if (isMoved) await api.invoke('memory:removeEntry', entry.id, from.projectId, from.threadId);
    this.changed();
  }

  async export(kind: MemoryExportKind, projectId?: string): Promise<void> {
    const { api, notices } = this.#workspace;
    const path = await notices.attempt(() => api.invoke('memory:export', kind, projectId));
    // Without a path nothing is announced, whether the call failed or gave none.
    if (path) notices.add({ kind: 'info', message: `Memory is saved as ${path}.` });
  }

  /** Fails with the reason. */
  async import(preview: MemoryImportPreview, kind: MemoryExportKind, projectId?: string): Promise<void> {
    const { api, notices } = this.#workspace;
    const { added, skipped } = await api.invoke('memory:importApply', preview, kind, projectId);
    this.changed();
    // The second sentence is left out when nothing was skipped.
    const rest = skipped > 0 ? ` ${count(skipped, 'other')} were there already, or have no place here.` : '';
    notices.add({ kind: 'info', message: `${count(added, 'entry', 'entries')} added.${rest}` });
  }

  /**
   * After a failure the answer is undefined, and the steps below still run: an offer that has run
   * out has to leave the lists as well.
   */
  async #change<T>(work: () => Promise<T>): Promise<T | undefined> {
    const { notices } = this.#workspace;
    const answer = await notices.attempt(work);
    notices.dismiss(MEMORY_PROPOSAL_NOTICE);
    this.changed();
    return answer;
  }
}

/**
 * The entry gives both the scopes and the owners. The result holds the ids that the calls for
 * reading, saving and removing take.
 */
const fileOf = (entry: MemoryEntry): MemoryOwners => memoryLocationForScopes(entry.scopes, entry);

/**
 * Whoever asks for a workspace has to get the same counter, files and queue. With instances of
 * their own, views would miss changes and saves would not wait for one another.
 */
export const rememberedOf = perWorkspace((workspace) => new Remembered(workspace));
