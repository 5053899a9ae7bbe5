import type { InvokeAnswer, InvokeArguments, InvokeChannel } from './contracts.ts';
import type { AppEvents, EventChannel, PageSends, SendChannel } from './events.ts';

/** Everything a page can do outside itself. It stands on the page's global scope as `api`. */
export interface PageApi {
  /** Asks the main process and answers what the channel's handler returned; a failure carries the sentence for the reader. */
  invoke<Name extends InvokeChannel>(
    channel: Name,
    ...args: InvokeArguments<Name>
  ): Promise<Awaited<InvokeAnswer<Name>>>;
  send<Name extends SendChannel>(channel: Name, ...args: PageSends[Name]): void;
  /** Calls back with each event's payload until the returned function is called. */
  on<Name extends EventChannel>(channel: Name, callback: (...payload: AppEvents[Name]) => void): () => void;
  readonly config: {
    get(): Promise<Awaited<InvokeAnswer<'config:get'>>>;
    update(...patch: InvokeArguments<'config:update'>): Promise<Awaited<InvokeAnswer<'config:update'>>>;
  };
  readonly windowInfo: WindowInfo;
  readFile(path: string): Promise<Uint8Array>;
  /** The path the app keeps the file under, or an empty text when it kept nothing. */
  registerFileSelection(file: PickedFile, scope?: AttachmentScope): Promise<string>;
  /** The file's path on disk, or an empty text. */
  getPathForFile(file: PickedFile): string;
  startFileDrag(projectId: string, paths: readonly string[], scopeBucketId?: string, threadId?: string): void;
  readonly spellcheck: {
    isMisspelled(word: string): boolean;
    suggestions(word: string): string[];
  };
}

export type BuildEnvironment = 'production' | 'dev' | 'probe';

export interface WindowInfo {
  /** As the operating system names itself: `darwin`, `win32`, `linux`. */
  platform: string;
  /** The user's own folder. */
  home: string;
  trafficLight: TrafficLight;
  buildEnvironment: BuildEnvironment;
}

/** Where the window draws its controls inside the page's area, and the room to keep free for them. */
export interface TrafficLight {
  present: boolean;
  side: 'left' | 'right' | null;
  offset: number;
}

/** What the app needs of a browser's `File`. */
export interface PickedFile {
  readonly name: string;
  readonly size: number;
  arrayBuffer(): Promise<ArrayBuffer>;
}

/** The storage that keeps an attachment's copy. */
export interface AttachmentScope {
  kind: 'project' | 'chat';
  projectId: string;
  threadId: string;
}

/** A dropped file that has no path on disk. */
export interface PathlessAttachment {
  filename: string;
  bytes: Uint8Array;
}
