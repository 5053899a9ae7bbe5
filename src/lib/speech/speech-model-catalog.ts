/*
 * Turns an unknown value into a typed speech model catalog or throws a TypeError at the first
 * broken rule. Parsing runs from the top down: families and artifacts are checked one by one, then
 * the links between them. Small checkers at the end of the module each take a value and a label;
 * callers extend the label on the way down, so a message points at a place such as
 * artifacts[0].files[2].path. Results are built anew from known fields, so unknown ones are
 * dropped and the input is never changed.
 */
import { isRecord, type UnknownRecord } from '../validation.ts';
import {
  SPEECH_CAPABILITIES,
  SPEECH_RUNTIMES,
  type SpeechModelArtifact,
  type SpeechModelBenchmark,
  type SpeechModelCatalog,
  type SpeechModelFamily,
  type SpeechModelFamilyId,
  type SpeechModelFile,
  type SpeechModelQualification,
} from '../types/speech.ts';

const CATALOG = 'Speech model catalog';
const FAMILY_IDS: readonly SpeechModelFamilyId[] = ['whisper', 'parakeet', 'qwen-cleanup', 'kokoro'];
/**
 * Three to 128 characters: one letter or digit, then 2 to 127 more that may include dots,
 * underscores and hyphens.
 */
const IDENTIFIER = /^[a-z0-9][a-z0-9._-]{2,127}$/;
const COMMIT = /^[0-9a-f]{40}$/;
const SHA256 = /^[0-9a-f]{64}$/;

/** The catalog, or a type error that names the first place in it that breaks a rule. */
export function parseSpeechModelCatalog(value: unknown): SpeechModelCatalog {
  const catalog = record(value, CATALOG);
  // Checked before the rest, so a catalog of another version is refused for its version and not
  // for some field that differs.
  if (catalog['version'] !== 1) throw new TypeError(`${CATALOG} version must be 1.`);
  const familyValues = filledList(catalog['families'], `${CATALOG} families`);
  const artifactValues = filledList(catalog['artifacts'], `${CATALOG} artifacts`);
  const families = familyValues.map((family, index) => parseFamily(family, `${CATALOG} families[${index}]`));
  const artifacts = artifactValues.map((artifact, index) => parseArtifact(artifact, `${CATALOG} artifacts[${index}]`));
  // Needs the parsed lists, because it compares IDs and capabilities that must already be valid.
  checkLinks(families, artifacts);
  const generatedAt = integer(catalog['generatedAt'], `${CATALOG} generatedAt`);
  return { version: 1, generatedAt, families, artifacts };
}

/**
 * Checks the links in both directions. Together with the unique IDs this leaves every artifact
 * listed by exactly one family, the one it names itself.
 */
function checkLinks(families: readonly SpeechModelFamily[], artifacts: readonly SpeechModelArtifact[]): void {
  const artifactsById = new Map(artifacts.map((artifact) => [artifact.id, artifact]));
  const familiesById = new Map(families.map((family) => [family.id, family]));
  // A map keeps one entry per key, so a smaller size reveals a duplicate. This comes before the
  // loops, whose lookups by ID would otherwise see only the last of two equal ones.
  if (familiesById.size !== families.length) throw new TypeError(`${CATALOG} family IDs must be unique.`);
  if (artifactsById.size !== artifacts.length) throw new TypeError(`${CATALOG} artifact IDs must be unique.`);
  for (const family of families) {
    for (const id of family.artifactIds) {
      const artifact = artifactsById.get(id);
      if (!artifact) throw new TypeError(`Speech model family ${family.id} references ${id}, which does not exist.`);
      // The capability is stored on both sides and must agree; a tts artifact can't be listed by a
      // family of another capability.
      if (artifact.familyId !== family.id || artifact.capability !== family.capability)
        throw new TypeError(`Speech model artifact ${id} does not match family ${family.id}.`);
    }
  }
  // The loop above visits only listed artifacts. This one catches an artifact that no family
  // lists, and one whose named family isn't in the catalog.
  for (const { id, familyId } of artifacts) {
    if (!familiesById.get(familyId)?.artifactIds.includes(id))
      throw new TypeError(`Speech model artifact ${id} is not linked from its family.`);
  }
}

/**
 * Checks a family by itself; whether its artifact IDs exist is left to checkLinks. At least one ID
 * is required, and none may repeat.
 */
function parseFamily(value: unknown, label: string): SpeechModelFamily {
  const family = record(value, label);
  return {
    id: member(family['id'], FAMILY_IDS, `${label}.id`),
    capability: member(family['capability'], SPEECH_CAPABILITIES, `${label}.capability`),
    label: text(family['label'], `${label}.label`),
    description: text(family['description'], `${label}.description`),
    artifactIds: stringList(family['artifactIds'], `${label}.artifactIds`).map((id, index) =>
      identifier(id, `${label}.artifactIds[${index}]`),
    ),
  };
}

/**
 * Fields that depend on one another are parsed first into constants and compared; the others are
 * checked while the result is put together.
 */
function parseArtifact(value: unknown, label: string): SpeechModelArtifact {
  const artifact = record(value, label);
  const repositoryRevision = artifact['repositoryRevision'];
  // A branch or tag name could move to other content later, so only a full commit hash in
  // lowercase is taken.
  if (typeof repositoryRevision !== 'string' || !COMMIT.test(repositoryRevision))
    throw new TypeError(`${label}.repositoryRevision must be a pinned 40-character commit SHA.`);
  const files = filledList(artifact['files'], `${label}.files`).map((file, index) =>
    parseArtifactFile(file, `${label}.files[${index}]`),
  );
  // Two files with one path would claim the same place within the artifact.
  if (new Set(files.map(({ path }) => path)).size !== files.length)
    throw new TypeError(`${label}.files contains duplicate paths.`);
  const byteSize = integer(artifact['byteSize'], `${label}.byteSize`);
  // Files of 100 and 250 bytes need a declared 350. A total that wasn't updated along with a file
  // is thus noticed here.
  if (byteSize !== files.reduce((sum, file) => sum + file.byteSize, 0))
    throw new TypeError(`${label}.byteSize must equal the sum of its file byte sizes.`);
  const sourcePageUrl = text(artifact['sourcePageUrl'], `${label}.sourcePageUrl`);
  if (!sourcePageUrl.startsWith('https://')) throw new TypeError(`${label}.sourcePageUrl must use HTTPS.`);
  const runtime = member(artifact['runtime'], SPEECH_RUNTIMES, `${label}.runtime`);
  const platforms = members(artifact['platforms'], ['darwin', 'win32', 'linux'], `${label}.platforms`);
  const architectures = members(artifact['architectures'], ['arm64', 'x64'], `${label}.architectures`);
  // The list is known to be non-empty and without duplicates, so the joined text equals darwin
  // only when that is its sole entry. The same holds for arm64 below.
  if (runtime === 'mlx' && platforms.join() !== 'darwin')
    throw new TypeError(`${label} uses MLX but declares a non-Darwin platform.`);
  if (runtime === 'mlx' && architectures.join() !== 'arm64')
    throw new TypeError(`${label} uses MLX but declares a non-arm64 architecture.`);
  return {
    id: identifier(artifact['id'], `${label}.id`),
    familyId: member(artifact['familyId'], FAMILY_IDS, `${label}.familyId`),
    capability: member(artifact['capability'], SPEECH_CAPABILITIES, `${label}.capability`),
    runtime,
    label: text(artifact['label'], `${label}.label`),
    description: text(artifact['description'], `${label}.description`),
    tier: member(artifact['tier'], ['lightweight', 'balanced', 'quality'], `${label}.tier`),
    version: text(artifact['version'], `${label}.version`),
    repositoryRevision,
    platforms,
    architectures,
    languages: stringList(artifact['languages'], `${label}.languages`),
    voices: stringList(artifact['voices'], `${label}.voices`, true),
    files,
    byteSize,
    license: text(artifact['license'], `${label}.license`),
    attribution: text(artifact['attribution'], `${label}.attribution`),
    sourcePageUrl,
    minimumMemoryBytes: integer(artifact['minimumMemoryBytes'], `${label}.minimumMemoryBytes`),
    qualification: parseQualification(artifact['qualification'], `${label}.qualification`),
  };
}

function parseArtifactFile(value: unknown, label: string): SpeechModelFile {
  const file = record(value, label);
  const { sourceUrl, sha256, path } = file;
  // Tested before the constructor runs, which would throw an error of its own without the label.
  if (typeof sourceUrl !== 'string' || !URL.canParse(sourceUrl))
    throw new TypeError(`${label}.sourceUrl must be an absolute HTTPS URL.`);
  if (new URL(sourceUrl).protocol !== 'https:') throw new TypeError(`${label}.sourceUrl must use HTTPS.`);
  if (typeof sha256 !== 'string' || !SHA256.test(sha256))
    throw new TypeError(`${label}.sha256 must be a lowercase SHA-256 digest.`);
  // Refuses a leading slash, backslashes and two dots in a row anywhere, so even a name like a..b
  // fails. Subfolders with forward slashes are allowed.
  if (typeof path !== 'string' || path === '' || path.startsWith('/') || /\.\.|\\/.test(path))
    throw new TypeError(`${label}.path must be a safe artifact-relative path.`);
  return { path, sourceUrl, byteSize: integer(file['byteSize'], `${label}.byteSize`), sha256 };
}

/**
 * Any status may carry incomplete evidence except qualified, which needs every gate below. A
 * candidate can therefore be listed with all its flags false.
 */
function parseQualification(value: unknown, label: string): SpeechModelQualification {
  const given = record(value, label);
  const qualification: SpeechModelQualification = {
    status: member(given['status'], ['candidate', 'qualified', 'retired'], `${label}.status`),
    ...optional('reviewedAt', given, label, integer),
    ...optional('reviewer', given, label, text),
    licenseReviewed: flag(given['licenseReviewed'], `${label}.licenseReviewed`),
    compatibilityReviewed: flag(given['compatibilityReviewed'], `${label}.compatibilityReviewed`),
    checksumReviewed: flag(given['checksumReviewed'], `${label}.checksumReviewed`),
    benchmark: parseBenchmark(given['benchmark'], `${label}.benchmark`),
  };
  // A passed benchmark already implies complete measurements, since parseBenchmark would have
  // thrown otherwise.
  const isAdmitted =
    qualification.reviewedAt !== undefined &&
    qualification.reviewer !== undefined &&
    qualification.licenseReviewed &&
    qualification.compatibilityReviewed &&
    qualification.checksumReviewed &&
    qualification.benchmark.status === 'passed';
  if (qualification.status === 'qualified' && !isAdmitted)
    throw new TypeError(`${label} is qualified but one or more admission gates are incomplete.`);
  return qualification;
}

/**
 * Measurements are optional while a benchmark is pending or failed, but any that is given must
 * still be valid.
 */
function parseBenchmark(value: unknown, label: string): SpeechModelBenchmark {
  const given = record(value, label);
  const benchmark: SpeechModelBenchmark = {
    status: member(given['status'], ['pending', 'passed', 'failed'], `${label}.status`),
    ...optional('measuredAt', given, label, integer),
    ...optional('hardware', given, label, text),
    ...optional('operatingSystem', given, label, text),
    ...optional('peakMemoryBytes', given, label, integer),
    ...optional('latencyMs', given, label, measure),
    ...optional('realTimeFactor', given, label, measure),
    ...optional('qualityScore', given, label, measure),
    ...optional('qualityMetric', given, label, text),
    ...optional('notes', given, label, text),
  };
  const { measuredAt, hardware, operatingSystem, peakMemoryBytes, latencyMs, qualityMetric, qualityScore } = benchmark;
  // realTimeFactor and notes are left out on purpose of this list: a benchmark may pass without
  // them.
  const required = [measuredAt, hardware, operatingSystem, peakMemoryBytes, latencyMs, qualityMetric, qualityScore];
  // Looks for undefined and not for falsy values, so a quality score of 0 counts as measured.
  if (benchmark.status === 'passed' && required.includes(undefined))
    throw new TypeError(`${label} is passed but its required measurements are incomplete.`);
  return benchmark;
}

/**
 * Entries are compared exactly as given, without trimming or folding case, so en and EN are two
 * entries.
 */
function stringList(value: unknown, label: string, mayBeEmpty = false): string[] {
  const entries = mayBeEmpty ? list(value, label) : filledList(value, label);
  const texts = entries.map((entry, index) => text(entry, `${label}[${index}]`));
  if (new Set(texts).size !== texts.length) throw new TypeError(`${label} must not contain duplicates.`);
  return texts;
}

function record(value: unknown, label: string): UnknownRecord {
  if (!isRecord(value)) throw new TypeError(`${label} must be an object.`);
  return value;
}

function list(value: unknown, label: string): unknown[] {
  if (!Array.isArray(value)) throw new TypeError(`${label} must be an array.`);
  return value;
}

function filledList(value: unknown, label: string): unknown[] {
  if (!Array.isArray(value) || value.length === 0) throw new TypeError(`${label} must be a non-empty array.`);
  return value;
}

/**
 * Text of blanks alone is refused, but the value is returned untrimmed.
 */
function text(value: unknown, label: string): string {
  if (typeof value !== 'string' || value.trim() === '') throw new TypeError(`${label} must be a non-empty string.`);
  return value;
}

function identifier(value: unknown, label: string): string {
  if (typeof value !== 'string' || !IDENTIFIER.test(value)) throw new TypeError(`${label} must be a valid identifier.`);
  return value;
}

function flag(value: unknown, label: string): boolean {
  if (typeof value !== 'boolean') throw new TypeError(`${label} must be true or false.`);
  return value;
}

/**
 * Zero is refused along with fractions, NaN and numbers beyond the safe range. This serves byte
 * sizes and timestamps alike, so an empty file can't be listed.
 */
function integer(value: unknown, label: string): number {
  if (typeof value !== 'number' || !Number.isSafeInteger(value) || value < 1)
    throw new TypeError(`${label} must be an integer of at least 1.`);
  return value;
}

/**
 * Written as a negated range because NaN fails both comparisons and is so refused. Unlike integer,
 * it accepts 0 and fractions.
 */
function measure(value: unknown, label: string): number {
  if (typeof value !== 'number' || !(value >= 0 && value < Infinity))
    throw new TypeError(`${label} must be a number of at least 0.`);
  return value;
}

/**
 * Returns the entry of the allowed list instead of the input, which gives the narrow type without
 * a cast. The const parameter keeps literals passed inline from widening to string.
 */
function member<const T extends string>(value: unknown, allowed: readonly T[], label: string): T {
  const found = allowed.find((each) => each === value);
  if (found === undefined) throw new TypeError(`${label} must be one of: ${allowed.join(', ')}.`);
  return found;
}

/**
 * stringList comes first and brings its rules along: at least one entry and no duplicates. The
 * order of the input is kept.
 */
function members<const T extends string>(value: unknown, allowed: readonly T[], label: string): T[] {
  return stringList(value, label).map((each, index) => member(each, allowed, `${label}[${index}]`));
}

/** An absent field stays absent. */
function optional<const Key extends string, Value>(
  key: Key,
  given: UnknownRecord,
  label: string,
  parse: (value: unknown, label: string) => Value,
): { [Name in Key]?: Value } {
  // Only undefined counts as absent. A null goes to the parser, and the ones used here refuse it.
  const value = given[key];
  if (value === undefined) return {};
  // TypeScript widens a computed key to an index signature, so the cast restores the one named
  // property that callers spread into their result.
  return { [key]: parse(value, `${label}.${key}`) } as { [Name in Key]?: Value };
}
