import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { lazy } from '../../lib/async/lazy.ts';

/** Code that runs inside web pages, by the name of its text. The build lays each beside the app's own bundle. */
const ENTRIES = {
  'agent-page-scripts': '../browser/agent/page/scripts.ts',
  'design-inspector': '../browser/design/page/inspector.ts',
  'screen-canvas': '../design/canvas/page/canvas.ts',
  'design-tweaks': '../design/canvas/page/tweaks.ts',
  'extension-bridge': '../extensions/compat/page/bridge.ts',
  'extension-preamble': '../extensions/compat/page/preamble.ts',
  'video-runtime': '../video/render/page/runtime.ts',
  'video-export-encoder': '../video/render/page/export-encoder.ts',
} as const;
export type PageBundleName = keyof typeof ENTRIES;
export const PAGE_BUNDLE_NAMES = Object.keys(ENTRIES) as PageBundleName[];

/** An expression whose value is what the entry exports. */
export const pageBundle = (name: PageBundleName): (() => Promise<string>) =>
  lazy(async () =>
    import.meta.url.endsWith('.ts') ? bundleForPages(name) : readFile(new URL(`${name}.js`, import.meta.url), 'utf8'),
  );

export async function bundleForPages(name: PageBundleName): Promise<string> {
  const { build } = await import('esbuild');
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL(ENTRIES[name], import.meta.url))],
    bundle: true,
    minify: true,
    write: false,
    format: 'iife',
    globalName: 'scripts',
  });
  return `(() => { ${outputFiles[0]?.text} return scripts; })()`;
}
