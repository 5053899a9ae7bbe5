import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { lazy } from '../../../lib/async/lazy.ts';

/** An expression whose value is what `page/scripts.ts` exports. The build lays it beside the app's own bundle. */
export const pageBundle = lazy(async () =>
  import.meta.url.endsWith('.ts')
    ? bundlePageScripts()
    : readFile(new URL('agent-page-scripts.js', import.meta.url), 'utf8'),
);

export async function bundlePageScripts(): Promise<string> {
  const { build } = await import('esbuild');
  const { outputFiles } = await build({
    entryPoints: [fileURLToPath(new URL('page/scripts.ts', import.meta.url))],
    bundle: true,
    minify: true,
    write: false,
    format: 'iife',
    globalName: 'scripts',
  });
  return `(() => { ${outputFiles[0]?.text} return scripts; })()`;
}
