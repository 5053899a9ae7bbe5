/*
 * Finds the imports between areas with a regular expression and fails the process if one leads to
 * a higher floor or closes a circle within a floor. Imports to lower floors pass. Those within a
 * floor are gathered one by one, and `wayBetween` searches what has been gathered for a way back.
 * All faults are printed before the process ends.
 */
import { globSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';

/**
 * The floors of `src/main`, from the ground, each with its areas (the folders directly below `src/main`). An area
 * imports from lower floors, and from its own as long as that closes no circle. Types count; tests do not.
 */
const FLOORS: Record<string, string[]> = {
  helpers: ['base'],
  stores: ['storage', 'secrets'],
  database: ['database'],
  git: ['git'],
  checkpoints: ['checkpoints'],
  'boundary and system': ['ipc', 'system'],
  'threads and projects': ['projects', 'threads', 'workspaces', 'instances', 'editor'],
  drivers: ['drivers'],
  'agents and their tools': ['pricing', 'agents', 'accounts', 'providers', 'capabilities', 'utilities'],
  conversations: ['chat'],
  core: ['core'],
  features: [
    'agent-tools',
    'app-control',
    'assistants',
    'browser',
    'cloud',
    'computer-use',
    'design',
    'devices',
    'diagnostics',
    'extensions',
    'follow-ups',
    'github',
    'language',
    'local-ai',
    'market',
    'memory',
    'notifications',
    'opencode-setup',
    'planning',
    'project-env',
    'provider-settings',
    'search',
    'source-control',
    'speech',
    'storage-manager',
    'tdl-cleanup',
    'terminals',
    'updates',
    'usage-pings',
    'vantles',
    'video',
  ],
  'handlers and background jobs': ['handlers', 'background'],
  bootstrap: ['bootstrap'],
};

const ROOT = 'src/main';
/**
 * Takes relative paths in single quotes, from static and dynamic imports alike. Packages and
 * `node:` modules don't begin with a dot.
 */
const IMPORT = /\b(?:from|import)\s*\(?\s*'(\.[^']*)'/g;

interface Import {
  file: string;
  target: string;
  from: string;
  to: string;
}

/**
 * The height is the position in the table, `helpers` being 0, so reordering the table changes the
 * rules.
 */
const floors = new Map(
  Object.entries(FLOORS).flatMap(([name, areas], height) => areas.map((area) => [area, { name, height }] as const)),
);

/** Undefined for a file outside the areas. */
function areaOf(file: string): string | undefined {
  // `src/main/git/log.ts` gives `git`. A file directly in `src/main` has nothing below it, and one
  // in `src/lib` begins with `..`, so both give undefined.
  const [area, ...below] = posix.relative(ROOT, file).split('/');
  return area === '..' || below.length === 0 ? undefined : area;
}

function importsOfOtherAreas(file: string): Import[] {
  const from = areaOf(file);
  return [...readFileSync(file, 'utf8').matchAll(IMPORT)].flatMap(([, path = '']) => {
    const target = posix.join(posix.dirname(file), path);
    const to = areaOf(target);
    return from && to && to !== from ? [{ file, target, from, to }] : [];
  });
}

/** The imports that lead from one area to another, one for each step. */
function wayBetween(from: string, to: string, imports: Import[], seen = new Set([from])): Import[] | undefined {
  if (from === to) return [];
  for (const step of imports) {
    if (step.from !== from || seen.has(step.to)) continue;
    // `seen` is shared by all branches. An area that led nowhere is not tried again, and the
    // search ends. An empty result means arrived, undefined means no way.
    const rest = wayBetween(step.to, to, imports, seen.add(step.to));
    if (rest) return [step, ...rest];
  }
  return undefined;
}

const files = globSync(`${ROOT}/*/**/*.ts`, { exclude: ['**/*.test.ts'] })
  .map((file) => file.replaceAll('\\', '/'))
  .toSorted();
const faults = [...new Set(files.map(areaOf))]
  .filter((area) => area !== undefined && !floors.has(area))
  .map((area) => `${ROOT}/${area} lies on no floor: add it to the table in scripts/floors.ts.`);

const sideways: Import[] = [];
for (const step of files.flatMap(importsOfOtherAreas)) {
  const [own, other] = [floors.get(step.from), floors.get(step.to)];
  // An area without a floor has been reported above already.
  if (!own || !other || other.height < own.height) continue;
  if (other.height > own.height) {
    faults.push(
      `${step.file} on the floor "${own.name}" imports ${step.target} from the higher floor "${other.name}": declare what it needs as an interface and hand that in.`,
    );
    continue;
  }
  // The import that would close a circle is reported and not added. `sideways` itself therefore
  // never holds a circle, and each later import is compared with a sound list.
  const back = wayBetween(step.to, step.from, sideways);
  if (!back) sideways.push(step);
  else {
    const circle = [step, ...back].map(({ file, target }) => `${file} imports ${target}`).join(', and ');
    faults.push(`Areas of the floor "${own.name}" import each other in a circle: ${circle}.`);
  }
}

for (const fault of faults) console.error(fault);
process.exitCode = faults.length > 0 ? 1 : 0;
