/*
 * Checks the scrcpy byte format in both directions: the control messages that the encoders write,
 * and the events that the parser reads from a hand-built video stream.
 */
import { expect, test } from 'vitest';
import {
  avcCodecString,
  DOWN,
  encodeKeycode,
  encodeResetVideo,
  encodeScroll,
  encodeText,
  encodeTouch,
  ScrcpyVideoParser,
  UP,
  type VideoEvent,
} from './scrcpy-format.ts';

const PLACE = { x: 100, y: 200, width: 1080, height: 1920 };

test('control messages are those of an independent client', () => {
  // Each key is the hex that its message must give. In the scrolls, 1 notch is 2048 (0800) and -1
  // is f800; 16 notches would be 32768, which a signed 16-bit number cannot hold, so 7fff is sent,
  // and -40 is first limited to -16, which is 8000.
  const messages = {
    '0200ffffffffffffffff00000064000000c804380780ffff0000000100000001': encodeTouch(DOWN, PLACE),
    '0001000000420000000000000000': encodeKeycode(UP, 66),
    '010000000368c3a9': encodeText('hé'),
    '0300000064000000c8043807800800f80000000000': encodeScroll(PLACE, 1, -1),
    '0300000064000000c8043807807fff800000000000': encodeScroll(PLACE, 16, -40),
    '11': encodeResetVideo(),
  };
  for (const [expected, message] of Object.entries(messages)) expect(message.toString('hex')).toBe(expected);
});

test('a long text is cut between two characters', () => {
  // The 149 letters take 298 bytes and the emoji 4 more, 302 in all. The limit of 300 falls inside
  // the emoji, so the cut moves back to 298.
  const message = encodeText('é'.repeat(149) + '😀');
  expect(message.readUInt32BE(1)).toBe(298);
  expect(message.subarray(5).toString()).toBe('é'.repeat(149));
});

/**
 * Builds a packet header: flags in the top byte, the high part of the time below them. Shifting
 * 0x80 by 24 gives a negative number, which `>>> 0` makes unsigned again, as the write needs. For
 * a session, `time` and `size` stand for width and height.
 */
const header = (flags: number, time: number, size: number): Buffer => {
  const bytes = Buffer.alloc(12);
  bytes.writeUInt32BE(((flags << 24) | Math.floor(time / 2 ** 32)) >>> 0, 0);
  bytes.writeUInt32BE(time % 2 ** 32, 4);
  bytes.writeUInt32BE(size, 8);
  return bytes;
};
const CONFIG = Buffer.from('0000000167640028ac00000168ee', 'hex');
const START = Buffer.from('0068323634', 'hex');

test('the same packets come out however the stream is cut', () => {
  const picture = Buffer.from('00000001658880', 'hex');
  const stream = Buffer.concat([
    START,
    header(0x80, 1080, 2400),
    header(0x40, 0, CONFIG.length),
    CONFIG,
    header(0x20, 2 ** 33 + 5, picture.length),
    picture,
  ]);
  // The time 2 ** 33 + 5 needs both header words, 2 in the upper and 5 in the lower, so losing the
  // high bits would show.
  const expected: VideoEvent[] = [
    { type: 'session', width: 1080, height: 2400 },
    { type: 'packet', config: true, key: false, ptsUs: 0, data: CONFIG },
    { type: 'packet', config: false, key: true, ptsUs: 2 ** 33 + 5, data: picture },
  ];
  // Size 1 splits every header and 17 ends the first piece exactly after the session header (5 +
  // 12 bytes), while the last size gives everything in one piece.
  for (const size of [1, 3, 17, stream.length]) {
    const parser = new ScrcpyVideoParser();
    const events = [];
    for (let at = 0; at < stream.length; at += size) events.push(...parser.push(stream.subarray(at, at + size)));
    expect(events).toEqual(expected);
  }
  expect(avcCodecString(CONFIG)).toBe('avc1.640028');
  expect(avcCodecString(picture)).toBeUndefined();
});

test('another codec and a packet beyond all sense are refused at once', () => {
  expect(() => new ScrcpyVideoParser().push(Buffer.from('0068323635', 'hex'))).toThrow(
    'The device encoder did not produce H.264 (codec id 1748121141)',
  );
  // Only a header is pushed, so the size must be refused without waiting for the data it
  // announces.
  expect(() => new ScrcpyVideoParser().push(Buffer.concat([START, header(0, 0, 2 ** 31)]))).toThrow(
    'Corrupt video packet of 2147483648 bytes',
  );
});
