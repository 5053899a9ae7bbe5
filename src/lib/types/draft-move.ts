/** An attachment that found its place. Both paths are absolute. */
export interface DraftMove {
  from: string;
  to: string;
}
