import type { BrowserExtensionRecord } from '../types/extension.ts';

/**
 * Permissions whose interfaces the app takes over from the engine or leaves out. They are taken out of an installed
 * copy's manifest, so the engine answers none of them beside the app.
 */
export const RUNTIME_UNKNOWN_EXTENSION_PERMISSIONS: ReadonlySet<string> = new Set(
  `accessibilityFeatures.modify accessibilityFeatures.read accessibilityPrivate accessibilityServicePrivate activityLogPrivate
   autofillPrivate autotestPrivate background bookmarks brailleDisplayPrivate browsingData certificateProvider chromeosInfoPrivate
   commandLinePrivate commands.accessibility contentSettings contextMenus contextualTasksPrivate cookies debugger declarativeContent
   desktopCapture developerPrivate devtools dictationPrivate documentScan downloads downloads.open downloads.shelf downloads.ui
   echoPrivate enterprise.deviceAttributes enterprise.hardwarePlatform enterprise.kioskInput enterprise.login
   enterprise.networkingAttributes enterprise.platformKeys enterprise.platformKeysPrivate enterprise.reportingPrivate experimental
   experimentalActor experimentalAiData favicon fileBrowserHandler fileManagerPrivate fileSystemProvider fontSettings gcm geolocation
   glicPrivate glicPrivate.invoke history homepage identity identity.email imageLoaderPrivate imageWriterPrivate indigoPrivate input
   inputMethodPrivate languageSettingsPrivate mdns mediaPlayerPrivate newTabPageOverride notifications omnibox omnibox.directInput
   pageCapture passwordsPrivate permissions platformKeys privacy processes proxyOverrideRulesPrivate readingList runtime
   safeBrowsingPrivate search searchProvider sessions settingsPrivate sidePanel smartCardProviderPrivate startupPages systemPrivate
   tabCapture tabCaptureForTab tabGroups terminalPrivate topSites transientBackground tts ttsEngine usersPrivate
   virtualKeyboardPrivate wallpaper webAuthenticationProxy webNavigation webcamPrivate webrtcDesktopCapturePrivate
   webrtcLoggingPrivate webrtcLoggingPrivate.audioDebug windows`.split(/\s+/),
);

/** Of those, what stays: an extension that reads its own manifest is to see it. */
export const IMPLEMENTED_EXTENSION_PERMISSIONS: ReadonlySet<string> = new Set(['downloads']);

/** What the app supplies in place of the engine. */
const SUPPLIED = new Set([
  'background',
  'contextMenus',
  'cookies',
  'downloads',
  'notifications',
  'privacy',
  'sidePanel',
  'webNavigation',
  'windows',
]);

/** Permissions that an extension gets nothing for in this browser. */
export const BROWSER_EXTENSION_ABSENT_CAPABILITIES: ReadonlySet<string> =
  RUNTIME_UNKNOWN_EXTENSION_PERMISSIONS.difference(SUPPLIED);

/** In the order in which the extension declared them. One beside which the app runs no code has the engine's. */
export const missingExtensionCapabilities = ({
  declaredPermissions,
  injected,
}: Pick<BrowserExtensionRecord, 'declaredPermissions' | 'injected'>): string[] =>
  injected === 'none'
    ? []
    : [...new Set(declaredPermissions.filter((name) => BROWSER_EXTENSION_ABSENT_CAPABILITIES.has(name)))];
