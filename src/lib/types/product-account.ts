export interface ProductAccountSignIn {
  /** The address of the service. */
  apiBase: string;
  email: string;
  password: string;
  /** Makes a new account under this name. */
  name?: string;
}

export interface ProductAccountStatus {
  signedIn: boolean;
  /** Who signed in last, also after signing out, so that a page can fill in its form. */
  apiBase?: string;
  email?: string;
  name?: string;
}
