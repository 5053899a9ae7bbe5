import { memo, type ReactNode } from 'react';
import { type ForeignParts, ForeignText, Markdown } from '../conversation/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';

/** Markdown that others wrote on GitHub. Nothing in it runs, and its pictures come through the main process. */
export const RemoteText = memo(function RemoteText({ text, pictures = true }: { text: string; pictures?: boolean }) {
  return (
    <ForeignText value={pictures ? WITH_PICTURES : WITHOUT_PICTURES}>
      <Markdown text={text} />
    </ForeignText>
  );
});

type PictureProps = Parameters<ForeignParts['picture']>[0];

function partsWith(picture: ForeignParts['picture']): ForeignParts {
  return { picture, html: (source) => wordsAndPictures(source, picture) };
}

const WITH_PICTURES = partsWith((props) => <RemotePicture {...props} />);
const WITHOUT_PICTURES = partsWith((props) => <PictureName {...props} />);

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

function RemotePicture({ source, name }: PictureProps) {
  const { api } = useWorkspace();
  const answer = useAnswer(source, () => api.invoke('github:resolveImages', [source]));
  const inlined = answer?.value && Object.hasOwn(answer.value, source) ? answer.value[source] : null;
  return inlined ? (
    <img className="remote-picture" src={inlined} alt={name} />
  ) : (
    <PictureName source={source} name={name} />
  );
}

function PictureName({ source, name }: PictureProps) {
  return (
    <span className="dim" title={source}>
      [{name || 'Picture'}]
    </span>
  );
}
