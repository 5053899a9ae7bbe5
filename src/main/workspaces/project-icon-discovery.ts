import { opendir } from 'node:fs/promises';
import { join } from 'node:path';

const ICON_SKIP_DIRS = new Set([
  'node_modules',
  'vendor',
  'coverage',
  'bower_components',
  '__pycache__',
  '.next',
  '.svelte-kit',
  '.turbo',
  '.cache',
  '.git',
  '.hg',
  '.svn',
  '.idea',
  '.vscode',
  'target',
  '.venv',
  'venv',
  'Pods',
  'Carthage',
  '.gradle',
  '.dart_tool',
]);
const ICON_BUILD_DIRS = new Set(['build', 'dist', 'out', 'release', 'www']);
/** Where a project's own artwork usually lies. */
const ICON_KNOWN_DIR_SEGMENTS = new Set([
  'src',
  'public',
  'static',
  'assets',
  'images',
  'img',
  'icons',
  'brand',
  'resources',
  'favicon',
  'favicons',
  'logos',
  'graphics',
  'app',
  'web',
  'client',
  'frontend',
  'site',
  'ui',
]);
const ICON_WORKSPACE_CONTAINERS = new Set([
  'packages',
  'apps',
  'modules',
  'libs',
  'components',
  'services',
  'tools',
  'sites',
  'examples',
]);
const ICON_SCAN_DEPTH = 5;
const ICON_MAX_SCAN_DIRS = 256;

/** Names of icon files, the best first. */
const ICON_CANDIDATE_RANK = new Map(
  [
    'favicon.png',
    'favicon.svg',
    'icon.png',
    'icon.svg',
    'icon-1024.png',
    'icon-1024x1024.png',
    'apple-touch-icon.png',
    'apple-touch-icon-precomposed.png',
    'app-icon.png',
    'app-icon.svg',
    'appicon.png',
    'logo.png',
    'logo.svg',
    'logo-mark.png',
    'logo-mark.svg',
    'logo-icon.png',
    'logo-icon.svg',
    'android-chrome-512x512.png',
    'android-chrome-192x192.png',
    'icon-512.png',
    'icon-192.png',
    'icon-128.png',
    'icon-96.png',
    'icon-72.png',
    'icon-48.png',
    'icon-32.png',
    'icon-16.png',
    'favicon-196x196.png',
    'favicon-160x160.png',
    'favicon-96x96.png',
    'favicon-32x32.png',
    'favicon-16x16.png',
    'logo-512.png',
    'logo-192.png',
    'mstile-150x150.png',
    'safari-pinned-tab.svg',
    'ic_launcher.png',
    'ic_launcher.webp',
    'ic_launcher_round.png',
    'ic_launcher_foreground.png',
    'favicon.ico',
    'icon.ico',
  ].map((name, rank) => [name, rank]),
);

/** What stepping into a folder costs: a project's own artwork beats that of its packages, and built copies come last. */
const OWN_ARTWORK = 1;
const OTHER_FOLDER = 4;
const PACKAGE_FOLDER = 16;
const BUILD_OUTPUT = 256;

interface Folder {
  path: string;
  depth: number;
  cost: number;
}

/** Finds the picture that stands for a project inside its folder. */
export class ProjectIconDiscovery {
  /** The chosen file's absolute path. */
  async detectIcon(projectPath: string): Promise<string | null> {
    const waiting: Folder[] = [{ path: projectPath, depth: 0, cost: 0 }];
    let best: { path: string; cost: number; rank: number } | null = null;
    for (let opened = 0; opened < ICON_MAX_SCAN_DIRS; opened++) {
      // The cheapest folder first, so that the bound on opened folders costs the least likely ones.
      waiting.sort((left, right) => right.cost - left.cost);
      const folder = waiting.pop();
      if (!folder || (best && best.cost < folder.cost)) break;
      const listing = await readFolder(folder.path);
      for (const name of listing.files) {
        const rank = ICON_CANDIDATE_RANK.get(name.toLowerCase());
        if (rank !== undefined && (!best || rank < best.rank))
          best = { path: join(folder.path, name), cost: folder.cost, rank };
      }
      if (folder.depth === ICON_SCAN_DEPTH) continue;
      for (const name of listing.folders) {
        if (!ICON_SKIP_DIRS.has(name))
          waiting.push({ path: join(folder.path, name), depth: folder.depth + 1, cost: folder.cost + costOf(name) });
      }
    }
    return best?.path ?? null;
  }
}

function costOf(folderName: string): number {
  const name = folderName.toLowerCase();
  if (ICON_KNOWN_DIR_SEGMENTS.has(name)) return OWN_ARTWORK;
  if (ICON_BUILD_DIRS.has(name)) return BUILD_OUTPUT;
  return ICON_WORKSPACE_CONTAINERS.has(name) ? PACKAGE_FOLDER : OTHER_FOLDER;
}

/** Links are left out: they may lead out of the project. A folder that cannot be read counts as empty. */
async function readFolder(path: string): Promise<{ files: string[]; folders: string[] }> {
  const listing: { files: string[]; folders: string[] } = { files: [], folders: [] };
  try {
    for await (const entry of await opendir(path)) {
      if (entry.isFile()) listing.files.push(entry.name);
      else if (entry.isDirectory()) listing.folders.push(entry.name);
    }
  } catch {
    /* what was read until then stands */
  }
  listing.files.sort();
  return listing;
}
