import { useEffect, useState } from 'react';
import { nameOf } from './path-names.ts';
import { restOf, type FilePlace } from '../state/file-place.ts';
import { useWorkspace } from '../state/workspace.ts';
import { StateLine, WorkingLine } from '../ui/state-line.tsx';

/** A text document, a workbook or a presentation, in a frame without scripts. */
export function DocumentView({ place, path }: { place: FilePlace | undefined; path: string }) {
  const { api } = useWorkspace();
  const [html, setHtml] = useState<string | null>();
  useEffect(() => {
    let isShown = true;
    const read = async () => {
      const info = place && (await api.invoke('projectFiles:getInfo', place.projectId, path, ...restOf(place)));
      return api.invoke('file:readDocumentPreview', info?.absolutePath ?? path);
    };
    void read()
      .catch(() => null)
      .then((answer) => {
        if (isShown) setHtml(answer);
      });
    return () => {
      isShown = false;
    };
  }, [api, place, path]);
  if (html === undefined) return <WorkingLine>Reading the file</WorkingLine>;
  return html === null ? (
    <div className="diff-state">
      <StateLine mark="todo">This file is gone, too large or no text.</StateLine>
    </div>
  ) : (
    <iframe title={nameOf(path)} sandbox="" srcDoc={`${LOOK}${html}`} />
  );
}

const LOOK =
  '<meta charset="utf-8"><style>body { font: 15px/1.5 sans-serif; margin: 1.5rem; color: #111 } table { border-collapse: collapse } th, td { border: 1px solid #ccc; padding: .2rem .5rem; text-align: left } td > p { margin: 0 } img { max-width: 100% } body:has(.pptx-deck) { background: #e6e8eb }</style>';
