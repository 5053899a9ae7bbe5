/** Text that a page asks the user to save. */
export interface SaveFileRequest {
  suggestedName: string;
  contents: string;
  filters?: { name: string; extensions: string[] }[];
}

/** A file the app serves, to be saved elsewhere. */
export interface SaveCopyRequest {
  url: string;
  suggestedName: string;
}
