export interface ProjectFileEntry {
  name: string;
  /** Relative to the project, with forward slashes. */
  path: string;
  kind: 'file' | 'directory';
  /** Git leaves it out. */
  ignored?: true;
  /** So many more lie in its folder and are not listed. */
  further?: number;
  /** Of a folder that was copied: the links in it, by their paths there. They were not. */
  withoutLinks?: string[];
  /** Of a folder that moved to another disk: what was written into the old one meanwhile, where it still is. */
  stayed?: string[];
}

export interface ProjectTextFile {
  path: string;
  content: string;
  size: number;
  modifiedAt: number;
  /** Names the exact bytes; a save must pass it back. */
  revision: string;
}

export interface ProjectFileInfo {
  name: string;
  path: string;
  absolutePath: string;
  kind: 'file' | 'directory';
  /** Files only. */
  size?: number;
  createdAt: number;
  modifiedAt: number;
  mode: number;
}

/** A file or folder that a prompt names. */
export interface ProjectReference {
  id: string;
  name: string;
  path: string;
  kind: 'file' | 'directory';
}

export interface DirectorySize {
  bytes: number;
  files: number;
  directories: number;
  /** A limit ended the count. */
  truncated: boolean;
}

export type FileTransferMode = 'copy' | 'move';

/** What became of one path dropped on a tree. */
export interface DroppedEntry {
  entry: ProjectFileEntry;
  /** The former path of an entry that already lay in the tree. */
  movedFrom?: string;
}

/** Names came, went or moved in the folders of a tree. */
export interface ProjectFilesChange {
  projectId: string;
  scopeBucketId?: string;
  threadId?: string;
  /** Relative to the tree, the empty text for its root; null when there are too many to name. */
  directories: string[] | null;
}
