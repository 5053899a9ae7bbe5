import { createRoot } from 'react-dom/client';
import { ForeignText, Markdown, type ForeignParts } from '../conversation/markdown/markdown.tsx';
import { WorkspaceProvider, type Workspace } from '../state/workspace.ts';

/** What a library says of itself: no picture of it is fetched, and no HTML runs. */
const PARTS: ForeignParts = { picture: ({ name }) => name, html: (source) => source };

/** Documentation in an element of the editor's own. */
export function drawExplanation(workspace: Workspace, text: string): { dom: HTMLElement; destroy: () => void } {
  const dom = document.createElement('div');
  dom.className = 'explanation';
  const root = createRoot(dom);
  root.render(
    <WorkspaceProvider value={workspace}>
      <ForeignText value={PARTS}>
        <Markdown text={text} />
      </ForeignText>
    </WorkspaceProvider>,
  );
  return { dom, destroy: () => setTimeout(() => root.unmount()) };
}
