/*
 * Joins what the computer reports as installed with the catalog of speech models, and works out
 * which model serves dictation, clean-up or reading aloud. `load` fills `state`, `usable` filters
 * that, `chosen` picks from the result by the saved settings, and `require` loads afresh before it
 * picks. Events from the page API keep `downloads` current and set off another load when something
 * was installed. Until the first load ends `state` is null, so `usable` answers an empty list and
 * `chosen` nothing.
 */
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type {
  InstalledSpeechArtifact,
  SpeechCapability,
  SpeechCapabilityReport,
  SpeechDownloadProgress,
  SpeechModelArtifact,
  SpeechModelCatalog,
  SpeechRuntime,
} from '../../lib/types/speech.ts';
import { FailureWithStep } from '../state/notices.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { valueOf } from './value-of.ts';

/** A model that can be used now. */
export interface UsableModel {
  id: string;
  runtime: SpeechRuntime;
  name: string;
  languages: readonly string[];
  voices: readonly string[];
}

export interface SpeechModelState {
  report: SpeechCapabilityReport;
  catalog: SpeechModelCatalog;
}

const MISSING: Readonly<Record<SpeechCapability, string>> = {
  asr: 'Dictation needs a model that understands speech. Get one, and speak again.',
  cleanup: 'Get a model for clean-up first.',
  tts: 'Reading aloud needs a model with voices. Get one first.',
};

/** The speech models of this computer, and which of them the reader has chosen. */
export class SpeechModels {
  readonly state = new Store<SpeechModelState | null>(null);
  /**
   * Keyed by artifact id. Updates put a new map in place instead of changing the one that readers
   * may hold.
   */
  readonly downloads = new Store<ReadonlyMap<string, SpeechDownloadProgress>>(new Map());
  /** Counts the reader's choices. */
  readonly choices = new Store(0);
  readonly #workspace: Workspace;
  readonly #api: PageApi;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.#api = workspace.api;
    this.#api.on('speech:event', (event) => {
      if (event.kind === 'download') {
        this.downloads.update((all) => new Map(all).set(event.artifactId, event.progress));
        // The progress alone doesn't make a model usable; the report has to be read again before
        // `usable` can list it.
        if (event.progress.state === 'installed') void this.load();
      }
      // An import shows itself by the prefix of its attempt's id. Before the first load there is
      // nothing to bring up to date.
      const isImport = event.kind === 'history' && event.attemptId.startsWith('imported-');
      if (isImport && this.state.get()) void this.load();
    });
  }

  /**
   * Asks for the report at each call, but for the catalog only until one is kept. If either fails,
   * this rejects and the former state stays.
   */
  async load(): Promise<SpeechModelState> {
    const [report, catalog] = await Promise.all([
      valueOf(this.#api.invoke('speech:getCapabilities')),
      this.state.get()?.catalog ?? valueOf(this.#api.invoke('speech:getCatalog')),
    ]);
    const state = { report, catalog };
    this.state.set(state);
    return state;
  }

  usable(capability: SpeechCapability): UsableModel[] {
    const state = this.state.get();
    return (state?.report.installedArtifacts ?? [])
      .filter((each) => each.available && capabilityOf(each, state?.catalog) === capability && !isOnlyListed(each))
      .map((each) => {
        // An import that the catalog doesn't know is named by its path and offers no languages or
        // voices.
        const entry = entryOf(each.artifactId, state?.catalog);
        return {
          id: each.artifactId,
          runtime: each.runtime,
          name: entry?.label ?? nameOfImport(each),
          languages: entry?.languages ?? [],
          voices: entry?.voices ?? [],
        };
      });
  }

  /** Whether a model will clean up the next dictation. Nobody else reads what corrections have taught. */
  cleansUp(): boolean {
    const { remoteCleanupEnabled, localCleanupEnabled } = this.#workspace.settings.config.get()?.sound ?? {};
    // The local switch needs a usable model that has a catalog entry, while the remote one
    // suffices by itself.
    const hasOwn = () => this.usable('cleanup').some(({ id }) => entryOf(id, this.state.get()?.catalog));
    return remoteCleanupEnabled === true || (localCleanupEnabled === true && hasOwn());
  }

  /** The one that the reader chose, or else the first. */
  chosen(capability: SpeechCapability): UsableModel | undefined {
    const usable = this.usable(capability);
    // The key is built from the capability, as in `ttsModelId`. If the chosen model is gone, the
    // first usable one steps in and the setting stays as it was.
    const id = this.#workspace.settings.config.get()?.sound[`${capability}ModelId`];
    return usable.find((model) => model.id === id) ?? usable[0];
  }

  async choose(capability: SpeechCapability, id: string): Promise<void> {
    // The spread keeps the other settings of sound.
    await this.#workspace.settings.change(({ sound }) => ({ sound: { ...sound, [`${capability}ModelId`]: id } }));
    this.choices.update((count) => count + 1);
  }

  /** A place in the model's list of voices. */
  get voice(): number {
    // `indexOf` gives -1 for a voice that this model lacks, and `Math.max` makes that 0, the first
    // place. With no voices at all the answer is 0 too, so 0 doesn't prove that there is one.
    const voices = this.chosen('tts')?.voices ?? [];
    return Math.max(0, voices.indexOf(localStorage.getItem(VOICE_KEY) ?? ''));
  }

  chooseVoice(name: string): void {
    // The voice is stored by name, so it still fits a model that lists it elsewhere.
    // `localStorage` tells nobody in the same window, hence the counter.
    localStorage.setItem(VOICE_KEY, name);
    this.choices.update((count) => count + 1);
  }

  /** Fails with the way to the models when there is none. */
  async require(capability: SpeechCapability): Promise<UsableModel> {
    // An engine may have come or gone since.
    await this.load();
    const model = this.chosen(capability);
    if (model) return model;
    throw new FailureWithStep(MISSING[capability], {
      label: 'Show the models',
      run: () => this.#workspace.navigation.openSettings('speech', 'models'),
    });
  }

  async download(id: string): Promise<void> {
    // How it ends is told by its events.
    await this.#api.invoke('speech:downloadArtifact', id);
  }

  async remove({ artifactId, source }: InstalledSpeechArtifact): Promise<void> {
    // The token must be there first, as the call that removes the model hands it on.
    const token = await valueOf(this.#api.invoke('speech:requestConfirmation', 'model', artifactId));
    const channel = source === 'import' ? 'speech:unregisterModel' : 'speech:deleteArtifact';
    await valueOf(this.#api.invoke(channel, artifactId, token));
    // Otherwise the last progress would outlive the model.
    this.downloads.update((all) => new Map([...all].filter(([id]) => id !== artifactId)));
    await this.load();
  }
}

export const speechModelsOf = perWorkspace((workspace) => new SpeechModels(workspace));

const VOICE_KEY = 'speech-voice';

export const entryOf = (id: string, catalog: SpeechModelCatalog | undefined): SpeechModelArtifact | undefined =>
  catalog?.artifacts.find((artifact) => artifact.id === id);

/**
 * The report's own word goes first, then the catalog's, then the runtime: without either, gguf
 * counts as clean-up and the rest as dictation. The runtime alone never leads to `tts`.
 */
export const capabilityOf = (
  { artifactId, capability, runtime }: InstalledSpeechArtifact,
  catalog: SpeechModelCatalog | undefined,
): SpeechCapability =>
  capability ?? entryOf(artifactId, catalog)?.capability ?? (runtime === 'gguf' ? 'cleanup' : 'asr');

/** Clean-up trusts only the catalog's models to change no more than they should. */
export const isOnlyListed = ({ source, runtime }: Pick<InstalledSpeechArtifact, 'source' | 'runtime'>): boolean =>
  source === 'import' && runtime === 'gguf';

/**
 * Splits at both kinds of separator and drops empty pieces, so `/models/tiny/` gives `tiny`.
 * Without a path the id serves.
 */
export const nameOfImport = ({ importPath, artifactId }: InstalledSpeechArtifact): string =>
  importPath?.split(/[/\\]/).filter(Boolean).at(-1) ?? artifactId;
