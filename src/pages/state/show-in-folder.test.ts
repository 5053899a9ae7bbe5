/*
 * A fake app that can show only `/there` proves that a false answer becomes an error naming the
 * path.
 */
import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { showInFolder } from './show-in-folder.ts';

test('a button that has no file to show says so', async () => {
  const invoke = async (_channel: string, path: string) => path === '/there';
  const api = { invoke } as unknown as PageApi;
  await showInFolder(api, '/there');
  await expect(showInFolder(api, '/gone')).rejects.toThrow('/gone can’t be shown');
});
