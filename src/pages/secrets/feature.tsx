/*
 * Describes what secrets add to the app: a section beside a thread, a settings page and a command.
 * The two components are imported inside `later`, so their code is not loaded along with this
 * description.
 */
import { LockKeyhole } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';

export const secrets: Feature = {
  ContextSection: later(async () => (await import('./context-secrets.tsx')).ContextSecrets),
  settingsPages: [
    {
      id: 'secrets',
      name: 'Secrets',
      about: 'Keys and passwords for the programs of your projects',
      icon: LockKeyhole,
      Page: later(async () => (await import('./secrets-page.tsx')).SecretsPage),
      settings: [{ name: 'Add an env file', also: 'dotenv environment variables api key import' }],
    },
  ],
  commands: [
    {
      title: 'Show the secrets of projects',
      also: 'env environment variables keys',
      // Has to match the page's `id` above.
      run: ({ navigation }) => navigation.openSettings('secrets'),
    },
  ],
};
