import type { Utility } from '../types/utility.ts';

/** The ids of the utilities that the app itself ships. */

export const APP_SCOPE_UTILITY_ID = 'tdl:scope';
export const APP_ADB_UTILITY_ID = 'tdl:adb';
export const APP_VIDEO_UTILITY_ID = 'tdl:video';
export const APP_DESIGN_UTILITY_ID = 'tdl:design';
export const APP_ARTIFACT_UTILITY_ID = 'tdl:artifact';
export const APP_CITE_UTILITY_ID = 'tdl:cite-report';
export const APP_FOLLOW_UP_UTILITY_ID = 'tdl:follow-up';
export const APP_BROWSER_UTILITY_ID = 'tdl:browser';
/** Exists only in the turns of a Brainstorm's interview. */
export const APP_BRAINSTORM_ALIGNMENT_UTILITY_ID = 'tdl:brainstorm-alignment';
/** Exists only in the turns in which an assistant is set up. */
export const APP_ASSISTANT_AUTHORING_UTILITY_ID = 'tdl:assistant-authoring';
/** Exists only in the turns in which an assistant works. */
export const APP_ASSISTANT_REPORT_UTILITY_ID = 'tdl:assistant-report';
export const APP_CUA_DRIVER_UTILITY_ID = 'tdl:cua-driver';
export const APP_IMAGE_DESCRIPTOR_UTILITY_ID = 'tdl:image-descriptor';

/** The prompts of the app count on its other utilities being there. */
const OPTIONAL_APP_UTILITY_IDS: ReadonlySet<string> = new Set([APP_ADB_UTILITY_ID, APP_CUA_DRIVER_UTILITY_ID]);

export function canToggleUtilityEnabled({ id, appOwned }: Pick<Utility, 'id' | 'appOwned'>): boolean {
  return !appOwned || OPTIONAL_APP_UTILITY_IDS.has(id);
}
