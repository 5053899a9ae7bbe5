/** Runs in a page: the texts that lie on each other there, both in sight. */
export function textsOnTexts(): string[] {
  interface Line {
    text: string;
    element: Element;
    box: DOMRect;
  }
  const overlap = (one: DOMRect, other: DOMRect): DOMRect => {
    const [x, y] = [Math.max(one.left, other.left), Math.max(one.top, other.top)];
    return new DOMRect(x, y, Math.min(one.right, other.right) - x, Math.min(one.bottom, other.bottom) - y);
  };
  /** Without what is scrolled or cut away. */
  const seenPart = (element: Element, whole: DOMRect): DOMRect => {
    let part = overlap(whole, new DOMRect(0, 0, innerWidth, innerHeight));
    for (let each: Element | null = element; each; each = each.parentElement) {
      const { overflow, clipPath, position } = getComputedStyle(each);
      if (clipPath !== 'none') return new DOMRect();
      if (overflow !== 'visible') part = overlap(part, each.getBoundingClientRect());
      if (position === 'fixed') break;
    }
    return part;
  };
  const isUncovered = (element: Element, x: number, y: number): boolean => {
    const above = document.elementsFromPoint(x, y);
    const at = above.indexOf(element);
    const covers = (each: Element): boolean =>
      !each.contains(element) && !element.contains(each) && !getComputedStyle(each).backgroundColor.endsWith(', 0)');
    return at !== -1 && !above.slice(0, at).some(covers);
  };

  const lines: Line[] = [];
  const found = new Set<string>();
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const range = document.createRange();
  while (walker.nextNode()) {
    const node = walker.currentNode;
    const element = node.parentElement;
    const text = node.textContent?.trim();
    if (!text || !element?.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue;
    range.selectNodeContents(node);
    for (const rect of range.getClientRects()) {
      const line = { text, element, box: seenPart(element, rect) };
      for (const other of lines) {
        const { x, y, width, height } = overlap(line.box, other.box);
        // Letters don't fill their lines.
        if (other.text === text || width < 3 || height < 5) continue;
        const [middle, centre] = [x + width / 2, y + height / 2];
        if (isUncovered(element, middle, centre) && isUncovered(other.element, middle, centre))
          found.add(`“${text}” on “${other.text}”`);
      }
      if (line.box.width > 2 && line.box.height > 2) lines.push(line);
    }
  }
  return [...found];
}
