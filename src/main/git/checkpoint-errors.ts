/** A project is too large to be captured. */
export class CheckpointLimitError extends Error {
  override readonly name = 'CheckpointLimitError';
}

/** A path, a root or a hash that must not be used. */
export class CheckpointSafetyError extends Error {
  override readonly name = 'CheckpointSafetyError';
}
