import mermaid from 'mermaid';

export interface Drawing {
  /** The picture as a data address: as an image it can neither run anything nor load anything. */
  address: string;
  width: number;
  height: number;
}

/** Throws for a text that is no diagram. */
export async function drawDiagram(text: string): Promise<Drawing> {
  const { svg, width, height } = await mermaid.render('diagram', text, { config: look() });
  return { address: `data:image/svg+xml,${encodeURIComponent(svg)}`, width, height };
}

/** An image sees neither the page's variables nor its fonts, so it gets their present values. */
function look() {
  const style = getComputedStyle(document.documentElement);
  const colour = (name: string) => style.getPropertyValue(name).trim();
  const [ink, edge, page, ground, selected] = [
    colour('--ink'),
    colour('--edge'),
    colour('--page'),
    colour('--ground'),
    colour('--selected'),
  ];
  const fontFamily = 'system-ui, sans-serif';
  return {
    startOnLoad: false,
    securityLevel: 'strict',
    theme: 'base',
    fontFamily,
    output: { cssVariables: false },
    themeVariables: {
      darkMode: document.documentElement.classList.contains('dark'),
      fontFamily,
      fontSize: '13px',
      background: page,
      textColor: ink,
      titleColor: ink,
      lineColor: edge,
      edgeLabelBackground: page,
      primaryColor: ground,
      primaryTextColor: ink,
      primaryBorderColor: edge,
      secondaryColor: selected,
      secondaryTextColor: ink,
      secondaryBorderColor: edge,
      tertiaryColor: page,
      tertiaryTextColor: ink,
      tertiaryBorderColor: edge,
      noteBkgColor: selected,
      noteTextColor: ink,
      noteBorderColor: edge,
    },
  } as const;
}
