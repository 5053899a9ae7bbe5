/** How somebody gets a keychain, or opens the one that is there. */
export const keychainHelp = (platform: string): string =>
  platform === 'darwin'
    ? 'Open Keychain Access and unlock “login”, then try again.'
    : 'Unlock your keyring, or install one, such as gnome-keyring or KWallet, and sign in to your desktop again.';
