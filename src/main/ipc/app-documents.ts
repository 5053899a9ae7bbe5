import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** The app window, the browser permission prompt and the toast overlay over browser pages. */
const APP_DOCUMENTS = ['index.html', 'permission-prompt.html', 'browser-overlay.html'] as const;

interface AppDocumentsOptions {
  /** Folder of the built pages. */
  pagesDirectory: string;
  /** An installed build never trusts a page server. */
  shippedBuild: boolean;
  environment?: NodeJS.ProcessEnv;
}

/** The addresses of the app's own documents, the app window's first. */
export function appRendererNavigationTargets(options: AppDocumentsOptions): string[] {
  const { pagesDirectory, shippedBuild, environment = process.env } = options;
  const server = environment['RERORUV_DEV_SERVER_URL'];
  const production = shippedBuild || environment['RERORUV_BUILD_MODE'] === 'production';
  if (production || !server) return APP_DOCUMENTS.map((name) => pathToFileURL(join(pagesDirectory, name)).href);
  const [, ...children] = APP_DOCUMENTS;
  return [server, ...children.map((name) => `${server.replace(/\/$/, '')}/${name}`)];
}
