import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Codex's settings for a model of our own; nobody else is called at the start. */
export function codexConfiguration(
  modelUrl: string,
  { provider = ['requires_openai_auth = true'], more = [] }: { provider?: string[]; more?: string[] } = {},
): string {
  return [
    'model_provider = "scripted"',
    '[model_providers.scripted]',
    'name = "Scripted"',
    `base_url = "${modelUrl}/v1"`,
    'wire_api = "responses"',
    ...provider,
    '[features]',
    'plugins = false',
    '[analytics]',
    'enabled = false',
    ...more,
    '',
  ].join('\n');
}

/** A Codex home that is signed in with a key. */
export function configureCodex(folder: string, modelUrl: string, { key = 'key', more = [] as string[] } = {}): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'config.toml'), codexConfiguration(modelUrl, { more }));
  writeFileSync(join(folder, 'auth.json'), JSON.stringify({ auth_mode: 'apikey', OPENAI_API_KEY: key }), {
    mode: 0o600,
  });
}
