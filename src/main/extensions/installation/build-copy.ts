/*
 * Turns a package or a folder into a finished copy with a pinned identity. The source is unpacked
 * or copied into an emptied destination; then its manifest is read, given a key, handed to the
 * compatibility step and written back. Summary, icon and hash are taken last, so that they
 * describe the copy as it will run. Progress leaves through a callback, and failures reach the
 * caller as exceptions.
 */
import { copyFile, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ExtensionInjection, ExtensionInstallProgress } from '../../../lib/types/extension.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { injectCompatibilityPreamble, type CompatibilityCode } from '../copy/compatibility.ts';
import { hashExtensionDirectory } from '../copy/fingerprint.ts';
import {
  extensionPageFileExists,
  type ExtensionSourceSummary,
  readManifestIconDataUrl,
  readManifestObject,
  readManifestRecord,
  summariseExtensionSource,
  writeManifest,
} from '../copy/manifest.ts';
import { ORIGINAL_MANIFEST_FILE } from '../copy/site-rules.ts';
import { extractZipToDirectory } from '../copy/unpack.ts';
import { readCrxHeader } from '../packages/crx-header.ts';
import { verifyCrxProof } from '../packages/crx-proof.ts';
import { generateExtensionKey, isValidBase64Key } from '../packages/extension-key.ts';

/**
 * With 64, a package of 100 files sends one line at file 64 and then the total.
 */
const FILES_PER_REPORT = 64;

export interface ExtensionPrepareRequest {
  /** Emptied first. */
  destinationDir: string;
  /** A package goes before a folder. */
  crxPath: string | null;
  /**
   * Used only when crxPath is null. When both are null, the build throws.
   */
  folderPath: string | null;
  /** What the package was fetched as. */
  expectedId: string | null;
  compatibility: CompatibilityCode;
}

export interface PreparedExtensionSource extends ExtensionSourceSummary {
  iconDataUrl: string | null;
  /** Pinned into the copy's manifest; the id is drawn from it. */
  publicKeyBase64: string;
  sourceHash: string;
  injected: ExtensionInjection;
  /** The background's first file. */
  entry: string | null;
  /**
   * Stays 0 for a package: links in an archive are passed over uncounted.
   */
  skippedLinks: number;
  /**
   * True when the manifest names a popup whose file is absent. popupPath is then null and
   * hasButton false.
   */
  popupMissing: boolean;
}

export type PrepareProgress = Pick<ExtensionInstallProgress, 'phase' | 'detail' | 'receivedBytes' | 'totalBytes'>;
type Report = (phase: PrepareProgress['phase'], detail: string, receivedBytes?: number, totalBytes?: number) => void;

/** Makes the copy that will run, out of a package or a folder. It needs nothing of the desktop. */
export async function buildExtensionCopy(
  request: ExtensionPrepareRequest,
  onProgress: (progress: PrepareProgress) => void,
): Promise<PreparedExtensionSource> {
  const { destinationDir: folder, crxPath, folderPath, compatibility } = request;
  const report: Report = (phase, detail, receivedBytes = 0, totalBytes = 0) =>
    onProgress({ phase, detail, receivedBytes, totalBytes });
  // Leftovers of an earlier attempt would otherwise mix with the new files and enter the hash.
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });

  let publisherKey: string | undefined;
  let skippedLinks = 0;
  if (crxPath !== null) publisherKey = await unpackPackage(crxPath, request, report);
  else if (folderPath !== null) {
    report('unpacking', 'Copying the folder');
    skippedLinks = await copyDirectory(folderPath, folder);
    report('unpacking', skippedLinks > 0 ? `Copied, skipping ${skippedLinks} links` : 'Copied the folder');
  } else throw new Error('Nothing to install: neither a package nor a folder was given');

  // A source that brings a file of this name would have it taken for the checked manifest as soon
  // as site rules are applied.
  await rm(join(folder, ORIGINAL_MANIFEST_FILE), { recursive: true, force: true });

  report('pinning', 'Pinning the extension identity');
  const manifest = await readManifestObject(folder);
  // The key that was proven for a package goes before the one in its manifest. A folder has no
  // proven key, so it keeps its own valid one or gets a generated one.
  const publicKeyBase64 = publisherKey ?? ownKeyOf(manifest) ?? generateExtensionKey();
  manifest['key'] = publicKeyBase64;

  report('compat', 'Installing the compatibility layer');
  const { injection: injected, entry } = await injectCompatibilityPreamble(folder, manifest, compatibility);
  // Has to come before the summary below, which reads the manifest from the disk again and needs
  // the pinned key in it.
  await writeManifest(folder, manifest);

  report('registering', 'Reading the finished extension');
  const summary = summariseExtensionSource(await readManifestRecord(folder));
  const popupMissing = summary.popupPath !== null && !(await extensionPageFileExists(folder, summary.popupPath));
  // The hash is taken after the last write to the folder; a later change to any file would make it
  // disagree with the copy.
  return {
    ...summary,
    popupPath: popupMissing ? null : summary.popupPath,
    hasButton: summary.hasButton && !popupMissing,
    iconDataUrl: await readManifestIconDataUrl(folder, manifest),
    publicKeyBase64,
    sourceHash: await hashExtensionDirectory(folder),
    injected,
    entry,
    skippedLinks,
    popupMissing,
  };
}

/** Answers the key of its publisher, who is proven to have signed it. */
async function unpackPackage(
  crxPath: string,
  { expectedId, destinationDir }: ExtensionPrepareRequest,
  report: Report,
): Promise<string> {
  report('unpacking', 'Reading the package');
  const crx = await readCrxHeader(crxPath, expectedId);
  if (!crx.publicKey) throw new Error('The package carried no publisher key, so its identity cannot be pinned');
  // A package with a sound signature may still belong to another extension. With a null
  // expectedId, whatever id the package has is accepted.
  if (expectedId !== null && crx.id !== expectedId)
    throw new Error('The package is signed by a different publisher than the id it was fetched for');
  const bytes = await readFile(crxPath);
  // A view on the same memory, not a second copy of the package.
  const archive = bytes.subarray(crx.payloadOffset);
  // Has to stand before the extraction, so that nothing of the archive lies on the disk until the
  // proof was checked.
  verifyCrxProof(crx, archive);
  report('unpacking', 'Unpacking the package', 0, bytes.length);
  const total = await extractZipToDirectory(archive, destinationDir, (count) => {
    if (count % FILES_PER_REPORT === 0) report('unpacking', `Unpacked ${count} files`, 0, bytes.length);
  });
  report('unpacking', `Unpacked ${total} files`);
  return crx.publicKey.toString('base64');
}

/** Answers how many symbolic links it left out. Anything else that is no file or folder is left out as well. */
async function copyDirectory(source: string, destination: string): Promise<number> {
  await mkdir(destination, { recursive: true });
  let links = 0;
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [join(source, entry.name), join(destination, entry.name)];
    // The entry describes the link itself, not its target, so a link to a folder is never entered
    // and cannot lead the copying in circles. Links found in subfolders are added to the same sum.
    if (entry.isSymbolicLink()) links += 1;
    else if (entry.isDirectory()) links += await copyDirectory(from, to);
    else if (entry.isFile()) await copyFile(from, to);
  }
  return links;
}

const ownKeyOf = ({ key }: UnknownRecord): string | undefined => (isValidBase64Key(key) ? key : undefined);
