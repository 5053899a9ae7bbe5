/*
 * Checks the app's X11 clipboard from the side of another program, connected to the same display
 * as a client of its own. In one direction the app owns the clipboard and the other client asks
 * for it in several formats; in the other, that client offers a large picture which the app has to
 * collect in pieces. The two helpers speak the selection protocol by hand, so the clipboard is not
 * tested with its own code.
 */
import { afterAll, expect, test } from 'vitest';
import { X11Clipboard } from '../src/shell/chromium/x11-clipboard.ts';
import { x11, type XDisplay, type XEvent } from '../src/shell/chromium/x11-client.ts';
import { TestDesktop } from './test-desktop.ts';

/** What another program gets when it pastes. */
async function paste({ client, screen: [screen] }: XDisplay, format: string): Promise<string | undefined> {
  const atom = (name: string) =>
    new Promise<number>((resolve) => {
      client.InternAtom(false, name, (_error, number) => resolve(number));
    });
  const window = client.AllocID();
  client.CreateWindow(window, screen?.root ?? 0, 0, 0, 1, 1, 0, 0, 2, 0, {});
  // The listener is in place before the request goes out, so the answer can't slip by. Other
  // windows of this client may be answered too, hence the look at the requestor.
  const answered = new Promise<XEvent>((resolve) => {
    client.on('event', (event) => {
      if (event.name === 'SelectionNotify' && event.requestor === window) resolve(event);
    });
  });
  client.ConvertSelection(window, await atom('CLIPBOARD'), await atom(format), await atom('PASTED'));
  const { property } = await answered;
  // An answer without a property means that the owner can't give this format.
  if (!property) return undefined;
  return new Promise((resolve) => {
    // The length counts units of four bytes, so up to 16,384 bytes are read, plenty for the short
    // texts here.
    client.GetProperty(0, window, property, 0, 0, 4096, (_error, { data }) => resolve(data.toString()));
  });
}

/** Another program copies something large, which it hands over piece by piece. */
async function copy({ client, screen: [screen] }: XDisplay, format: string, pieces: Buffer[]): Promise<void> {
  const atom = (name: string) =>
    new Promise<number>((resolve) => {
      client.InternAtom(false, name, (_error, number) => resolve(number));
    });
  const [selection, type, inPieces] = [await atom('CLIPBOARD'), await atom(format), await atom('INCR')];
  const window = client.AllocID();
  client.CreateWindow(window, screen?.root ?? 0, 0, 0, 1, 1, 0, 0, 2, 0, {});
  let place = 0;
  // A piecewise transfer: the request is answered with a property of type INCR instead of the
  // data. Each time the reader deletes the property, the next piece is put in its place, and an
  // empty one, once the pieces have run out, marks the end.
  client.on('event', ({ name, requestor = 0, target = 0, property = 0, time = 0, wid, atom: changed, state }) => {
    if (name === 'SelectionRequest' && target === type) {
      place = property;
      // Deletions in the reader's window are reported only to those who asked for them. Without
      // this the first piece would never be sent.
      client.ChangeWindowAttributes(requestor, { eventMask: x11.eventMask.PropertyChange });
      client.ChangeProperty(0, requestor, property, inPieces, 32, [1]);
      client.SendEvent(requestor, 0, 0, { name: 'SelectionNotify', requestor, selection, target, time, property });
    }
    // State 1 means deleted. Writing a piece changes the same property and is reported as well, so
    // without this condition the pieces would overwrite each other unread.
    if (name === 'PropertyNotify' && changed === place && state === 1)
      client.ChangeProperty(0, wid, place, type, 8, pieces.shift() ?? Buffer.of());
  });
  client.SetSelectionOwner(window, selection);
  // Whatever is answered now, the server has also done what came before.
  await new Promise<void>((resolve) => {
    client.GetProperty(0, window, selection, 0, 0, 0, () => resolve());
  });
}

// The X11 client keeps the numbers of names for good, so all tries share one server.
let desktop: TestDesktop | undefined;

afterAll(() => {
  desktop?.stop();
});

test.skipIf(!TestDesktop.isAvailable())(
  'copied files can be pasted in a file manager, their text elsewhere, and copied pictures here',
  async () => {
    desktop ??= await TestDesktop.start();
    const { display } = desktop;
    const other = await new Promise<XDisplay>((resolve, reject) => {
      x11.createClient({ display }, (error, connected) => (error ? reject(error) : resolve(connected)));
    });
    // In Node an error event that nobody listens for is thrown and would end the test.
    other.client.on('error', () => {});
    const clipboard = new X11Clipboard(display);
    // The second writing has to replace the first entirely; no format may still offer the old
    // file.
    await clipboard.writeFiles(['/old'], 'old');
    await clipboard.writeFiles(['/home/maria/a b.ts', '/home/maria/ü'], 'a b.ts\nü');
    expect(await paste(other, 'text/uri-list')).toBe('file:///home/maria/a%20b.ts\r\nfile:///home/maria/%C3%BC\r\n');
    expect(await paste(other, 'x-special/gnome-copied-files')).toBe(
      'copy\nfile:///home/maria/a%20b.ts\nfile:///home/maria/%C3%BC',
    );
    expect(await paste(other, 'UTF8_STRING')).toBe('a b.ts\nü');
    expect(await paste(other, 'image/png')).toBeUndefined();
    expect(await clipboard.readImage()).toBeUndefined();
    // The length read back is the sum of both pieces, 200,000 and 1, so a reader that stopped
    // after the first would be found out.
    await copy(other, 'image/png', [Buffer.alloc(200_000, 'a'), Buffer.from('z')]);
    expect(await clipboard.readImage()).toHaveLength(200_001);
  },
);
