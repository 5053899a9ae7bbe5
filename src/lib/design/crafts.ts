/*
 * Holds the display texts for each output an assignment may produce, and separates the media
 * outputs from text. The record type demands an entry for every output, while `isMediaCraft`
 * narrows an unknown value by comparing it with the list of media crafts.
 */
import type { DesignAssignmentOutput } from '../types/app-config.ts';

export interface DesignCraft {
  label: string;
  /** What the craft makes, as a sentence names it. */
  work: string;
  description: string;
}

/** What the user can put a model on. */
export const DESIGN_CRAFTS: Readonly<Record<DesignAssignmentOutput, DesignCraft>> = {
  text: {
    label: 'Copy',
    work: 'copy',
    description: 'Headlines, labels and longer texts, written by a model of one of your agents.',
  },
  image: {
    label: 'Pictures',
    work: 'pictures',
    description: 'Photos, illustrations and textures, made by a hosted generation model.',
  },
  video: {
    label: 'Video clips',
    work: 'video clips',
    description: 'Short moving pictures, made by a hosted generation model.',
  },
  audio: {
    label: 'Audio',
    work: 'audio',
    description: 'Music beds, effects and voices, made by a hosted generation model.',
  },
};

export type MediaCraft = Exclude<DesignAssignmentOutput, 'text'>;
/**
 * `satisfies` refuses a name that is no media craft but accepts a list that lacks one, so a new
 * media output has to be added here by hand.
 */
export const MEDIA_CRAFTS = ['image', 'video', 'audio'] as const satisfies readonly MediaCraft[];

export function isMediaCraft(value: unknown): value is MediaCraft {
  return MEDIA_CRAFTS.some((craft) => craft === value);
}
