import { rmSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { BaseUrlProvider } from '../../../lib/types/providers/base-url-provider.ts';
import { processExists } from '../../base/process-exists.ts';
import { linkInto } from '../headless/link-into.ts';
import { approvalPlugin } from './cline-approval-bridge.ts';

export const CUSTOM_PROVIDER_KIND = 'openai-compatible';

const PROVIDERS_FILE = 'data/settings/providers.json';
/** What the user has set up in Cline's own folder. Their plugins are left out: Cline follows no link to one. */
const OWN_SETUP = ['rules', 'skills', 'workflows', 'hooks'];

/** The files of one run. No two runs share any: a prompt could reach another's provider, or an old decision a new tool. */
export class ClineRunFolder {
  readonly path: string;

  private constructor(path: string) {
    this.path = path;
  }

  /** Also removes what instances left that are gone, since a key may be in it. */
  static async make(parent: string): Promise<ClineRunFolder> {
    await mkdir(parent, { recursive: true, mode: 0o700 });
    const abandoned = (await readdir(parent)).filter((name) => !processExists(Number.parseInt(name, 10)));
    await Promise.all(abandoned.map((name) => new ClineRunFolder(join(parent, name)).remove()));
    return new ClineRunFolder(await mkdtemp(join(parent, `${process.pid}-`)));
  }

  async folder(name: string): Promise<string> {
    const path = join(this.path, name);
    await mkdir(path, { recursive: true });
    return path;
  }

  /** Answers the variables with which Cline knows this provider and none of the user's sign-ins. */
  async seedCustomProvider(
    { baseURL, headers, models }: BaseUrlProvider,
    modelId: string | undefined,
    key: string | undefined,
  ): Promise<Record<string, string>> {
    const settings = {
      provider: CUSTOM_PROVIDER_KIND,
      apiKey: key || 'local',
      model: modelId,
      baseUrl: baseURL,
      headers,
      contextWindow: models.find(({ id }) => id === modelId)?.contextWindow,
    };
    const document = {
      version: 1,
      lastUsedProvider: CUSTOM_PROVIDER_KIND,
      providers: { [CUSTOM_PROVIDER_KIND]: { settings, updatedAt: new Date().toISOString(), tokenSource: 'manual' } },
    };
    const file = await this.#write(PROVIDERS_FILE, `${JSON.stringify(document, null, 2)}\n`);
    return { CLINE_DATA_DIR: join(this.path, 'data'), CLINE_PROVIDER_SETTINGS_PATH: file };
  }

  /** Cline finds plugins only in its configuration folder, so this stands in for the user's and shows what is in that. */
  async configure(approvals: string, offered: RegExp, ownFolder: string | undefined): Promise<string> {
    const config = join(this.path, 'config');
    await this.#write('config/plugins/reroruv-approvals.js', approvalPlugin(approvals, offered));
    if (ownFolder) await Promise.all(OWN_SETUP.map((name) => linkInto(join(ownFolder, name), join(config, name))));
    return config;
  }

  /** Never rejects. */
  async remove(): Promise<void> {
    await rm(this.path, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
  }

  /** For the end of the app, which waits for nothing. */
  removeKey(): void {
    rmSync(join(this.path, PROVIDERS_FILE), { force: true });
  }

  async #write(relativePath: string, text: string): Promise<string> {
    const path = join(this.path, relativePath);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text, { mode: 0o600 });
    return path;
  }
}
