import { APP_ARTIFACT_UTILITY_ID, APP_VIDEO_UTILITY_ID } from '../utilities/app-utility-ids.ts';
import { type EffectiveExperts, expertDelegationGuidance, NO_EXPERTS } from '../design/experts.ts';
import { DEFAULT_WORK_ROOTS } from '../design/work-roots.ts';
import type { WorkRoots } from '../types/design.ts';

export const VIDEO_CAPABILITY_NAME = 'Video studio (compositions)';

export const VIDEO_CAPABILITY_SUMMARY =
  'Make any video, as a small web project that the browser draws: an editable composition that the user watches live in this thread, or a throwaway walkthrough or recap of finished work, exported once and delivered inline in the conversation. Footage, cuts, captions, sound, motion and an MP4 file. Nothing has to be installed first.';

/** The playbook, as it stands for a thread: who helps, and where its films go. */
export function videoCapabilityDocs(
  experts: EffectiveExperts = NO_EXPERTS,
  roots: Readonly<WorkRoots> = DEFAULT_WORK_ROOTS,
): string {
  const root = roots.video;
  return `# Make films that people can watch and cut

Call every operation with \`tdl_util_use\`: \`utility_id\` "${APP_VIDEO_UTILITY_ID}", \`operation\`, and its \`input\`. Activating the capability lists the operations with their inputs.

## What a composition is

A folder with a web page that draws the film, one frame for each second it is asked for. The app plays it, stops it anywhere, and renders it into a file. Nothing moves by itself: no CSS animation, no timer, no random number without a fixed seed. The same second always gives the same picture.

## Where it lives

- A film that the user keeps: \`${root}/<name>/\`. The board lists these folders, and only these.
- A walkthrough or recap that is watched once: \`.tdl/work/<feature>/recap/\`. Export it once and deliver the file with \`${APP_ARTIFACT_UTILITY_ID}\`.

## The contract

\`composition.json\`:

\`\`\`json
{ "width": 1920, "height": 1080, "fps": 30, "duration": 12, "background": "#000000", "audio": [], "audioPolicy": "silent" }
\`\`\`

Sizes are even. \`audio\` lists sound files of the folder, and \`audioPolicy\` is \`required\` for a film with sound.

\`index.html\`, with the runtime that the \`start\` operation writes beside it:

\`\`\`html
<!doctype html>
<style>html, body { margin: 0; height: 100%; background: #000 } canvas { width: 100%; height: 100%; object-fit: contain; display: block }</style>
<canvas id="film" width="1920" height="1080"></canvas>
<script src="./tdl-video.js"></script>
<script>
  const canvas = document.getElementById('film');
  const context = canvas.getContext('2d');
  TDLVideo.useCanvas(canvas);
  TDLVideo.bind(async (seconds) => {
    context.fillStyle = '#101418';
    context.fillRect(0, 0, canvas.width, canvas.height);
    const arrival = TDLVideo.ease(TDLVideo.progress(seconds, 0.5, 0.8));
    context.globalAlpha = arrival;
    context.fillStyle = '#fff';
    context.font = '600 96px system-ui';
    context.fillText(TDLVideo.parameters.title ?? 'Title', 160, 540 + 40 * (1 - arrival));
    context.globalAlpha = 1;
    TDLVideo.drawCaptions(context, seconds, canvas.width, canvas.height);
  });
</script>
\`\`\`

- Without the runtime, a page that defines \`window.tdlRenderFrame = async (seconds) => …\` is a composition, too.
- Everything it shows lies in its folder. Footage is a \`<video muted>\` that \`await TDLVideo.seekMedia(video, seconds)\` moves before it is drawn.
- \`studio.json\` belongs to the app: change controls, captions, soundtrack and timeline with \`read\` and \`write\`, never by hand. Offer the user what they may want to change as controls, which the page reads from \`TDLVideo.parameters\`.
- \`timeline\` makes a timeline of the footage, cuts and sound. From then on \`edit\` cuts the film, together with the user: read first, and pass the revision. When it is refused, the user has edited: read again and keep their change.

## Watch and check

- \`preview\` shows the film in this thread's tab, which reloads after every write. Preview once.
- \`capture\` stops it at a second and gives you the picture. Look at the opening, the middle, the end and both sides of every cut.
- \`inspect\` shows frames of footage, its waveform, a copy to listen to, and its words with their times. \`track\` follows something in it.
- \`critique\` the film after you have looked, with what you saw and heard as evidence. Below 8, or with a critical issue open, it is not finished.
- \`export\` only when the user asks for a file, or for a clip that is delivered inline. It is a job: \`jobs\` tells its end.

## Craft

- Brand first: take colours, type and logo from the project, and say what you had to guess.
- One idea for each scene. A text stays long enough to be read twice. Things arrive in 0.3 to 0.8 seconds, with \`TDLVideo.ease\`, and leave faster.
- Cut on the beat or on a movement. Keep what matters within the middle nine tenths of the frame, and captions clear of it.
- \`checkpoint\` the scaffold, or the existing film, before you edit it, and after every section, title, picture or scene that you changed. \`history\` and \`restore\` go back and lose nothing.

## Who helps

${expertDelegationGuidance(experts, 'video')}`;
}
