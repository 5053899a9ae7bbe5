import { APP_ARTIFACT_UTILITY_ID, APP_VIDEO_UTILITY_ID } from '../utilities/app-utility-ids.ts';
import { previewExtensionsForKind } from '../previews/preview-types.ts';

export const ARTIFACT_CAPABILITY_NAME = 'tdl-artifact';

export const ARTIFACT_CAPABILITY_SUMMARY = `Render a requested image, audio file or explicit HTML or SVG artifact inline in the conversation, and deliver a video that the video capability exported. A walkthrough, recap or any other clip is made in \`${APP_VIDEO_UTILITY_ID}\` first, never by this capability.`;

export function artifactCapabilityDocs(designTokenCatalog: string): string {
  return `# Showing a file in the conversation

Write the file with your own tools, then call \`tdl_util_use\` with \`utility_id\` "${APP_ARTIFACT_UTILITY_ID}", \`operation\` "render" and \`input\` {"path": "<the file>"}. The path is absolute or relative to the workspace. The app checks the path and the format, and chooses the image, audio, video or themed HTML or SVG preview.

- Pictures can be ${previewExtensionsForKind('image')}; sound ${previewExtensionsForKind('audio')}; video ${previewExtensionsForKind('video')}.
- Render what the user asked to see or hear. An ordinary answer, code and a list of changes are no artifacts.
- One call shows one file; call in the order in which you would present them.
- Say that something is shown only after \`render\` accepted it, and do not repeat its path or contents in your answer.
- This capability makes nothing: it shows files that exist.

## HTML and SVG

Write one self-contained file smaller than 64000 bytes, with styles and pictures inline: nothing is loaded from elsewhere, and no script runs. Let it fit the width it is given.

Unless the work has colours of its own, as a logo has, compose it from the app's design tokens with \`var(--name)\`, so that it suits the light and the dark theme. \`--page\` is the background, \`--ink\` to \`--ink-3\` are text, \`--line\` is a hairline.

${designTokenCatalog}`;
}
