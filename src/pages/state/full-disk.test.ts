/*
 * Raises notices about a full disk in several wordings, mixed with ones that must stay apart, and
 * checks the list after joining and after closing.
 */
import { expect, test } from 'vitest';
import { withOneFullDisk } from './full-disk.ts';
import { Notices } from './notices.ts';

test('one notice tells of a full disk and of all that it kept from being done, and closes as one', () => {
  const notices = new Notices();
  const rows = () => withOneFullDisk(notices.list.get());
  notices.fail('The plan was not saved: the disk is full. Make room there, then try again.');
  // A single notice has nothing to be joined with and comes back as it was.
  expect(rows()).toEqual(notices.list.get());
  notices.fail('No answer');
  notices.in({ projectId: 'shop' }).fail("ENOSPC: no space left on device, write '/a'", 'files');
  notices.add({
    kind: 'error',
    message: 'Your draft was not saved.',
    details: 'The disk is full. Make room there.',
  });
  // Here the reason is in the details: it is cut off with the colon before it, and "fatal: no
  // object" gets a full stop.
  notices.add({ kind: 'error', message: 'Committing failed.', details: 'fatal: no object: No space left on device' });
  notices.add({ id: 'disk-full', kind: 'error', message: "The disk is full, and the app can't save what you do." });
  notices.in({ projectId: 'shop', scopeBucketId: 'vantle:attic/t' }).fail('database or disk is full');
  const [joined, ...others] = rows();
  expect(joined).toMatchObject({
    message: expect.stringMatching(/^The disk is full/),
    details: 'The plan was not saved.\nYour draft was not saved.\nCommitting failed.\nfatal: no object.',
  });
  // "No answer" is not about the disk, and the last one concerns another machine's disk.
  expect(others.map(({ place }) => place?.scopeBucketId)).toEqual([undefined, 'vantle:attic/t']);
  if (joined) notices.close(joined);
  expect(rows()).toEqual(others);
});
