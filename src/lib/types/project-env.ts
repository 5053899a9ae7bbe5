/** One env file of a project, by its place. */
export interface EnvFilePlace {
  /** A folder relative to the project, with "/" and none at the ends; empty for the project's own. */
  group: string;
  fileName: string;
}

/** A name that an env file or a thread declares. The value lies in the vault. */
export interface ProjectEnvEntry {
  name: string;
  secretRef: string;
  updatedAt: number;
}

export interface ProjectEnvFile extends EnvFilePlace {
  updatedAt: number;
  /** The name that was set last stands last. */
  entries: ProjectEnvEntry[];
  /** Relative to the project, as is `writtenTo`. */
  importedFrom?: string;
  writtenTo?: string;
}

export interface DescribedEnvEntry extends ProjectEnvEntry {
  /** The vault no longer has the value. */
  missing?: true;
}

export interface DescribedEnvFile extends ProjectEnvFile {
  /** By name. */
  entries: DescribedEnvEntry[];
}

/** A line that was left as it is. */
export interface SkippedEnvLine {
  line: number;
  reason: string;
}

/** When each value was set last, by name: the version of a file that a text began with. */
export type EnvVersion = Readonly<Record<string, number>>;

export interface EnvTextAnswer {
  /** What was changed elsewhere, too, since the text began. Nothing is saved then. */
  outrun: EnvVersion;
  files: DescribedEnvFile[];
  stored: string[];
  kept: string[];
  removed: string[];
  skipped: SkippedEnvLine[];
}

export interface EnvWriteAnswer {
  path: string;
  changed: boolean;
  /** Where the former text lies, relative to the project. */
  backupPath?: string;
}

export interface EnvValues extends EnvFilePlace {
  /** Null for a value that cannot be read. */
  entries: { name: string; value: string | null; updatedAt: number }[];
}

export interface EnvImportPreview {
  path: string;
  names: string[];
  created: string[];
  replaced: string[];
  /** Names that other files of its folder have, too, each with the file whose value programs get afterwards. */
  contested: { name: string; from: string }[];
  /** Whether the repository has the file: others get what it becomes. */
  isInGit: boolean;
  /** Whether other users of the machine work with the file, which they can't read afterwards. */
  isShared: boolean;
  /** The file's text afterwards. */
  rewritten: string;
  skipped: SkippedEnvLine[];
}

export interface EnvImportAnswer {
  preview: EnvImportPreview;
  files: DescribedEnvFile[];
  backupPath?: string;
}

export interface EnvLaunchContext {
  projectId: string;
  threadId?: string;
  /** Absolute; the project's folder when absent. */
  cwd?: string;
  /** Relative to the project. It says where the process works when `cwd` lies in another checkout. */
  directory?: string;
  /** What the process runs, when it is a script of the project's. */
  script?: string;
}

export interface EnvLaunchEntry extends EnvFilePlace {
  name: string;
  scope: 'project' | 'thread';
}

/** What a process is given, without any value. */
export interface EnvLaunchPreview {
  entries: EnvLaunchEntry[];
  skipped: { name: string; reason: string }[];
}
