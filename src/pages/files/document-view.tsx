/*
 * Asks the host for a document as HTML and shows it in a frame whose empty `sandbox` lets no
 * script run, or shows the reason why there is none. A path within a place is first made absolute
 * by that place's own API. A change of path, place or version starts a new read, and an answer to
 * an earlier one is dropped.
 */
import { useEffect, useState } from 'react';
import { errorText } from '../../lib/error-text.ts';
import type { EditedFiles } from './edited-files.ts';
import { nameOf } from './path-names.ts';
import { reach, type FilePlace } from '../state/file-place.ts';
import { sentenceOf } from '../state/notices.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';

/** A text document, a workbook or a presentation, in a frame without scripts. */
export function DocumentView({
  files,
  place,
  path,
  version,
}: {
  files: EditedFiles;
  place: FilePlace | undefined;
  path: string;
  /** Another one is read anew. */
  version: string | number;
}) {
  const { api } = useWorkspace();
  const [shown, setShown] = useState<{ html: string } | { reason: string }>();
  useEffect(() => {
    let isShown = true;
    const read = async () => {
      const there = place && reach(api, place);
      const info = there && (await there.api.invoke('projectFiles:getInfo', there.projectId, path, ...there.rest));
      // Without a place or an absolute path, the path goes to the host as it stands.
      const at = info?.absolutePath ?? path;
      const html = await api.invoke('file:readDocumentPreview', at);
      if (html !== null) return { html };
      const reason = await api.invoke('file:whyNotShown', at);
      // A text whose machine was out of reach a moment ago comes into the editor now.
      if (reason === null && info) await files.refresh(path);
      // When the host gives no reason, `info` decides: a file that its own machine knows lies
      // elsewhere, any other is gone.
      return { reason: reason ?? (info ? ELSEWHERE : GONE) };
    };
    void read()
      .catch((error: unknown) => {
        // Only the error's words tell a missing file from other failures.
        const isGone = /ENOENT|does not exist/.test(errorText(error));
        return { reason: isGone ? GONE : sentenceOf(error) };
      })
      .then((answer) => {
        if (isShown) setShown(answer);
      });
    return () => {
      isShown = false;
    };
  }, [api, files, place, path, version]);
  // Stands only until the first answer: during a later read the earlier picture stays.
  if (!shown) return <WorkingLine>Reading the file</WorkingLine>;
  return 'html' in shown ? (
    <iframe title={nameOf(path)} sandbox="" srcDoc={`${LOOK}${shown.html}`} />
  ) : (
    <div className="diff-state">
      <StateLine mark="todo">{shown.reason}</StateLine>
    </div>
  );
}

const GONE = 'This file is gone.';
const ELSEWHERE = 'This file lies on another machine, from where only texts up to 2 MB are shown.';
const LOOK =
  '<meta charset="utf-8"><style>body { font: 15px/1.5 sans-serif; margin: 1.5rem; color: #111 } table { border-collapse: collapse } th, td { border: 1px solid #ccc; padding: .2rem .5rem; text-align: left } td > p { margin: 0 } img { max-width: 100% } body:has(.pptx-deck) { background: #e6e8eb }</style>';
