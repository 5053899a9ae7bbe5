import { DEFAULT_IDE_LANGUAGE_SERVERS, validateIdeLanguageServers } from '../../lib/language-servers.ts';
import type { AppConfig, IdeLanguageServer } from '../../lib/types/app-config.ts';
import type {
  IdeAction,
  IdeAnswer,
  IdeCapabilities,
  IdeInstallation,
  IdeLocation,
  IdeProblem,
  IdeProgress,
  IdeRequest,
  IdeServerState,
} from '../../lib/types/ide.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import type { WorkFolder } from '../files/work-folder.ts';
import { ONLY_HERE, reach, type FilePlace } from '../state/file-place.ts';
import { sentenceOf } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import type { MenuEntry } from '../ui/menu.tsx';

const KEPT = 'ide-mode';
/** Whoever goes from one file to the next finds its servers running. */
const CLOSE_AFTER_MS = 10_000;

export type Asking = Omit<IdeRequest, 'owner' | 'caseSensitive'> & { caseSensitive?: boolean };

export interface DocumentStatus {
  problems: readonly IdeProblem[];
  servers: readonly IdeServerState[];
  /** Null while no server is ready. */
  capabilities: IdeCapabilities | null;
  /** Why nobody can be asked at all. */
  failure?: string;
}

/** What an editor on the screen can do with its servers. */
export interface ConnectedEditor {
  readonly path: string;
  readonly status: Store<DocumentStatus>;
  goToDefinition(): void;
  findReferences(): void;
  explain(): void;
  showFixes(): void;
  /** Asks again, also the servers that had stopped. */
  retry(): void;
}

/** Places in the project, and what was looked for. */
export interface Found {
  /** Elsewhere, other files have the same names. */
  place: FilePlace;
  title: string;
  /** The words, where the text of the project was searched. */
  query?: Pick<Asking, 'query' | 'caseSensitive'>;
  /** Absent while it is looked for. */
  locations?: readonly IdeLocation[];
  truncated?: boolean;
  upToMegabytes?: number | undefined;
  failure?: string;
}

const placesIn = ({ locations = [], truncated = false, upToMegabytes }: IdeAnswer) => ({
  locations,
  truncated,
  upToMegabytes,
});

export function summaryOf({ title, locations, truncated, upToMegabytes }: Found): string {
  const where = upToMegabytes === undefined ? '' : ` in files up to ${upToMegabytes} MB, larger ones were left out`;
  if (locations?.length) return `${title}: ${truncated ? 'the first ' : ''}${count(locations.length, 'place')}${where}`;
  return `${title}: ${truncated ? 'the search took too long, and was ended' : `nothing was found${where || ' in this project'}`}.`;
}

export interface Installing {
  startedAt: number;
  endedAt?: number;
  failure?: string;
}

export interface FloatingMenu {
  at: { x: number; y: number; height: number };
  label: string;
  entries: readonly MenuEntry[];
  onClose: () => void;
}

/** The window's way to the language servers. */
export class Ide {
  /** Where IDE Mode is on: a project's own tools run then. */
  readonly places = new Store<ReadonlySet<string>>(new Set(keptPlaces()));
  readonly editor = new Store<ConnectedEditor | null>(null);
  /** What servers do by themselves, by server and token. */
  readonly work = new Store<ReadonlyMap<string, IdeProgress>>(new Map());
  readonly part = new Store<'problems' | 'found' | 'search' | null>(null);
  readonly found = new Store<Found | null>(null);
  /** What is looked for in the project's text, and the last search of it. */
  readonly query = new Store({ words: '', caseSensitive: false });
  readonly searched = new Store<Found | null>(null);
  /** Somebody wants to write what to look for. */
  readonly searchCalled = new Store(false);
  readonly menu = new Store<FloatingMenu | null>(null);
  readonly installations = new Store<readonly IdeInstallation[] | null>(null);
  readonly installing = new Store<ReadonlyMap<string, Installing>>(new Map());
  /** Where the next editor of a file begins. */
  readonly target = new Store<IdeLocation | null>(null);
  /** Numbers the texts that editors send. */
  revision = 0;
  readonly #workspace: Workspace;
  #owner = crypto.randomUUID();
  #closing: ReturnType<typeof setTimeout> | undefined;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    workspace.api.on('projectFiles:ideProgress', (progress) => this.#follow(progress));
  }

  isOn(place: FilePlace): boolean {
    return this.places.get().has(keyOf(place));
  }

  toggle(place: FilePlace): void {
    const places = new Set(this.places.get());
    if (!places.delete(keyOf(place))) places.add(keyOf(place));
    localStorage.setItem(KEPT, JSON.stringify([...places]));
    this.places.set(places);
    if (!places.has(keyOf(place))) this.close();
  }

  ask(place: FilePlace, request: Asking): Promise<IdeAnswer> {
    if (request.action !== 'grep' && parseRemoteScopeKey(place.scopeBucketId))
      return Promise.reject(new Error(ONLY_HERE));
    const { api, projectId, rest } = reach(this.#workspace.api, place);
    return api.invoke('projectFiles:ide', projectId, { owner: this.#owner, ...request }, ...rest);
  }

  connect(editor: ConnectedEditor): void {
    clearTimeout(this.#closing);
    this.editor.set(editor);
  }

  disconnect(editor: ConnectedEditor): void {
    if (this.editor.get() !== editor) return;
    this.editor.set(null);
    this.menu.set(null);
    this.#closing = setTimeout(() => this.close(), CLOSE_AFTER_MS);
  }

  /** Ends the servers that nobody else uses. What is still on its way to them belongs to an editor that is gone. */
  close(): void {
    clearTimeout(this.#closing);
    const owner = this.#owner;
    this.#owner = crypto.randomUUID();
    this.work.set(new Map());
    void this.#workspace.api
      .invoke('projectFiles:ide', '', { owner, action: 'close', path: '' })
      .catch(() => undefined);
  }

  async goTo(folder: WorkFolder, location: IdeLocation): Promise<void> {
    this.target.set(location);
    await folder.files.show(location.path);
  }

  openSearch(): void {
    this.part.set('search');
    this.searchCalled.set(true);
  }

  search(place: FilePlace): Promise<Found> {
    const { words, caseSensitive } = this.query.get();
    const query = { query: words, caseSensitive };
    return this.find(place, `“${words}”`, this.#grep(place, query), this.searched, query);
  }

  /** The same words once more, as the files may have changed. What was found stands until then. */
  async searchAgain(): Promise<void> {
    const before = this.searched.get();
    if (!before?.locations || !before.query) return;
    const answer = await this.#grep(before.place, before.query).catch(() => undefined);
    if (answer && this.searched.get() === before) this.searched.set({ ...before, ...placesIn(answer) });
  }

  #grep(place: FilePlace, query: NonNullable<Found['query']>): Promise<IdeAnswer> {
    return this.ask(place, { action: 'grep', path: '', ...query });
  }

  /** Shows below the file what comes of a question for places. */
  async find(
    place: FilePlace,
    title: string,
    answer: Promise<IdeAnswer>,
    shown = this.found,
    query?: Found['query'],
  ): Promise<Found> {
    const looking: Found = { place, title, ...(query && { query }) };
    shown.set(looking);
    const found = await answer.then(
      (places): Found => ({ ...looking, ...placesIn(places) }),
      (error: unknown): Found => ({ ...looking, failure: sentenceOf(error) }),
    );
    // Something else may have been looked for since.
    if (shown.get() !== looking) return found;
    shown.set(found);
    if (found.locations) this.#workspace.notices.say(summaryOf(found), 'found places');
    return found;
  }

  // Settings

  servers(config: AppConfig | null): readonly IdeLanguageServer[] {
    return config?.ideLanguageServers ?? DEFAULT_IDE_LANGUAGE_SERVERS;
  }

  /** Changes, adds or, with null, removes a server. Fails with what is wrong with it. */
  async save(id: string, server: IdeLanguageServer | null): Promise<void> {
    const { settings } = this.#workspace;
    await settings.save((config) => {
      const now = this.servers(config);
      const changed = now.flatMap((each) => (each.id !== id ? [each] : server ? [server] : []));
      const isNew = server && !now.some((each) => each.id === id);
      return { ideLanguageServers: validateIdeLanguageServers(isNew ? [...changed, server] : changed) };
    });
  }

  async look(action: Extract<IdeAction, 'inventory' | 'check'>): Promise<void> {
    const { installations } = await this.#askAboutServers({ action });
    if (installations) this.installations.set(installations);
  }

  /** The user is asked whether the server may run code of the project. */
  async allow(place: FilePlace, serverId: string): Promise<void> {
    await this.#workspace.notices.attempt(() => this.ask(place, { action: 'allow', serverId, path: '' }));
    this.editor.get()?.retry();
  }

  async install(serverId: string): Promise<void> {
    const tell = (state: Installing): void => this.installing.update((all) => new Map([...all, [serverId, state]]));
    const startedAt = Date.now();
    tell({ startedAt });
    try {
      const { installations } = await this.#askAboutServers({ action: 'install', serverId });
      if (installations) this.installations.set(installations);
      tell({ startedAt, endedAt: Date.now() });
    } catch (error) {
      tell({ startedAt, endedAt: Date.now(), failure: sentenceOf(error) });
    }
  }

  #askAboutServers(request: Omit<Asking, 'path'>): Promise<IdeAnswer> {
    return this.#workspace.api.invoke('projectFiles:ide', '', { owner: 'settings', path: '', ...request });
  }

  #follow(progress: IdeProgress): void {
    const key = `${progress.serverId} ${progress.token}`;
    const work = new Map(this.work.get());
    if (progress.kind === 'end') work.delete(key);
    else work.set(key, { ...work.get(key), ...progress });
    this.work.set(work);
  }
}

export const ideOf = perWorkspace((workspace) => new Ide(workspace));

/** A thread without a project has files of its own. */
const keyOf = ({ projectId, threadId }: FilePlace): string => threadId ?? projectId;

function keptPlaces(): string[] {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(KEPT) ?? '[]');
    return Array.isArray(kept) ? kept.filter((each) => typeof each === 'string') : [];
  } catch {
    return [];
  }
}
