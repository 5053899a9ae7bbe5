/** A remark on a place of a planning document. */
export interface DocumentAnnotationInput<Section extends string = string> {
  section: Section;
  body: string;
  author: string;
  /** The text it is about, and where that stands in the exported Markdown. */
  quote?: string;
  startLine?: number;
  endLine?: number;
  startOffset?: number;
  endOffset?: number;
}

export interface DocumentAnnotation<Section extends string = string> extends DocumentAnnotationInput<Section> {
  id: string;
  status: 'open' | 'resolved';
  createdAt: number;
  resolvedAt?: number;
}

/** Who wrote a version. */
export interface DocumentAuthor {
  source: 'agent' | 'manual';
  actor: string;
  harnessId?: string;
  providerId?: string;
  modelId?: string;
}

export type VersionOrigin<Author> = Author & {
  /** The version that this one revises. */
  parentVersion?: number;
  createdAt: number;
};

/** A draft ends as one of the others, which never change again. */
export type PlanningDocumentStatus = 'draft' | 'superseded' | 'finalized';

/** One version of a document that begins as a draft which an agent wrote. */
export interface DraftedDocument<Content, Section extends string, Author> {
  schemaVersion: 1;
  /** Shared by all versions. */
  id: string;
  projectId: string;
  threadId: string;
  version: number;
  status: PlanningDocumentStatus;
  content: Content;
  /** The content that the version began with; edits leave it as it is. */
  generatedContent: Content;
  annotations: DocumentAnnotation<Section>[];
  provenance: VersionOrigin<Author>;
  createdAt: number;
  updatedAt: number;
  /** When the user changed its text last. */
  editedAt?: number | undefined;
  finalizedAt?: number;
  finalizedInputHash?: string;
}
