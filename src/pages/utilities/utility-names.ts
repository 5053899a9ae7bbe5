/*
 * Swaps the stored name of some app-owned utilities for one that people understand, looked up by
 * id, and leaves other names alone.
 */
import {
  APP_ARTIFACT_UTILITY_ID,
  APP_CUA_DRIVER_UTILITY_ID,
  APP_DESIGN_UTILITY_ID,
  APP_FOLLOW_UP_UTILITY_ID,
  APP_VIDEO_UTILITY_ID,
} from '../../lib/utilities/app-utility-ids.ts';

/** Some of the app's own utilities bear names that only agents know. */
const NAMES: Readonly<Record<string, string>> = {
  [APP_ARTIFACT_UTILITY_ID]: 'Results in the conversation',
  [APP_CUA_DRIVER_UTILITY_ID]: 'Computer use',
  [APP_DESIGN_UTILITY_ID]: 'Designs',
  [APP_FOLLOW_UP_UTILITY_ID]: 'Follow-ups',
  [APP_VIDEO_UTILITY_ID]: 'Films',
};

/**
 * The overloads promise a string whenever a name is passed in.
 */
export function utilityName(id: unknown, name: string): string;
export function utilityName(id: unknown, name: string | undefined): string | undefined;
export function utilityName(id: unknown, name: string | undefined): string | undefined {
  // The id may be anything, so only a string is looked up.
  return (typeof id === 'string' ? NAMES[id] : undefined) ?? name;
}
