/** A picture that an agent made in a conversation. */
export interface GeneratedArtifact {
  id: string;
  kind: 'image';
  filename: string;
  mime: string;
  path: string;
  url: string;
  messageId: string;
  createdAt: number;
  scope: 'chat' | 'project';
  /** Where the picture lies inside the project. */
  relativePath?: string;
}

/** One of a thread's own planning documents. */
export interface PlanArtifact {
  text: string;
  path: string;
}
