import type { UpdateBlockers, UpdateBlockingProject, UpdateWaiting } from '../../lib/types/updater.ts';
import { Logger } from '../base/logger.ts';

export interface SessionActivitySource {
  /** How much work an install would interrupt. */
  activeSessionCount(): number;
  /** Settles work that is only said to run, and answers how much that was. */
  reconcileUnverifiedWork?(): Promise<number>;
  /** Stops what runs, as well as it can. */
  terminateActiveWork?(): Promise<void>;
}

interface DownloadActivitySource {
  inFlightDownloads(): readonly unknown[] | Promise<readonly unknown[]>;
}

export interface DictationActivity {
  recording(): number;
  transcribing(): number;
}

/** Everything that an install would interrupt. Whoever does such work attaches itself. */
export class InstallActivity {
  chatEngine: SessionActivitySource | undefined;
  dictation: DictationActivity | undefined;
  editorIsActive: () => boolean = () => false;
  /** Exports of films and the like. */
  filmJobs: () => number = () => 0;
  /** Commands that run in terminals. */
  terminalCommands: () => Promise<string[]> = async () => [];
  /** Files that the window has not saved. */
  unsavedFiles: () => string[] = () => [];
  workingThreadReport: (() => UpdateBlockingProject[]) | undefined;
  #downloads: DownloadActivitySource | undefined;
  #localAiDownloads: DownloadActivitySource | undefined;
  readonly #sources: SessionActivitySource[] = [];

  addActivitySource(source: SessionActivitySource): void {
    this.#sources.push(source);
  }

  setDownloadActivitySource(source: DownloadActivitySource): void {
    this.#downloads = source;
  }

  setLocalAiDownloadActivitySource(source: DownloadActivitySource): void {
    this.#localAiDownloads = source;
  }

  /** Downloads are not even looked at while agents or a dictation hold the install. */
  async count(): Promise<UpdateWaiting> {
    const commands = await this.terminalCommands();
    const lists = this.#threads() + this.#speech() > 0 ? [] : await this.#lists();
    return {
      threads: this.#threads(),
      speech: this.#speech(),
      downloads: lists.flat().length,
      films: this.filmJobs(),
      commands: commands.length,
      files: this.unsavedFiles().length,
    };
  }

  async describe(): Promise<Omit<UpdateBlockers, 'version' | 'asked'>> {
    const [[downloads = [], localAiDownloads = []], commands] = await Promise.all([
      this.#lists(),
      this.terminalCommands(),
    ]);
    const films = this.filmJobs();
    const files = this.unsavedFiles();
    const phase = this.dictation?.recording()
      ? 'recording'
      : this.dictation?.transcribing()
        ? 'transcribing'
        : undefined;
    return {
      activeCount:
        this.#threads() +
        this.#speech() +
        films +
        [downloads, localAiDownloads, commands, files].reduce((sum, { length }) => sum + length, 0),
      projects: this.#workingProjects(),
      speech: phase ? { phase } : null,
      downloads,
      localAiDownloads,
      films,
      commands,
      files,
    };
  }

  /** What only seems to run would hold an install back for ever. */
  async reconcileUnverifiedWork(): Promise<void> {
    for (const source of this.#sessionSources()) {
      try {
        const settled = (await source.reconcileUnverifiedWork?.()) ?? 0;
        if (settled > 0) Logger.info('Updater: settled uncorroborated active work before installing', { settled });
      } catch (error) {
        Logger.error('Updater: failed to reconcile active work', error);
      }
    }
  }

  async terminateActiveWork(): Promise<void> {
    for (const source of this.#sessionSources()) {
      try {
        await source.terminateActiveWork?.();
      } catch (error) {
        Logger.error('Updater: could not stop active work before installing', error);
      }
    }
  }

  #sessionSources(): SessionActivitySource[] {
    return [...(this.chatEngine ? [this.chatEngine] : []), ...this.#sources];
  }

  #threads(): number {
    return this.#sessionSources().reduce((sum, source) => sum + source.activeSessionCount(), 0);
  }

  #speech(): number {
    return (this.dictation?.recording() ?? 0) + (this.dictation?.transcribing() ?? 0);
  }

  #lists(): Promise<unknown[][]> {
    return Promise.all(
      [this.#downloads, this.#localAiDownloads].map(async (source) => [...((await source?.inFlightDownloads()) ?? [])]),
    );
  }

  #workingProjects(): UpdateBlockingProject[] {
    try {
      return this.workingThreadReport?.() ?? [];
    } catch (error) {
      Logger.error('Updater: failed to describe working threads', error);
      return [];
    }
  }
}
