/**
 * Builds a humming WAV file of a wanted length, and works the length back out of the file's size.
 * 1000 ms give 8000 samples and 8044 bytes, which turn back into 1000.
 */
const SAMPLES_PER_MS = 8;
const HEADER_BYTES = 44;
const SILENCE = 128;
const NOTES_HZ = [262, 330, 392, 330];
const NOTE_MS = 400;

/** A WAV file of that length, which hums where a person would speak. */
export function humFor(durationMs: number): Uint8Array {
  const samples = Math.round(durationMs * SAMPLES_PER_MS);
  const bytes = new Uint8Array(HEADER_BYTES + samples);
  const header = new DataView(bytes.buffer);
  const rate = SAMPLES_PER_MS * 1000;
  // The dots only hold places: the little-endian numbers below overwrite them.
  bytes.set(new TextEncoder().encode('RIFF....WAVEfmt ....................data'));
  for (const [at, value] of Object.entries({ 4: bytes.length - 8, 16: 16, 24: rate, 28: rate, 40: samples })) {
    header.setUint32(Number(at), value, true);
  }
  // Uncompressed, one channel, one byte a sample.
  for (const [at, value] of Object.entries({ 20: 1, 22: 1, 32: 1, 34: 8 })) header.setUint16(Number(at), value, true);

  for (let sample = 0; sample < samples; sample += 1) {
    const notes = sample / SAMPLES_PER_MS / NOTE_MS;
    const pitch = NOTES_HZ[Math.floor(notes) % NOTES_HZ.length]!;
    // Each note swells from zero and fades back, so the pitch changes in silence. The peak of 40
    // keeps samples between 88 and 168, within a byte.
    const loudness = 40 * Math.sin(Math.PI * (notes % 1));
    bytes[HEADER_BYTES + sample] = SILENCE + loudness * Math.sin((2 * Math.PI * pitch * sample) / rate);
  }
  return bytes;
}

export const lengthOfHum = (byteLength: number) => (byteLength - HEADER_BYTES) / SAMPLES_PER_MS;
