/** A program that can open a project or a file. */
export interface DetectedEditor {
  /** What `preferredEditor` keeps. */
  id: string;
  name: string;
  /** Installed on this computer. */
  available: boolean;
  iconDataUrl?: string;
}
