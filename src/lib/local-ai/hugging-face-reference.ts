/** A model of the hub: its repository, and which of the files in it. */
export interface HuggingFaceModelReference {
  /** `owner/name` */
  repo: string;
  /** Such as `Q5_K_M`. */
  quant?: string;
  /** A GGUF file. */
  file?: string;
}

const MAX_LENGTH = 512;
const HOSTS = ['huggingface.co', 'hf.co'];
/**
 * One leading letter or digit plus up to 95 more, so 96 characters at most.
 */
const SEGMENT = /^[A-Za-z0-9][A-Za-z0-9._-]{0,95}$/;
const TAG = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;
const GGUF = /\.gguf$/i;

/** Reads `owner/repo`, `owner/repo:Q5_K_M`, `owner/repo/q5_k_m`, `owner/repo/file.gguf` and the hub's addresses; null for all else. */
export function parseHuggingFaceModelReference(value: string): HuggingFaceModelReference | null {
  const text = value.trim();
  if (text === '' || text.length > MAX_LENGTH) return null;
  if (/^https?:\/\//i.test(text)) return parseHuggingFaceUrl(text);
  const [owner = '', repository = '', ...tail] = text.split('/');
  // For "owner/repo:Q5_K_M" the name is "repo" and quant "Q5_K_M"; a second colon fills rest and
  // is refused.
  const [name = '', quant, ...rest] = repository.split(':');
  if (!SEGMENT.test(owner) || !SEGMENT.test(name) || rest.length > 0) return null;
  const repo = `${owner}/${name}`;
  const [last] = tail;
  if (last === undefined) {
    if (quant === undefined) return { repo };
    return TAG.test(quant) ? { repo, quant } : null;
  }
  // A quant after the colon and a further path part would name the file choice twice, so the pair
  // is refused.
  if (tail.length > 1 || quant !== undefined || !TAG.test(last)) return null;
  return GGUF.test(last) ? { repo, file: last } : { repo, quant: last };
}

function parseHuggingFaceUrl(raw: string): HuggingFaceModelReference | null {
  const url = URL.parse(raw);
  const host = url?.hostname.toLowerCase() ?? '';
  if (!url || !HOSTS.some((known) => host === known || host.endsWith(`.${known}`))) return null;
  const segments = url.pathname.split('/').filter(Boolean);
  const [owner = '', name = ''] = segments;
  if (!SEGMENT.test(owner) || !SEGMENT.test(name)) return null;
  const repo = `${owner}/${name}`;
  const resolve = segments.indexOf('resolve');
  // Skips "resolve" and the revision after it: in /owner/name/resolve/main/x.gguf the index is 2,
  // so the file starts at segment 4.
  const file = resolve === -1 ? '' : segments.slice(resolve + 2).join('/');
  // Other pages of a repository, such as /owner/name/tree/main, still yield the repository.
  if (file === '') return { repo };
  return GGUF.test(file) && TAG.test(file) ? { repo, file } : null;
}
