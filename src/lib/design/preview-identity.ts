export interface PreviewFolder {
  readonly projectId: string;
  readonly threadId: string;
  /** As records and tab marks spell it. */
  readonly directory: string;
}

export interface PreviewTarget extends PreviewFolder {
  /** Null for whatever page the folder shows first. */
  readonly entry: string | null;
}

/** One preview server belongs to one folder, and each of its screens has a tab. */
export const previewFolderId = ({ projectId, threadId, directory }: PreviewFolder): string =>
  [projectId, threadId, directory].join('\0');

export const previewTargetId = (target: PreviewTarget): string => `${previewFolderId(target)}\0${target.entry ?? ''}`;
