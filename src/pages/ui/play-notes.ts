const NOTE_S = 0.14;

/** A short signal: notes in hertz, one after the other. */
export function playNotes(notes: readonly number[], loudness: number): void {
  const audio = new AudioContext();
  const volume = audio.createGain();
  volume.connect(audio.destination);
  const end = audio.currentTime + notes.length * NOTE_S;
  volume.gain.setValueAtTime(loudness, audio.currentTime);
  // Cut off at once, a note ends in a click.
  volume.gain.exponentialRampToValueAtTime(0.0001, end);
  const tones = notes.map((frequency, index) => {
    const tone = audio.createOscillator();
    tone.frequency.value = frequency;
    tone.connect(volume);
    tone.start(audio.currentTime + index * NOTE_S);
    tone.stop(audio.currentTime + (index + 1) * NOTE_S);
    return tone;
  });
  tones.at(-1)?.addEventListener('ended', () => void audio.close());
}
