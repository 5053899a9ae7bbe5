/** What a way to choose a part of the screen answers; the picture lies in the folder it was given. */
export type RegionSelection =
  | { status: 'selected'; path: string; width: number; height: number; sourceWidth: number; sourceHeight: number }
  | { status: 'cancelled' }
  | { status: 'failed'; reason: string; title?: string };
