/** The colours of the app's stylesheet, for those who write something to be shown inside it. */

export interface DesignToken {
  name: string;
  light: string;
  /** Only when it differs. */
  dark?: string;
}

const LIGHT_RULE = /:root\s*(?=\{\s*color-scheme:\s*light)/;
const DARK_RULE = /\.dark\s*(?=\{)/;

/** The inside of the first rule that the selector matches. Enough for our own stylesheet; it is no parser of CSS. */
function blockBody(css: string, selector: RegExp): string | undefined {
  const match = css.search(selector);
  const open = match < 0 ? -1 : css.indexOf('{', match);
  if (open < 0) return undefined;
  for (let at = open, depth = 0; at < css.length; at++) {
    if (css[at] === '{') depth++;
    else if (css[at] === '}' && --depth === 0) return css.slice(open + 1, at);
  }
  return undefined;
}

function designTokens(stylesheet: string): DesignToken[] {
  // Comments may hold braces and semicolons.
  const css = stylesheet.replace(/\/\*[\s\S]*?\*\//g, '');
  const darkValues = declarations(blockBody(css, DARK_RULE));
  return [...declarations(blockBody(css, LIGHT_RULE))]
    .filter(([name]) => !name.startsWith('--color-terminal-'))
    .map(([name, light]) => {
      const dark = darkValues.get(name) ?? light;
      return dark === light ? { name, light } : { name, light, dark };
    });
}

export function designTokenCatalog(stylesheet: string): string {
  return designTokens(stylesheet)
    .map(({ name, light, dark }) => `${name}: ${light}${dark === undefined ? '' : ` (dark: ${dark})`}`)
    .join('\n');
}

function declarations(body = ''): Map<string, string> {
  return new Map(
    Array.from(body.matchAll(/(--[\w-]+)\s*:([^;]*);/g), ([, name = '', value = '']) => [
      name,
      value.replace(/\s+/g, ' ').trim(),
    ]),
  );
}
