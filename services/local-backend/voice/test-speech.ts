import { buffer } from 'node:stream/consumers';
import { startServer } from '#test/http-servers.ts';

const sampleRate = 16_000;
const wordSamples = 0.25 * sampleRate;

interface HeardSpeech {
  text: string;
  seconds: number;
  fields: Record<string, string>;
}

/** Returns samples in which each digit is a tone of its own, and each blank is a second of silence. */
export function speak(text: string): Int16Array {
  return Int16Array.from(
    Array.from(text).flatMap((word) => {
      const hertz = 400 + Number(word) * 200;
      const gap = noise(0.12 * sampleRate);
      if (word === ' ') return noise(sampleRate);
      const tone = Array.from({ length: wordSamples }, (_, at) =>
        Math.round(8000 * Math.sin((2 * Math.PI * hertz * at) / sampleRate)),
      );
      return [...tone, ...gap];
    }),
  );
}

/** A status, or nothing. */
export type SpeechAnswer = number | 'broken off' | undefined;

/** Starts a speech server that hears the digits of `speak`. `answer` may prevent that. */
export async function startSpeechServer(answer: (count: number) => SpeechAnswer = () => 200) {
  const heard: HeardSpeech[] = [];
  let count = 0;
  const port = await startServer((incoming, outgoing) => {
    void buffer(incoming).then(async (body) => {
      count += 1;
      const status = answer(count);
      if (incoming.headers.authorization !== 'Bearer plum')
        return void outgoing.writeHead(401).end();
      if (status === undefined) return void incoming.socket.destroy();
      if (status === 'broken off') {
        outgoing.writeHead(200, { 'content-length': 100 });
        return void outgoing.write('{"text":', () => incoming.socket.destroy());
      }
      if (status !== 200) return void outgoing.writeHead(status).end('Out of order');
      const headers = { 'content-type': incoming.headers['content-type'] ?? '' };
      const form = await new Response(new Uint8Array(body), { headers }).formData();
      const wav = Buffer.from(await (form.get('file') as File).arrayBuffer());
      const samples = new Int16Array(new Uint8Array(wav.subarray(44)).buffer);
      const text = listen(samples);
      const fields = [...form].filter(
        (entry): entry is [string, string] => !(entry[1] instanceof File),
      );
      const seconds = samples.length / wav.readUInt32LE(24);
      heard.push({ text, seconds, fields: Object.fromEntries(fields) });
      // Some servers put each sentence on a line of its own.
      outgoing.end(JSON.stringify({ text: ` ${Array.from(text).join('\n ')}\n` }));
    });
  });
  return { server: { url: `http://127.0.0.1:${port}/v1`, apiKey: 'plum' }, heard };
}

function noise(length: number): number[] {
  return Array.from({ length }, (_, at) => ((at * 7919) % 31) - 15);
}

/** Each tone is long enough to be heard in full, so a word that is cut or repeated gives another text. */
function listen(samples: Int16Array): string {
  let text = '';
  let tone: number[] = [];
  const end = (): void => {
    const crossings = tone.filter(
      (sample, at) => at > 0 && sample >= 0 && tone[at - 1]! < 0,
    ).length;
    const digit = Math.round((crossings / tone.length) * (sampleRate / 200) - 2);
    const isWhole = Math.abs(tone.length - wordSamples) < 0.02 * sampleRate;
    if (tone.length > 80) text += isWhole ? digit : '?';
    tone = [];
  };
  for (let at = 0; at < samples.length; at += 80) {
    const part = Array.from(samples.subarray(at, at + 80));
    if (Math.max(...part) > 1000) tone.push(...part);
    else if (tone.length > 0) end();
  }
  if (tone.length > 0) end();
  return text;
}
