import { execFile, execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { findProgram } from '../scripts/setup.mjs';
import { createBrowserProgram } from './browser-program.ts';

/** What the speech server was asked for. */
interface Transcription {
  language: FormDataEntryValue | null;
  /** The words that the user expects to be heard. */
  prompt: FormDataEntryValue | null;
  seconds: number;
}

/** Without a voice and a recogniser, the browser's own test tones stand in for the sentence. */
const canListen = ['flite', 'sox', 'pocketsphinx_continuous'].every((name) => findProgram(name));

/**
 * Provides a browser whose microphone hears the sentence each time that it is opened, and a speech server that writes
 * it down.
 */
export class SpokenSentence {
  readonly #folder = mkdtempSync(path.join(tmpdir(), 'speech-'));
  readonly #sentence: string;
  readonly #server = createServer((request, response) => {
    this.#answer(request).then(
      (text) => response.end(JSON.stringify({ text })),
      (error: unknown) => response.writeHead(400).end(String(error)),
    );
  });
  readonly transcriptions: Transcription[] = [];
  /** Lets the server refuse to listen. */
  isOutOfOrder = false;

  constructor(sentence: string) {
    this.#sentence = sentence;
  }

  /** Returns the program to start as the browser. */
  createBrowser(options: readonly string[] = []): string {
    const flags = [...options, '--use-fake-device-for-media-stream'];
    if (canListen) {
      const [voice, microphone] = [this.#file('voice.wav'), this.#file('microphone.wav')];
      execFileSync('flite', ['-voice', 'rms', '-t', this.#sentence, '-o', voice]);
      execFileSync('sox', [voice, '-r', '48000', '-c', '1', microphone, 'pad', '0.5', '1']);
      flags.push(`--use-file-for-fake-audio-capture=${microphone}%noloop`);
    }
    return createBrowserProgram(this.#file('browser'), flags);
  }

  /** Returns the address of the speech server. */
  async startServer(): Promise<string> {
    await new Promise<void>((resolve) => this.#server.listen(0, '127.0.0.1', resolve));
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/v1`;
  }

  dispose(): void {
    this.#server.close();
    this.#server.closeAllConnections();
    rmSync(this.#folder, { recursive: true });
  }

  #file(name: string): string {
    return path.join(this.#folder, name);
  }

  async #answer(request: IncomingMessage): Promise<string> {
    if (request.url !== '/v1/audio/transcriptions') throw new Error('Unknown address');
    if (this.isOutOfOrder) throw new Error('Out of order');
    const headers = request.headers as Record<string, string>;
    const form = await new Response(request as never, { headers }).formData();
    const audio = Buffer.from(await (form.get('file') as File).arrayBuffer());
    if (audio.toString('latin1', 0, 4) !== 'RIFF' || audio.readUInt32LE(24) !== 16_000)
      throw new Error('Send 16 kHz WAV');
    const samples = new Int16Array(audio.buffer, audio.byteOffset + 44, (audio.length - 44) >> 1);
    const seconds = samples.length / 16_000;
    this.transcriptions.push({
      language: form.get('language'),
      prompt: form.get('prompt'),
      seconds,
    });
    if (!canListen) return samples.some((sample) => Math.abs(sample) > 1000) ? this.#sentence : '';
    return this.#recognise(audio);
  }

  async #recognise(audio: Buffer): Promise<string> {
    const file = this.#file(`heard-${this.transcriptions.length}.wav`);
    writeFileSync(file, audio);
    const options = ['-infile', file, '-logfn', '/dev/null'];
    const { stdout } = await promisify(execFile)('pocketsphinx_continuous', options);
    return stdout.trim().replaceAll(/\s+/g, ' ');
  }
}
