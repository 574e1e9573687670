import * as z from 'zod';
import { delay } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { DICTATION_AUDIO, type DictationErrorCode } from '#shared/voice/dictation.ts';
import { joinPassages } from '#shared/voice/recognition-socket.ts';
import type { SpeechServer, SpeechStatus } from '#shared/voice/speech-server.ts';

/** A server, and the way to reach it. */
export type ReachableServer = SpeechServer & { fetch: typeof fetch };

export interface Utterance {
  samples: Int16Array;
  /** Two letters. Some servers assume English without it. */
  language?: string;
  /** Words that the server should expect. */
  hotwords?: readonly string[];
}

interface Answer {
  status: number;
  body: string;
}

const answerSchema = z.object({ text: z.string() });
const requestTimeoutMs = 100_000;
/** Long enough for a server that loads its model first. */
const trialTimeoutMs = 60_000;
/** Long enough for a server that restarts. */
const retryDelaysMs = [500, 2000, 6000];
const longestPrompt = 800;
/** What whisper.cpp writes for a piece in which it hears nothing. */
const silenceMark = /\[BLANK_AUDIO\]/g;

export class SpeechServerError extends CodedError {
  declare readonly code: DictationErrorCode;

  constructor(code: DictationErrorCode, options?: ConstructorParameters<typeof CodedError>[1]) {
    super(code, options);
  }
}

/** Returns what the server hears. Retries transient failures. */
export async function transcribe(
  server: ReachableServer,
  utterance: Utterance,
  signal: AbortSignal,
  delaysMs: readonly number[] = retryDelaysMs,
): Promise<string> {
  for (let attempt = 0; ; attempt += 1) {
    const isLast = attempt === delaysMs.length;
    let answer: Answer | undefined;
    try {
      answer = await ask(server, utterance, signal);
    } catch (error) {
      signal.throwIfAborted();
      // A server that has not answered for so long is too slow for the next attempt as well.
      const isTimeout = error instanceof DOMException && error.name === 'TimeoutError';
      if (isLast || isTimeout)
        throw new SpeechServerError('SPEECH_SERVER_UNREACHABLE', { cause: error });
    }
    const isTransient = !answer || answer.status === 429 || answer.status >= 500;
    if (answer && (isLast || !isTransient)) return readText(answer);
    await delay(delaysMs[attempt]!, signal);
  }
}

/** Sends a second of silence, and returns why the server cannot be used. */
export async function trySpeechServer(server: ReachableServer): Promise<SpeechStatus['failure']> {
  const utterance = { samples: new Int16Array(DICTATION_AUDIO.sampleRate) };
  try {
    await transcribe(server, utterance, AbortSignal.timeout(trialTimeoutMs), []);
    return undefined;
  } catch (error) {
    if (!(error instanceof SpeechServerError)) return 'unreachable';
    if (error.code === 'SPEECH_SERVER_REFUSED') return 'refused';
    return error.code === 'SPEECH_SERVER_UNREACHABLE' ? 'unreachable' : 'unsuitable';
  }
}

function readText({ status, body }: Answer): string {
  const { data } = answerSchema.safeParse(parseJson(body));
  if (status < 300 && data) {
    // Some servers put each sentence on a line of its own.
    const lines = data.text.replaceAll(silenceMark, '').split('\n');
    return joinPassages(lines.map((line) => line.trim()));
  }
  if (status === 401 || status === 403) throw new SpeechServerError('SPEECH_SERVER_REFUSED');
  // A proxy answers like this in place of a server that is not running.
  if (status >= 502 && status <= 504) throw new SpeechServerError('SPEECH_SERVER_UNREACHABLE');
  const message = `The speech server answered ${status}`;
  throw new SpeechServerError('SPEECH_SERVER_FAILED', { message });
}

async function ask(
  { url, apiKey, model, fetch }: ReachableServer,
  { samples, language, hotwords = [] }: Utterance,
  signal: AbortSignal,
): Promise<Answer> {
  const address = new URL(url);
  const base = address.pathname.replace(/(?:\/audio\/transcriptions)?(?<!\/)\/*$/, '') || '/v1';
  address.pathname = `${base}/audio/transcriptions`;
  const form = new FormData();
  // Every such server reads WAV.
  form.set('file', new Blob([toWav(samples)], { type: 'audio/wav' }), 'speech.wav');
  form.set('model', model || 'whisper-1');
  form.set('response_format', 'json');
  if (language) form.set('language', language);
  const prompt = hotwords.join(', ').slice(0, longestPrompt);
  if (prompt) form.set('prompt', prompt);
  const response = await fetch(address, {
    method: 'POST',
    headers: apiKey ? { authorization: `Bearer ${apiKey}` } : {},
    body: form,
    // A redirect would carry the speech and the key to another server.
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(requestTimeoutMs)]),
  });
  return { status: response.status, body: await response.text() };
}

function toWav(samples: Int16Array): Uint8Array<ArrayBuffer> {
  const { sampleRate, channels, bitDepth } = DICTATION_AUDIO;
  const frameBytes = (channels * bitDepth) / 8;
  const wav = Buffer.alloc(44 + samples.length * 2);
  wav.write('RIFF\0\0\0\0WAVEfmt ', 'latin1');
  wav.writeUInt32LE(wav.length - 8, 4);
  wav.writeUInt32LE(16, 16);
  wav.writeUInt16LE(1, 20); // PCM
  wav.writeUInt16LE(channels, 22);
  wav.writeUInt32LE(sampleRate, 24);
  wav.writeUInt32LE(sampleRate * frameBytes, 28);
  wav.writeUInt16LE(frameBytes, 32);
  wav.writeUInt16LE(bitDepth, 34);
  wav.write('data', 36, 'latin1');
  wav.writeUInt32LE(samples.length * 2, 40);
  for (const [index, sample] of samples.entries()) wav.writeInt16LE(sample, 44 + index * 2);
  return wav;
}
