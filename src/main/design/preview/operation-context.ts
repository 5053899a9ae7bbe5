/** Who calls an operation of the design capability. */
export interface DesignOperationContext {
  projectId: string;
  threadId: string;
  /** What the calling turn runs on. */
  harnessId?: string | undefined;
  providerId?: string | undefined;
  modelId?: string | undefined;
}
