/** Some write a whole thought where a name was meant to stand. */
export const MAX_STICKY_TITLE = 2_000;

/** The user's scratch text beside a conversation. No agent ever reads it. */
export interface ThreadNote {
  /** For a note of a browser tab, the tab's id. */
  threadId: string;
  body: string;
  createdAt: number;
  updatedAt: number;
}

export interface StickyNoteAppearance {
  title: string;
  /** The name of a built-in icon. */
  iconType: string | null;
  customSvg: string | null;
  imagePath: string | null;
  /** `#` and six hexadecimal digits. */
  color: string;
}

/** A sticky note as the strip shows it. */
export interface StickyNoteSummary extends StickyNoteAppearance {
  id: string;
  createdAt: number;
  updatedAt: number;
}

export interface StickyNote extends StickyNoteSummary {
  body: string;
}
