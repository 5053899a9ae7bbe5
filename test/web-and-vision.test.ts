/*
 * Runs one agent turn against a scripted model server and checks that two utilities serve a model
 * declared without vision. The test registers a provider and a utility bundle through the page's
 * api, picks the models in the window, then lets the scripted model call the utilities. Their
 * results return as text in what the model hears, which is what the assertions read. Provider,
 * bundle and model choices must all be in place before the question is asked.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import type { PageApi } from '../src/lib/ipc/page-api.ts';
import { API_PACKAGES } from '../src/lib/types/providers/base-url-provider.ts';
import type { UtilityBundle } from '../src/lib/types/utility.ts';
import { AgentAtWork } from './support/agents-at-work.ts';
import { choose } from './support/person.ts';

declare const api: PageApi;

const KEY = 'search-key-4711';

test('a model that cannot see searches the web and has a picture described', { timeout: 240_000 }, async () => {
  await using work = await AgentAtWork.start('Claude Code');
  const { page, model } = work;
  const background = 'red';
  await sharp({ create: { width: 8, height: 8, channels: 3, background } }).toFile(join(work.folder, 'logo.png'));
  // The search answers only a request that carries the key, so a result address heard by the model
  // shows that the placeholder in the configured header was replaced by the stored credential.
  model.answerOther = (path, { headers }) =>
    path === '/search' && headers['x-key'] === KEY ? [200, { results: [{ url: 'https://herons.test/' }] }] : undefined;
  // Requests outside the scripted turn are told apart by their model id: 'seer' gets a description
  // of the picture, and anything else gets a title.
  model.sideAnswer = ({ body }) => ({ text: body['model'] === 'seer' ? 'A plain red square' : 'A title' });

  const provider = {
    harnessId: 'claude-code',
    npm: API_PACKAGES.anthropic,
    name: 'Garden',
    baseURL: model.url,
    apiKey: 'key',
    models: [
      { id: 'mole', name: 'Mole', vision: false },
      { id: 'seer', name: 'Seer', vision: true },
    ],
  };
  const bundle: UtilityBundle = {
    name: 'Search',
    utilities: [
      {
        definition: {
          kind: 'web_search',
          name: 'Field guide',
          description: '',
          config: { endpoint: `${model.url}/search`, headers: { 'X-Key': '{env:KEY}' } },
          // The agent's own search would take the place of the default binding.
          harnessBindings: [{ harnessId: '*', strategy: 'environment', nativeCapability: 'field_guide' }],
        },
        credentials: [{ id: 'key', label: 'Key', value: KEY, required: true, environmentVariable: 'KEY' }],
      },
    ],
  };
  await page.evaluate((input) => api.invoke('baseUrlProviders:create', input), provider);
  const [search] = await page.evaluate((input) => api.invoke('utilities:installBundle', input), bundle);
  await choose(page, 'Model', /Mole/);
  await page.keyboard.press('Control+,');
  await page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Utilities' }).click();
  await page.getByTitle('Image descriptor').click();
  await choose(page, 'Describes with', /Seer/);
  await page.getByRole('combobox', { name: 'Describes with' }).getByText('Seer').waitFor();
  await page.getByRole('button', { name: 'Settings', exact: true }).first().click();

  const web = { utility_id: search?.id };
  const eyes = { utility_id: 'tdl:image-descriptor' };
  // Only logo.png was written to the folder, so the second source exercises the path of a missing
  // file.
  const images = ['logo.png', 'gone.png'].map((source) => [{ id: source, type: 'path', source }]);
  await work.ask(
    'What is it about?',
    work.call('tdl_util_init', { inputs: [web, eyes] }),
    work.call('tdl_util_use', { ...web, operation: 'web_search', input: { query: 'herons' } }),
    ...images.map((each) => work.call('tdl_util_use', { ...eyes, operation: 'describe', input: { images: each } })),
    { text: 'Herons, in red.' },
  );
  await work.answered('Herons, in red.');
  expect(work.heard).toContain('Two-letter ISO 639-1 language code');
  expect(work.heard).toContain('https://herons.test/');
  expect(work.heard).toContain('"description":"A plain red square"');
  expect(work.heard).toContain('Image descriptor source is not a readable file: gone.png');
  // The key may travel to the search endpoint, but none of the text sent to the model may hold it.
  expect(model.requests.map(({ text }) => text).join()).not.toContain(KEY);
});
