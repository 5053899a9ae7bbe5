/*
 * Types the calls that read and change a thread's designs, their histories, thumbnails and
 * exports, the boards that group works and screens, and the media generation tokens. The four
 * aliases below supply the leading arguments that many of the calls share, and the contract adds
 * what is special to each name. Nothing but types is given to `channel`, so no argument list or
 * answer type exists at run time, and a change here is felt only where code is compiled against
 * it. Many changing calls answer with the new board, history or state, so the caller can replace
 * what it holds without a second read.
 */
import type { MediaGenerationState } from '../providers/media-models.ts';
import type { AuthoredWorkKind } from '../types/thread.ts';
import type {
  DesignExport,
  DesignExportFormat,
  DesignRanking,
  DesignScreenPicture,
  OpenedWork,
  PageHistory,
  ProjectWork,
  ScreenBoard,
  ScreenCanvasState,
  ScreenOrder,
  WorkBoardState,
  WorkDetailsInput,
  WorkDetailsResult,
  WorkGroupBoard,
  WorkGroupMove,
  WorkHistory,
  WorkThumbnail,
  WorkView,
} from '../types/design.ts';
import { channel } from './channel.ts';

/**
 * Puts project, thread and directory ahead of the call's own arguments by spreading the tuple
 * `Rest`, whose labels become parameter names. `OnFolder<[path: string], PageHistory>` is thus
 * `(projectId, threadId, directory, path) => PageHistory`, and an empty tuple leaves just the
 * three. The three are plain strings, so the compiler does not notice when two of them are
 * swapped.
 */
type OnFolder<Rest extends unknown[], Answer> = (
  projectId: string,
  threadId: string,
  directory: string,
  ...rest: Rest
) => Answer;
/**
 * A board is addressed by project and kind together, so a project has a separate one to ask for
 * under each `AuthoredWorkKind`. The answer is fixed to the whole board, also for calls that
 * change a single thing on it.
 */
type OnBoard<Rest extends unknown[]> = (projectId: string, kind: AuthoredWorkKind, ...rest: Rest) => WorkGroupBoard;
/**
 * The group's id stands in for the kind here, so the id alone has to be enough to tell which board
 * to change and to answer with.
 */
type OnGroup<Rest extends unknown[]> = (projectId: string, groupId: string, ...rest: Rest) => WorkGroupBoard;
/**
 * Screen groups belong to one directory of a thread, not to a project and kind, hence the longer
 * address. A group's id is therefore passed among the call's own arguments, as in `[groupId:
 * string, name: string]`.
 */
type OnScreens<Rest extends unknown[]> = OnFolder<Rest, ScreenBoard>;

/**
 * Optional arguments are filled by position: to give `design:open` a kind alone, pass `undefined`
 * for `entry` and `reveal` first. In `design:export` and `design:placeScreens` the nullable
 * argument comes before a required one, so null has to be written out. `design:setWorkView` is
 * addressed by project and kind, while `design:setScreenView` takes nothing but the view and so
 * cannot differ by project. `design:historyRestoreFile` answers with both the work's and the
 * page's history, whereas `design:historyRestore` gives only the former.
 */
export const invokeDesignContract = {
  'design:getState': channel<(projectId: string, threadId: string) => WorkBoardState>(),
  'design:projectWork': channel<(projectId: string, threadId?: string | null) => ProjectWork>(),
  /** With a `kind` the thread's own work stays what it is. */
  'design:open':
    channel<OnFolder<[entry?: string | null, reveal?: boolean, kind?: AuthoredWorkKind | null], OpenedWork>>(),
  'design:rankings': channel<(from: number, to: number) => DesignRanking[]>(),
  /** Without an `entry`, all screens. */
  'design:export': channel<OnFolder<[entry: string | null, format: DesignExportFormat], DesignExport>>(),
  'design:updateDetails':
    channel<(projectId: string, threadId: string, details: WorkDetailsInput) => WorkDetailsResult>(),
  'design:removeMissing': channel<OnFolder<[], void>>(),
  'design:thumbnail':
    channel<OnFolder<[entry?: string | null, width?: number, kind?: AuthoredWorkKind | null], WorkThumbnail>>(),
  /** The canvas comes first. `force` takes every picture anew. */
  'design:screens': channel<OnFolder<[width?: number, force?: boolean], DesignScreenPicture[]>>(),
  'design:screenCanvas': channel<OnFolder<[], ScreenCanvasState>>(),
  'design:history': channel<OnFolder<[], WorkHistory>>(),
  'design:pageHistory': channel<OnFolder<[path: string], PageHistory>>(),
  'design:historyRestore': channel<OnFolder<[revisionId: string], WorkHistory>>(),
  'design:historyRestoreFile':
    channel<OnFolder<[path: string, revisionId: string], { history: WorkHistory; page: PageHistory }>>(),
  'design:workGroups': channel<OnBoard<[]>>(),
  'design:createWorkGroup': channel<OnBoard<[name: string]>>(),
  'design:renameWorkGroup': channel<OnGroup<[name: string]>>(),
  'design:removeWorkGroup': channel<OnGroup<[]>>(),
  'design:setWorkGroupCollapsed': channel<OnGroup<[collapsed: boolean]>>(),
  'design:reorderWorkGroups': channel<OnBoard<[groupIds: string[]]>>(),
  'design:moveWork': channel<OnBoard<[moves: WorkGroupMove[]]>>(),
  'design:setWorkView': channel<OnBoard<[view: WorkView]>>(),
  'design:screenBoard': channel<OnScreens<[]>>(),
  'design:screenView': channel<() => WorkView>(),
  'design:setScreenView': channel<(view: WorkView) => WorkView>(),
  'design:setScreenOrder': channel<OnScreens<[order: ScreenOrder]>>(),
  'design:createScreenGroup': channel<OnScreens<[name: string]>>(),
  'design:renameScreenGroup': channel<OnScreens<[groupId: string, name: string]>>(),
  'design:removeScreenGroup': channel<OnScreens<[groupId: string]>>(),
  'design:setScreenGroupCollapsed': channel<OnScreens<[groupId: string, collapsed: boolean]>>(),
  'design:reorderScreenGroups': channel<OnScreens<[groupIds: string[]]>>(),
  'design:placeScreens': channel<OnScreens<[groupId: string | null, entries: string[]]>>(),
  'mediaGeneration:getState': channel<() => MediaGenerationState>(),
  'mediaGeneration:setToken': channel<(providerId: string, token: string) => MediaGenerationState>(),
  'mediaGeneration:clearToken': channel<(providerId: string) => MediaGenerationState>(),
};
