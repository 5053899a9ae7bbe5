/*
 * Turns a marketplace's address and its parsed manifest into plugin candidates, each with a
 * repository, a ref and a folder on GitHub. It makes no requests and treats the manifest as
 * unknown data, so fields are checked as they are read. An element that cannot be used is dropped
 * or listed with a reason, so one bad element does not cost the others; a bad marketplace address
 * throws.
 */
import { cutText } from '../../../lib/text-bounds.ts';
import type {
  PluginCandidate,
  PluginComponent,
  PluginMarketplace,
  PluginSource,
} from '../../../lib/types/tools/plugin.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { GITHUB_WEB } from '../web-reader.ts';

/**
 * Exactly one slash, and neither part may consist of dots alone: `a/b.js` passes, `../b`, `a/..`
 * and `a/b/c` do not. Names that pass are put into request addresses unencoded, where dots alone
 * would change the path.
 */
const REPOSITORY = /^(?!\.+\/)[\w.-]+\/(?!\.+$)[\w.-]+$/;
const NOT_ON_GITHUB = 'This package source is not a GitHub repository.';

/** A marketplace's manifest as it was read. */
export interface PluginCatalog {
  repository: string;
  ref: string;
  manifestPath: string;
  payload: UnknownRecord;
}

/** With what the marketplace itself declares of the package's contents. */
export interface CatalogPlugin {
  candidate: PluginCandidate;
  declared: UnknownRecord;
}

/** `owner/repo`, `owner/repo@ref`, or the repository's address. */
export function marketplaceAddress(text: string): PluginSource {
  // `a/b@v1` gives `a/b` and `v1`; without the second part the ref is `HEAD`. A full address may
  // match here as well, but then fails `REPOSITORY` and goes on below.
  const [, short = '', ref = 'HEAD'] = /^([^@]+)(?:@([\w./-]+))?$/.exec(text.trim()) ?? [];
  if (REPOSITORY.test(short)) return { repository: short, ref, path: '' };
  // An origin includes the scheme, so plain HTTP is refused along with other hosts.
  if (URL.parse(text)?.origin !== GITHUB_WEB)
    throw new Error('Plugin marketplaces must be GitHub repositories or HTTPS GitHub URLs');
  const repository = githubRepository(text.trim());
  if (!repository) throw new Error('Marketplace URL must include an owner and repository');
  return { repository, ref: 'HEAD', path: '' };
}

export function marketplaceName({ payload, repository }: PluginCatalog): string {
  // Joined with `||` because `displayText` gives an empty string, not undefined, for a missing or
  // unusable name.
  return displayText(payload['name']) || displayText(recordOf(payload, 'interface')?.['displayName']) || repository;
}

export function catalogPlugins({ id, platform }: PluginMarketplace, catalog: PluginCatalog): CatalogPlugin[] {
  return (listOf(catalog.payload, 'plugins') ?? []).filter(isRecord).flatMap((element) => {
    const name = displayText(element['name']);
    // The plugin's name is the default path, so an element without a source is looked for in a
    // folder of that name. An empty name drops the element.
    const origin = name && packageSource(element['source'], { ...catalog, path: name });
    // The path later becomes part of a file address, so one that climbs is dropped whichever
    // separator it uses, such as `x/../../y`.
    if (!origin || origin.source.path.split(/[/\\]/).includes('..')) return [];
    const manifest = recordOf(element, 'manifest') ?? element;
    const face = recordOf(manifest, 'interface') ?? recordOf(element, 'interface') ?? {};
    // The plugin's own manifest wins over the marketplace's element where both declare a field.
    const declared = { ...element, ...manifest };
    const { author } = manifest;
    // The id consists of platform, marketplace and name, without version or ref. Installed records
    // and bookmarks refer to it and so outlast a new version.
    const candidate: PluginCandidate = {
      id: `${platform}:${id}:${name}`,
      name,
      displayName: displayText(face['displayName']) || displayText(element['displayName']) || name,
      description:
        displayText(face['shortDescription'], 300) || displayText(element['description'], 300) || 'Agent plugin',
      version: textOf(manifest, 'version') ?? textOf(element, 'version') ?? null,
      publisher: displayText(isRecord(author) ? author['name'] : author) || null,
      iconUrl: textOf(face, 'icon') ?? textOf(manifest, 'icon') ?? null,
      homepage: textOf(manifest, 'homepage') ?? null,
      components: components(element, declared),
      ...origin,
    };
    return { candidate, declared };
  });
}

function components(element: UnknownRecord, declared: UnknownRecord): PluginComponent[] {
  const parts: [PluginComponent, unknown][] = [
    ['skills', declared['skills']],
    ['mcp', declared['mcpServers']],
    ['hooks', declared['hooks']],
    ['agents', element['agents']],
    ['commands', element['commands']],
    ['apps', element['apps']],
    ['lspServers', element['lspServers']],
  ];
  // Any truthy value counts as a component, even an empty list; what it contains is not looked at
  // here.
  return parts.filter(([, value]) => value).map(([component]) => component);
}

type Origin = Pick<PluginCandidate, 'source' | 'unsupportedReason'>;

/** Undefined for an element that is not to be listed. */
function packageSource(value: unknown, defaults: PluginSource): Origin | undefined {
  // Fields left undefined fall back to the marketplace's own place. Paths lose a leading `./` and
  // outer slashes, so `./x/` becomes `x` and `./` the root.
  const at = ({
    repository = defaults.repository,
    ref = defaults.ref,
    path = defaults.path,
  }: Partial<PluginSource>) => ({
    source: { repository, ref, path: path.replace(/^\.(\/|$)/, '').replace(/^\/+|\/+$/g, '') },
  });
  const unsupported = (unsupportedReason: string) => ({ ...at({}), unsupportedReason });
  // The marketplace's branch says nothing of another repository's.
  const elsewhere = (repository: string, ref: string | undefined, path: string | undefined) =>
    at({ repository, ref: ref ?? (repository === defaults.repository ? undefined : 'HEAD'), path });

  if (typeof value === 'string') {
    // `github:b/r/sub#v1` splits into `b/r`, `sub` and `v1`; folder and ref may be missing.
    const [, named = '', path, ref] = /^github:([^/#]+\/[^/#]+)(?:\/([^#]*))?(?:#(.+))?$/.exec(value) ?? [];
    if (REPOSITORY.test(named)) return elsewhere(named, ref, path);
    // Relative to the marketplace's repository, so its ref is kept.
    if (value.startsWith('./')) return at({ path: value });
    const repository = githubRepository(value);
    return repository ? elsewhere(repository, undefined, '') : unsupported(NOT_ON_GITHUB);
  }
  if (!isRecord(value)) return at({});
  const [kind, path] = [textOf(value, 'source') ?? '', textOf(value, 'path')];
  if (['github', 'git-subdir', 'url'].includes(kind)) {
    const repository = githubRepository(textOf(value, 'repo', 'url') ?? '');
    // A `git-subdir` without a path falls back to the plugin's name as its folder; the other two
    // kinds mean the repository's root.
    const folder = path ?? (kind === 'git-subdir' ? undefined : '');
    // `sha` is asked for first, so a pinned commit wins over a branch or tag. A repository that is
    // not on GitHub is not listed here, while the string form above is listed with a reason.
    return repository ? elsewhere(repository, textOf(value, 'sha', 'ref'), folder) : undefined;
  }
  if (kind === 'local' && path !== undefined) return at({ path });
  return unsupported(kind === 'npm' ? 'npm plugin packages are listed but cannot be installed yet.' : NOT_ON_GITHUB);
}

function githubRepository(text: string): string | undefined {
  const url = URL.parse(text);
  // Takes the first two parts of an address, so anything after the repository is ignored. Other
  // text passes through unchanged and must itself be `owner/repo`, which an address on another
  // host is not.
  const path = url?.origin === GITHUB_WEB ? url.pathname.split('/').filter(Boolean).slice(0, 2).join('/') : text;
  const repository = path.replace(/\.git$/, '');
  return REPOSITORY.test(repository) ? repository : undefined;
}

function displayText(value: unknown, maxLength = 120): string {
  // Line breaks and control characters become single spaces, so a name from a manifest stays on
  // one line.
  return typeof value === 'string' ? cutText(value.replace(/[\s\p{Cc}]+/gu, ' ').trim(), maxLength) : '';
}
