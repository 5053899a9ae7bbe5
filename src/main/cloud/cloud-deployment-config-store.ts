/*
 * Stores one JSON document per project with what it monitors. `save` and `change` meet in
 * `#persist`, which builds the next configuration inside the document's update, prunes references
 * to accounts that are no longer registered and announces the result. `clear` removes the file and
 * announces null. The announcement comes after the write: first the shared callback, then the
 * project's flag.
 */
import {
  CLOUD_CONFIG_VERSION,
  CLOUD_PROVIDER_KINDS,
  type CloudDeploymentConfig,
} from '../../lib/types/source-control/cloud-deployment.ts';
import { Logger } from '../base/logger.ts';
import type { ProjectManager } from '../projects/project-manager.ts';
import { JsonStore } from '../storage/json-store.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import type { CloudAccounts } from './cloud-accounts.ts';
import { validateCloudDeploymentConfig } from './cloud-validation.ts';
import { detachAccount, isAttached, type Monitoring, pruneDeadAccountReferences } from './project-monitoring.ts';

interface ConfigStoreOptions {
  storage: StorageEngine;
  accounts: Pick<CloudAccounts, 'list'>;
  projects: Pick<ProjectManager, 'setHasDeployments'>;
  changed: () => void;
}

const configPath = (projectId: string): string => `projects/${projectId}/cloud-deployments.json`;

/**
 * Null and an empty container list both give false, so a project that has only providers selected
 * doesn't count as having deployments.
 */
export function hasCloudDeployments(config: CloudDeploymentConfig | null): boolean {
  return Boolean(config?.project.containers.length);
}

/** What each project monitors. Every change keeps the project's deployments flag in step. */
export class CloudDeploymentConfigStore {
  readonly #options: ConfigStoreOptions;
  /**
   * One store per project, made on first use and kept, so that later calls for the same project
   * work on the same one.
   */
  readonly #documents = new Map<string, JsonStore<CloudDeploymentConfig | null>>();

  constructor(options: ConfigStoreOptions) {
    this.#options = options;
  }

  /** Of the projects that may have a configuration. */
  async projectIds(): Promise<string[]> {
    return (await this.#options.storage.listDirectories('projects')).sort();
  }

  read(projectId: string): Promise<CloudDeploymentConfig | null> {
    return this.#documentOf(projectId).read();
  }

  save(config: CloudDeploymentConfig): Promise<CloudDeploymentConfig> {
    // The stored document is ignored: the given configuration replaces it whole, apart from the
    // pruning, and its own `projectId` picks the file.
    return this.#persist(config.projectId, () => config);
  }

  /** Nothing is written when `edit` throws. */
  change(projectId: string, edit: (project: Monitoring) => void): Promise<CloudDeploymentConfig> {
    return this.#persist(projectId, (stored) => {
      // A project without a configuration starts from empty lists, so attaching its first account
      // needs no separate step.
      const project = stored?.project ?? { providers: [], containers: [] };
      edit(project);
      return { version: CLOUD_CONFIG_VERSION, projectId, project, updatedAt: Date.now() };
    });
  }

  async clear(projectId: string): Promise<void> {
    await this.#documentOf(projectId).update(() =>
      this.#options.storage.remove(configPath(projectId)).then(() => undefined),
    );
    await this.#announce(projectId, null);
  }

  /** Takes an account that was removed out of every project, with its containers. */
  async detachEverywhere(accountId: string): Promise<void> {
    const kindsWith = (project?: Monitoring) =>
      CLOUD_PROVIDER_KINDS.filter((kind) => isAttached(project, kind, accountId));
    // `kindsWith` is asked twice: on a plain read, so that an unaffected project is not rewritten,
    // and again inside `change`, on the state that is really edited.
    for (const projectId of await this.projectIds()) {
      if (kindsWith((await this.read(projectId))?.project).length === 0) continue;
      await this.change(projectId, (project) => {
        for (const kind of kindsWith(project)) detachAccount(project, kind, accountId);
      });
    }
  }

  async #persist(
    projectId: string,
    build: (stored: CloudDeploymentConfig | null) => CloudDeploymentConfig,
  ): Promise<CloudDeploymentConfig> {
    const config = await this.#documentOf(projectId).update(async (stored) => {
      const next = build(stored);
      // `next.project` is pruned in place; the result of the call decides only whether a line is
      // logged.
      const knownIds = (await this.#options.accounts.list()).map(({ id }) => id);
      if (pruneDeadAccountReferences(next.project, knownIds))
        Logger.dev('Pruned deleted cloud deployment account references', { projectId, updatedAt: next.updatedAt });
      return next;
    });
    await this.#announce(projectId, config);
    // Validation builds a new object with new lists, so the caller doesn't hold the one that went
    // through the update.
    return validateCloudDeploymentConfig(config, projectId);
  }

  async #announce(projectId: string, config: CloudDeploymentConfig | null): Promise<void> {
    this.#options.changed();
    // A failure to set the flag is swallowed, because the configuration is already stored and the
    // call shouldn't fail for it.
    await this.#options.projects.setHasDeployments(projectId, hasCloudDeployments(config)).catch(() => undefined);
  }

  #documentOf(projectId: string): JsonStore<CloudDeploymentConfig | null> {
    const document =
      this.#documents.get(projectId) ??
      new JsonStore<CloudDeploymentConfig | null>(this.#options.storage, {
        path: configPath(projectId),
        // The expected id is passed along, so a file that names another project is refused when it
        // is parsed.
        parse: (value) => validateCloudDeploymentConfig(value, projectId),
        empty: () => null,
        damaged: 'aside',
      });
    this.#documents.set(projectId, document);
    return document;
  }
}
