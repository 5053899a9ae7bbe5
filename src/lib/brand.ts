/** The product's names: a change of name touches this file and the package settings. */
export const APP_NAME = 'Reroruv';
/** What the operating system's integrations know the app by. */
export const APP_ID = 'com.hollowmere.reroruv';
/** For paths, storage keys and file names. */
export const APP_SLUG = 'reroruv';
export const ORG_SLUG = 'hollowmere';

/** Where people find the product; whoever distributes it enters the real addresses here. */
const WEBSITE_URL = 'https://reroruv.example';
export const DOWNLOAD_URL = `${WEBSITE_URL}/download`;
export const SOURCE_URL = `${WEBSITE_URL}/source`;
export const SUPPORT_EMAIL = 'support@reroruv.example';
/** Where a distributed build serves prototypes from; without it only a source tree shows previews of them. */
export const PROTOTYPE_PREVIEW_ORIGIN: string = '';

/** Tokens by which a site would take the in-app browser for something other than an ordinary one. */
const OWN_TOKENS = ['HeadlessChrome/', `${APP_NAME}/`, 'Chrome/'];

/** The user agent an ordinary browser of the same engine sends: no product token of ours, only the major version. */
export function brandUserAgent(userAgent: string, chromeVersion: string): string {
  const tokens = userAgent
    .split(' ')
    .filter((token) => token !== '' && !OWN_TOKENS.some((own) => token.startsWith(own)));
  const safari = tokens.findIndex((token) => token.startsWith('Safari/'));
  tokens.splice(safari === -1 ? tokens.length : safari, 0, `Chrome/${chromeVersion.split('.')[0]}.0.0.0`);
  return tokens.join(' ');
}
