/*
 * Shows a diagram's text as code until it nears the visible part, then replaces it with a drawn
 * picture. An observer of the view starts the first drawing and hands over to an observer of the
 * theme, which draws again whenever the window's colours change. The drawing code is imported only
 * when first needed.
 */
import { Copy, Maximize2 } from 'lucide-react';
import { memo, useEffect, useRef, useState } from 'react';
import { Code } from '../../code/code.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import type { Drawing } from './draw-diagram.ts';
import { LargePicture } from './large-picture.tsx';

/** Drawn this far ahead of the part of the conversation that is seen. */
const AHEAD = '400px';

/** A diagram, drawn once it comes into view. Until then, and when it can't be read, its text is shown. */
export const Diagram = memo(function Diagram({ text }: { text: string }) {
  const place = useRef<HTMLDivElement>(null);
  const [drawing, setDrawing] = useState<Drawing>();
  const [isLarge, setLarge] = useState(false);
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    let latest = 0;
    const draw = async () => {
      // Drawings may finish out of order, so each takes a number and only the newest is kept. If
      // the theme changes during drawing 1, drawing 2 starts and the result of 1 is dropped.
      const turn = (latest += 1);
      const drawn = await import('./draw-diagram.ts')
        .then(({ drawDiagram }) => drawDiagram(text))
        .catch(() => undefined);
      if (turn === latest) setDrawing(drawn);
    };
    const theme = new MutationObserver(() => void draw());
    const view = new IntersectionObserver(
      (entries) => {
        if (!entries.some((entry) => entry.isIntersecting)) return;
        // Being seen once is enough; from here on only the theme causes a new drawing.
        view.disconnect();
        theme.observe(document.documentElement, { attributeFilter: ['class', 'data-contrast'] });
        void draw();
      },
      { rootMargin: AHEAD },
    );
    view.observe(element);
    return () => {
      // No turn is ever -1, so a drawing still under way can't set state after this.
      latest = -1;
      view.disconnect();
      theme.disconnect();
    };
  }, [text]);
  return (
    <div ref={place}>
      {drawing ? (
        <div className="code diagram">
          <img src={drawing.address} width={drawing.width} height={drawing.height} alt={text} />
          <IconButton label="Copy" icon={Copy} onClick={() => void navigator.clipboard.writeText(text)} />
          <IconButton label="Enlarge" icon={Maximize2} onClick={() => setLarge(true)} />
          <LargePicture url={drawing.address} name="Diagram" isDrawing open={isLarge} onOpenChange={setLarge} />
        </div>
      ) : (
        <Code text={text} language="mermaid" />
      )}
    </div>
  );
});
