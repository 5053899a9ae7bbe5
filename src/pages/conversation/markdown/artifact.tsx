import { CodeXml } from 'lucide-react';
import { memo, useEffect, useState } from 'react';
import { Code } from '../../code/code.tsx';
import { IconButton } from '../../ui/icon-button.tsx';

/** In pixels, as in the window. */
const SCROLLBAR = 8;
/** Whoever shows it scrolls down; a scrollbar of its own would narrow a drawing, and with that its height. */
const LOOK = `html { color: var(--ink); background: var(--page); font: var(--t-ui); overflow: auto hidden; }
::-webkit-scrollbar { height: ${SCROLLBAR}px; }
::-webkit-scrollbar-thumb { background: var(--line-strong) padding-box; border: 2px solid transparent; border-radius: 4px; }
body { display: flow-root; margin: 0; }
body > svg { display: block; max-width: 100%; height: auto; }`;

/** A page or a drawing that an agent made, in the window's colours. No script runs in it. */
export const Artifact = memo(function Artifact({ text, language }: { text: string; language: 'html' | 'svg' }) {
  const [inner, setInner] = useState<Document | null>(null);
  const [height, setHeight] = useState(0);
  const [showsSource, setShowsSource] = useState(false);
  useEffect(() => {
    if (!inner) return;
    const root = inner.documentElement;
    const size = new ResizeObserver(() => {
      const isWide = root.scrollWidth > root.clientWidth;
      setHeight(Math.ceil(root.getBoundingClientRect().height) + (isWide ? SCROLLBAR : 0));
    });
    const theme = new MutationObserver(() => dress(inner));
    dress(inner);
    size.observe(root);
    theme.observe(document.documentElement, { attributeFilter: ['class', 'data-contrast'] });
    return () => {
      size.disconnect();
      theme.disconnect();
    };
  }, [inner]);
  return (
    <div className="artifact">
      {showsSource ? (
        <Code text={text} language={language === 'svg' ? 'xml' : language} />
      ) : (
        <div className="artifact-view">
          <iframe
            title={language === 'svg' ? 'Drawing' : 'Page'}
            // Without scripts, the same origin only lets this page measure and colour it.
            sandbox="allow-same-origin"
            srcDoc={`<!doctype html><style>${LOOK}</style>${text}`}
            height={height}
            onLoad={(event) => setInner(event.currentTarget.contentDocument)}
          />
        </div>
      )}
      <IconButton
        label="Show its source"
        icon={CodeXml}
        aria-pressed={showsSource}
        onClick={() => setShowsSource(!showsSource)}
      />
    </div>
  );
});

/** Hands the frame the window's design tokens and fonts. */
function dress(inner: Document): void {
  const tokens = [...document.documentElement.computedStyleMap()]
    .filter(([name]) => name.startsWith('--') || name === 'color-scheme')
    .map(([name, values]) => `${name}: ${[...values].join(' ')}`);
  const fonts = [...document.styleSheets]
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSFontFaceRule)
    .map((rule) => rule.cssText);
  const style = inner.querySelector('style');
  if (style) style.textContent = `${fonts.join('\n')}\n:root { ${tokens.join('; ')} }\n${LOOK}`;
}
