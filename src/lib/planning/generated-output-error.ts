/** A document that a model wrote and the app refused. Each kind of document has its own. */
export abstract class GeneratedOutputError extends Error {
  /** The validator's words. */
  readonly diagnostic: string;
  readonly rejectedOutput: string;
  /** Where the refused output was saved, relative to the project. */
  readonly repairArtifactPath?: string;

  constructor(diagnostic: string, rejectedOutput: string, repairArtifactPath?: string) {
    super(repairArtifactPath ? `${diagnostic} Repair artifact: ${repairArtifactPath}` : diagnostic);
    this.diagnostic = diagnostic;
    this.rejectedOutput = rejectedOutput;
    if (repairArtifactPath) this.repairArtifactPath = repairArtifactPath;
  }
}
