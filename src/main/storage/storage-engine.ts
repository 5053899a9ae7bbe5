/*
 * Holds the configuration root behind one object: JSON documents, text files, settings, prompts,
 * name lists and the planning documents of projects. Settings are composed on reading from the
 * config file, the policy file and a rendered prompt, and a save splits them into the first two
 * again, under a queue and a lock between processes. JSON writes tell the listeners registered for
 * their path, while text writes go through `raw` and tell nobody. Planning documents normally lie
 * below the project's own path instead of the root.
 */
import { mkdir, readdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isMissing } from '../../lib/error-code.ts';
import { DEFAULT_CONFIG, readStoredConfig } from '../../lib/settings/settings.ts';
import { featureArtifactDirectory, featureSlugFromTitle } from '../../lib/slug.ts';
import type { AppConfig, DerivedConfigKey, StoredAppConfig } from '../../lib/types/app-config.ts';
import type { Project } from '../../lib/types/project.ts';
import { isRecord } from '../../lib/validation.ts';
import { getConfigRoot, resolveWithinRoot } from '../base/config-root.ts';
import { CrossProcessMutex } from '../base/cross-process-mutex.ts';
import { type Log, Logger } from '../base/logger.ts';
import { replaceFile } from '../base/replace-file.ts';
import { ensureDir, pathIsAccessible, readJson, readTextFile, writeJson } from '../base/stored-files.ts';
import {
  CONFIG_FILE,
  CONFIG_ROOT_FOLDERS,
  CUSTOM_WORKER_NAMES_FILE,
  PI_FILE_POLICY_FILE,
  PROVIDERS_FILE,
  WORKER_NAMES_FILE,
} from '../base/config-layout.ts';
import { runConfigRootMigrations } from './config-root-migrations.ts';
import { bundledPiFilePolicy, validateBundledPiFilePatterns } from './pi-file-policy.ts';
import { type RawChunk, RawFiles, type RawTail } from '../base/raw-files.ts';
import {
  findTdlPrompt,
  renderTdlPromptTemplate,
  TDL_PROMPT_DEFINITIONS,
  type TdlPromptDefinition,
  tdlPromptOverride,
  tdlPromptPath,
  type TdlPromptSetting,
} from './tdl-prompts.ts';
import { VisionModels } from './vision-models.ts';
import { DEFAULT_WORKER_NAMES, normalizeWorkerNames, workerNamePool } from './worker-names.ts';

/**
 * Bounds the wait for the lock between processes to 10 seconds. Time spent in this instance's own
 * queue comes before it and doesn't count.
 */
const CONFIG_LOCK_TIMEOUT_MS = 10_000;

export interface StorageEngineOptions {
  root?: string;
  log?: Log;
  /** Lets the planning documents of a project without a record lie below the configuration root. */
  allowOrphanProjectArtifacts?: boolean;
  /** Measures a step of the start. */
  trackStep?: <T>(step: string, operation: () => Promise<T>) => Promise<T>;
}

/** The whole settings; the keys kept in files of their own may be absent and then stay as they are. */
export type ConfigToSave = StoredAppConfig & Partial<Pick<AppConfig, DerivedConfigKey>>;

/** What the place of a project's planning documents depends on. */
export type ArtifactProject = Pick<Project, 'path' | 'source'>;

/**
 * The files of the configuration root. Every path is relative to it. Use the one shared instance: the order of writes
 * to a file holds within an instance.
 */
export class StorageEngine {
  readonly root: string;
  private readonly log: Log;
  private readonly options: StorageEngineOptions;
  private readonly raw = new RawFiles();
  private readonly configChanges = new KeyedQueue();
  /**
   * Keyed by the relative path exactly as the caller spelled it, so `onWrite` and `write` must use
   * the same spelling to meet.
   */
  private readonly writeListeners = new Map<string, Set<() => void>>();
  private readonly visionModels: VisionModels;

  constructor(options: StorageEngineOptions = {}) {
    this.options = options;
    this.root = options.root ?? getConfigRoot();
    this.log = options.log ?? Logger;
    this.visionModels = new VisionModels(this, this.log);
  }

  /** Creates what is missing of the root's layout. Await it once, before anything reads the settings. */
  async initialize(): Promise<void> {
    // Without a `trackStep` each operation simply runs, so the start does the same work whether it
    // is measured or not.
    const track = this.options.trackStep ?? ((_, operation) => operation());
    await track('storage:directories', async () => {
      await ensureDir(this.root);
      await Promise.all(CONFIG_ROOT_FOLDERS.map((folder) => this.ensureDirectory(folder)));
    });
    await track('storage:migrations', () => runConfigRootMigrations(this, this.log));
    // Comes last, so that what counts as missing is judged by what the migrations left behind.
    await track('storage:config', () => this.writeDefaultFiles());
  }

  // Settings

  async getConfig(): Promise<AppConfig> {
    const [stored, policy] = await Promise.all([this.read(CONFIG_FILE), this.read(PI_FILE_POLICY_FILE)]);
    const { enabled, patterns } = bundledPiFilePolicy(policy);
    // The keys that come from other files follow the spread, so they win over entries of the same
    // name in the config file. The prompt is rendered here: readers get text with the app's tags
    // filled in, not the template.
    return {
      ...readStoredConfig(stored),
      bundledPiSensitiveFilePatterns: patterns,
      bundledPiSensitiveFileProtectionEnabled: enabled,
      agentBehaviorPrompt: renderTdlPromptTemplate((await this.readPrompt(findTdlPrompt('work-ethics'))).template),
    };
  }

  /**
   * Changes the settings. The change sees what is stored at that moment, so neither another caller's change nor
   * another instance's is lost. Answers the settings as readers see them from now on.
   */
  updateConfig(change: (config: AppConfig) => ConfigToSave | Promise<ConfigToSave>): Promise<AppConfig> {
    // Reading, changing and writing share one turn of `changeConfig`. A change must not await
    // `updateConfig` or `saveConfig` itself: that call would queue under the same key behind the
    // turn that waits for it.
    return this.changeConfig(async () => {
      await this.writeConfig(await change(await this.getConfig()));
      // Read again instead of answering the changed object: patterns pass a validation on the way
      // to disk, keys left out keep their stored values, and a changed `agentBehaviorPrompt` isn't
      // saved by this route.
      return this.getConfig();
    });
  }

  /** Replaces the settings by an object read earlier, with whatever changed since: `updateConfig` loses nothing. */
  saveConfig(config: ConfigToSave): Promise<void> {
    return this.changeConfig(() => this.writeConfig(config));
  }

  // Documents

  resolve(relativePath: string): string {
    // The methods here that touch a file below the root by its relative path get their absolute
    // path from this one place, so the bounds set by `resolveWithinRoot` apply to them alike.
    return resolveWithinRoot(this.root, relativePath);
  }

  /** Null when the file is missing. */
  read(relativePath: string): Promise<unknown> {
    return readJson(this.resolve(relativePath));
  }

  async write(relativePath: string, value: unknown): Promise<void> {
    const path = this.resolve(relativePath);
    await ensureDir(dirname(path));
    await writeJson(path, value);
    // Reached only after the file is written: a failed write tells no listener, and a listener
    // that reads the path finds the new value.
    this.notify(relativePath);
  }

  /** Deletes a file or a folder with all it holds. */
  async remove(relativePath: string): Promise<void> {
    // A path that doesn't exist is no error, because of `force`. Listeners of `onWrite` hear
    // nothing of a removal.
    const path = this.resolve(relativePath);
    // The deletion is recursive, so a path that resolves to the root itself would take every
    // stored file with it.
    if (path === this.root) throw new Error('The configuration root cannot be removed');
    // A program that is just ending may still write there.
    await rm(path, { recursive: true, force: true, maxRetries: 5 });
  }

  exists(relativePath: string): Promise<boolean> {
    return pathIsAccessible(this.resolve(relativePath));
  }

  /**
   * Names files and folders alike and rejects when the folder is missing, unlike
   * `listDirectories`, which then answers an empty list.
   */
  list(relativeFolder: string): Promise<string[]> {
    return readdir(this.resolve(relativeFolder));
  }

  /**
   * Entries are judged by their own type, so a symbolic link to a folder is left out.
   */
  async listDirectories(relativeFolder: string): Promise<string[]> {
    try {
      const entries = await readdir(this.resolve(relativeFolder), { withFileTypes: true });
      return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
    } catch (error) {
      // Only a missing folder counts as empty. Other failures, such as a denied permission, reach
      // the caller instead of looking like an empty folder.
      if (isMissing(error)) return [];
      throw error;
    }
  }

  async ensureDirectory(relativeFolder: string): Promise<void> {
    await ensureDir(this.resolve(relativeFolder));
  }

  /** Calls the listener after each write of exactly this path; answers how to stop that. */
  onWrite(relativePath: string, listener: () => void): () => void {
    const listeners = this.writeListeners.get(relativePath) ?? new Set();
    this.writeListeners.set(relativePath, listeners);
    // A set holds the same function once: registered twice for a path, it is called once per
    // write, and the first of the two stop functions ends it.
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
      // The comparison protects later listeners. Once the last one has stopped, the set leaves the
      // map and the next `onWrite` creates another. Calling an old stop function again finds its
      // own set empty, and without the comparison it would delete the new set.
      if (listeners.size === 0 && this.writeListeners.get(relativePath) === listeners)
        this.writeListeners.delete(relativePath);
    };
  }

  // Text files; see RawFiles for the order of their writes

  async readRaw(relativePath: string): Promise<string | null> {
    return readTextFile(this.resolve(relativePath));
  }

  /**
   * Replaces the whole text. Neither this nor the other text methods call `notify`, so a listener
   * of `onWrite` doesn't learn of changes made through them.
   */
  async writeRaw(relativePath: string, text: string): Promise<void> {
    await this.raw.replace(this.resolve(relativePath), text);
  }

  async removeRaw(relativePath: string): Promise<void> {
    await this.raw.remove(this.resolve(relativePath));
  }

  async appendRaw(relativePath: string, text: string): Promise<void> {
    await this.raw.append(this.resolve(relativePath), text);
  }

  /** Answers nothing when the text is written already. */
  appendRawAtOnce(relativePath: string, text: string): Promise<void> | undefined {
    // The method isn't async, so `undefined` reaches the caller directly and there is nothing to
    // await; an async method would wrap it in a promise.
    return this.raw.appendAtOnce(this.resolve(relativePath), text);
  }

  async drainRaw(relativePath: string): Promise<void> {
    await this.raw.drain(this.resolve(relativePath));
  }

  async rewriteRawFrom(
    relativePath: string,
    offset: number,
    build: (tail: string) => string | null | Promise<string | null>,
  ): Promise<void> {
    await this.raw.rewriteFrom(this.resolve(relativePath), offset, build);
  }

  async readRawTail(relativePath: string, offset: number): Promise<RawTail | null> {
    return this.raw.readTail(this.resolve(relativePath), offset);
  }

  async readRawChunk(relativePath: string, offset: number, length: number): Promise<RawChunk | null> {
    return this.raw.readChunk(this.resolve(relativePath), offset, length);
  }

  async rawSize(relativePath: string): Promise<number | null> {
    return this.raw.size(this.resolve(relativePath));
  }

  // Prompt templates, worker names, vision models

  getTdlPromptSettings(): Promise<TdlPromptSetting[]> {
    return Promise.all(TDL_PROMPT_DEFINITIONS.map((definition) => this.readPrompt(definition)));
  }

  /** Saving the shipped text drops the user's. */
  async saveTdlPrompt(id: string, template: string): Promise<void> {
    // An unknown id throws here and an empty or overlong text in the next step, both before a file
    // is touched.
    const definition = findTdlPrompt(id);
    const text = tdlPromptOverride(definition, template);
    // With the file gone, `readPrompt` falls back to the default template, so the user also gets
    // later changes to the shipped text.
    if (text === null) await this.removeRaw(tdlPromptPath(definition));
    else await this.writeRaw(tdlPromptPath(definition), text);
  }

  async getWorkerNames(): Promise<string[]> {
    // Null and an empty list differ for the custom names. A missing file gives null, and the
    // shipped names are used as they are. A list of 3 names is filled up with 7 random ones to
    // reach 10, so two calls may answer different fillers.
    const [shipped, custom] = await Promise.all([
      this.readNames(WORKER_NAMES_FILE),
      this.readNames(CUSTOM_WORKER_NAMES_FILE),
    ]);
    return workerNamePool(shipped, custom);
  }

  /**
   * Stored as given; `readNames` normalizes and removes duplicates at each reading.
   */
  async saveCustomWorkerNames(names: readonly string[]): Promise<void> {
    await this.write(CUSTOM_WORKER_NAMES_FILE, names);
  }

  async addVisionModel(modelId: string): Promise<void> {
    await this.visionModels.add(modelId);
  }

  hasVisionModel(modelId: string): Promise<boolean> {
    return this.visionModels.has(modelId);
  }

  // Planning documents of a project's feature

  async resolveProjectSpecArtifact(
    projectId: string,
    featureSlug: string,
    path: string,
    project?: ArtifactProject | null,
  ): Promise<string> {
    // The slug becomes part of a path, so only one that the slug function leaves unchanged is
    // accepted. Anything else is refused, not silently converted to another folder's name.
    if (featureSlugFromTitle(featureSlug) !== featureSlug) throw new Error(`Invalid feature slug: ${featureSlug}`);
    const artifact = `${featureArtifactDirectory(featureSlug)}/${path}`;
    // A project handed in saves the disk read. Null and undefined both lead to the record below
    // the configuration root.
    const owner = project ?? (await this.readOldProjectRecord(projectId));
    if (owner === null) {
      if (this.options.allowOrphanProjectArtifacts !== true) throw new Error(`Project not found: ${projectId}`);
      return this.resolve(`projects/${projectId}/${artifact}`);
    }
    // Only a local project has a folder on this machine. A record without a usable path arrives
    // here with an empty one and is refused too, before the empty path could serve as a root.
    if (owner.source !== 'local' || owner.path === '')
      throw new Error(`Project ${projectId} has no local filesystem root`);
    return resolveWithinRoot(owner.path, artifact);
  }

  async readProjectSpecRaw(
    projectId: string,
    featureSlug: string,
    path: string,
    project?: ArtifactProject | null,
  ): Promise<string | null> {
    // A missing document answers null, whereas an invalid slug, an unknown project or one that
    // isn't local rejects.
    return readTextFile(await this.resolveProjectSpecArtifact(projectId, featureSlug, path, project));
  }

  async writeProjectSpecRaw(
    projectId: string,
    featureSlug: string,
    path: string,
    text: string,
    project?: ArtifactProject | null,
  ): Promise<void> {
    // Resolved before the folder is made, so a refused project leaves no directories behind.
    const target = await this.resolveProjectSpecArtifact(projectId, featureSlug, path, project);
    await mkdir(dirname(target), { recursive: true });
    await replaceFile(target, text);
  }

  private async writeDefaultFiles(): Promise<void> {
    const writeMissing = async (path: string, value: unknown): Promise<void> => {
      // Any falsy content counts as missing, so a file holding just `null` or `false` gets the
      // default as well.
      if (!(await this.read(path))) await this.write(path, value);
    };
    // The policy file is rewritten at each start in the form `bundledPiFilePolicy` gives it, while
    // the others are written only when needed. The worker names are checked as text, not as JSON:
    // a file that people edited into something unreadable still exists and is left alone.
    await Promise.all([
      writeMissing(CONFIG_FILE, DEFAULT_CONFIG),
      writeMissing(PROVIDERS_FILE, { providers: [] }),
      this.read(PI_FILE_POLICY_FILE).then((stored) => this.write(PI_FILE_POLICY_FILE, bundledPiFilePolicy(stored))),
      this.readRaw(WORKER_NAMES_FILE).then((text) =>
        text === null ? this.write(WORKER_NAMES_FILE, DEFAULT_WORKER_NAMES) : undefined,
      ),
    ]);
  }

  private changeConfig<T>(change: () => Promise<T>): Promise<T> {
    // The queue lines up the callers of this instance, so at most one of them competes for the
    // lock. The mutex then keeps out other instances and processes.
    return this.configChanges.run(CONFIG_FILE, async () => {
      // Acquired outside the `try`: when the wait fails, there is nothing to release and the
      // change never starts.
      const release = await new CrossProcessMutex(CONFIG_FILE, this.root, this.log).acquire({
        timeoutMs: CONFIG_LOCK_TIMEOUT_MS,
      });
      try {
        // The `await` matters: returning the bare promise would run `finally`, and release the
        // lock, while the change is still writing.
        return await change();
      } finally {
        await release();
      }
    });
  }

  private async writeConfig(config: ConfigToSave): Promise<void> {
    // Call this only inside `changeConfig`, since it reads the policy and then writes two files.
    // The prompt is dropped because it is rendered text whose source is the template's own file.
    const {
      agentBehaviorPrompt: _,
      bundledPiSensitiveFilePatterns,
      bundledPiSensitiveFileProtectionEnabled,
      ...stored
    } = config;
    const policy = bundledPiFilePolicy(await this.read(PI_FILE_POLICY_FILE));
    // Checked first: a refused pattern must not leave half of the change on disk.
    const patterns = validateBundledPiFilePatterns(bundledPiSensitiveFilePatterns ?? policy.patterns);
    // `??` lets an explicit `false` through. With `||`, switching the protection off while `true`
    // is stored would have no effect.
    const enabled = bundledPiSensitiveFileProtectionEnabled ?? policy.enabled;
    await this.write(CONFIG_FILE, stored);
    await this.write(PI_FILE_POLICY_FILE, { enabled, patterns });
  }

  private async readPrompt(definition: TdlPromptDefinition): Promise<TdlPromptSetting> {
    // A missing file and one of white space alone both count as not customized. Otherwise the text
    // is answered untrimmed and with its tags, so that an editor shows what was saved; `getConfig`
    // does the rendering.
    const override = (await this.readRaw(tdlPromptPath(definition))) ?? '';
    const customized = override.trim() !== '';
    return { ...definition, template: customized ? override : definition.defaultTemplate, customized };
  }

  private async readNames(path: string): Promise<string[] | null> {
    try {
      return normalizeWorkerNames(await this.read(path));
    } catch (error) {
      // A damaged list is logged and treated like a missing one, so one bad file doesn't keep the
      // other from supplying names.
      this.log.error('Worker names could not be read:', error);
      return null;
    }
  }

  private async readOldProjectRecord(projectId: string): Promise<ArtifactProject | null> {
    const record = await this.read(`projects/${projectId}/project.json`);
    if (!isRecord(record)) return null;
    // Unusable fields become values that `resolveProjectSpecArtifact` refuses: a path that is no
    // string turns into an empty one, and any source but `local` into `ssh`.
    return {
      path: typeof record['path'] === 'string' ? record['path'] : '',
      source: record['source'] === 'local' ? 'local' : 'ssh',
    };
  }

  private notify(relativePath: string): void {
    for (const listener of this.writeListeners.get(relativePath) ?? []) {
      // Each listener has its own `try`, so one that throws neither silences the rest nor makes
      // `write` reject after the file is already on disk.
      try {
        listener();
      } catch (error) {
        this.log.error(`A listener to "${relativePath}" failed:`, error);
      }
    }
  }
}
