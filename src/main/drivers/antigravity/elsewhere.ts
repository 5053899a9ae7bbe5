import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AccountFile, Elsewhere } from '../elsewhere.ts';
import { ANTIGRAVITY_TOKEN_FILES, readAntigravityKeychainToken } from './antigravity-token.ts';

export const elsewhere: Elsewhere = {
  account: (local, root) => ({
    files: [tokenIn(local['HOME'] ?? local['USERPROFILE'] ?? homedir())],
    environment: { HOME: root, USERPROFILE: root },
  }),
};

function tokenIn(home: string): AccountFile {
  const [usual = '', ...others] = ANTIGRAVITY_TOKEN_FILES;
  const name = others.find((each) => !existsSync(join(home, usual)) && existsSync(join(home, each))) ?? usual;
  const substitute = (): Promise<string | undefined> => readAntigravityKeychainToken(home);
  return { name, source: join(home, name), target: name, isCredential: true, substitute };
}
