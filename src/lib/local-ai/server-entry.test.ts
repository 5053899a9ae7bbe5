import { describe, expect, it } from 'vitest';
import type { LocalAiServerEntry } from '../types/app-config.ts';
import {
  isLlamaCppHostValid,
  localAiEntryProblem,
  tokenizeLlamaCppFlags,
  validateLlamaCppServers,
} from './server-entry.ts';

const ROW: LocalAiServerEntry = {
  id: 'one',
  runtime: 'llama.cpp',
  name: 'One',
  modelPath: '/models/one.gguf',
  modelReference: '',
  host: '127.0.0.1',
  port: 8080,
  extraFlags: '',
};

it.each([
  ['--alias "my model" -c 4096', ['--alias', 'my model', '-c', '4096']],
  ['a""b', ['ab']],
  ["''", ['']],
  [String.raw`--model C:\new\x --name "it's open`, ['--model', String.raw`C:\new\x`, '--name', "it's open"]],
  ['  ', []],
])('splits the flags %j', (text, expected) => {
  expect(tokenizeLlamaCppFlags(text)).toEqual(expected);
});

it('takes a host without scheme, port or path', () => {
  const hosts = ['::1', '0.0.0.0', 'box.local', 'box:80', 'http://box', 'a b', 'box/x', '999.1.1.1', ''];
  expect(hosts.filter(isLlamaCppHostValid)).toEqual(['::1', '0.0.0.0', 'box.local']);
});

describe('a list of servers', () => {
  it('keeps the usable rows', () => {
    const hub = { ...ROW, id: 'hub', modelPath: '', modelReference: 'owner/repo:Q4_K_M' };
    const rows = validateLlamaCppServers([
      { ...ROW, port: 0, host: '' },
      { ...ROW, name: 'The same id' },
      { ...ROW, id: 'nameless', name: '  ' },
      { ...ROW, id: 'both', modelReference: 'owner/repo' },
      { ...ROW, id: 'retired', runtime: 'coreml' },
      hub,
      { ...hub, id: 'mlx', runtime: 'mlx' },
      null,
    ]);
    expect(rows).toEqual([ROW, hub]);
    expect(() => validateLlamaCppServers(Array(33).fill(ROW))).toThrow('At most 32 Llama.cpp servers can be saved');
  });

  it('says what is wrong with a row', () => {
    expect(localAiEntryProblem({ ...ROW, runtime: 'mlx', modelPath: '', modelReference: 'owner/repo:Q4' })).toContain(
      'An MLX model is one repository',
    );
    expect(localAiEntryProblem({ ...ROW, modelPath: '' })).toBe('Choose a local model or a Hugging Face reference');
  });
});
