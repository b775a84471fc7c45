/** Hears words in sound: here each is a tone of its own pitch. Like the speech service, it knows nothing but the sound. */

/** Each word with its waves a second, which lie at least a third apart. */
export type Tones = Record<string, number>;

const framesInSecond = 50;
const quietLevel = 1000;
const pauseOfWord = 0.08;

interface Tone {
  start: number;
  frames: number;
  waves: number;
}

/** `asked` is what the address of the stream asks for; `answer` sends what the speech service would. */
export function createSoundEar(tones: Tones, asked: URLSearchParams, answer: (message: object) => void) {
  const frameBytes = 2 * Math.round(Number(asked.get("sample_rate")) / framesInSecond);
  const pauseOfUtterance = Number(asked.get("endpointing")) / 1000;
  let rest = Buffer.alloc(0);
  let second = 0;
  let silence = 0;
  let lastLevel = 0;
  let tone: Tone | null = null;
  let words: { word: string; start: number }[] = [];

  function tell(fields: object): void {
    const transcript = words.map(({ word }) => word).join(" ");
    answer({ type: "Results", channel: { alternatives: [{ transcript, words }] }, ...fields });
  }

  function endTone(): void {
    if (tone && tone.frames > 2) {
      const pitch = (tone.waves * framesInSecond) / tone.frames;
      const distance = ([, of]: [string, number]) => Math.abs(Math.log(of / pitch));
      const [[word] = [""]] = Object.entries(tones).toSorted((a, b) => distance(a) - distance(b));
      words.push({ word, start: tone.start });
    }
    tone = null;
  }

  function endUtterance(fields: object): void {
    endTone();
    if (words.length > 0) tell({ is_final: true, ...fields });
    words = [];
  }

  function hearFrame(frame: Buffer): void {
    const levels = Array.from({ length: frame.length / 2 }, (_, at) => frame.readInt16LE(at * 2));
    if (levels.some((level) => Math.abs(level) > quietLevel)) {
      silence = 0;
      tone ??= { start: second, frames: 0, waves: 0 };
      tone.frames++;
      tone.waves += levels.filter((level, at) => level >= 0 && (levels[at - 1] ?? lastLevel) < 0).length;
    } else {
      silence += 1 / framesInSecond;
      if (tone && silence >= pauseOfWord) {
        endTone();
        if (words.length > 0) tell({ is_final: false });
      }
      if (silence >= pauseOfUtterance) endUtterance({ speech_final: true });
    }
    lastLevel = levels.at(-1) ?? 0;
    second += 1 / framesInSecond;
  }

  return {
    hear(sound: Buffer): void {
      rest = Buffer.concat([rest, sound]);
      for (; rest.length >= frameBytes; rest = rest.subarray(frameBytes)) {
        hearFrame(rest.subarray(0, frameBytes));
      }
    },
    /** Nothing more is waited for. */
    finalize: () => endUtterance({ speech_final: false, from_finalize: true }),
  };
}
