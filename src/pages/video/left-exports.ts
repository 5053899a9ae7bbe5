/*
 * Follows exports after their dialog is closed by asking for the jobs once a second. The set of
 * ids is shared by all methods: `leave` adds one and starts a loop, `lookAt` takes it out, and the
 * loop tells the end only if the id is still there.
 */
import type { VideoJobRecord } from '../../lib/types/video.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { showInFolder } from '../state/show-in-folder.ts';
import type { Workspace } from '../state/workspace.ts';

const LOOK_MS = 1_000;

/** Films whose export goes on while nobody looks: a notice tells how it ended. */
class LeftExports {
  readonly #workspace: Workspace;
  readonly #left = new Set<string>();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  /**
   * A job already followed is not followed twice, which would mean two notices.
   */
  leave(job: VideoJobRecord): void {
    if (this.#left.has(job.id)) return;
    this.#left.add(job.id);
    void this.#follow(job);
  }

  /** Its dialog is open again and tells the end itself. */
  lookAt({ id }: VideoJobRecord): void {
    this.#left.delete(id);
  }

  async #follow({ id, projectId, threadId }: VideoJobRecord): Promise<void> {
    const { api, notices } = this.#workspace;
    let job: VideoJobRecord | undefined;
    do {
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
      // A failed call counts as an empty list: the job is not found, and the loop ends without a
      // notice.
      const jobs = await api.invoke('video:jobs', projectId, threadId).catch(() => []);
      job = jobs.find((each) => each.id === id);
    } while (job?.state === 'running' && this.#left.has(id));
    // `delete` says whether the id was still in the set, so this both cleans up and stays silent
    // when the dialog was opened meanwhile.
    if (!this.#left.delete(id) || !job) return;
    // How its export before ended matters no more.
    const news = `export of ${job.film}`;
    notices.dismiss(news);
    if (job.state === 'failed')
      notices.add({ id: news, kind: 'error', message: `The film was not exported. ${job.error ?? ''}` });
    else if (job.state === 'completed') {
      const action = { label: 'Show in folder', run: () => void notices.attempt(() => showFilm(this.#workspace, job)) };
      notices.add({ kind: 'info', message: `${nameOfFilm(job)} is exported.`, action });
    }
  }
}

export const leftExportsOf = perWorkspace((workspace) => new LeftExports(workspace));

/**
 * `out/trip.mp4` gives `trip.mp4`, and no files give an empty name.
 */
export const nameOfFilm = ({ files }: VideoJobRecord): string => files[0]?.split('/').at(-1) ?? '';

export const showFilm = ({ api }: Workspace, { root, files }: VideoJobRecord): Promise<void> =>
  showInFolder(api, `${root}/${files[0]}`);
