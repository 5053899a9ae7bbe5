import { APP_DESIGN_UTILITY_ID } from '../utilities/app-utility-ids.ts';
import { type EffectiveExperts, expertDelegationGuidance, NO_EXPERTS } from '../design/experts.ts';
import { DEFAULT_WORK_ROOTS } from '../design/work-roots.ts';
import { prototypeCdnOrigins, type PrototypeCdnPolicy } from '../planning/prototype-origins.ts';
import type { WorkRoots } from '../types/design.ts';

export const DESIGN_CAPABILITY_NAME = APP_DESIGN_UTILITY_ID;

export const DESIGN_CAPABILITY_SUMMARY =
  'Design product screens, pages, flows and interfaces as HTML that the user sees at once in a preview tab, on a board of all screens and on a canvas. Previews a design folder, keeps named steps to go back to, checks craft, adds motion and media, reads and writes the project’s design contract, and measures a reference page.';

/** The playbook, as it stands for a thread: what it may load, who helps, and where its work goes. */
export function designCapabilityDocs(
  policy: PrototypeCdnPolicy = { allowExternalCdn: false, userOrigins: [] },
  experts: EffectiveExperts = NO_EXPERTS,
  roots: Readonly<WorkRoots> = DEFAULT_WORK_ROOTS,
): string {
  const root = roots.design;
  const hosts = prototypeCdnOrigins(policy);
  return `# Design screens that people can see and try

Call every operation with \`tdl_util_use\`: \`utility_id\` "${APP_DESIGN_UTILITY_ID}", \`operation\`, and its \`input\`. Activating the capability lists the operations with their inputs.

## The folder

- A design is a folder directly under \`${root}\`, as \`${root}/<name>/\`: an HTML file for each screen, \`index.html\` first, and its own styles, scripts, pictures and fonts beside them. A name that begins with \`_\` marks a part that pages include, and no screen.
- \`preview\` serves the folder at an address of its own and shows it in this thread's browser tab. The tab reloads after every write, so preview once, and again only for another screen or folder.
- The app makes the Screen Canvas from the folder. An optional \`canvas.json\` beside the screens arranges it: \`columns\`, and \`frames\` with \`entry\`, \`title\`, \`caption\`, \`width\`, \`height\` and \`state\` (\`click\`, \`focus\`, \`scroll\`, \`hash\`, \`search\`, \`wait\`). A frame with a \`title\` and no \`entry\` is a sketch of what is yet to be made.

## While you work

- \`read-contract\` first: the project's DESIGN.md binds colours, type, spacing and tone. \`write-contract\` only when the user asks for a contract.
- \`checkpoint\` before you edit an existing screen and after every finished step. \`history\` and \`restore\` go back, for the folder or for one screen, and lose nothing.
- Look with the in-app browser capability: at a phone's width and a desktop's, in light and in dark, with the console open.
- \`lint\` every screen you changed and mend what it names. \`critique\` it after you have looked, with what you saw as evidence. Below 8, or with a critical issue open, it is not finished.
- Motion has a reason, or it is left out. \`motion-read\`, \`motion-preview\`, look, then \`motion-apply\`.
- Keep what pages show in the folder: \`save-media\` writes a file from a public link, and \`generate\` makes one with the model the user assigned.
- \`extract-reference\` measures a public page that the user names as a model. Take its proportions, not its brand.

## What pages may load

Everything a page needs lies in its folder, so that it opens everywhere. ${
    hosts.length > 0
      ? `A design that becomes a prototype may also load from these hosts, and from no other: ${hosts.join(', ')}.`
      : 'A design that becomes a prototype can load nothing from other hosts.'
  }

## Who helps

${expertDelegationGuidance(experts, 'design')}`;
}
