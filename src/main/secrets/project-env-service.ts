/*
 * Keeps the names of environment secrets in manifests and their values in the vault, joined only
 * by a secret ref. A change takes its turn in a queue by project or thread, saves values first,
 * then updates the manifest, and last removes vault records that no entry names any more; a
 * failure midway thus leaves no entry without its value. Import and write put references into the
 * project's own files instead of values. A launch goes the other way: it picks one entry for each
 * name, resolves the refs and fills in variables, and reports what it had to skip.
 */
import { compareText } from '../../lib/compare-text.ts';
import { relative, sep } from 'node:path';
import { errorText } from '../../lib/error-text.ts';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import {
  envFilePath,
  filesFor,
  filledIn,
  isEnvReference,
  normalizeGroup,
  parseProjectEnvFile,
  placeholderRef,
  projectEnvReference,
  sortFiles,
  validateEnvFileName,
} from '../../lib/secrets/project-env.ts';
import { validateProcessEnvironmentVariable } from '../../lib/secrets/secret-names.ts';
import type {
  DescribedEnvEntry,
  DescribedEnvFile,
  EnvFilePlace,
  EnvImportAnswer,
  EnvImportPreview,
  EnvLaunchContext,
  EnvLaunchEntry,
  EnvLaunchPreview,
  EnvTextAnswer,
  EnvValues,
  EnvVersion,
  EnvWriteAnswer,
  ProjectEnvEntry,
  ProjectEnvFile,
  SkippedEnvLine,
} from '../../lib/types/project-env.ts';
import { isInside } from '../base/contained-path.ts';
import type { Log } from '../base/logger.ts';
import {
  findSecretsBackup,
  isSharedEnvFile,
  MAX_ENV_TEXT_CHARS,
  readEnvText,
  readEnvTextIfPresent,
  replaceEnvText,
  resolveProjectFile,
} from './env-file-access.ts';
import type { ProjectEnvStore } from './project-env-store.ts';
import {
  type SecretsService,
  VaultCiphertextUnreadableError,
  VaultRecordMissingError,
  VaultUnavailableError,
} from './secrets-service.ts';

/**
 * Measured by string length, and a value of exactly this length still passes.
 */
const VALUE_LIMIT = 16_384;
/**
 * Shared by the vault records of projects and threads; the owner id is what tells them apart.
 */
const SCOPE = 'project-env';
/**
 * Told both when a file is read and when it is changed, since it may vanish between opening an
 * editor and saving.
 */
const FILE_IS_GONE = 'That env file no longer exists. Create it again.';
/** Stands for the file of an entry that a thread holds itself. */
const THREAD_FILE_NAME = 'this thread';
/** What values name of the user and the machine. No env file gives these itself. */
const OF_SYSTEM = ['HOME', 'USER', 'LOGNAME', 'USERPROFILE', 'USERNAME', 'APPDATA', 'TMPDIR', 'TEMP', 'TMP', 'PATH'];

interface ProjectEnvServiceOptions {
  store: ProjectEnvStore;
  secrets: Pick<SecretsService, 'save' | 'resolve' | 'exists' | 'remove'>;
  /** Nothing for a project without files on this machine. */
  resolveProjectPath(projectId: string): Promise<string | null | undefined>;
  /** Whether the repository of the folder has the file. */
  isInGit(folder: string, path: string): Promise<boolean>;
  log: Log;
}

/**
 * An assignment whose name a process may be given and whose value has no NUL. Several can carry
 * the same name, and callers decide which one counts.
 */
interface UsableLine {
  line: number;
  text: string;
  name: string;
  /** Empty when the line gives none, or only a reference. */
  value: string;
  /**
   * Tells the two causes of an empty value apart, which matters only for the reason an import
   * gives.
   */
  isReference: boolean;
}

/**
 * The ref is needed to resolve the value and is split off before the entry goes into a preview.
 */
interface Winner extends EnvLaunchEntry {
  secretRef: string;
}

/**
 * The environment secrets of projects, by env file, and those of a thread, which win over them. Values go into the vault
 * and come out only for a process that starts, or for the person who edits them.
 */
export class ProjectEnvService {
  readonly #store: ProjectEnvStore;
  readonly #secrets: ProjectEnvServiceOptions['secrets'];
  readonly #resolveProjectPath: ProjectEnvServiceOptions['resolveProjectPath'];
  readonly #isInGit: ProjectEnvServiceOptions['isInGit'];
  readonly #log: Log;
  /** By project or thread: a change is more than one write. */
  readonly #changes = new KeyedQueue();

  constructor({ store, secrets, resolveProjectPath, isInGit, log }: ProjectEnvServiceOptions) {
    this.#store = store;
    this.#secrets = secrets;
    this.#resolveProjectPath = resolveProjectPath;
    this.#isInGit = isInGit;
    this.#log = log;
  }

  // Project files

  async listProjectEnv(projectId: string): Promise<DescribedEnvFile[]> {
    // Takes no turn in the queue, since the changes call this from within their own turn to answer
    // the new state.
    const { files } = await this.#store.project(projectId).read();
    return Promise.all(
      sortFiles(files).map(async (file) => ({ ...file, entries: await this.#describeEntries(file.entries) })),
    );
  }

  /**
   * A file that exists already is left with its entries, so calling this twice does no harm. The
   * place is checked before the turn is queued, so a bad one throws at once instead of rejecting.
   */
  createProjectEnvFile(projectId: string, place: EnvFilePlace): Promise<DescribedEnvFile[]> {
    const { group, fileName } = checkedPlace(place);
    return this.#changes.run(projectId, async () => {
      await this.#changeFiles(projectId, (files) =>
        findFile(files, { group, fileName }) ? files : [...files, emptyFile({ group, fileName })],
      );
      return this.listProjectEnv(projectId);
    });
  }

  /**
   * A place that is not declared is no error. The values go because #changeFiles removes refs that
   * are no longer named; a file in the project folder is not touched.
   */
  deleteProjectEnvFile(projectId: string, place: EnvFilePlace): Promise<DescribedEnvFile[]> {
    const checked = checkedPlace(place);
    return this.#changes.run(projectId, async () => {
      await this.#changeFiles(projectId, (files) => files.filter((file) => !isAt(file, checked)));
      return this.listProjectEnv(projectId);
    });
  }

  setProjectEnvValue(projectId: string, place: EnvFilePlace, name: string, value: string): Promise<DescribedEnvFile[]> {
    const checked = checkedPlace(place);
    const known = validateProcessEnvironmentVariable(name);
    requireValue(value);
    return this.#changes.run(projectId, async () => {
      // Checked before anything is saved, so that no value enters the vault for a file that is not
      // declared.
      const file = await this.#requireFile(projectId, checked);
      const entries = await this.#saveValues(projectId, file, [{ name: known, value }]);
      // The entries are merged into the manifest as it is at the time of the update, not into the
      // copy read above.
      await this.#changeFile(projectId, checked, (before) => ({ entries: upsert(before.entries, entries) }));
      return this.listProjectEnv(projectId);
    });
  }

  /**
   * An unknown name removes nothing, but a file that is not declared is an error here, unlike in
   * the deletion of a whole file.
   */
  removeProjectEnvEntry(projectId: string, place: EnvFilePlace, name: string): Promise<DescribedEnvFile[]> {
    const checked = checkedPlace(place);
    return this.#changes.run(projectId, async () => {
      await this.#changeFile(projectId, checked, ({ entries }) => ({
        entries: entries.filter((entry) => entry.name !== name),
      }));
      return this.listProjectEnv(projectId);
    });
  }

  /**
   * Makes the file what the text says: a line without a value keeps what is stored, and a name without a usable line is
   * removed. What the text says of the names in `keep` does not count. What was changed since the version `from` stays,
   * and where the text changes the same, nothing is saved.
   */
  applyEnvText(
    projectId: string,
    place: EnvFilePlace,
    text: string,
    keep: readonly string[] = [],
    from?: EnvVersion,
  ): Promise<EnvTextAnswer> {
    const checked = checkedPlace(place);
    if (text.length > MAX_ENV_TEXT_CHARS) throw new TypeError('This text is too long for an env file');
    // Lines with a bad name or syntax are already in `skipped` at this point; lines without a
    // value are added to it further down.
    const { usable, skipped } = readUsableLines(text);
    // A name that comes again keeps its place and takes the later value.
    const typed = new Map(usable.map((line) => [line.name, line]));
    return this.#changes.run(projectId, async () => {
      const { files } = await this.#store.project(projectId).read();
      const known = findFile(files, checked);
      // Holds only for a file that is not declared yet. For a declared one, a text without
      // assignments is a valid wish to remove its entries.
      if (!known && typed.size === 0) throw new Error('Nothing to save: the file is empty');
      const file = known ?? emptyFile(checked);
      const names = new Set(file.entries.map(({ name }) => name));
      // Without `from` nothing counts as newer and the text wins. With it, an entry that was added
      // since has no version there and so counts as newer too.
      const isNewer = ({ name, updatedAt }: ProjectEnvEntry): boolean => from !== undefined && from[name] !== updatedAt;
      // Whether the text would change this entry. With a line, it does when the line gives a value
      // that is not to be kept. Without one, it does only if the entry was there when the text was
      // opened, because leaving it out then means removal; an entry the text never knew is not its
      // concern.
      const isMine = ({ name }: ProjectEnvEntry): boolean => {
        const line = typed.get(name);
        return line ? line.value !== '' && !keep.includes(name) : from?.[name] !== undefined;
      };
      // Changed elsewhere and changed here as well. If A was opened at version 1, is now at
      // version 2, and the text says A=again, A is outrun.
      const outrun = file.entries.filter((entry) => isNewer(entry) && isMine(entry));
      // One clash stops the whole text before the vault is touched, so a text is never saved in
      // part. The answer carries the present versions of the names that clashed.
      if (outrun.length > 0)
        return {
          outrun: Object.fromEntries(outrun.map(({ name, updatedAt }) => [name, updatedAt])),
          files: await this.listProjectEnv(projectId),
          stored: [],
          kept: [],
          removed: [],
          skipped: [],
        };
      const given: UsableLine[] = [];
      const kept: string[] = [];
      // A declared name without a new value is kept, a name removed elsewhere is not brought back
      // by a line that merely keeps it, and other values are saved. An empty line for an unknown
      // name is reported, as there is nothing to store.
      for (const assignment of typed.values()) {
        const { name, value, line } = assignment;
        if (names.has(name) && (value === '' || keep.includes(name))) kept.push(name);
        // Removed elsewhere, and nothing new here.
        else if (from?.[name] !== undefined && keep.includes(name)) continue;
        else if (value !== '') given.push(assignment);
        else skipped.push({ line, reason: `${name} has no value yet, so nothing was stored for it` });
      }
      // Comes before the manifest changes, so a locked keychain leaves the declared entries as
      // they were.
      const entries = await this.#saveValues(projectId, file, given);
      // A line without a value is enough to stay. Newer entries stay without a line, as those that
      // clash have already ended the call above.
      const isLeft = (entry: ProjectEnvEntry): boolean => typed.has(entry.name) || isNewer(entry);
      if (known)
        await this.#changeFile(projectId, checked, (before) => ({
          entries: upsert(before.entries.filter(isLeft), entries),
        }));
      else await this.#changeFiles(projectId, (before) => [...before, { ...file, entries }]);
      // The removed names are worked out from the file as read at the start of this turn. That is
      // right only because other changes to the project wait in the queue.
      return {
        outrun: {},
        files: await this.listProjectEnv(projectId),
        stored: entries.map(({ name }) => name),
        kept,
        removed: file.entries.filter((entry) => !isLeft(entry)).map(({ name }) => name),
        skipped,
      };
    });
  }

  /** For the person who edits them, and for nobody else. */
  async readEnvValues(projectId: string, place: EnvFilePlace): Promise<EnvValues> {
    // The versions answered with the values are what applyEnvText takes as `from`, so an editor
    // should hold on to them until it saves.
    const { group, fileName, entries } = await this.#requireFile(projectId, checkedPlace(place));
    return {
      group,
      fileName,
      entries: await Promise.all(
        byName(entries).map(async ({ name, secretRef, updatedAt }) => ({
          name,
          updatedAt,
          value: await this.#secrets.resolve(secretRef).catch((error: unknown) => {
            // An empty editor would look as if the values were gone.
            if (error instanceof VaultUnavailableError) throw error;
            // A single value that is lost or unreadable is answered as null, so that the others
            // can still be edited.
            return null;
          }),
        })),
      ),
    };
  }

  /** Programs outside the app then fail on the references, rather than use a value that is out of date. */
  writeEnvFileToProject(projectId: string, place: EnvFilePlace): Promise<EnvWriteAnswer> {
    const checked = checkedPlace(place);
    return this.#changes.run(projectId, async () => {
      const { entries, writtenTo } = await this.#requireFile(projectId, checked);
      // Otherwise an existing file in the project would be replaced by an empty one.
      if (entries.length === 0) throw new Error('Add a key before writing this file');
      const path = envFilePath(checked);
      const target = await resolveProjectFile(await this.#requireProjectPath(projectId), path);
      const content = entries.map(({ name, secretRef }) => `${name}=${projectEnvReference(secretRef)}\n`).join('');
      const current = await readEnvTextIfPresent(target);
      // A second write of the same entries finds the same text, so it neither touches the file nor
      // makes a backup.
      const changed = current !== content;
      const backupPath = changed ? await replaceEnvText(target, current, content) : undefined;
      // Recorded after the file is in place, and only when the path is new, so that repeated
      // writes do not renew the date of the declared file.
      if (writtenTo !== path) await this.#changeFile(projectId, checked, () => ({ writtenTo: path }));
      return { path, changed, ...(backupPath !== undefined && { backupPath }) };
    });
  }

  /** Without `apply` it only tells what would happen. A file that is not kept yet is kept once its values are. */
  importProjectEnv(projectId: string, path: string, place: EnvFilePlace, apply: boolean): Promise<EnvImportAnswer> {
    const checked = checkedPlace(place);
    return this.#changes.run(projectId, async () => {
      // Refuses paths that lead out of the project. From here on target.path is the settled form,
      // so './.env' is recorded as '.env'.
      const target = await resolveProjectFile(await this.#requireProjectPath(projectId), path);
      const text = await readEnvText(target);
      const { files } = await this.#store.project(projectId).read();
      const known = findFile(files, checked);
      const file = known ?? emptyFile(checked);
      const { usable, skipped } = readUsableLines(text);
      const isKnown = (name: string): boolean => file.entries.some((entry) => entry.name === name);
      // Looked up before this import makes a backup of its own, so it can only be one from
      // earlier.
      const former = await findSecretsBackup(target);
      // A reference whose name is not declared points to a value this app does not have. If a
      // backup exists, the reason names it, as that is where the value can still be found.
      const reasonWithout = ({ name, isReference }: UsableLine): string => {
        if (!isReference) return 'Line carries no value';
        // As after the return of an older home folder.
        return former !== undefined && !isKnown(name)
          ? `Your vault has no value for ${name}, but ${former} holds what stood in the file`
          : 'Line carries a reference, not a value';
      };
      // Also reports what it leaves out, so it must run once only. These reports follow those from
      // parsing, which is why the preview sorts them by line.
      const planned = usable.filter((each) => {
        if (each.value === '') skipped.push({ line: each.line, reason: reasonWithout(each) });
        return each.value !== '';
      });
      // A name that the file assigns twice appears twice, because both lines hold a value and both
      // have to be replaced.
      const names = planned.map(({ name }) => name);
      // The path is answered as the caller gave it. A git lookup that fails counts as not in git,
      // so it does not stop the import.
      const preview = {
        path,
        names,
        created: names.filter((name) => !isKnown(name)),
        replaced: names.filter(isKnown),
        contested: contestedNames(files, checked, names),
        isInGit: await this.#isInGit(target.projectPath, target.path).catch(() => false),
        isShared: await isSharedEnvFile(target),
        rewritten: withReferences(text, planned, placeholderRef),
        skipped: skipped.toSorted((left, right) => left.line - right.line),
      };
      // Up to here nothing has been changed. A file whose values are all references already ends
      // here as well, even with apply, and gets no new backup.
      if (!apply || planned.length === 0) return { preview, files: await this.listProjectEnv(projectId) };

      // The order protects the values: vault first, then the manifest, and the project file last.
      // If a step fails, the file still holds its values in plain text and the import can be
      // repeated.
      const entries = await this.#saveValues(projectId, file, planned);
      if (known)
        await this.#changeFile(projectId, checked, (before) => ({
          entries: upsert(before.entries, entries),
        }));
      else await this.#changeFiles(projectId, (before) => [...before, { ...file, entries }]);
      // The keychain may have waited for the person, who may have gone on writing.
      if ((await readEnvText(target)) !== text)
        throw new Error(`${target.path} was changed meanwhile and stays as it is. Import it again.`);
      const refs = new Map(entries.map(({ name, secretRef }) => [name, secretRef]));
      // The same lines as in the preview are replaced, now with real refs where it showed
      // placeholders.
      const rewritten = withReferences(text, planned, (name) => refs.get(name) ?? '');
      const backupPath = await replaceEnvText(target, text, rewritten);
      // Until now the file has held the values itself.
      await this.#changeFile(projectId, checked, () => ({ importedFrom: target.path }));
      // The preview is answered again with the text that was really written, so that it no longer
      // shows placeholders.
      return {
        preview: { ...preview, rewritten },
        files: await this.listProjectEnv(projectId),
        ...(backupPath !== undefined && { backupPath }),
      };
    });
  }

  // A thread's own

  async listThreadEnv(threadId: string): Promise<DescribedEnvEntry[]> {
    return this.#describeEntries((await this.#store.thread(threadId).read()).entries);
  }

  setThreadEnvValue(threadId: string, name: string, value: string): Promise<DescribedEnvEntry[]> {
    const known = validateProcessEnvironmentVariable(name);
    requireValue(value);
    return this.#changes.run(threadId, async () => {
      const store = this.#store.thread(threadId);
      // Read inside the turn, so that two changes to one name at the same moment do not each
      // create a record.
      const existing = (await store.read()).entries.find((entry) => entry.name === known);
      // Given the former ref, the vault keeps the value under it, and the entry goes on pointing
      // to a single record.
      const secretRef = await this.#secrets.save(value, existing?.secretRef, {
        scope: SCOPE,
        ownerId: threadId,
        label: `thread · ${known}`,
      });
      // Only now is the name declared, when its value is already in the vault.
      await store.update((manifest) => ({
        ...manifest,
        entries: upsert(manifest.entries, [{ name: known, secretRef, updatedAt: Date.now() }]),
      }));
      return this.listThreadEnv(threadId);
    });
  }

  removeThreadEnvEntry(threadId: string, name: string): Promise<DescribedEnvEntry[]> {
    return this.#changes.run(threadId, async () => {
      // Filled during the update, so that it holds exactly the refs of the manifest that was
      // changed. They are removed from the vault afterwards, since an entry must not outlive its
      // value.
      const removed: string[] = [];
      await this.#store.thread(threadId).update((manifest) => {
        const { entries } = manifest;
        removed.push(...entries.filter((entry) => entry.name === name).map(({ secretRef }) => secretRef));
        return { ...manifest, entries: entries.filter((entry) => entry.name !== name) };
      });
      await this.#forget(removed);
      return this.listThreadEnv(threadId);
    });
  }

  // Launches

  /** What a process would get there, so that a shadowed or skipped name is seen before it starts. */
  async previewLaunch(context: EnvLaunchContext): Promise<EnvLaunchPreview> {
    // Resolves the values as a real launch does and then drops them; otherwise a lost or
    // unreadable one would not show among the skipped.
    return (await this.environmentForLaunch(context)).preview;
  }

  /** No single name keeps a process from starting: what it cannot have is told in the preview. */
  async environmentForLaunch(
    context: EnvLaunchContext,
  ): Promise<{ environment: Record<string, string>; preview: EnvLaunchPreview }> {
    // Each entry ends with either a value or a reason, so one failure does not reject the rest.
    // Only finding the entries can fail as a whole, for instance for a project without a folder.
    const outcomes = await Promise.all(
      (await this.#winners(context)).map(async ({ secretRef, ...entry }) => {
        // Names were checked when they were saved, but the manifest is read anew here and the rule
        // has to hold for what it says now.
        try {
          validateProcessEnvironmentVariable(entry.name);
        } catch (error) {
          return { entry, reason: errorText(error) };
        }
        try {
          return { entry, value: await this.#secrets.resolve(secretRef) };
        } catch (error) {
          // The log gets the name and the error, as the value must not leave the vault this way.
          this.#log.dev(`Project env "${entry.name}" could not be resolved:`, error);
          return { entry, reason: reasonWithout(error) };
        }
      }),
    );
    // Compared with undefined, so that a value is dropped only when it could not be had.
    const given = outcomes.flatMap(({ entry, value }) => (value === undefined ? [] : [{ entry, value }]));
    // Variables within values are filled in from the chosen values and from those of the system:
    // with KEY=web, the text at-$KEY becomes at-web. The system names serve this only and are not
    // added to the environment.
    return {
      environment: filledIn(
        Object.fromEntries(given.map(({ entry, value }) => [entry.name, value])),
        Object.fromEntries(OF_SYSTEM.map((name) => [name, process.env[name]])),
      ),
      preview: {
        entries: byName(given.map(({ entry }) => entry)),
        skipped: outcomes.flatMap(({ entry, reason }) => (reason === undefined ? [] : [{ name: entry.name, reason }])),
      },
    };
  }

  /** Null for a project without files on this machine. */
  async projectPath(projectId: string): Promise<string | null> {
    // A lookup that fails, finds nothing or answers an empty path all come out as null, so callers
    // have one case to check.
    return (await this.#resolveProjectPath(projectId).catch(() => null)) || null;
  }

  // Owners that go

  forgetProject(projectId: string): Promise<void> {
    return this.#changes.run(projectId, async () => {
      // The refs are listed only in the manifest, so they must be read before it is removed. Files
      // in the project folder stay, including references that now lead nowhere.
      const { files } = await this.#store.project(projectId).read();
      await this.#store.removeProject(projectId);
      await this.#forget(refsOf(files));
    });
  }

  forgetThread(threadId: string): Promise<void> {
    return this.#changes.run(threadId, async () => {
      // Read first for the same reason as with a project: without the manifest nobody could tell
      // which records to remove.
      const { entries } = await this.#store.thread(threadId).read();
      await this.#store.removeThread(threadId);
      await this.#forget(entries.map(({ secretRef }) => secretRef));
    });
  }

  /** Of each name the entry that counts, nearest first: the thread's, then that of the deepest folder. */
  async #winners({ projectId, threadId, cwd, directory, script }: EnvLaunchContext): Promise<Winner[]> {
    const projectPath = await this.#requireProjectPath(projectId);
    // A given directory counts before the working folder, and with neither it is the root of the
    // project.
    const group = directory === undefined ? groupOf(projectPath, cwd ?? projectPath) : normalizeGroup(directory);
    const { files } = await this.#store.project(projectId).read();
    const winners = new Map<string, Winner>();
    // The script is asked only when the group is the root. Files come with the nearest last, so
    // that each later set overrides a farther one: KEY=root from the root gives way to KEY=web
    // from apps/web.
    for (const { group: own, fileName, entries } of filesFor(files, group || scriptFolder(script))) {
      for (const { name, secretRef } of entries)
        winners.set(name, { name, secretRef, group: own, fileName, scope: 'project' });
    }
    // Set after those of the project, which is what lets them win.
    const own = threadId ? (await this.#store.thread(threadId).read()).entries : [];
    for (const { name, secretRef } of own)
      winners.set(name, { name, secretRef, group: '', fileName: THREAD_FILE_NAME, scope: 'thread' });
    // The choice is made before any value is read. If the value of a winner is lost, the name is
    // skipped rather than taken from a farther file.
    return [...winners.values()];
  }

  async #requireProjectPath(projectId: string): Promise<string> {
    const path = await this.projectPath(projectId);
    if (path === null) throw new Error('Project files are unavailable for this project');
    return path;
  }

  async #requireFile(projectId: string, place: EnvFilePlace): Promise<ProjectEnvFile> {
    // Compares the place exactly, so callers pass one that has been through checkedPlace.
    const file = findFile((await this.#store.project(projectId).read()).files, place);
    if (!file) throw new Error(FILE_IS_GONE);
    return file;
  }

  /** Answers one entry for each name. When one value cannot be kept, no new name is left behind in the vault. */
  async #saveValues(
    projectId: string,
    file: ProjectEnvFile,
    given: readonly { name: string; value: string }[],
  ): Promise<ProjectEnvEntry[]> {
    // A declared name keeps its ref, so a new value replaces the old one in the vault and the
    // manifest needs no new ref.
    const known = new Map(file.entries.map(({ name, secretRef }) => [name, secretRef]));
    const saved = new Map<string, ProjectEnvEntry>();
    try {
      // One after the other, because a repeated name has to find the ref of its earlier value.
      // With A=1 and then A=2, both go to one ref, and the map keeps one entry for A with the
      // value 2.
      for (const { name, value } of given) {
        const secretRef = await this.#secrets.save(value, known.get(name) ?? saved.get(name)?.secretRef, {
          scope: SCOPE,
          ownerId: projectId,
          label: `${file.group || '.'} · ${file.fileName} · ${name}`,
        });
        saved.set(name, { name, secretRef, updatedAt: Date.now() });
      }
    } catch (error) {
      // Only refs made in this call are taken back. That of a declared name is still in the
      // manifest, and removing it would leave an entry without a value.
      await this.#forget([...saved.values()].flatMap((entry) => (known.has(entry.name) ? [] : [entry.secretRef])));
      throw error;
    }
    return [...saved.values()];
  }

  async #changeFile(
    projectId: string,
    place: EnvFilePlace,
    change: (file: ProjectEnvFile) => Partial<ProjectEnvFile>,
  ): Promise<void> {
    // The file is looked for within the update itself, so a throw there stops the change before
    // anything is stored.
    await this.#changeFiles(projectId, (files) => {
      if (!findFile(files, place)) throw new Error(FILE_IS_GONE);
      // The date is set last, so it is renewed whatever the change returns.
      return files.map((file) => (isAt(file, place) ? { ...file, ...change(file), updatedAt: Date.now() } : file));
    });
  }

  /** Forgets the values of what is no longer declared. */
  async #changeFiles(projectId: string, change: (files: ProjectEnvFile[]) => ProjectEnvFile[]): Promise<void> {
    // Taken inside the update, so it describes the very manifest that is being replaced.
    let before: string[] = [];
    const { files } = await this.#store.project(projectId).update((manifest) => {
      before = refsOf(manifest.files);
      return { ...manifest, files: change(manifest.files) };
    });
    // Compares refs, not names: an entry whose value was replaced keeps its ref and so its record,
    // while one that was dropped loses it. This runs after the update, once the manifest no longer
    // names the refs.
    const used = new Set(refsOf(files));
    await this.#forget(before.filter((ref) => !used.has(ref)));
  }

  /**
   * By now the manifest has changed, so a failure is only logged and the next ref still gets its
   * turn. Throwing would report a change as failed that did take place.
   */
  async #forget(refs: readonly string[]): Promise<void> {
    for (const ref of refs) {
      await this.#secrets
        .remove(ref)
        .catch((error: unknown) => this.#log.dev('A project env value could not be forgotten:', error));
    }
  }

  /**
   * Asks only whether a record exists and reads no value. The mark is added to the answer and is
   * not stored.
   */
  #describeEntries(entries: readonly ProjectEnvEntry[]): Promise<DescribedEnvEntry[]> {
    return Promise.all(
      byName(entries).map(async (entry) =>
        (await this.#secrets.exists(entry.secretRef)) ? entry : { ...entry, missing: true as const },
      ),
    );
  }
}

/** Alike for all values that lack for one reason, so that it is told once. */
function reasonWithout(error: unknown): string {
  if (error instanceof VaultRecordMissingError) return 'Its value is no longer stored. Set it again.';
  if (error instanceof VaultCiphertextUnreadableError)
    return "Its value can't be read: the keychain holds another key than the one it was stored with, or it is damaged. Set it again.";
  // Covers a keychain that is missing or locked, where the error itself says what is wrong.
  return errorText(error);
}

function readUsableLines(text: string): { usable: UsableLine[]; skipped: SkippedEnvLine[] } {
  const usable: UsableLine[] = [];
  const skipped: SkippedEnvLine[] = [];
  for (const line of parseProjectEnvFile(text)) {
    // Comments and blank lines are neither reported nor returned; only a line that cannot be read
    // is worth telling.
    if (line.kind === 'invalid') skipped.push({ line: line.line, reason: line.reason });
    if (line.kind !== 'assignment') continue;
    // Caught for each line, so that one forbidden name, such as PATH, costs that line and not the
    // whole file.
    try {
      const name = validateProcessEnvironmentVariable(line.name);
      if (line.value.includes('\0')) throw new TypeError('No process can be given this value');
      // A reference gets an empty value. In applyEnvText it therefore keeps what is stored, and in
      // an import it is skipped.
      const isReference = isEnvReference(line.value);
      // A project's file may name any reference, so none is ever followed.
      usable.push({ line: line.line, text: line.text, name, value: isReference ? '' : line.value, isReference });
    } catch (error) {
      skipped.push({ line: line.line, reason: errorText(error) || 'Name is not allowed' });
    }
  }
  return { usable, skipped };
}

/** The text with references in place of the values that the app takes over. */
function withReferences(text: string, planned: readonly UsableLine[], refOf: (name: string) => string): string {
  // By line and not by name, so a line that was skipped keeps its own text even if it names the
  // same variable.
  const names = new Map(planned.map(({ line, name }) => [line, name]));
  // Has to be the same text that gave the planned lines, or the numbers would not match. A value
  // over several lines, like a PEM key, becomes one line with its reference.
  return parseProjectEnvFile(text)
    .map(({ line, text: own }) => {
      const name = names.get(line);
      return name === undefined ? own : `${name}=${projectEnvReference(refOf(name))}`;
    })
    .join('\n');
}

/**
 * Brings a place into the one form in which it is stored, which the exact comparison in isAt
 * depends on.
 */
function checkedPlace({ group, fileName }: EnvFilePlace): EnvFilePlace {
  return { group: normalizeGroup(group), fileName: validateEnvFileName(fileName) };
}

/**
 * For values that are set one by one. A reference is refused here, whereas in the text of a file
 * it means that the stored value stays.
 */
function requireValue(value: string): void {
  if (value === '') throw new TypeError('An environment secret needs a value');
  if (value.length > VALUE_LIMIT)
    throw new TypeError(`An environment secret can have at most ${VALUE_LIMIT.toLocaleString('en')} characters`);
  if (value.includes('\0')) throw new TypeError('No process can be given this value');
  if (isEnvReference(value)) throw new TypeError('This is a reference to a value, not the value itself');
}

/**
 * Groups are written with forward slashes on every platform. In a project at /p, the folder
 * /p/apps/web gives 'apps/web', and a folder outside gives the root.
 */
function groupOf(projectPath: string, cwd: string): string {
  return isInside(projectPath, cwd) ? relative(projectPath, cwd).split(sep).join('/') : '';
}

/** A script that first goes into a folder works there. */
function scriptFolder(script = ''): string {
  // The folder is the second capture, after the optional quotation mark, which must close with the
  // same one. `cd ./apps/web && npm run dev` gives './apps/web', then 'apps/web'. A cd with
  // nothing after it does not match, nor does a folder with a $ in it.
  const [, , folder = ''] = /^\s*cd\s+(["']?)([\w./@ -]+?)\1\s*(?:&&|;|\n)/.exec(script) ?? [];
  try {
    return normalizeGroup(folder.replace(/^\.\//, ''));
  } catch {
    // A folder that cannot be a group leaves the script at the root instead of failing the launch.
    return '';
  }
}

/**
 * Exists in memory only until #changeFiles adds it to the manifest.
 */
function emptyFile(place: EnvFilePlace): ProjectEnvFile {
  return { ...place, updatedAt: Date.now(), entries: [] };
}

function isAt(file: EnvFilePlace, { group, fileName }: EnvFilePlace): boolean {
  return file.group === group && file.fileName === fileName;
}

function findFile(files: readonly ProjectEnvFile[], place: EnvFilePlace): ProjectEnvFile | undefined {
  return files.find((file) => isAt(file, place));
}

function contestedNames(
  files: readonly ProjectEnvFile[],
  place: EnvFilePlace,
  names: readonly string[],
): EnvImportPreview['contested'] {
  // Only files in the same folder compete by file name. Between folders the depth decides, which
  // is not told here.
  const beside = files.filter((file) => file.group === place.group && !isAt(file, place));
  return [...new Set(names)].flatMap((name) => {
    const holders = beside.filter(({ entries }) => entries.some((entry) => entry.name === name));
    // The place counts as a holder, since it will be one after the import. The last in sort order
    // gives the value: with DB in .env, an import into .env.production answers .env.production.
    const last = sortFiles([...holders, place]).at(-1) ?? place;
    // A name that no other file holds is not contested, even though a last holder was found for
    // it.
    return holders.length > 0 ? [{ name, from: envFilePath(last) }] : [];
  });
}

function upsert(entries: readonly ProjectEnvEntry[], changed: readonly ProjectEnvEntry[]): ProjectEnvEntry[] {
  // Changed entries move to the end: A and B with a new A give B and A. The stored order is the
  // one in which writeEnvFileToProject writes its lines.
  return [...entries.filter((entry) => !changed.some(({ name }) => name === entry.name)), ...changed];
}

function refsOf(files: readonly ProjectEnvFile[]): string[] {
  return files.flatMap(({ entries }) => entries.map(({ secretRef }) => secretRef));
}

function byName<Entry extends { name: string }>(entries: readonly Entry[]): Entry[] {
  // Sorts a copy, so the order in the manifest stays as it is.
  return entries.toSorted((left, right) => compareText(left.name, right.name));
}
