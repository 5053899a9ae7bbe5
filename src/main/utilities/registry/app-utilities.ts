/*
 * Describes the utilities that the app itself supplies and folds them into a stored list of
 * utilities. One function builds the shipped definitions together with the ids to rename and the
 * ids to drop, and the merge takes that result as an argument next to the stored list and the
 * time. The merge runs in a fixed order: old ids are moved, retired ones removed, app-owned
 * entries refreshed, and shipped entries that are still absent appended. Moving comes first
 * because the later steps look entries up by their current id. Nothing is saved here and the
 * stored list is not mutated.
 */
import { isDeepStrictEqual } from 'node:util';
import {
  APP_ADB_UTILITY_ID,
  APP_ARTIFACT_UTILITY_ID,
  APP_BROWSER_UTILITY_ID,
  APP_CITE_UTILITY_ID,
  APP_DESIGN_UTILITY_ID,
  APP_FOLLOW_UP_UTILITY_ID,
  APP_IMAGE_DESCRIPTOR_UTILITY_ID,
  APP_SCOPE_UTILITY_ID,
  APP_VIDEO_UTILITY_ID,
} from '../../../lib/utilities/app-utility-ids.ts';
import { ADB_CAPABILITY_DOCS, ADB_CAPABILITY_NAME, ADB_CAPABILITY_SUMMARY } from '../../../lib/capability-docs/adb.ts';
import {
  ARTIFACT_CAPABILITY_NAME,
  ARTIFACT_CAPABILITY_SUMMARY,
  artifactCapabilityDocs,
} from '../../../lib/capability-docs/artifact.ts';
import {
  BROWSER_CAPABILITY_DOCS,
  BROWSER_CAPABILITY_NAME,
  BROWSER_CAPABILITY_SUMMARY,
} from '../../../lib/capability-docs/browser.ts';
import {
  CITE_CAPABILITY_DOCS,
  CITE_CAPABILITY_NAME,
  CITE_CAPABILITY_SUMMARY,
} from '../../../lib/capability-docs/cite-report.ts';
import {
  DESIGN_CAPABILITY_NAME,
  DESIGN_CAPABILITY_SUMMARY,
  designCapabilityDocs,
} from '../../../lib/capability-docs/design.ts';
import {
  FOLLOW_UP_CAPABILITY_DOCS,
  FOLLOW_UP_CAPABILITY_NAME,
  FOLLOW_UP_CAPABILITY_SUMMARY,
} from '../../../lib/capability-docs/follow-up.ts';
import {
  SCOPE_CAPABILITY_DOCS,
  SCOPE_CAPABILITY_NAME,
  SCOPE_CAPABILITY_SUMMARY,
} from '../../../lib/capability-docs/scope.ts';
import {
  VIDEO_CAPABILITY_NAME,
  VIDEO_CAPABILITY_SUMMARY,
  videoCapabilityDocs,
} from '../../../lib/capability-docs/video.ts';
import type { ImageDescriptorUtilityConfig, Utility, UtilityInput } from '../../../lib/types/utility.ts';
import { appDesignTokenCatalog } from './app-design-tokens.ts';
import { normalizeInput } from './utility-record.ts';

/** The utilities that a build brings along. */
export interface AppUtilities {
  shipped: Readonly<Record<string, UtilityInput>>;
  /** From an id of an earlier build to the one that replaced it. */
  legacyIds: Readonly<Record<string, string>>;
  /**
   * Stored entries under these ids are dropped on the next merge. The filter goes by id alone and
   * does not look at `appOwned`.
   */
  retiredIds: readonly string[];
}

const LEGACY_APP_UTILITY_IDS: AppUtilities['legacyIds'] = {};
const RETIRED_APP_UTILITY_IDS: AppUtilities['retiredIds'] = [];

/** A capability stands here once the app can carry its operations out. */
export function appUtilities(): AppUtilities {
  // Built anew on each call, and the artifact docs need the design tokens, so a call reads the
  // stylesheet synchronously and throws if it cannot be read.
  const shipped: AppUtilities['shipped'] = {
    [APP_SCOPE_UTILITY_ID]: skill(SCOPE_CAPABILITY_NAME, SCOPE_CAPABILITY_SUMMARY, SCOPE_CAPABILITY_DOCS),
    [APP_ADB_UTILITY_ID]: skill(ADB_CAPABILITY_NAME, ADB_CAPABILITY_SUMMARY, ADB_CAPABILITY_DOCS),
    [APP_ARTIFACT_UTILITY_ID]: skill(
      ARTIFACT_CAPABILITY_NAME,
      ARTIFACT_CAPABILITY_SUMMARY,
      artifactCapabilityDocs(appDesignTokenCatalog()),
    ),
    [APP_BROWSER_UTILITY_ID]: skill(BROWSER_CAPABILITY_NAME, BROWSER_CAPABILITY_SUMMARY, BROWSER_CAPABILITY_DOCS),
    [APP_CITE_UTILITY_ID]: skill(CITE_CAPABILITY_NAME, CITE_CAPABILITY_SUMMARY, CITE_CAPABILITY_DOCS),
    [APP_DESIGN_UTILITY_ID]: skill(DESIGN_CAPABILITY_NAME, DESIGN_CAPABILITY_SUMMARY, designCapabilityDocs()),
    [APP_FOLLOW_UP_UTILITY_ID]: skill(
      FOLLOW_UP_CAPABILITY_NAME,
      FOLLOW_UP_CAPABILITY_SUMMARY,
      FOLLOW_UP_CAPABILITY_DOCS,
    ),
    [APP_VIDEO_UTILITY_ID]: skill(VIDEO_CAPABILITY_NAME, VIDEO_CAPABILITY_SUMMARY, videoCapabilityDocs()),
    [APP_IMAGE_DESCRIPTOR_UTILITY_ID]: {
      kind: 'image_descriptor',
      name: 'Image descriptor',
      description:
        'Describes an image, screenshot, photo or diagram in words, with a vision model, for a model that cannot see.',
      config: { harnessId: '', providerId: '', modelId: '' },
    },
  };
  return { shipped, legacyIds: LEGACY_APP_UTILITY_IDS, retiredIds: RETIRED_APP_UTILITY_IDS };
}

function skill(name: string, description: string, instructions: string): UtilityInput {
  return { kind: 'skill', name, description, config: { instructions } };
}

/**
 * Half a choice counts as blank: a provider `p` with an empty model gives true. `harnessId` has no
 * say.
 */
export function isBlankImageDescriptorConfig({ providerId, modelId }: ImageDescriptorUtilityConfig): boolean {
  return providerId === '' || modelId === '';
}

/** The pinned vision model is the user's; all else is the app's. */
export function appOwnedConfigIsWritable(utility: Utility, config: unknown): boolean {
  // For the other kinds a config passes only if it equals the stored one in value; key order does
  // not matter. `appOwned` is not looked at, so the caller has to know that the utility is the
  // app's.
  return utility.kind === 'image_descriptor' || isDeepStrictEqual(utility.config, config);
}

/** The list as this build wants it. Entries that need no change stay as they are, so a second pass changes nothing. */
export function withAppUtilities(stored: readonly Utility[], app: AppUtilities, now: number): Utility[] {
  const defaults = new Map(
    Object.entries(app.shipped).map(([id, input]): [string, Utility] => {
      // Shipped inputs name neither a scope nor harness bindings, hence the two flags.
      const definition = normalizeInput(input, { acceptMissingScope: true, acceptMissingBindings: true });
      // `id` comes after the spread so that the key of the shipped map decides. These timestamps
      // reach the list only with entries that are appended below.
      return [id, { ...definition, id, appOwned: true, createdAt: now, updatedAt: now }];
    }),
  );
  const kept = migrateLegacyAppUtilities(stored, app.legacyIds, now)
    .filter(({ id }) => !app.retiredIds.includes(id))
    .map((utility) => {
      // The user's own entries leave as the same object.
      if (!utility.appOwned) return utility;
      const current = asShipped(boundToEveryHarness(utility), defaults.get(utility.id));
      // Returning the stored object when nothing differs keeps its `updatedAt`; without the
      // comparison every pass would look like an edit.
      return isDeepStrictEqual(current, utility) ? utility : { ...current, updatedAt: now };
    });
  // What is left in `defaults` is what the list lacks. Any kept entry with a shipped id holds its
  // place, so no id is added twice.
  for (const { id } of kept) defaults.delete(id);
  return [...kept, ...defaults.values()];
}

/**
 * Three cases for each pair of ids: no legacy entry, nothing to do; only a legacy entry, it is
 * renamed; both, the legacy one goes after handing over its vision model if that is needed.
 */
function migrateLegacyAppUtilities(stored: readonly Utility[], ids: AppUtilities['legacyIds'], now: number): Utility[] {
  let utilities = [...stored];
  for (const [legacyId, currentId] of Object.entries(ids)) {
    const legacy = utilities.find(({ id }) => id === legacyId);
    const current = utilities.find(({ id }) => id === currentId);
    if (!legacy) continue;
    if (!current) {
      // Replaced at the same index, so the entry keeps its position and its other fields.
      utilities = utilities.with(utilities.indexOf(legacy), { ...legacy, id: currentId });
      continue;
    }
    // The current entry wins if it already has a model. With legacy `p`/`m` and a blank current
    // config, the current one takes over `p`/`m`, so the user's choice outlives the new id.
    if (
      legacy.kind === 'image_descriptor' &&
      current.kind === 'image_descriptor' &&
      !isBlankImageDescriptorConfig(legacy.config) &&
      isBlankImageDescriptorConfig(current.config)
    )
      utilities = utilities.with(utilities.indexOf(current), { ...current, config: legacy.config, updatedAt: now });
    // Comparing by identity works because the step above replaces only the current entry, never
    // the legacy object.
    utilities = utilities.filter((utility) => utility !== legacy);
  }
  return utilities;
}

/** A harness that is added later must not be shut out. */
function boundToEveryHarness(utility: Utility): Utility {
  // Bindings for `a` and `b` become one for `*`, with the other fields of the first. An entry
  // without bindings stays without.
  const [first] = utility.harnessBindings;
  return first ? { ...utility, harnessBindings: [{ ...first, harnessId: '*' }] } : utility;
}

/** Agents are handed the stored text, so this is how a changed contract reaches the registry of an earlier build. */
function asShipped(utility: Utility, shipped: Utility | undefined): Utility {
  // An app-owned entry that this build does not ship, and that is not retired, stays as stored.
  if (!shipped) return utility;
  const named = { ...utility, name: shipped.name, description: shipped.description };
  // Only the instructions are overwritten, so other config fields of a skill survive. An image
  // descriptor gets its name and description renewed but keeps its config, where the user's model
  // stands.
  return named.kind === 'skill' && shipped.kind === 'skill'
    ? { ...named, config: { ...named.config, instructions: shipped.config.instructions } }
    : named;
}
