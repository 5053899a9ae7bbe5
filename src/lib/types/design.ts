import type { AuthoredWorkKind } from './thread.ts';

/** Where a project keeps its designs and videos: folders relative to it, each piece of work one level below. */
export type WorkRoots = Record<AuthoredWorkKind, string>;

/** A folder that holds a design or a video. */
export interface WorkFolderEntry {
  /** Relative to the project, or absolute in another checkout of it. It names the folder in every request. */
  directory: string;
  name: string;
  hasEntry: boolean;
  createdAt: number;
  updatedAt: number;
  creatorThreadId: string | null;
  /** Known, but no longer on disk. */
  missing?: boolean;
}

/** The folder that a thread works in. */
export interface ThreadWorkRecord {
  directory: string;
  entry: string | null;
  kind: AuthoredWorkKind;
  updatedAt: number;
}

/** What a thread's studio shows. */
export interface WorkBoardState {
  projectId: string;
  threadId: string;
  kind: AuthoredWorkKind;
  /** The thread designs or films, though it may have written nothing yet. */
  active: boolean;
  current: ThreadWorkRecord | null;
  /** Newest first. */
  items: WorkFolderEntry[];
  /** What to open first. */
  defaultDirectory: string;
  /** Where new work goes. */
  root: string;
}

export interface ProjectWork extends Record<AuthoredWorkKind, WorkFolderEntry[]> {
  projectId: string;
  /** Where new work goes. */
  roots: WorkRoots;
  /** Which folder each thread is at, by thread. */
  current: Record<string, string>;
}

export interface OpenedWork {
  directory: string;
  entry: string | null;
  url: string;
  tabId: string;
}

/** Without a `dataUrl` the picture could not be taken, yet. */
export interface WorkPicture {
  dataUrl: string | null;
  width: number;
  height: number;
}

export interface WorkThumbnail extends WorkPicture {
  directory: string;
  tabId: string | null;
}

export interface DesignScreen {
  /** The page's path in the design's folder. */
  entry: string;
  name: string;
  updatedAt: number;
}

export type DesignScreenPicture = DesignScreen & WorkPicture;

export interface WorkMove {
  from: string;
  to: string;
}

/** What a checkout that goes leaves to its project. */
export interface KeptWork extends WorkMove {
  /** The project has the same there already. */
  isCopy?: boolean;
}

/** One of `name`, `folder` and `saveFolder` is changed at a time. */
export interface WorkDetailsInput {
  directory: string;
  kind: AuthoredWorkKind;
  /** A new name for the folder. */
  name?: string;
  /** Another folder of the project that this one shall lie in. */
  folder?: string;
  /** Where the project saves all its work of this kind. What lies in the former one moves along. */
  saveFolder?: string;
}

export interface WorkDetailsResult {
  directory: string;
  moves: WorkMove[];
}

export interface DesignRanking {
  harness: string;
  provider: string;
  model: string;
  samples: number;
  /** 0 to 10. */
  score: number;
}

export const DESIGN_EXPORT_FORMATS = ['zip', 'pdf', 'html', 'markdown'] as const;
export type DesignExportFormat = (typeof DESIGN_EXPORT_FORMATS)[number];

export interface DesignExport {
  /** Relative to `root`. */
  directory: string;
  /** Relative to `directory`. */
  files: string[];
  root: string;
  /** How many of the design's last pages did not fit. */
  leftOut: number;
}

export const HISTORY_CAUSES = ['user', 'agent'] as const;
export type HistoryCause = (typeof HISTORY_CAUSES)[number];

/** A state that a folder was in. */
export interface WorkRevision {
  id: string;
  sequence: number;
  cause: HistoryCause;
  /** An agent named it, on finishing a step of the page `checkpointEntry`. */
  label?: string;
  checkpointEntry?: string;
  changedFiles: number;
  changedPaths: string[];
  fileCount: number;
  totalBytes: number;
  createdAt: number;
}

export interface WorkHistoryFile {
  path: string;
  name: string;
  changeCount: number;
  present: boolean;
}

export interface WorkHistory {
  directory: string;
  /** Git keeps this folder's history, and everything else is empty. */
  gitBacked: boolean;
  /** Oldest first. */
  revisions: WorkRevision[];
  /** The revision that the folder is at. */
  cursorId: string | null;
  cursorIndex: number;
  /** Its pages are at different revisions. */
  modified: boolean;
  files: WorkHistoryFile[];
  canUndo: boolean;
  canRedo: boolean;
  /** After the folder went back: what it had there, but was too large to be kept and is gone. */
  missingFiles?: string[];
}

export interface PageRevision {
  revisionId: string;
  sequence: number;
  label?: string;
  createdAt: number;
  present: boolean;
}

export interface PageHistory {
  directory: string;
  path: string;
  gitBacked: boolean;
  /** Oldest first. */
  revisions: PageRevision[];
  cursorIndex: number;
  modified: boolean;
  canUndo: boolean;
  canRedo: boolean;
}

export const WORK_VIEWS = ['cards', 'list'] as const;
export type WorkView = (typeof WORK_VIEWS)[number];

export interface WorkGroup {
  id: string;
  kind: AuthoredWorkKind;
  name: string;
  position: number;
  collapsed: boolean;
  createdAt: number;
  updatedAt: number;
}

export interface WorkGroupMember {
  directory: string;
  groupId: string;
  position: number;
}

/** How the user arranged a project's designs or videos. What is no member of a group is ungrouped. */
export interface WorkGroupBoard {
  projectId: string;
  kind: AuthoredWorkKind;
  groups: WorkGroup[];
  members: WorkGroupMember[];
  view: WorkView;
  updatedAt: number;
}

export interface WorkGroupMove {
  directory: string;
  /** Null takes it out of its group. */
  groupId: string | null;
  /** At the end when absent. */
  position?: number;
}

export const SCREEN_ORDERS = ['latest', 'name', 'name-desc', 'oldest', 'custom'] as const;
export type ScreenOrder = (typeof SCREEN_ORDERS)[number];

export interface ScreenGroup {
  id: string;
  name: string;
  position: number;
  collapsed: boolean;
}

export interface ScreenPlacement {
  entry: string;
  groupId: string | null;
  position: number;
}

/** How the user arranged the screens of one design. */
export interface ScreenBoard {
  projectId: string;
  directory: string;
  groups: ScreenGroup[];
  placements: ScreenPlacement[];
  order: ScreenOrder;
  view: WorkView;
  updatedAt: number;
}

/** How a frame of the canvas brings its screen into a state. */
export interface ScreenFrameState {
  click: string | null;
  focus: string | null;
  scroll: number | null;
  hash: string | null;
  search: string | null;
  wait: number | null;
}

export interface ScreenCanvasFrame {
  entry: string;
  title: string | null;
  caption: string | null;
  width: number | null;
  height: number | null;
  state: ScreenFrameState | null;
}

/** A screen that is yet to be made. */
export interface ScreenCanvasSketch {
  title: string;
  note: string | null;
  width: number | null;
}

export interface ScreenCanvasPlan {
  columns: number | null;
  frames: ScreenCanvasFrame[];
  sketches: ScreenCanvasSketch[];
  /** Pages that `canvas.json` names and the folder lacks. */
  orphanFrames: string[];
}

export interface ScreenCanvasState extends ScreenCanvasPlan {
  directory: string;
  /** Why `canvas.json` could not be read. */
  metadataError: string | null;
}
