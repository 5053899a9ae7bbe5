import { isRecord } from '../../lib/validation.ts';

/** A file of a release, as its feed lists it. */
export interface UpdateFileInfo {
  url: string;
  /** In base64. */
  sha512: string;
  size?: number;
  isAdminRightsRequired?: true;
}

export interface UpdateInfo {
  version: string;
  files: UpdateFileInfo[];
  path: string;
  sha512: string;
  releaseName: string | null;
  releaseDate: string;
}

/** The one file that this machine installs. */
export interface UpdateArtifact {
  fileName: string;
  sha512: string;
  /** 0 when the feed doesn't say. */
  size: number;
  isAdminRightsRequired: boolean;
}

const VERSION = /^\d+(?:\.\d+)*(?:-[A-Za-z0-9.-]+)?$/;
const FILE_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;

/** Null for a file that could not be verified. */
export function toUpdateFileInfo(value: unknown): UpdateFileInfo | null {
  if (!isRecord(value)) return null;
  const { url, sha512, size, isAdminRightsRequired } = value;
  if (typeof url !== 'string' || url === '' || typeof sha512 !== 'string' || sha512 === '') return null;
  return {
    url,
    sha512,
    ...(typeof size === 'number' && Number.isFinite(size) && { size }),
    ...(isAdminRightsRequired === true && { isAdminRightsRequired }),
  };
}

/** Reads a feed, or the record of an update that lies on this machine; null for what names nothing that could be verified. */
export function toUpdateInfo(value: unknown): UpdateInfo | null {
  if (!isRecord(value) || typeof value.version !== 'string' || !Array.isArray(value.files)) return null;
  const files = value.files.map(toUpdateFileInfo).filter((file) => file !== null);
  const [main] = files;
  if (!main || !VERSION.test(value.version)) return null;
  return {
    version: value.version,
    files,
    path: typeof value.path === 'string' ? value.path : main.url,
    sha512: typeof value.sha512 === 'string' ? value.sha512 : main.sha512,
    releaseName: typeof value.releaseName === 'string' ? value.releaseName : null,
    releaseDate: typeof value.releaseDate === 'string' ? value.releaseDate : '',
  };
}

/** Whether the name can name nothing but a file directly in a folder: a feed must not choose the folder. */
export const isPlainFileName = (name: string): boolean => FILE_NAME.test(name);

export function selectUpdateArtifact(
  { files }: Pick<UpdateInfo, 'files'>,
  platform: NodeJS.Platform,
  arch: string,
): UpdateArtifact | null {
  const usable = files.filter(({ url, sha512 }) => isPlainFileName(url) && sha512 !== '');
  const ofKind = (kind: string): UpdateFileInfo | undefined => {
    const candidates = usable.filter(({ url }) => url.toLowerCase().endsWith(`.${kind}`));
    const forArm = candidates.filter(({ url }) => /arm64/i.test(url));
    const others = candidates.filter((file) => !forArm.includes(file));
    // An Apple processor runs both, so its own comes first.
    return arch === 'arm64' ? (forArm[0] ?? (platform === 'linux' ? undefined : others[0])) : others[0];
  };
  const kinds: Partial<Record<NodeJS.Platform, string[]>> = {
    darwin: ['zip', 'pkg', 'dmg'],
    win32: ['exe'],
    linux: ['appimage'],
  };
  const file = kinds[platform]?.map(ofKind).find((found) => found !== undefined);
  if (!file) return null;
  const { url, sha512, size = 0, isAdminRightsRequired = false } = file;
  return { fileName: url, sha512, size, isAdminRightsRequired };
}
