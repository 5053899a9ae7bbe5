/*
 * Keeps the list of speech models on this device, both downloaded and imported. The stored list is
 * the source: each load or change reads or updates it in a queue, checks which paths still exist,
 * and then replaces the copy in memory that lookups use. Engines get their folder through
 * `require`, which first compares the model with the wanted runtime and capability. Lookups are
 * synchronous and see only what the last load or change brought in.
 */
import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { isAppleSilicon } from '../../../lib/speech/speech-runtimes.ts';
import type {
  InstalledSpeechArtifact,
  SpeechCapability,
  SpeechModelArtifact,
  SpeechModelCatalog,
  SpeechPlatformTarget,
  SpeechRuntime,
} from '../../../lib/types/speech.ts';
import { Logger } from '../../base/logger.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import type { JsonStore } from '../../storage/json-store.ts';
import type { SpeechModelReference } from '../speech-backend.ts';
import { sharedList } from '../storage/shared-list.ts';

const MISSING = 'The imported model path no longer exists on disk.';
const INCOMPATIBLE = 'The selected model is incompatible with this operation.';
const NOT_INSTALLED = 'The selected model is not installed.';
const UNSUPPORTED = 'Unsupported model format. Import a .mlx, .onnx, .mlmodelc/.mlpackage, or .gguf model.';

interface InstalledSpeechModelsOptions {
  /** The file that lists them. */
  path: string;
  catalog: SpeechModelCatalog;
  target: SpeechPlatformTarget;
  modelDirectory(artifactId: string): string;
}

/** The models on this device: downloaded ones, and the user's own, which stay where they lie. */
export class InstalledSpeechModels {
  readonly #options: InstalledSpeechModelsOptions;
  readonly #store: JsonStore<InstalledSpeechArtifact[]>;
  /**
   * Loads and changes share one key and so run one after another; otherwise a slow check of paths
   * could overwrite the list of a later change.
   */
  readonly #changes = new KeyedQueue();
  #artifacts: InstalledSpeechArtifact[] = [];

  constructor(options: InstalledSpeechModelsOptions) {
    this.#options = options;
    this.#store = sharedList(options.path, 'artifacts', 'aside');
  }

  get all(): readonly InstalledSpeechArtifact[] {
    return this.#artifacts;
  }

  /** Also sees what other instances have changed, and whose files are gone. */
  async load(): Promise<void> {
    try {
      // If reading fails, the list in memory stays as it was and the caller isn't told; changes,
      // in contrast, pass their errors on.
      await this.#changes.run('', async () => this.#take(await this.#store.read()));
    } catch (error) {
      Logger.error('Could not load speech model index', error);
    }
  }

  async #take(artifacts: InstalledSpeechArtifact[]): Promise<void> {
    for (const artifact of artifacts) {
      // Availability is worked out anew each time, whatever the stored entry says, so a model on a
      // drive that was plugged in again becomes usable with the next load.
      artifact.available = await pathIsAccessible(this.#placeOf(artifact));
      if (artifact.available) delete artifact.unavailableReason;
      else artifact.unavailableReason = MISSING;
    }
    // Set only after all the checks, so lookups in the meantime still get the former list and not
    // a half-checked one.
    this.#artifacts = artifacts;
  }

  find(artifactId: string, runtime?: SpeechRuntime): InstalledSpeechArtifact | undefined {
    // An entry whose files are gone counts as not found, though it stays in `all` with its reason.
    return this.#artifacts.find(
      (each) => each.artifactId === artifactId && each.available && (!runtime || each.runtime === runtime),
    );
  }

  catalogArtifact(artifactId: string): SpeechModelArtifact | undefined {
    return this.#options.catalog.artifacts.find(({ id }) => id === artifactId);
  }

  /** How an engine finds a model that may serve this; fails with what is wrong with it. */
  require(artifactId: string, runtime: SpeechRuntime, capability: SpeechCapability): SpeechModelReference {
    const known = this.catalogArtifact(artifactId);
    const installed = this.find(artifactId);
    // For a model in the catalogue its entry decides, whatever the installed record says. These
    // checks come before the one for installation, so a wrong model is reported as incompatible
    // even if it isn't there.
    if (known) {
      if (known.runtime !== runtime || known.capability !== capability) throw new Error(INCOMPATIBLE);
      if (known.qualification.status === 'retired') throw new Error('The selected model is retired.');
    } else if (installed && (installed.runtime !== runtime || (installed.capability ?? capability) !== capability)) {
      throw new Error(INCOMPATIBLE);
    }
    if (!installed) throw new Error(NOT_INSTALLED);
    const family = known?.familyId;
    return {
      id: artifactId,
      directory: this.#directoryOf(installed),
      ...((family === 'whisper' || family === 'parakeet') && { modelFamily: family }),
    };
  }

  /** The folder that an engine loads it from. */
  #directoryOf(artifact: InstalledSpeechArtifact): string {
    const { importPath, runtime, artifactId } = artifact;
    if (importPath === undefined) return this.#options.modelDirectory(artifactId);
    const isInFolder = runtime === 'coreml' ? /\.(?:mlmodelc|mlpackage)$/i : /\.(?:onnx|gguf)$/i;
    // `/m/a.onnx` gives `/m`, because the engine needs the files beside it, while an import of the
    // folder `/m/voice` stays `/m/voice`.
    return isInFolder.test(importPath) ? dirname(importPath) : importPath;
  }

  async recordInstalled(artifact: SpeechModelArtifact, installedAt: number): Promise<void> {
    const installed: InstalledSpeechArtifact = {
      artifactId: artifact.id,
      runtime: artifact.runtime,
      revision: artifact.repositoryRevision,
      installedAt,
      byteSize: artifact.byteSize,
      source: 'download',
      externalReference: false,
      available: true,
      capability: artifact.capability,
    };
    // Replaces an earlier entry of the same id, so installing a model again never lists it twice.
    await this.#change((stored) => [...stored.filter(({ artifactId }) => artifactId !== artifact.id), installed]);
  }

  /** Takes over a model of the user's own; once more the same path is the same model. */
  async register(path: string, capability?: SpeechCapability): Promise<InstalledSpeechArtifact> {
    const importPath = path.trim();
    // Comes before the check of the path, so a path that doesn't exist and has no known ending is
    // reported as an unsupported format.
    const runtime = await runtimeOf(importPath);
    if (!isAppleSilicon(this.#options.target)) {
      if (runtime === 'mlx') throw new Error('MLX models are only supported on Apple Silicon.');
      if (runtime === 'coreml') throw new Error('Core ML models are only supported on Apple Silicon.');
    }
    if (!(await pathIsAccessible(importPath))) throw new Error('The model path does not exist.');
    // Derived from the trimmed path, so the same path gets the same id without a search. Another
    // spelling of it, such as one with a trailing slash, makes another model.
    const artifactId = `imported-${createHash('sha256').update(importPath).digest('hex').slice(0, 16)}`;
    let registered: InstalledSpeechArtifact = {
      artifactId,
      runtime,
      installedAt: Date.now(),
      source: 'import',
      externalReference: true,
      available: true,
    };
    await this.#change((stored) => {
      const known = stored.find((each) => each.artifactId === artifactId);
      // The order of the spreads matters: a known entry keeps its first `installedAt` and its
      // capability, unless a new capability is given, while path and availability are always
      // renewed.
      registered = { ...registered, ...known, importPath, available: true, ...(capability && { capability }) };
      delete registered.unavailableReason;
      // A known entry keeps its place in the list; a new one goes to the end.
      return known ? stored.with(stored.indexOf(known), registered) : [...stored, registered];
    });
    return { ...registered };
  }

  /** Leaves the user's files alone. */
  async unregister(artifactId: string): Promise<void> {
    const isOwn = this.#artifacts.some((each) => each.artifactId === artifactId && each.source === 'import');
    // Downloads are refused here, as forgetting one would leave its files behind without an entry.
    if (!isOwn) throw new Error('Imported model was not found.');
    await this.#forget(artifactId);
  }

  async delete(artifactId: string): Promise<void> {
    // The files go first: if that fails, the entry stays and the deletion can be repeated. `force`
    // lets it pass when the folder is already gone. The path never comes from `importPath`.
    await rm(this.#options.modelDirectory(artifactId), { recursive: true, force: true });
    await this.#forget(artifactId);
  }

  #placeOf({ artifactId, importPath }: InstalledSpeechArtifact): string {
    return importPath ?? this.#options.modelDirectory(artifactId);
  }

  async #forget(artifactId: string): Promise<void> {
    await this.#change((stored) => stored.filter((each) => each.artifactId !== artifactId));
  }

  /** Other instances install models, too. */
  #change(change: (stored: InstalledSpeechArtifact[]) => InstalledSpeechArtifact[]): Promise<void> {
    // The change is applied to the stored list and not to the one in memory, so entries added
    // elsewhere survive. `change` must therefore build on the list it is given.
    return this.#changes.run('', async () => this.#take(await this.#store.update(change)));
  }
}

/** By the path's ending, or else by what the folder holds. */
export async function runtimeOf(path: string): Promise<SpeechRuntime> {
  const own = runtimeOfName(path);
  if (own) return own;
  // A path that can't be listed, such as a plain file, counts as empty and ends in the error
  // below.
  const runtimes = (await readdir(path).catch(() => [])).map((name) => runtimeOfName(basename(name)));
  // The order decides for mixed folders: one with both a `.gguf` and an `.onnx` file is `gguf`.
  for (const runtime of ['coreml', 'gguf', 'sherpa-onnx'] as const) if (runtimes.includes(runtime)) return runtime;
  throw new Error(UNSUPPORTED);
}

function runtimeOfName(path: string): SpeechRuntime | undefined {
  if (/(?:\.|\\)mlx$/i.test(path)) return 'mlx';
  if (/\.(?:mlmodelc|mlpackage)$/i.test(path)) return 'coreml';
  if (/\.onnx$/i.test(path)) return 'sherpa-onnx';
  return /\.gguf$/i.test(path) ? 'gguf' : undefined;
}
