import { clamp } from "../../../common/records.ts";

const blockSamples = 4096;

export interface Microphone {
  /** Samples in a second. */
  sampleRate: number;
  /** Hands on what is heard from now on, in blocks of 16-bit samples, the low byte first. */
  listen(onBlock: (bytes: Uint8Array) => void, onLost: () => void): void;
  close(): void;
}

/** Fails when the microphone may not be used. */
export async function openMicrophone(): Promise<Microphone> {
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { echoCancellation: true, noiseSuppression: true },
  });
  const context = new AudioContext();
  const source = context.createMediaStreamSource(stream);
  const sampler = context.createScriptProcessor(blockSamples, 1, 1);
  return {
    sampleRate: context.sampleRate,
    listen(onBlock, onLost) {
      sampler.onaudioprocess = ({ inputBuffer }) => onBlock(samplesToBytes(inputBuffer.getChannelData(0)));
      // As when its plug is pulled.
      for (const track of stream.getTracks()) track.onended = onLost;
      source.connect(sampler);
      sampler.connect(context.destination);
    },
    close() {
      sampler.onaudioprocess = null;
      sampler.disconnect();
      source.disconnect();
      for (const track of stream.getTracks()) track.stop();
      void context.close();
    },
  };
}

export function samplesToBytes(samples: Float32Array): Uint8Array {
  const bytes = new DataView(new ArrayBuffer(samples.length * 2));
  samples.forEach((sample, index) => {
    const level = clamp(sample, -1, 1);
    bytes.setInt16(index * 2, level * (level < 0 ? 0x8000 : 0x7fff), true);
  });
  return new Uint8Array(bytes.buffer);
}
