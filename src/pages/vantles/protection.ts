import type { SshProtection } from '../../lib/types/vantle.ts';

const WORDS: Record<SshProtection['state'], string> = {
  'post-quantum': 'Safe from quantum computers, too.',
  classical: 'Safe today, but not from quantum computers.',
  unverified: 'How well the connection is protected is not known.',
};

export const protectionWords = (protection: SshProtection | undefined): string =>
  WORDS[protection?.state ?? 'unverified'];
