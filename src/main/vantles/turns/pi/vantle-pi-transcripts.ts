/*
 * Gives the Pi driver its transcript files where they lie on a Vantle, turning each access into
 * requests to the service. The route is asked for by project path at each access and is not kept
 * here. Without one, reading and listing give null and removing does nothing, while resolving,
 * writing and appending throw. A file that is missing there is no error for reading or removing,
 * but other failures pass through.
 */
import type { PiNativeTranscriptSource } from '../../../drivers/pi/transcripts/transcript-source.ts';
import { isMissingThere, readFileThere } from '../../client/files-there.ts';
import type { VantleService } from '../../client/vantle-service.ts';

/** Where the transcripts of a checkout lie. */
export interface VantlePiTranscriptRoute {
  vantleId: string;
  /** Pi's folder for that checkout there. */
  folder: string;
}

type Service = Pick<VantleService, 'workspace' | 'putFile'>;
type RouteOf = (projectPath: string) => VantlePiTranscriptRoute | undefined;

/**
 * Pi's own transcripts of sessions on Vantles. Those of one out of reach can't be read: a session that was taken for new would
 * begin without its conversation.
 */
export function vantlePiTranscriptSource(service: Service, routeOf: RouteOf): PiNativeTranscriptSource {
  const routeTo = (projectPath: string): VantlePiTranscriptRoute => {
    const route = routeOf(projectPath);
    if (!route) throw new Error('No Vantle is known for this Pi session.');
    return route;
  };
  const read = async <T>(
    projectPath: string,
    ask: (route: VantlePiTranscriptRoute) => Promise<T>,
  ): Promise<T | null> => {
    const route = routeOf(projectPath);
    if (!route) return null;
    return ask(route).catch((error: unknown) => {
      if (!isMissingThere(error)) throw error;
      return null;
    });
  };
  // Gives bytes, so that append can join them without a detour through text.
  const readAll = ({ vantleId, folder }: VantlePiTranscriptRoute, fileName: string) =>
    readFileThere(service, vantleId, folder, fileName);
  return {
    resolve: (projectPath, fileName) => `${routeTo(projectPath).folder}/${fileName}`,
    // A folder without files gives an empty list, a missing one null.
    list: (projectPath) => read(projectPath, (route) => listNames(service, route)),
    read: (projectPath, fileName) =>
      read(projectPath, async (route) => (await readAll(route, fileName)).toString('utf8')),
    async write(projectPath, fileName, content) {
      const { vantleId, folder } = routeTo(projectPath);
      // The folder may not be there before a checkout's first transcript.
      await service.workspace(vantleId, { operation: 'ensure', root: folder });
      await service.putFile(vantleId, folder, fileName, Buffer.from(content));
    },
    async append(projectPath, fileName, content) {
      // The file must exist already: if it cannot be read, append throws and nothing is written.
      const route = routeTo(projectPath);
      // In one step, or a lost connection would leave half a record.
      const whole = Buffer.concat([await readAll(route, fileName), Buffer.from(content)]);
      await service.putFile(route.vantleId, route.folder, fileName, whole);
    },
    async remove(projectPath, fileName) {
      const route = routeOf(projectPath);
      if (!route) return;
      await service
        .workspace(route.vantleId, { operation: 'remove', root: route.folder, path: fileName })
        .catch((error: unknown) => {
          if (!isMissingThere(error)) throw error;
        });
    },
  };
}

async function listNames(service: Service, { vantleId, folder }: VantlePiTranscriptRoute): Promise<string[]> {
  const names: string[] = [];
  // Ends when a page names no `after`. A first page of a and b with `after` b, then a last page of
  // c, give three names in two requests.
  for (let after: string | undefined; ;) {
    const page = await service.workspace(vantleId, {
      operation: 'list',
      root: folder,
      path: '.',
      ...(after !== undefined && { after }),
    });
    // Folders and whatever else is not a file are left out.
    names.push(...page.files.flatMap(({ kind, path }) => (kind === 'file' ? [path] : [])));
    if (page.after === undefined) return names;
    after = page.after;
  }
}
