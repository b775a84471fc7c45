/** Kilobits a second by the number in a frame's header: of MPEG-1, and of its slower successors. */
const rates = [
  [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
  [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
] as const;

/** How many milliseconds an MP3 of a steady rate plays, as the speech service makes them; 0 for any other sound. */
export function mp3Length(audio: Uint8Array): number {
  const start = audio.findIndex((byte, at) => byte === 0xff && ((audio[at + 1] ?? 0) & 0xe6) === 0xe2);
  const [, kind = 0, rate = 0] = audio.subarray(Math.max(start, 0));
  const kilobits = start < 0 ? 0 : rates[(kind & 0x18) === 0x18 ? 0 : 1][rate >> 4];
  return kilobits ? ((audio.length - start) * 8) / kilobits : 0;
}
