import type { LocalVantle } from '../../../lib/types/vantle.ts';
import { LOCAL_VANTLE_ID } from '../../../lib/vantles/vantle.ts';

export const LOCAL_VANTLE: LocalVantle = {
  id: LOCAL_VANTLE_ID,
  kind: 'local',
  name: 'Local',
  icon: 'cpu',
  color: '#6b7280',
  hasPrivateKey: false,
  hasPassphrase: false,
  hasPublicKey: false,
  hasPassword: false,
  createdAt: 0,
  updatedAt: 0,
};
