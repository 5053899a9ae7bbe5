import type { AgentRecord } from '../agent-record.ts';
import { piped, siteOf, unix, windowsPiped } from '../installation.ts';
import { museSignIn } from './sign-in.ts';

/** Without it Zado Code cannot be installed from the app. */
const SITE = siteOf(process.env['RERORUV_ZADO_CODE_URL']);

/** It is always started without what a project sets up, and its maker publishes no list of its releases. */
export const agent: AgentRecord = {
  driver: async () => (await import('./muse-driver.ts')).MuseDriver,
  signIn: museSignIn,
  ...(SITE !== undefined && {
    installation: {
      pageUrl: SITE,
      commands: {
        ...unix({ native: piped(`${SITE}/install.sh`, 'sh') }),
        win32: { native: windowsPiped(`${SITE}/install.ps1`) },
      },
    },
  }),
  // No driver of it runs with them.
  accounts: { environment: (folder) => ({ XDG_CONFIG_HOME: `${folder}/config`, XDG_DATA_HOME: `${folder}/data` }) },
};
