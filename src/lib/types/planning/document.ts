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

/** A draft ends as one of the others, which never change again. */
export type PlanningDocumentStatus = 'draft' | 'superseded' | 'finalized';
