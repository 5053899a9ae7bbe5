/*
 * Registers the IPC channels that read and change what a project monitors. A handler checks its
 * raw arguments and calls the configuration store; most changes are short synchronous edits that
 * `configs.change` runs on the stored project. When a check or an edit throws, the call fails and
 * nothing is written.
 */
import { assertRecord, requireString, validateEntityId } from '../../lib/validation.ts';
import { optional } from '../ipc/validation/fields.ts';
import type { CloudContext } from './cloud-context.ts';
import { validateAccountId, validateCloudDeploymentConfig, validateMonitored } from './cloud-validation.ts';
import { attachAccount, detachAccount, requireMapping, setActiveAccount } from './project-monitoring.ts';

const validateProjectId = (value: unknown): string => validateEntityId(value, 'Project ID');

/** Which accounts and containers a project monitors. */
export function registerCloudDeploymentConfigHandlers({ ipc, accounts, configs }: CloudContext): void {
  ipc.handle('cloudDeploy:getConfig', (_event, projectId) => configs.read(validateProjectId(projectId)));
  // The id inside the configuration must equal the first argument. The store picks the file by the
  // inner id, so the two may not differ.
  ipc.handle('cloudDeploy:saveConfig', (_event, projectId, config) =>
    configs.save(validateCloudDeploymentConfig(config, validateProjectId(projectId))),
  );
  ipc.handle('cloudDeploy:clearConfig', (_event, projectId) => configs.clear(validateProjectId(projectId)));

  ipc.handle('cloudDeploy:updateContainer', (_event, ...args) => {
    const [projectId, kind] = validateMonitored(args);
    const containerId = requireString(args[2], 'Container ID', true);
    const given = assertRecord(args[3], 'Container update');
    // Only the label and the id can be changed here; other fields of the update are ignored.
    const patch = {
      ...optional(given, 'label', (label) => requireString(label, 'Container label')),
      ...optional(given, 'id', (id) => requireString(id, 'Container ID')),
    };
    return configs.change(projectId, (project) => {
      const mapping = requireMapping(project, kind, containerId);
      // Without a new id `patch.id` is undefined, which equals no stored id. Given `api` and
      // `docs`, renaming `api` to `docs` throws, while giving `api` its own id again passes, since
      // the entry is not compared with itself.
      if (project.containers.some((other) => other !== mapping && other.id === patch.id))
        throw new TypeError(`A container with id ${patch.id} is already configured`);
      Object.assign(mapping, patch);
    });
  });

  ipc.handle('cloudDeploy:removeContainer', (_event, ...args) => {
    const [projectId, kind] = validateMonitored(args);
    const containerId = requireString(args[2], 'Container ID', true);
    return configs.change(projectId, (project) => {
      const mapping = requireMapping(project, kind, containerId);
      // Compared by identity and not by id, so a container of another provider with the same id
      // stays.
      project.containers = project.containers.filter((each) => each !== mapping);
    });
  });

  ipc.handle('cloudDeploy:attachAccount', async (_event, ...args) => {
    const [projectId, kind] = validateMonitored(args);
    // The account must exist and be of this kind before the project is touched. The lookup is
    // asynchronous and the edit is not, so it stands outside `change`.
    const { id } = await accounts.require(validateAccountId(args[2]), kind);
    return configs.change(projectId, (project) => attachAccount(project, kind, id));
  });

  ipc.handle('cloudDeploy:detachAccount', (_event, ...args) => {
    const [projectId, kind] = validateMonitored(args);
    // Unlike attaching, this doesn't look the account up in the registry. A bad id throws inside
    // the edit, before anything is detached.
    return configs.change(projectId, (project) => detachAccount(project, kind, validateAccountId(args[2])));
  });

  ipc.handle('cloudDeploy:setActiveAccount', (_event, ...args) => {
    const [projectId, kind] = validateMonitored(args);
    return configs.change(projectId, (project) => setActiveAccount(project, kind, validateAccountId(args[2])));
  });
}
