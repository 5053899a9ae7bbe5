import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { lazy } from '../../lib/async/lazy.ts';

/** The program that the app installs on other machines. */
export interface ServiceBundle {
  text: string;
  /** What a machine that runs this text reports as its service's revision. */
  revision: string;
}

/** The build lays it beside the app's own bundle. */
export const serviceBundle = lazy(async (): Promise<ServiceBundle> => {
  const text = normalizeServiceBundle(
    import.meta.url.endsWith('.ts')
      ? await bundleVantleService()
      : await readFile(new URL('vantle-service.mjs', import.meta.url), 'utf8'),
  );
  return { text, revision: serviceBundleRevision(text) };
});

/** An installer embeds the text as lines, so the last one needs its end, or the machine would hash other bytes. */
export function normalizeServiceBundle(text: string): string {
  return text.replaceAll('\r\n', '\n').replace(/\n*$/, '\n');
}

export function serviceBundleRevision(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

export function bundleVantleService(): Promise<string> {
  return bundleForVantles(fileURLToPath(new URL('service/service-program.ts', import.meta.url)));
}

/** One file, for the oldest Node.js that a machine may have. */
export async function bundleForVantles(entryPoint: string): Promise<string> {
  const { build } = await import('esbuild');
  const { version } = JSON.parse(await readFile(new URL('../../../package.json', import.meta.url), 'utf8'));
  const { outputFiles } = await build({
    entryPoints: [entryPoint],
    bundle: true,
    write: false,
    platform: 'node',
    format: 'esm',
    target: 'node22',
    mainFields: ['module', 'main'],
    define: { 'process.env.RERORUV_APP_VERSION': JSON.stringify(version) },
    logLevel: 'warning',
  });
  return outputFiles[0]?.text ?? '';
}
