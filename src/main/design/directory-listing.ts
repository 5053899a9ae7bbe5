/*
 * Builds the HTML page that lists a folder. Names are read, filtered by the caller's rule, sorted
 * with folders first and cut to a limit. Sizes and times are then looked up, but only if nothing
 * was cut. Names and the title are escaped before they enter the markup, since a file name may
 * contain any of its characters.
 */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mapInBatches } from '../../lib/async/work-queue.ts';
import { formatDateTime } from '../../lib/formats/date-format.ts';
import { escapeHtml } from '../../lib/formats/html.ts';

interface ListingEntry {
  name: string;
  isDirectory: boolean;
  /**
   * Absent for folders, and wherever the facts were not or could not be looked up.
   */
  size?: number;
  modifiedAt?: number;
}

const MAX_LISTING_ENTRIES = 2_000;
const LISTING_STAT_CONCURRENCY = 32;
const INDEX_DOCUMENT = /^index\.x?html?$/i;
const UNITS = ['kB', 'MB', 'GB', 'TB'];
const STYLES = `
body { font: 14px system-ui; margin: 2rem auto; max-width: 60rem; padding: 0 1rem; color-scheme: light dark }
ul { list-style: none; padding: 0 }
li { display: grid; grid-template-columns: 1fr 6rem 12rem; gap: 1rem; padding: .25rem 0 }
li > span + span { text-align: right; opacity: .7 }`;

/** The page that stands for a folder without a page of its own. */
export async function renderDirectoryListing(
  folder: string,
  title: string,
  isHidden: (name: string) => boolean,
): Promise<string> {
  // The kind comes with the name, without a further call for each entry. A link counts as no
  // directory at this point, even if it leads to one.
  const found = (await readdir(folder, { withFileTypes: true }))
    .filter((entry) => !isHidden(entry.name))
    .map((entry): ListingEntry => ({ name: entry.name, isDirectory: entry.isDirectory() }))
    .sort(compareEntries);
  const shown = found.slice(0, MAX_LISTING_ENTRIES);
  // Sorted again because `withFacts` follows links: one that leads to a folder now belongs among
  // the folders. A cut listing skips this, so its rows have no size or time.
  const entries =
    found.length > shown.length
      ? shown
      : (await mapInBatches(shown, LISTING_STAT_CONCURRENCY, (entry) => withFacts(folder, entry))).sort(compareEntries);
  const name = escapeHtml(title || 'Folder');
  const cut = `<p>Only the first ${MAX_LISTING_ENTRIES} of ${found.length} entries are shown.</p>`;
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${name}</title><style>${STYLES}</style>
<h1>${name}</h1><ul>${entries.map(renderRow).join('\n')}</ul>${found.length > shown.length ? cut : ''}</html>`;
}

async function withFacts(folder: string, entry: ListingEntry): Promise<ListingEntry> {
  // A link that leads nowhere, or a file removed since the reading, keeps its row without facts.
  const info = await stat(join(folder, entry.name)).catch(() => undefined);
  if (!info) return entry;
  const isDirectory = info.isDirectory();
  return { ...entry, isDirectory, modifiedAt: info.mtimeMs, ...(info.isFile() && { size: info.size }) };
}

function renderRow({ name, isDirectory, size, modifiedAt }: ListingEntry): string {
  // With the slash, the link leads straight to the folder's page instead of through the server's
  // redirect.
  const slash = isDirectory ? '/' : '';
  const isIndex = !isDirectory && INDEX_DOCUMENT.test(name);
  const icon = isDirectory ? '📁' : isIndex ? '🏠' : '📄';
  // Without the dot, a name with a colon would be read as an address of another kind.
  const link = `<a href="./${escapeHtml(encodeURIComponent(name))}${slash}">${escapeHtml(name)}${slash}</a>`;
  const time = modifiedAt === undefined ? '' : formatDateTime(modifiedAt);
  return `<li data-name="${escapeHtml(name.toLowerCase())}"><span>${icon} ${link}${isIndex ? ' <small>Start here</small>' : ''}</span><span>${formatBytes(size)}</span><span>${time}</span></li>`;
}

function compareEntries(a: ListingEntry, b: ListingEntry): number {
  // Digits compare as numbers, so `page-2` comes before `page-10`.
  return Number(b.isDirectory) - Number(a.isDirectory) || a.name.localeCompare(b.name, undefined, { numeric: true });
}

/** In powers of 1,000. */
export function formatBytes(size: number | undefined): string {
  if (size === undefined) return '';
  if (size < 1_000) return `${size} B`;
  let value = size / 1_000;
  let unit = 0;
  // Stops at the last unit however large the value. For 2,345,678 the value goes from 2,345.678 to
  // 2.345678 in one step, which gives "2.3 MB".
  for (; value >= 1_000 && unit < UNITS.length - 1; unit += 1) value /= 1_000;
  return `${value < 10 ? value.toFixed(1) : Math.round(value)} ${UNITS[unit]}`;
}
