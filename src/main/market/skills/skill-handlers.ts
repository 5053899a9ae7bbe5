/*
 * Connects the skill market to the IPC channels of the app. Startup builds one context, which
 * holds storage, market, home folder, install records and project lookup, and the installer, the
 * location listing and the update service share it. Arguments from the renderer arrive untyped, so
 * they are checked or normalised here before they reach install and uninstall. Both of those also
 * tell the update service to forget the skill they touched. The returned service is the same one
 * that the handlers use.
 */
import { homedir } from 'node:os';
import { skillMarketIdentity } from '../../../lib/skills/skill-market-identity.ts';
import {
  SKILL_INSTALL_SCOPES,
  SKILL_MANAGERS,
  SKILL_MARKET_LISTINGS,
  type SkillInstallRequest,
} from '../../../lib/types/tools/skill-market.ts';
import {
  assertEnum,
  assertRecord,
  requireString,
  validateBoundedString,
  validateEntityId,
  validateStringList,
} from '../../../lib/validation.ts';
import { hasFolderHere } from '../../../lib/workspace/project-folder.ts';
import type { Core } from '../../core/core.ts';
import { webReader } from '../web-reader.ts';
import type { SkillContext } from './skill-context.ts';
import { SkillInstallRecordStore } from './skill-install-record-store.ts';
import { installMarketSkill } from './skill-installer.ts';
import { listInstalledSkillLocations, uninstallMarketSkill } from './skill-locations.ts';
import { SkillMarket } from './skill-market.ts';
import { SkillUpdateService } from './skill-update-service.ts';

export function startSkillMarket(
  { ipc, storage, projectManager, resolveProjectPath, broadcast }: Core,
  services: Pick<SkillContext, 'registry' | 'reconcile' | 'githubToken'>,
): SkillUpdateService {
  const market = new SkillMarket(webReader());
  // Asked anew on each call, so a project that is added, or whose folder goes away, counts from
  // the next request on.
  const listProjects = () => projectManager.listProjects().filter(hasFolderHere);
  const context: SkillContext = {
    ...services,
    storage,
    market,
    home: homedir(),
    records: new SkillInstallRecordStore(storage),
    listProjects,
    // A project known to the manager but without a folder here is rejected before its path is
    // resolved, so a skill is not laid into a place that this machine lacks.
    resolveProjectPath: (projectId) =>
      listProjects().some(({ id }) => id === projectId)
        ? resolveProjectPath(projectId)
        : Promise.reject(new Error(`Project not found on this machine: ${projectId}`)),
  };
  const updates = new SkillUpdateService(context, (status) => broadcast('utilities:skillUpdates', status));

  ipc.handle('utilities:listSkillMarket', (_event, listing, query = '') => {
    // Up to 200 characters of query are accepted. Words lead to a search, and the listing is then
    // not checked at all; an empty query falls back to the named listing, which must be a known
    // one.
    const words = validateBoundedString(query, 'Skill search', 0, 200);
    return words ? market.search(words) : market.list(assertEnum(listing, SKILL_MARKET_LISTINGS, 'Skill listing'));
  });
  ipc.handle('utilities:getMarketSkill', (_event, marketId) => market.loadSkillMarketDetail(marketId));
  ipc.handle('utilities:installMarketSkill', async (_event, value) => {
    const request = installRequest(value);
    const outcome = await installMarketSkill(context, request);
    // Runs only after the install succeeded, because a rejected install leaves this handler at the
    // await above. The status of a skill whose install failed stays as it was.
    updates.forget(request);
    return outcome;
  });
  ipc.handle('utilities:listSkillLocations', () => listInstalledSkillLocations(context));
  ipc.handle('utilities:uninstallMarketSkill', async (_event, skillId, source) => {
    // Joins the two parts and splits them again through the shared identity parser, so removal and
    // the update service work with one normalised pair.
    const skill = skillMarketIdentity(`${requireString(source, 'Skill source')}/${requireString(skillId, 'Skill ID')}`);
    const outcome = await uninstallMarketSkill(context, skill.skillId, skill.source);
    updates.forget(skill);
    return outcome;
  });
  ipc.handle('utilities:skillUpdateStatus', () => updates.status());
  ipc.handle('utilities:checkSkillUpdates', () => updates.checkNow());
  return updates;
}

function installRequest(value: unknown): SkillInstallRequest {
  const request = assertRecord(value, 'Skill install request');
  const scope = assertEnum(request['scope'], SKILL_INSTALL_SCOPES, 'Skill scope');
  // A missing field counts as an empty list. Repeated IDs collapse to one, so `['p', 'p']` gives
  // `['p']` and the project gets a single copy.
  const ids = (field: string, label: string) => [
    ...new Set(validateStringList(request[field] ?? [], `${label}s`).map((id) => validateEntityId(id, label))),
  ];
  const [projectIds, harnessIds] = [ids('projectIds', 'Project ID'), ids('harnessIds', 'Harness ID')];
  // An empty selection would otherwise pass as an install with no destination. Global scope needs
  // neither list.
  if (scope === 'projects' && projectIds.length === 0) throw new TypeError('Select at least one project');
  if (scope === 'harnesses' && harnessIds.length === 0) throw new TypeError('Select at least one harness');
  return {
    source: requireString(request['source'], 'Skill source'),
    skillId: requireString(request['skillId'], 'Skill ID'),
    manager: assertEnum(request['manager'], SKILL_MANAGERS, 'Skill manager'),
    scope,
    projectIds,
    harnessIds,
  };
}
