import { memo, type ReactNode, useMemo } from 'react';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { type ForeignParts, ForeignText, Markdown } from '../conversation/markdown/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';

/** As many as one request may name. */
const MOST_ASKED = 100;

type PictureProps = Parameters<ForeignParts['picture']>[0];
type Inline = (source: string) => Promise<string | null>;

/** Markdown that others wrote on GitHub. Nothing in it runs, and its pictures come through the main process. */
export const RemoteText = memo(function RemoteText({ text, pictures = true }: { text: string; pictures?: boolean }) {
  const { api } = useWorkspace();
  const parts = useMemo(
    () => foreignParts(pictures ? inlineTogether(api) : () => Promise.resolve(null)),
    [api, pictures],
  );
  return (
    <ForeignText value={parts}>
      <Markdown text={text} />
    </ForeignText>
  );
});

function foreignParts(inline: Inline): ForeignParts {
  const picture = (props: PictureProps) => <RemotePicture {...props} inline={inline} />;
  return { picture, html: (source) => wordsAndPictures(source, picture) };
}

/** The pictures of one text go in one request, whose limit then holds for the text. */
function inlineTogether(api: PageApi): Inline {
  const sources = new Set<string>();
  let request: Promise<Record<string, string | null>> | undefined;
  const send = () => {
    const asked = [...sources].slice(0, MOST_ASKED);
    sources.clear();
    request = undefined;
    return api.invoke('github:resolveImages', asked);
  };
  return async (source) => {
    if (!source.startsWith('https://')) return null;
    sources.add(source);
    return (await (request ??= Promise.resolve().then(send)))[source] ?? null;
  };
}

/** Of HTML only the words and the pictures are shown. A template's content is inert: it loads and runs nothing. */
function wordsAndPictures(source: string, picture: ForeignParts['picture']): ReactNode {
  const template = document.createElement('template');
  template.innerHTML = source;
  const draw = (node: Node, key: number): ReactNode => {
    if (node instanceof Text) return node.data;
    if (!(node instanceof Element) || /^(script|style)$/.test(node.localName)) return null;
    if (node.localName === 'br') return <br key={key} />;
    const shown =
      node.localName === 'img'
        ? picture({ source: node.getAttribute('src') ?? '', name: node.getAttribute('alt') ?? '' })
        : [...node.childNodes].map(draw);
    return <span key={key}>{shown}</span>;
  };
  return [...template.content.childNodes].map(draw);
}

function RemotePicture({ source, name, inline }: PictureProps & { inline: Inline }) {
  const inlined = useAnswer(source, () => inline(source))?.value;
  if (inlined) return <img className="remote-picture" src={inlined} alt={name} />;
  return (
    <span className="dim" title={source}>
      [{name || 'Picture'}]
    </span>
  );
}
