/*
 * Checks the parser against the catalog that ships with the program: unchanged it must pass, and
 * with one edit it must fail with a message that names the broken rule. The refused cases start
 * from a valid catalog, so the edit alone causes the error.
 */
import { expect, test } from 'vitest';
import shipped from './model-catalog.json' with { type: 'json' };
import { parseSpeechModelCatalog } from './speech-model-catalog.ts';

/**
 * The imported catalog is one object shared by all cases; editing it without a clone would spoil
 * those that follow.
 */
const change = (edit: (catalog: typeof shipped) => void): unknown => {
  const catalog = structuredClone(shipped);
  edit(catalog);
  return catalog;
};
const first = 'Speech model catalog artifacts[0]';

test('the shipped catalog holds', () => {
  // The parser rebuilds its result from named fields, so equality also proves that it loses none
  // of the shipped ones.
  expect(parseSpeechModelCatalog(shipped)).toEqual(shipped);
});

test.each<[string, (catalog: typeof shipped) => void, string]>([
  ['another version', (it) => (it.version = 2), 'Speech model catalog version must be 1.'],
  ['a wrong sum', (it) => (it.artifacts[0]!.byteSize += 1), `${first}.byteSize must equal the sum`],
  ['a climbing path', (it) => (it.artifacts[0]!.files[0]!.path = 'a/../b'), `${first}.files[0].path must be a safe`],
  ['plain HTTP', (it) => (it.artifacts[0]!.files[0]!.sourceUrl = 'http://a.example/x'), 'sourceUrl must use HTTPS.'],
  ['a digest in capitals', (it) => (it.artifacts[0]!.files[0]!.sha256 = 'A'.repeat(64)), 'lowercase SHA-256'],
  ['MLX beyond Macs', (it) => (it.artifacts[0]!.runtime = 'mlx'), 'uses MLX but declares a non-Darwin platform.'],
  [
    'an untested model',
    (it) => (it.artifacts[0]!.qualification.status = 'qualified'),
    'admission gates are incomplete',
  ],
  ['a stranger in a family', (it) => (it.artifacts[0]!.capability = 'tts'), 'does not match family whisper.'],
  ['a model without a family', (it) => it.families[3]!.artifactIds.pop(), 'is not linked from its family.'],
])('%s is refused by its place', (_name, edit, message) => {
  // A string given to toThrow need only be contained in the message. The last case relies on the
  // fourth family listing at least two models, or the rule against empty lists would fire first.
  expect(() => parseSpeechModelCatalog(change(edit))).toThrow(message);
});
