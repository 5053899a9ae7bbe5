/*
 * Pins down how studio documents are validated and how captions, clips and critiques behave at
 * their edges. Most cases build a small ten-second film with the helpers below, run one operation
 * and compare the result with numbers worked out by hand. The editing functions change what they
 * are given, so cases that need the earlier state make a fresh one or clone it first.
 */
import { expect, it } from 'vitest';
import type { VideoCaption, VideoEdit, VideoEditAsset, VideoEditRegion, VideoEditTrack } from '../types/video.ts';
import { parseVideoSrt, roomForCaption, timeVideoCaption, trimVideoCaptions, videoCaptionsSrt } from './captions.ts';
import { cutFromFilm } from './cut-from-film.ts';
import {
  newVideoEditClip,
  recordVideoEditChange,
  removeVideoEditClip,
  splitVideoEditClip,
  trimVideoEditClip,
} from './edit-model.ts';
import { validateVideoReviewEvidence } from './review-evidence.ts';
import { validateVideoStudio } from './studio-document.ts';

/**
 * Its 10 s are the limit that the clip tests run into, both when a clip reads too far and when one
 * is stretched.
 */
const film: VideoEditAsset = {
  id: 'film',
  name: 'film.mp4',
  source: 'assets/film.mp4',
  kind: 'video',
  duration: 10,
  width: 320,
  height: 180,
  hasAudio: true,
};
const track = (id: string, kind: VideoEditTrack['kind'] = 'video'): VideoEditTrack => ({
  id,
  name: id,
  kind,
  locked: false,
  muted: false,
  hidden: false,
  volume: 1,
});

/**
 * Each clip is a tuple of ID, track, start and duration. The ID is spread last so that it replaces
 * the one from newVideoEditClip, which lets the tests address clips by name. There are two picture
 * tracks and one for captions.
 */
function edit(...clips: [id: string, trackId: string, start: number, duration: number][]): VideoEdit {
  return {
    version: 1,
    background: 'black',
    duration: 10,
    assets: [film],
    tracks: [track('a'), track('b'), track('words', 'caption')],
    clips: clips.map(([id, trackId, start, duration]) => ({ ...newVideoEditClip(film, trackId, start, duration), id })),
    regions: [],
    changes: [],
  };
}

/**
 * Reduces clips to track, start, duration and source start, the four numbers and names that
 * cutting and trimming are judged by.
 */
const spans = ({ clips }: VideoEdit): [string, number, number, number][] =>
  clips.map(({ trackId, start, duration, sourceStart }) => [trackId, start, duration, sourceStart]);

it('fills in what a document leaves out, drops what it does not know, and names the first fault', () => {
  const caption = (start: number, end: number, more = {}): object => ({ text: 'Hi', start, end, ...more });
  // The version, the caption style, the audio tracks and most caption fields are left out here,
  // and several keys are surplus. A cut takes no time, so its 5 s are expected to come back as 0.
  const document = validateVideoStudio({
    controls: [{ key: 'A-b_9', label: 'Tint', kind: 'color', value: '#aBc123', min: 1 }],
    captions: [caption(0, 1, { transition: { kind: 'cut', duration: 5 } }), caption(1, 2, { other: 1 })],
    captionAppearance: { size: 0.05 },
    edit: edit(['one', 'a', 0, 10]),
    other: 1,
  });
  expect(document).toMatchObject({
    version: 1,
    controls: [{ key: 'A-b_9', label: 'Tint', kind: 'color', value: '#aBc123' }],
    captions: [
      { trackId: 'words', transition: { kind: 'cut', duration: 0 } },
      { text: 'Hi', start: 1, end: 2 },
    ],
    captionStyle: 'plain',
    audioTracks: [],
    captionAppearance: { size: 0.05, y: 0.86, font: 'system' },
  });
  // toMatchObject passes over additional keys, so the surplus one needs a check of its own.
  expect(Object.keys(document)).not.toContain('other');
  // A validated document must pass again unchanged, or each round of saving and loading would
  // alter it.
  expect(validateVideoStudio(document)).toEqual(document);

  // The faulty controls have no label either, yet the expected sentence names another fault,
  // because readControl asks for the label last. The font toString is a name that plain objects
  // inherit, so a lookup that accepts inherited names would let it through. The second caption at
  // 0.9999 starts just before the first one ends at 1.
  const faults: [document: object, sentence: string][] = [
    [{ version: 2 }, 'Unsupported studio version'],
    [{ controls: {} }, 'controls must contain at most 32 entries'],
    [{ controls: [{ key: '9a' }] }, 'Control keys must be unique simple identifiers'],
    [{ controls: [{ key: 'a', kind: 'color', value: '#abc' }] }, 'a must be a hex color'],
    [{ controls: [{ key: 'a', kind: 'text', value: '', min: -200_000 }] }, 'minimum must be a number'],
    [{ captions: [caption(0, 1), caption(0.9999, 2)] }, 'Captions must be ordered and must not overlap'],
    [{ captions: [caption(0, 0.0005)] }, 'caption end must be a number'],
    [{ captionAppearance: { font: 'toString' } }, 'Choose a font from the app font library'],
    [{ captionTransition: { kind: 'fade' } }, 'caption transition seconds must be a number'],
    [{ captions: [caption(0, 1)], edit: { ...edit(), tracks: [] } }, 'Captions require a caption track'],
    [{ edit: edit(['one', 'a', 0, 12]) }, 'A clip reads "film.mp4" from 0 s to 12 s, but the file is 10 s long'],
  ];
  // toThrow looks for the sentence within the message, so the beginning of it is enough.
  for (const [raw, sentence] of faults) expect(() => validateVideoStudio(raw)).toThrow(sentence);
});

it('reads back the subtitles it wrote, and cuts captions with the picture', () => {
  // The blank line inside the first text would end a subtitle cue early, and 0.0004 s is less than
  // the format's milliseconds can hold. Both are expected to be gone after the round trip, as are
  // the words with their own times.
  const captions = [
    { text: 'One\n\ntwo', start: 0.0004, end: 2 },
    { text: 'Three', start: 62.3451, end: 64, words: [{ text: 'Three', start: 62.5, end: 63 }] },
  ];
  const srt = videoCaptionsSrt(captions);
  expect(srt).toContain('2\n00:01:02,345 --> 00:01:04,000\nThree\n');
  // The reader must cope with a byte order mark, Windows line ends and a point before the
  // milliseconds. The point is put into one timestamp only.
  expect(parseVideoSrt(`\uFEFF${srt.replaceAll('\n', '\r\n').replace(',345', '.345')}`)).toEqual([
    { text: 'One\ntwo', start: 0, end: 2 },
    { text: 'Three', start: 62.345, end: 64 },
  ]);
  // An hour with one digit is refused, and so is a cue without a line of times.
  expect(() => parseVideoSrt('1\n0:00:01,000 --> 00:00:02,000\nx')).toThrow('Invalid subtitle timestamp');
  expect(() => parseVideoSrt('1\nx')).toThrow('Invalid subtitle cue');

  // The window opens at 62.75 and lands at 10. The caption is cut to that opening and ends at 10 +
  // (64 - 62.75) = 11.25; its word ends at 10 + (63 - 62.75) = 10.25. The first caption ended long
  // before and drops out.
  expect(trimVideoCaptions(captions, 62.75, 70, 10)).toEqual([
    { text: 'Three', start: 10, end: 11.25, words: [{ text: 'Three', start: 10, end: 10.25 }] },
  ]);
  // No caption lies between 4 and 10, but the request still fails: 3,595 s plus a window of 6 s
  // goes beyond the 3,600 s of a timeline.
  expect(() => trimVideoCaptions(captions, 4, 10, 3_595)).toThrow('timeline start');
});

it('cuts a clip’s time out of the whole film, but not out of locked tracks', () => {
  const caption = (text: string, start: number, end: number): VideoCaption => ({ text, start, end, trackId: 'words' });
  const region = (id: string, start: number, duration: number, trackId?: string): VideoEditRegion => ({
    id,
    start,
    duration,
    x: 0,
    y: 0,
    width: 1,
    height: 1,
    kind: 'cover',
    amount: 100,
    color: '#000000',
    ...(trackId !== undefined && { trackId }),
  });
  // The clip to cut runs from 1.3 to 4.3. The captions stand before it, across its start, inside
  // it and right at its end; the regions repeat this, with one on a locked track.
  const document = validateVideoStudio({
    captions: [caption('before', 0, 1.1), caption('across', 1.1, 3), caption('gone', 3, 4), caption('after', 4.3, 5)],
    edit: {
      ...edit(['out', 'a', 1.3, 3], ['over', 'b', 0, 6]),
      regions: [region('across', 1, 5), region('inside', 2, 1), region('after', 5, 1), region('kept', 5, 1, 'locked')],
      tracks: [track('a'), track('b'), track('words', 'caption'), { ...track('locked', 'overlay'), locked: true }],
    },
  });
  cutFromFilm(document, 'out');
  // What follows moves 3 s earlier, so the last caption goes from 4.3–5 to 1.3–2. Ends are
  // compared in rounded tenths because the subtraction leaves fractions that are slightly off.
  expect(document.captions.map(({ text, start, end }) => [text, start, Math.round(end * 10)])).toEqual([
    ['before', 0, 11],
    ['across', 1.1, 13],
    ['after', 1.3, 20],
  ]);
  // The region across the cut loses 3 of its 5 s, and the one on the locked track stays at 5.
  expect(document.edit?.regions.map(({ id, start, duration }) => [id, start, duration])).toEqual([
    ['across', 1, 2],
    ['after', 2, 1],
    ['kept', 5, 1],
  ]);
  expect(validateVideoStudio(document)).toEqual(document);

  // Now the clip to cut lies on a locked track itself, and the whole document must stay as it was.
  // The clone is taken after locking, so that the lock does not count as a difference.
  document.edit!.tracks[1]!.locked = true;
  const before = structuredClone(document);
  cutFromFilm(document, 'over');
  expect(document).toEqual(before);
});

it('splits, trims and removes clips on the frame grid without moving what they show', () => {
  const split = edit(['one', 'a', 0, 4]);
  const [one] = split.clips;
  // At double speed a second of the timeline uses two of the file, which shows whether a split
  // works out the source start with the speed.
  Object.assign(one!, { speed: 2, sourceStart: 1, fadeOut: 1, transition: { kind: 'fade', duration: 1 } });
  // Half a frame after the clip's start is no place to split.
  expect(splitVideoEditClip(split, 'one', 0.5 / 30, 30)).toBeUndefined();
  // At 30 fps, 1.51 s is frame 45.3 and snaps to frame 45, which is 1.5 s. The second part then
  // reads from 1 + 1.5 × 2 = 4 s of the file. The answer is the ID of the new part.
  expect(splitVideoEditClip(split, 'one', 1.51, 30)).toBe(split.clips[1]!.id);
  expect(spans(split)).toEqual([
    ['a', 0, 1.5, 1],
    ['a', 1.5, 2.5, 4],
  ]);
  // The transition stays with the first part and the fade out goes to the second, so nothing fades
  // at the cut.
  expect(split.clips.map(({ fadeOut, transition }) => [fadeOut, transition.kind])).toEqual([
    [0, 'fade'],
    [1, 'none'],
  ]);

  const cut = edit(['gone', 'a', 2, 3], ['long', 'b', 1, 7], ['later', 'a', 6, 1]);
  // With 'all', the time from 2 to 5 leaves the other tracks too. The long clip, 1 to 8, is cut in
  // two: its rest starts at 2 and reads from 5 - 1 = 4 s, so it shows the same picture as before.
  removeVideoEditClip(cut, 'gone', 'all');
  expect(spans(cut)).toEqual([
    ['b', 1, 1, 0],
    ['b', 2, 3, 4],
    ['a', 3, 1, 0],
  ]);
  expect(cut.duration).toBe(7);

  const trimmed = edit(['one', 'a', 1, 3], ['two', 'a', 6, 2]);
  // The end is asked to go to 9 but stops at 6, where the next clip begins. Moving the start of
  // the second clip from 6 to 7 moves its source start by the same second.
  trimVideoEditClip(trimmed, 'one', 'end', 9, 30);
  trimVideoEditClip(trimmed, 'two', 'start', 7, 30);
  expect(spans(trimmed)).toEqual([
    ['a', 1, 5, 0],
    ['a', 7, 1, 1],
  ]);
  // With the last argument true the neighbour no longer stops the clip; the 10 s of its file do.
  // The film grows to 1 + 10 = 11 s.
  trimVideoEditClip(trimmed, 'one', 'end', 60, 30, true);
  expect(trimmed.clips[0]!.duration).toBe(10);
  expect(trimmed.duration).toBe(11);
  trimmed.tracks[0]!.locked = true;
  removeVideoEditClip(trimmed, 'one');
  expect(trimmed.clips).toHaveLength(2);
});

it('notes where an edit changed, and by whom', () => {
  const before = edit(['one', 'a', 0, 4], ['two', 'a', 5, 1]);
  const same = structuredClone(before);
  // Two equal edits leave no note.
  recordVideoEditChange(before, same, 'agent');
  expect(same.changes).toEqual([]);

  const next = structuredClone(before);
  removeVideoEditClip(next, 'two');
  // The list is already full with 100 entries, the most that validateVideoEdit accepts, so the new
  // note has to push out the oldest, whose ID is 0.
  next.changes = Array.from({ length: 100 }, (_, at) => ({ ...CHANGE, id: String(at) }));
  recordVideoEditChange(before, next, 'agent', [{ start: 4, end: 5 }]);
  expect(next.changes).toHaveLength(100);
  expect(next.changes[0]!.id).toBe('1');
  // The span passed in, 4 to 5, and the removed clip, 5 to 6, come out as one note from 4 to 6.
  expect(next.changes.at(-1)).toMatchObject({ start: 4, end: 6, label: 'Agent edit', reviewed: false });
});

/**
 * Declared below its first use, which works because the test bodies run after the module has been
 * evaluated.
 */
const CHANGE = { id: '', author: 'user', at: 0, start: 0, end: 1, label: 'Your edit', reviewed: true } as const;

it('takes a critique only from somebody who saw the beginning, the middle and the end', () => {
  const seen = (...times: number[]): object => ({
    frames: times.map((time) => ({ time, evidence: 'A title.', other: 1 })),
    playback: 'Smooth.',
    audio: 'A bell.',
  });
  // 2.5 s is exactly the earliest time that counts as the middle of 10 s, and 9.98 s is within the
  // last frame at 30 fps. The surplus key of each frame must be gone.
  expect(validateVideoReviewEvidence(seen(0, 2.5, 9.98), 10, 30).frames[1]).toEqual({
    time: 2.5,
    evidence: 'A title.',
  });
  // 9.9 s is on the timeline but about two frames too early for the end.
  expect(() => validateVideoReviewEvidence(seen(0, 5, 9.9), 10, 30)).toThrow('Inspect opening, middle and closing');
  expect(() => validateVideoReviewEvidence(seen(0, 5, 10.001), 10, 30)).toThrow('on the composition timeline');
  expect(() => validateVideoReviewEvidence(seen(0, 10), 10, 30)).toThrow('3 to 24 inspected frames');
  expect(() => validateVideoReviewEvidence({ ...seen(0, 5, 10), audio: ' ' }, 10, 30)).toThrow('intentional silence');
});

it('moves a caption with its words, and never over its neighbours', () => {
  // A function, since timeVideoCaption changes the list it is given and each call needs a fresh
  // one.
  const captions = (): VideoCaption[] => [
    { text: 'One', start: 0, end: 1 },
    { text: 'Two', start: 2, end: 3, words: [{ text: 'Two', start: 2, end: 2.5 }] },
    { text: 'Three', start: 5, end: 6 },
  ];
  const timed = (part: 'start' | 'end' | 'all', wanted: number): VideoCaption | undefined => {
    const all = captions();
    timeVideoCaption(all, 1, part, wanted);
    return all[1];
  };
  expect(timed('all', 3)).toMatchObject({ start: 3, end: 4, words: [{ start: 3, end: 3.5 }] });
  // The neighbours end at 1 and start at 5. A moved caption keeps its length of 1 s and stops
  // against them, a dragged edge stops there too, and an end dragged before its start leaves 0.05
  // s.
  expect([timed('all', 9), timed('all', 0), timed('start', 0), timed('end', 9), timed('end', 0)]).toMatchObject([
    { start: 4, end: 5 },
    { start: 1, end: 2 },
    { start: 1, end: 3 },
    { start: 2, end: 5 },
    { start: 2, end: 2.05 },
  ]);
});

it.each([
  ['where nothing stands', 1.2, { index: 1, start: 1.2, end: 2 }],
  ['behind the caption that stands there', 2.5, { index: 2, start: 3, end: 5 }],
  ['behind two that leave no room between them', 5.5, { index: 4, start: 7, end: 9 }],
  ['before the end of the film, where it would not be seen', 10, { index: 4, start: 8, end: 10 }],
])('puts a new caption %s', (_where, wanted, room) => {
  // These hide the helper of the same name. The gaps are 1 to 2, 3 to 5 and 7 to 10, and the
  // expected index is the caption's place in the ordered list.
  const spans = [
    [0, 1],
    [2, 3],
    [5, 6],
    [6, 7],
  ] as const;
  const captions = spans.map(([start, end]) => ({ text: '', start, end }));
  expect(roomForCaption(captions, wanted, 10)).toEqual(room);
  // In a film of 7 s nothing is free from 6.5 on, and the earlier gaps are not offered.
  expect(roomForCaption(captions, 6.5, 7)).toBeUndefined();
});
