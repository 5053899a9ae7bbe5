/*
 * Decides what a started or continued thread runs on: model, account, thinking level, speed,
 * machine and permission level. The input comes from an agent, so each value is checked first, and
 * a wrong one throws a message that the agent can act on. Small readers turn the raw fields into a
 * checked value or undefined, and the exported functions fill the gaps from the calling
 * conversation or from the thread's current settings. Nothing is stored here; the functions only
 * return the choice.
 */
import { isHigherLevel, isVantleMode, PERMISSION_LEVELS, type PermissionLevel } from '../../../lib/permission-level.ts';
import { modelSelectionFromThreadSettings } from '../../../lib/assistants/thread-settings.ts';
import { MODEL_PROFILE_INFERENCE_MODES } from '../../../lib/gateway/orchestration-tools.ts';
import { parseThinkingLevel } from '../../../lib/providers/thinking-levels.ts';
import type { InferenceMode, ThreadModelSelection, ThreadSettings } from '../../../lib/types/thread.ts';
import { assertEnum, type UnknownRecord } from '../../../lib/validation.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { findCatalogModel, resolveAccount, resolveThinkingLevel } from './model-choice.ts';
import { givenText, type OrchestrationServices } from './orchestration-services.ts';

type Sources = Pick<OrchestrationServices, 'chatEngine' | 'accounts' | 'listVantles'>;

/** The model that a new thread runs on: the named one, or that of the conversation that starts it. */
export async function newThreadModel(
  sources: Sources,
  input: UnknownRecord,
  caller: ThreadSettings | undefined,
  projectId: string,
): Promise<ThreadModelSelection> {
  // Undefined when the input names no model, and that difference counts further down: a named
  // model must be in the catalog, while an inherited one need not be.
  const named = namedModel(input);
  const own = modelSelectionFromThreadSettings(caller);
  const model = named ?? own;
  if (!model)
    throw new Error('This conversation has no model to hand on. Name `harnessId`, `providerId` and `modelId`.');
  const { harnessId, providerId, modelId } = model;
  // The account and the thinking level are worked out anew even for an inherited model. The
  // context window is handed on only with the caller's own model, as it was chosen for that one.
  return withoutAbsent({
    harnessId,
    providerId,
    modelId,
    accountId: resolveAccount(await sources.accounts.list(), harnessId, providerId, givenText(input, 'accountId')).id,
    thinkingLevel: resolveThinkingLevel(
      await levelsOf(sources, model, named !== undefined, projectId),
      namedLevel(input),
    ),
    inferenceMode: namedSpeed(input),
    contextWindow: named ? undefined : own?.contextWindow,
  });
}

/** What a thread runs on from now on. What is not named stays, unless the new model has no such thing. */
export async function changedModel(
  sources: Sources,
  input: UnknownRecord,
  current: ThreadSettings,
  projectId: string,
): Promise<ThreadSettings> {
  const named = namedModel(input);
  // All three are read before the early return, so a bad level or speed throws whatever else the
  // input holds.
  const [accountId, level, inferenceMode] = [givenText(input, 'accountId'), namedLevel(input), namedSpeed(input)];
  // With at most a new speed, neither accounts nor catalogs are read. A thread without any model
  // can therefore still change its speed.
  if (!named && !accountId && !level) return { ...current, ...(inferenceMode && { inferenceMode }) };
  const model = named ?? modelSelectionFromThreadSettings(current);
  if (!model) throw new Error('That thread has no model yet. Name `harnessId`, `providerId` and `modelId`.');
  const { harnessId, providerId, modelId } = model;
  // Accounts are kept per harness here: a new model on the same harness leaves the account as it
  // is, while another harness or a named account has it resolved again.
  const keepsAccount = !accountId && harnessId === current.harnessId;
  const account = keepsAccount
    ? current.accountId
    : resolveAccount(await sources.accounts.list(), harnessId, providerId, accountId).id;
  // A change of account alone keeps the level. A new model has it resolved again with the current
  // level as the last argument, because the presets may differ.
  const thinkingLevel =
    named || level
      ? resolveThinkingLevel(
          await levelsOf(sources, model, named !== undefined, projectId),
          level,
          current.thinkingLevel,
        )
      : current.thinkingLevel;
  return withoutAbsent<ThreadSettings>({
    ...current,
    harnessId,
    providerId,
    modelId,
    accountId: account,
    thinkingLevel,
    inferenceMode: inferenceMode ?? current.inferenceMode,
    // It was chosen for the other model.
    contextWindow: named ? undefined : current.contextWindow,
  });
}

/** The machine and the folder there; nothing when none is named. */
export async function namedVantle(
  { listVantles }: Sources,
  input: UnknownRecord,
): Promise<Pick<ThreadSettings, 'vantleId' | 'vantlePath'> | undefined> {
  // There are three outcomes: undefined when no machine is named, an empty object when the local
  // one is named, and the id with its optional folder for a listed Vantle. Callers can thus tell
  // "not said" from "here".
  const [vantleId, vantlePath] = [givenText(input, 'vantleId'), givenText(input, 'vantlePath')];
  if (!vantleId) {
    if (vantlePath) throw new Error('`vantlePath` is a folder on a Vantle. Name that Vantle with `vantleId`.');
    return undefined;
  }
  if (vantleId === LOCAL_VANTLE_ID) return {};
  // Without a `listVantles` function the list is undefined, so any id but the local one is refused
  // as unknown.
  if (!(await listVantles?.())?.some(({ id }) => id === vantleId))
    throw new Error(`Unknown Vantle "${vantleId}". Read tdl_orchestrate_targets for the exact ids.`);
  return { vantleId, ...(vantlePath && { vantlePath }) };
}

/** An agent hands on no more rights than its own turn has. */
export function grantedLevel(
  input: UnknownRecord,
  own: PermissionLevel,
  vantleId: string | undefined,
): PermissionLevel {
  const value = input['permissionLevel'];
  const isRemote = isRemoteVantleId(vantleId);
  // A Vantle mode has no meaning on this machine, so a turn that runs in one hands on
  // `full_access` to a local thread. On a remote Vantle, or from any other level, the turn's own
  // level passes unchanged.
  if (value === undefined) return isVantleMode(own) && !isRemote ? 'full_access' : own;
  const level = assertEnum(value, PERMISSION_LEVELS, 'permissionLevel');
  // Compared before the check on Vantle modes, so a level above the turn's own is refused wherever
  // the thread would run.
  if (isHigherLevel(level, own))
    throw new Error(`This turn runs at "${own}", and an agent gives no thread a higher permission level than its own.`);
  if (isVantleMode(level) && !isRemote) throw new Error(`"${level}" is for threads that work on another Vantle.`);
  return level;
}

/**
 * All three ids or none. With only `modelId` given, the first test fails, the second throws, and
 * no half-named model is ever completed from the current one.
 */
function namedModel(input: UnknownRecord): ThreadModelSelection | undefined {
  const [harnessId, providerId, modelId] = ['harnessId', 'providerId', 'modelId'].map((field) =>
    givenText(input, field),
  );
  if (!harnessId && !providerId && !modelId) return undefined;
  if (!harnessId || !providerId || !modelId)
    throw new Error(
      '`harnessId`, `providerId` and `modelId` go together. Read tdl_orchestrate_targets for the exact ids.',
    );
  return { harnessId, providerId, modelId };
}

function namedLevel(input: UnknownRecord): string | undefined {
  const value = input['thinkingLevel'];
  const level = parseThinkingLevel(value);
  // A missing level is fine and means "not named"; a value that is present but cannot be parsed
  // must not pass for a missing one.
  if (value !== undefined && !level) throw new Error('`thinkingLevel` names no known level.');
  return level;
}

function namedSpeed(input: UnknownRecord): InferenceMode | undefined {
  const value = input['inferenceMode'];
  return value === undefined ? undefined : assertEnum(value, MODEL_PROFILE_INFERENCE_MODES, 'inferenceMode');
}

/** A model that runs already may be one that its harness does not list. */
async function levelsOf(
  { chatEngine }: Sources,
  { harnessId, providerId, modelId }: ThreadModelSelection,
  isNamed: boolean,
  projectId: string,
) {
  const catalogs = await chatEngine.units['providers-catalog'].listProviders(projectId);
  const found = findCatalogModel(catalogs, harnessId, providerId, modelId);
  // A catalog that could not be read proves nothing about its models. A named model is then let
  // through without presets instead of being refused as unknown.
  const isUnread = catalogs.some(
    (catalog) =>
      catalog.harnessId === harnessId && catalog.id === providerId && catalog.catalogStatus === 'unavailable',
  );
  if (isNamed && !found && !isUnread)
    throw new Error(
      `${harnessId} offers no model "${modelId}" of "${providerId}". Read tdl_orchestrate_targets for the exact ids.`,
    );
  // Undefined when the model is not in the catalogs, so `resolveThinkingLevel` has to cope with
  // missing presets.
  return found?.model.thinkingPresets;
}
