/*
 * Copies text and files to the X11 clipboard and reads an image from it. X itself stores no
 * clipboard contents: writing keeps each format's bytes here and then claims the CLIPBOARD
 * selection, after which #answer serves other programs from that store. Reading goes the other
 * way, with a short-lived window that asks the current owner and gathers its reply. Both share one
 * connection, opened at first use and forgotten when it ends or fails to open.
 */
import { pathToFileURL } from 'node:url';
import type { Clipboard } from '../clipboard.ts';
import { x11, type XClient, type XDisplay, type XEvent } from './x11-client.ts';

const REPLACE = 0;
const ATOM_TYPE = 4;
const INPUT_ONLY = 2;
const NOTHING = 0;
const TEXT_TYPES = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain'];

const PASTE_LIMIT_MS = 5_000;
/**
 * Counted in units of four bytes, so a single read takes up to 256 MiB.
 */
const WHOLE = 2 ** 26;
const DELETED = 1;

interface Offer {
  readonly client: XClient;
  readonly root: number;
  readonly window: number;
  readonly selection: number;
  readonly targets: number;
}

/** A program keeps what it has copied, and hands it to each that pastes, until another one copies something. */
export class X11Clipboard implements Clipboard {
  readonly #display: string;
  /**
   * Kept as a promise, so that calls made while connecting share one connection and one window.
   */
  #offer: Promise<Offer> | undefined;
  /** By the number of its format. */
  #contents = new Map<number, Buffer>();

  constructor(display: string) {
    this.#display = display;
  }

  async writeFiles(paths: readonly string[], text: string): Promise<void> {
    const { client, window, selection } = await this.#reach();
    const addresses = paths.map((path) => pathToFileURL(path).href);
    const formats = new Map(TEXT_TYPES.map((type) => [type, text]));
    if (addresses.length > 0) {
      formats.set('text/uri-list', addresses.map((address) => `${address}\r\n`).join(''));
      formats.set('x-special/gnome-copied-files', ['copy', ...addresses].join('\n'));
    }
    this.#contents = new Map(
      await Promise.all(
        [...formats].map(async ([type, value]) => [await atomOf(client, type), Buffer.from(value)] as const),
      ),
    );
    // Comes after the contents are in place, since requests may arrive as soon as the window owns
    // the selection.
    client.SetSelectionOwner(window, selection);
  }

  writeText(text: string): Promise<void> {
    return this.writeFiles([], text);
  }

  async readImage(): Promise<Uint8Array | undefined> {
    const offer = await this.#reach();
    return await paste(offer, await atomOf(offer.client, 'image/png'));
  }

  /** A server that has no room for another program may have it later. */
  #reach(): Promise<Offer> {
    this.#offer ??= this.#connect().catch((error: unknown) => {
      this.#offer = undefined;
      throw error;
    });
    return this.#offer;
  }

  async #connect(): Promise<Offer> {
    const {
      client,
      screen: [screen],
    } = await new Promise<XDisplay>((resolve, reject) => {
      const connecting = x11.createClient({ display: this.#display }, (error, display) =>
        error ? reject(error) : resolve(display),
      );
      // Without a listener an emitted error would be thrown; one can come from a requestor whose
      // window is already gone.
      connecting.on('error', () => {});
      connecting.on('end', () => {
        this.#offer = undefined;
      });
    });
    if (!screen) throw new Error('The display has no screen');
    const window = client.AllocID();
    client.CreateWindow(window, screen.root, 0, 0, 1, 1, 0, 0, INPUT_ONLY, 0, {});
    const offer = {
      client,
      root: screen.root,
      window,
      selection: await atomOf(client, 'CLIPBOARD'),
      targets: await atomOf(client, 'TARGETS'),
    };
    client.on('event', (event) => this.#answer(offer, event));
    return offer;
  }

  #answer({ client, selection, targets }: Offer, event: XEvent): void {
    if (event.name === 'SelectionClear') this.#contents.clear();
    if (event.name !== 'SelectionRequest' || event.selection !== selection) return;
    const { requestor = 0, target = 0, time = 0 } = event;
    // Programs from before the rules leave the place to us.
    const property = event.property || target;
    const content = this.#contents.get(target);
    if (target === targets)
      client.ChangeProperty(REPLACE, requestor, property, ATOM_TYPE, 32, [targets, ...this.#contents.keys()]);
    else if (content) client.ChangeProperty(REPLACE, requestor, property, target, 8, content);
    const isKnown = target === targets || content !== undefined;
    // Sent after the property is written, because the requestor reads it on this notice. A
    // property of zero tells it that the format is not on offer.
    client.SendEvent(requestor, 0, 0, {
      name: 'SelectionNotify',
      requestor,
      selection,
      target,
      time,
      property: isKnown ? property : NOTHING,
    });
  }
}

/** Asks whoever has copied something for it in this format. What is large comes piece by piece, each fetched before the next. */
async function paste({ client, root, selection }: Offer, format: number): Promise<Buffer | undefined> {
  const place = await atomOf(client, 'PASTED');
  const inPieces = await atomOf(client, 'INCR');
  // A window of its own for each paste keeps a late answer to an abandoned one from being taken
  // for this one.
  const window = client.AllocID();
  const pieces: Buffer[] = [];
  const { promise, resolve } = Promise.withResolvers<Buffer | undefined>();
  let isInPieces = false;
  // Reading also deletes the property, which asks the owner for the next piece. The INCR
  // announcement itself is no part of the data; after it, an empty piece marks the end.
  const take = (): void =>
    client.GetProperty(1, window, place, 0, 0, WHOLE, (error, piece) => {
      if (error) return resolve(undefined);
      if (piece.type === inPieces) {
        isInPieces = true;
        return;
      }
      pieces.push(piece.data);
      if (!isInPieces || piece.data.length === 0) resolve(Buffer.concat(pieces));
    });
  const listen = ({ name, requestor, property, wid, state }: XEvent): void => {
    // A notice without a property is a refusal. Property changes count only once pieces are
    // announced, and those from our own deletions are passed over.
    const isAnswer = name === 'SelectionNotify' && requestor === window;
    if (isAnswer && !property) resolve(undefined);
    else if (isAnswer || (isInPieces && name === 'PropertyNotify' && wid === window && state !== DELETED)) take();
  };
  client.on('event', listen);
  // Limits the whole paste, not each piece; what has come by then is dropped.
  const limit = setTimeout(() => resolve(undefined), PASTE_LIMIT_MS);
  try {
    client.CreateWindow(window, root, 0, 0, 1, 1, 0, 0, INPUT_ONLY, 0, { eventMask: x11.eventMask.PropertyChange });
    client.ConvertSelection(window, selection, format, place);
    return await promise;
  } finally {
    clearTimeout(limit);
    client.off('event', listen);
    client.DestroyWindow(window);
  }
}

function atomOf(client: XClient, name: string): Promise<number> {
  return new Promise((resolve, reject) => {
    client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom)));
  });
}
