/** Written unquoted into a command of the macOS keychain, so it is one plain word. */
export const VANTLE_UTILITY_SECRET_SERVICE = 'reroruv-vantle-utilities';
