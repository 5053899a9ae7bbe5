/*
 * Gets media into a folder in two ways: by downloading a link, or by having the model the user
 * assigned make a file and downloading that. Both check the input, find the folder through
 * `places`, save through the same download and shape their answer with the same helper. When
 * generating, the download runs inside the service's run, which therefore ends only once the save
 * has succeeded or failed. The class holds nothing but its options, so calls share no state here.
 */
import { isAbsolute } from 'node:path';
import { DESIGN_CRAFTS, isMediaCraft, MEDIA_CRAFTS } from '../../../lib/design/crafts.ts';
import { EXPERT_FALLBACK_GUIDANCE, mediaModelForKind } from '../../../lib/design/experts.ts';
import { errorText } from '../../../lib/error-text.ts';
import { parseMediaModelRef } from '../../../lib/providers/media-models.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { AppConfig } from '../../../lib/types/app-config.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { requiredString } from '../../utilities/gateway-input.ts';
import type { DesignOperationContext } from '../preview/operation-context.ts';
import type { AuthoredWorkPlacement, WorkPlaces } from '../roots/work-places.ts';
import { requestedFileName, saveDesignMedia } from './design-media.ts';
import type { MediaGenerationService } from './media-generation-service.ts';
import { MAX_DESIGN_MEDIA_SOURCE_LENGTH, type SavedRemoteMedia } from './remote-media.ts';

const MAX_PROMPT_LENGTH = 4_000;
const MAX_OPTIONS = 24;
/**
 * Applies to the options alone, written as JSON; the prompt has its own limit.
 */
const MAX_INPUT_JSON_LENGTH = 4_000;
/**
 * One to 48 characters, the first a letter: "text" and "input_text" pass, "Text" and "2nd" don't.
 */
const PROMPT_FIELD = /^[a-z][a-z0-9_]{0,47}$/;

interface SavedMediaAnswer {
  /** Relative to the root that holds the folder; absolute where the folder is named so. */
  file: string;
  directory: string;
  /** How the design's pages refer to it. */
  reference: string;
  kind: string;
  mime: string;
  bytes: number;
}

interface MediaOperationsOptions {
  places: Pick<WorkPlaces, 'find'>;
  service: Pick<MediaGenerationService, 'generate'>;
  config(): Promise<Pick<AppConfig, 'design'>>;
  /** Null while the thread is in no session. */
  sessionKind(context: DesignOperationContext): Promise<AuthoredWorkKind | null>;
  fetch?: typeof fetch;
}

/** What an agent does to get pictures, clips and sounds into its folder. */
export class MediaOperations {
  readonly #options: MediaOperationsOptions;

  constructor(options: MediaOperationsOptions) {
    this.#options = options;
  }

  async saveMedia(
    input: UnknownRecord,
    context: DesignOperationContext,
    kind: AuthoredWorkKind = 'design',
  ): Promise<SavedMediaAnswer & { note: string }> {
    const source = requiredString(input['source'], 'source', MAX_DESIGN_MEDIA_SOURCE_LENGTH);
    const name = requestedFileName(input['name']);
    const place = await this.#options.places.find(context, kind, input['directory']);
    // An undefined name leaves the naming to the download.
    const saved = await saveDesignMedia({ directory: place.absolute, source, name, fetch: this.#options.fetch });
    const answer = answerFor(saved, place);
    return {
      ...answer,
      note: `Saved the ${saved.kind} into ${place.display}. Reference it from the page as "${answer.reference}", then preview the folder to check it renders.`,
    };
  }

  /** Everything is checked before the provider is asked, so that a bad call costs no generation. */
  async generate(
    input: UnknownRecord,
    context: DesignOperationContext,
  ): Promise<SavedMediaAnswer & { model: string; provider: string; note: string }> {
    const { kind: craft } = input;
    if (!isMediaCraft(craft))
      throw new TypeError(`kind must be one of ${MEDIA_CRAFTS.join(', ')}, and "${String(craft)}" is not`);
    const prompt = requiredString(input['prompt'], 'prompt', MAX_PROMPT_LENGTH);
    const name = requestedFileName(input['name']);
    // Built before the settings are read, so a bad option is reported even when no model is
    // assigned.
    const request = buildMediaGenerationInput(prompt, readOptions(input['options']), input['prompt_field']);
    const { work } = DESIGN_CRAFTS[craft];
    const model = mediaModelForKind((await this.#options.config()).design.assignments, craft);
    if (model === null) throw new Error(`The user has not put a model on ${work}. ${EXPERT_FALLBACK_GUIDANCE}`);
    const ref = parseMediaModelRef(model);
    if (ref === null)
      throw new Error(
        `The model assigned to ${work} is "${model}", which is not a model reference. Use "owner/name" or a version hash.`,
      );
    const kind = (await this.#options.sessionKind(context)) ?? 'design';
    // Found before the run starts, so that a directory which is refused costs nothing. The
    // callback below saves into this same place.
    const place = await this.#options.places.find(context, kind, input['directory']);
    // The service forgets the run even when this callback throws, so the address of a finished
    // file would be lost if the error didn't carry it.
    return this.#options.service.generate(craft, ref, request, async ({ url, providerLabel }) => {
      // Without a name the model gives one: each stretch of characters other than letters and
      // digits becomes one hyphen, so "acme/paint-2.1" turns into "acme-paint-2-1".
      const saved = await saveDesignMedia({
        directory: place.absolute,
        source: url,
        name: name ?? model.replaceAll(/[^a-z\d]+/gi, '-'),
        fetch: this.#options.fetch,
      }).catch((cause: unknown) => {
        // It is paid for, and the provider keeps it for a while.
        const made = `${providerLabel} has made the file, but it could not be saved: ${errorText(cause)}`;
        // The address ends the message on a line of its own, and the first error is kept as the
        // cause.
        throw new Error(`${made}\nGet it with save-media instead of another run: ${url}`, { cause });
      });
      const answer = answerFor(saved, place);
      return {
        ...answer,
        model,
        provider: providerLabel,
        note: `Generated the ${saved.kind} with ${model} on ${providerLabel} and saved it into ${place.display}. Reference it as "${answer.reference}". Preview the folder to check it renders, and look at it before describing it.`,
      };
    });
  }
}

/** The prompt goes under one name alone, which some models call differently. */
export function buildMediaGenerationInput(prompt: string, options: UnknownRecord, promptField: unknown): UnknownRecord {
  // The prompt is spread last, so an option called "prompt" can't replace it.
  if (promptField === undefined) return { ...options, prompt };
  // Anything but a string becomes an empty text here, which the pattern then refuses with the same
  // message.
  const field = typeof promptField === 'string' ? promptField.trim() : '';
  if (!PROMPT_FIELD.test(field)) throw new TypeError('prompt_field must be a short lowercase input name like "text"');
  // With the field "text", the prompt "A harbour" and options { text: "no", ratio: "1:1" }, the
  // result is { text: "A harbour", ratio: "1:1" }. No "prompt" key is added, since a model may not
  // know it.
  return { ...options, [field]: prompt };
}

function readOptions(value: unknown): UnknownRecord {
  if (value === undefined) return {};
  if (!isRecord(value)) throw new TypeError('options must be an object of provider input fields');
  // Counts the top level only. Deep nesting and long values are caught by the length below.
  if (Object.keys(value).length > MAX_OPTIONS) throw new TypeError(`options accepts at most ${MAX_OPTIONS} fields`);
  // Quotes, braces and keys count too: under the key "a", a plain text of 3,992 characters just
  // fits.
  if (JSON.stringify(value).length > MAX_INPUT_JSON_LENGTH) throw new TypeError('options is too large');
  // The caller's own object is returned, not a copy; buildMediaGenerationInput spreads it into a
  // new one and leaves it unchanged.
  return value;
}

function answerFor(
  { filename, path, kind, mime, bytes }: SavedRemoteMedia,
  { display, relative }: AuthoredWorkPlacement,
): SavedMediaAnswer {
  // A folder shown by its absolute path gets the file's full path with forward slashes. Otherwise
  // "video" and "acme-paint.png" join to "video/acme-paint.png", and an empty `relative` is
  // dropped, so that no slash leads the name.
  return {
    file: isAbsolute(display) ? toPosixPath(path) : [relative, filename].filter(Boolean).join('/'),
    directory: display,
    reference: `./${filename}`,
    kind,
    mime,
    bytes,
  };
}
