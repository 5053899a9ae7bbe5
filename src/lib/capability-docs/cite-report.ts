import { APP_CITE_UTILITY_ID } from '../utilities/app-utility-ids.ts';

export const CITE_CAPABILITY_NAME = 'Cite finished work';

export const CITE_CAPABILITY_SUMMARY =
  'Cite the files and folders you produced, such as a report, a document or a set of scripts, so that the conversation shows one card for each that the user can open.';

export const CITE_CAPABILITY_DOCS = `# Putting work in front of the user

When you produced something that the user will open again (a document, a folder of scripts, a set of files), cite it instead of reciting paths.

Call \`tdl_util_use\` once, before your final message, with \`utility_id\` "${APP_CITE_UTILITY_ID}", \`operation\` "cite_report" and \`input\` {"paths": [...]}: every path in one list, at most 60, each absolute or relative to the workspace. The conversation then shows one card for each.

- Cite a folder rather than each file in it.
- A path that is missing, lies outside the workspace or is a symbolic link is dropped.
- Do not cite ordinary changes to code: the app shows those in a card of its own.
- Do not list the cited paths again in your answer.`;
