import { join } from 'node:path';

/** Holds everything installed, below the configuration root. */
const STORE_FOLDER = join('browser', 'extensions');
/** In an extension's folder: the copy that runs. */
export const BROWSER_EXTENSION_SOURCE_DIR = 'source';
/** In an extension's folder, while an update takes its place. */
export const PREVIOUS_SOURCE_DIR = `${BROWSER_EXTENSION_SOURCE_DIR}.previous`;
/** Copies that are being built, and packages that are being fetched, lie on the store's disk: renames put them in place. */
const STAGING_DIR = '.staging';
const DOWNLOADS_DIR = '.downloads';
/** The engine's own, inside an extension that it has loaded. */
export const GENERATED_DIRECTORY_NAME = '_metadata';

export const extensionStoreRoot = (configRoot: string): string => join(configRoot, STORE_FOLDER);
export const extensionDirectory = (configRoot: string, id: string): string => join(extensionStoreRoot(configRoot), id);
export const extensionSourceDirectory = (configRoot: string, id: string): string =>
  join(extensionDirectory(configRoot, id), BROWSER_EXTENSION_SOURCE_DIR);
export const extensionStagingRoot = (configRoot: string): string => join(extensionStoreRoot(configRoot), STAGING_DIR);
export const extensionDownloadRoot = (configRoot: string): string =>
  join(extensionStoreRoot(configRoot), DOWNLOADS_DIR);
