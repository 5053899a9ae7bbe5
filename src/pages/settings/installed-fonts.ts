const FAMILIES = [
  'Adwaita Sans',
  'Arial',
  'Atkinson Hyperlegible',
  'Avenir Next',
  'Cantarell',
  'DejaVu Sans',
  'Fira Sans',
  'Helvetica Neue',
  'Inter',
  'Lato',
  'Lexend',
  'Liberation Sans',
  'Noto Sans',
  'Noto Serif',
  'Open Sans',
  'OpenDyslexic',
  'Roboto',
  'SF Pro Text',
  'Segoe UI',
  'Source Sans 3',
  'Source Sans Pro',
  'Tahoma',
  'Ubuntu',
  'Ubuntu Sans',
  'Verdana',
];
const SAMPLE = 'mmmmmmmwwwwlli10@&';

/** Known families that this machine has. A browser tells nobody which there are, but text in a missing one is as wide as in its stand-in. */
export function installedFonts(): string[] {
  const context = document.createElement('canvas').getContext('2d');
  if (!context) return [];
  const width = (font: string): number => {
    context.font = `64px ${font}`;
    return context.measureText(SAMPLE).width;
  };
  return FAMILIES.filter((family) =>
    ['monospace', 'serif'].every((standIn) => width(`"${family}", ${standIn}`) !== width(standIn)),
  );
}
