/*
 * Pins down the two ways into the settings: the strict check of a patch from a page and the
 * lenient reading of a stored document. One table lists patches that pass, with the form they come
 * back in, and another lists patches that are refused, with the exact sentence. The small builders
 * make a valid or nearly valid entry, so that a row shows just what matters to it.
 */
import { describe, expect, it } from 'vitest';
import { readStoredConfig, validateAppConfigPatch } from './settings.ts';

const selection = { harnessId: 'pi', providerId: 'local', modelId: 'small' };
/**
 * The changes are spread last, so they replace the valid values above them.
 */
const profile = (changes: object) => ({
  id: 'deep-review',
  name: 'Deep review',
  ...selection,
  thinkingLevel: 'high',
  inferenceMode: 'normal',
  permissionLevel: 'auto_review',
  ...changes,
});
/**
 * Has neither `produces` nor a model, so each row has to add the part that its case is about.
 */
const expert = (changes: object) => ({ id: 'image-generation', label: 'Pictures', ...changes });
const engine = (changes: object) => ({
  id: 'mine',
  name: 'Mine',
  searchUrlTemplate: 'https://example.com/?a=1',
  ...changes,
});

describe('settings a page may store', () => {
  // A row without a third item expects its patch back unchanged, through the default in the
  // callback. The strict comparison tells an absent key from one that holds undefined, which the
  // row with `theme` depends on.
  it.each<[string, object, object?]>([
    ['an unbound shortcut', { keybindings: { 'new-thread': '' } }],
    ['model profiles', { modelProfiles: [profile({ contextWindow: null, accountId: 'a' })] }],
    [
      'a role with runtime settings',
      {
        agentDefaults: {
          syncFromThreadChanges: true,
          worker: { ...selection, thinkingLevel: 'xhigh', inferenceMode: 'fast', contextWindow: 200_000 },
        },
      },
    ],
    [
      'a text expert without its media model',
      { design: { assignments: [expert({ selection, mediaModel: 'a/b', instructions: ' ' })] } },
      { design: { assignments: [expert({ selection })] } },
    ],
    [
      'a media expert without its selection',
      { design: { assignments: [expert({ produces: 'image', mediaModel: ' a/b ', selection })] } },
      { design: { assignments: [expert({ produces: 'image', mediaModel: 'a/b' })] } },
    ],
    ['no media provider', { mediaGeneration: {} }, { mediaGeneration: { providerId: '' } }],
    [
      'search engines',
      { browserCustomSearchEngines: [engine({ name: ' Mine ' })] },
      { browserCustomSearchEngines: [engine({})] },
    ],
    [
      'plain values, absent ones left out',
      { zoomLevel: 1.25, backgroundMode: 'off', theme: undefined },
      { zoomLevel: 1.25, backgroundMode: 'off' },
    ],
  ])('%s', (_name, patch, expected = patch) => expect(validateAppConfigPatch(patch)).toStrictEqual(expected));

  // An error object is compared by its whole message, where a plain string would match any part of
  // it. The `toString` row shows that names inherited from Object.prototype are no settings. The
  // row with 25 empty entries expects the complaint about the count, not one about the first
  // entry.
  it.each<[string, object]>([
    ['Unsupported setting: toString', { toString: 1 }],
    ['"Delete untouched files after" must be an integer between 1 and 365', { tdlCleanupRetentionDays: 0 }],
    ['Invalid keybinding id: New', { keybindings: { New: '' } }],
    ['Keybinding a must be a string of at most 120 characters', { keybindings: { a: 1 } }],
    ['Model profiles accept at most 24 rows', { modelProfiles: Array.from({ length: 25 }) }],
    ['Model profiles repeat the ID "deep-review"', { modelProfiles: [profile({}), profile({})] }],
    [
      'Model profile 1 ID must be a short lowercase handle like "deep-review"',
      { modelProfiles: [profile({ id: 'Deep' })] },
    ],
    [
      'Model profile 1 permission level must be one of auto_review, full_access',
      { modelProfiles: [profile({ permissionLevel: 'vantle_mode' })] },
    ],
    [
      'Unsupported Worker default field: apiKey',
      { agentDefaults: { syncFromThreadChanges: true, worker: { ...selection, apiKey: 'x' } } },
    ],
    [
      'Auxiliary agent for pi thinking level is invalid',
      { auxiliaryAgents: { pi: { ...selection, thinkingLevel: 'huge' } } },
    ],
    [
      'Design assignment 1 needs a generation model like "owner/name" for pictures',
      { design: { assignments: [expert({ produces: 'image' })] } },
    ],
    ['Generation provider must be one of replicate', { mediaGeneration: { providerId: 'other' } }],
    ['A built-in search engine id cannot be reused', { browserCustomSearchEngines: [engine({ id: 'google' })] }],
    [
      'Custom search engine URL must be an http or https address',
      { browserCustomSearchEngines: [engine({ searchUrlTemplate: 'file:///%s' })] },
    ],
  ])('refuses with "%s"', (sentence, patch) =>
    expect(() => validateAppConfigPatch(patch)).toThrow(new TypeError(sentence)),
  );
});

it('a kind of files that this build does not know opens no other to the clean-up', () => {
  const read = (stored: unknown) =>
    readStoredConfig({ tdlCleanupExcludedCategories: stored }).tdlCleanupExcludedCategories;
  // The unknown kind is dropped, while the known one beside it stays excluded.
  expect(read(['scratch', 'holograms'])).toEqual(['scratch']);
  // Text is not a list, although it has an `includes` of its own, so it has to read like an absent
  // value.
  expect(read('scratch')).toEqual(readStoredConfig({}).tdlCleanupExcludedCategories);
});
