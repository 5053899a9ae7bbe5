/*
 * Looks for llama.cpp servers in the places where one may be installed and lists each real file
 * once. Candidates are tried in a fixed order, and those that are no executable file drop out. The
 * rest are grouped by their resolved path, so links to one program merge, and are then sorted by
 * preference.
 */
import { realpath } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import type { LlamaRuntimeInstallation } from '../../../lib/types/local-ai.ts';
import { isExecutableFile } from '../../base/executable-path.ts';

type Source = LlamaRuntimeInstallation['source'];

/** The best first: what names an installation that is found in several ways. */
const SOURCES: readonly Source[] = ['environment', 'managed', 'canonical', 'homebrew', 'path'];

interface InstallationSearch {
  serverName: string;
  managed: { path: string; tag: string } | null;
  /** With the search path for launched programs. */
  environment: Readonly<Record<string, string | undefined>>;
  home: string;
  platform: NodeJS.Platform;
}

/** Every llama.cpp server of the machine, each once; the first is the one to use. */
export async function discoverInstallations(search: InstallationSearch): Promise<LlamaRuntimeInstallation[]> {
  const found = new Map<string, LlamaRuntimeInstallation>();
  const seen = new Set<string>();
  for (const [source, path] of candidatesOf(search)) {
    if (seen.has(path)) continue;
    // A folder that is listed above and also stands in PATH is checked only once.
    seen.add(path);
    if (!(await isExecutableFile(path, search.platform))) continue;
    const real = await realpath(path).catch(() => path);
    const known = found.get(real);
    // Only the source improves; path and version stay those of the first find. A managed server
    // that the environment also names is thus listed as "environment" but keeps its version.
    if (known && SOURCES.indexOf(source) < SOURCES.indexOf(known.source)) known.source = source;
    if (!known)
      found.set(real, {
        path,
        source,
        realPath: real,
        ...(source === 'managed' && search.managed && { version: search.managed.tag }),
      });
  }
  // Only the managed server has a version here, so it ranks 0 and leads. Others go by length:
  // /usr/local/bin/llama-server (27) comes before /opt/homebrew/bin/llama-server (30). Equal
  // lengths keep the order of the candidates.
  const rank = ({ version, path }: LlamaRuntimeInstallation): number => (version === undefined ? path.length : 0);
  return [...found.values()].toSorted((one, other) => rank(one) - rank(other));
}

function candidatesOf({ serverName, managed, environment, home, platform }: InstallationSearch): [Source, string][] {
  const named = environment['RERORUV_LLAMA_SERVER_PATH'] ?? environment['LLAMA_SERVER_PATH'];
  const folders: [Source, string][] = [
    ['canonical', join(home, '.local/bin')],
    ['canonical', join(home, '.cargo/bin')],
    ...(platform === 'darwin' ? (['/opt/homebrew/bin', '/usr/local/bin'] as const) : []).map(
      (folder): [Source, string] => ['homebrew', folder],
    ),
    ...(environment['PATH'] ?? '')
      .split(delimiter)
      .filter(Boolean)
      .map((folder): [Source, string] => ['path', folder]),
  ];
  return [
    ...(managed ? [['managed', managed.path] satisfies [Source, string]] : []),
    ...(named ? [['environment', named] satisfies [Source, string]] : []),
    ...folders.map(([source, folder]): [Source, string] => [source, join(folder, serverName)]),
  ];
}
