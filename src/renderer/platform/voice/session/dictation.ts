import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError } from '#shared/errors.ts';
import {
  type DictationOptions,
  type DictationResult,
  DICTATION_AUDIO,
} from '#shared/voice/dictation.ts';
import type { PageSession } from '../../identity/page-session.ts';
import { readFailureCode } from '../../rpc/error-classifiers.ts';
import { startPcmCapture } from '../capture/pcm-capture.ts';
import type { PcmCapture } from '../capture/types.ts';
import type { VoiceObserver } from '../observation/voice-observer.ts';
import {
  reasonOfMediaFailure,
  toMeterReading,
  type VoiceRun,
  type VoiceRunEvents,
  type VoiceText,
} from './voice-run.ts';

const samplesPerCall = (DICTATION_AUDIO.sampleRate * DICTATION_AUDIO.frameMs) / 1000;

/** A dictation whose speech goes through the main process to the user's speech server. */
export class Dictation implements VoiceRun {
  readonly result: Promise<VoiceText | undefined>;
  readonly #session: PageSession;
  readonly #options: DictationOptions;
  readonly #events: VoiceRunEvents;
  readonly #observer: Pick<VoiceObserver, 'observe'>;
  readonly #startCapture: typeof startPcmCapture;
  readonly #sender = new SampleSender(async (samples) => {
    const { sessionId } = this.#options;
    const isTaken = await this.#session.rpc.voice.sendAudio.mutate({ sessionId, samples });
    if (!isTaken) this.#end();
  });
  #end = (): void => {};
  readonly #ended = new Promise<void>((resolve) => (this.#end = resolve));
  /** What ended the dictation before the user did. */
  #failure: unknown;
  readonly #cancelled = new OneShot<undefined>();
  #isCancelled = false;
  #heard = '';

  constructor(parts: {
    session: PageSession;
    options: DictationOptions;
    events: VoiceRunEvents;
    observer: Pick<VoiceObserver, 'observe'>;
    startCapture?: typeof startPcmCapture;
  }) {
    this.#session = parts.session;
    this.#options = parts.options;
    this.#events = parts.events;
    this.#observer = parts.observer;
    this.#startCapture = parts.startCapture ?? startPcmCapture;
    // The system may still ask whether the page may record.
    this.result = Promise.race([this.#run(), this.#cancelled.promise]);
  }

  finish(): void {
    this.#end();
  }

  cancel(): void {
    this.#isCancelled = true;
    this.#cancelled.resolve(undefined);
    this.#end();
    this.#session.rpc.voice.cancel.mutate({ sessionId: this.#options.sessionId }).catch(() => {});
  }

  async #run(): Promise<VoiceText | undefined> {
    const { sessionId } = this.#options;
    const { voice } = this.#session.rpc;
    const stopListening = this.#listen();
    try {
      const { audioDeviceId } = await voice.start.mutate(this.#options);
      await this.#record(audioDeviceId ?? undefined);
      if (this.#isCancelled) return undefined;
      this.#events.onFinishing();
      const spoken = await this.#finish();
      if (this.#isCancelled) return undefined;
      return { ...spoken, failure: this.#failure ?? spoken.failure };
    } catch (error) {
      if (this.#isCancelled) return undefined;
      voice.cancel.mutate({ sessionId }).catch(() => {});
      if (!this.#heard) throw this.#failure ?? error;
      return { text: this.#heard, rawText: this.#heard, failure: this.#failure ?? error };
    } finally {
      stopListening();
    }
  }

  /** Sends the last samples and asks for the text. */
  async #finish(): Promise<VoiceText> {
    const { sessionId } = this.#options;
    try {
      await this.#sender.flush();
      return this.#toText(await this.#session.rpc.voice.finish.mutate({ sessionId }));
    } catch (failure) {
      if (readFailureCode(failure) !== 'IDENTITY_AUTHORIZATION_PAUSED') throw failure;
      // The main process keeps the speech until the same user has signed in again.
      return { text: '', rawText: '', failure, retry: () => this.#finish() };
    }
  }

  /** The main process keeps the speech that it could not recognise. */
  #toText({ text, rawText, isComplete, errorCode }: DictationResult): VoiceText {
    if (isComplete) return { text, rawText };
    const { sessionId } = this.#options;
    const failure = new CodedError(errorCode ?? 'SPEECH_SERVER_FAILED');
    const retry = async (): Promise<VoiceText> =>
      this.#toText(await this.#session.rpc.voice.retry.mutate({ sessionId }));
    return { text, rawText, failure, retry };
  }

  /** Sends the microphone's sound until the dictation ends. */
  async #record(deviceId: string | undefined): Promise<void> {
    if (this.#isCancelled) return;
    const end = (error: unknown): void => {
      this.#failure ??= error;
      this.#end();
    };
    const capture: PcmCapture = await this.#startCapture({
      deviceId,
      onSamples: (samples) => void this.#sender.add(samples).catch(end),
      onLevel: (level) => {
        this.#observer.observe('meter', toMeterReading(level));
        this.#events.onLevel(level);
      },
      onFailure: end,
    }).catch((error: unknown) => {
      const reason = reasonOfMediaFailure(error);
      this.#observer.observe('media_failed', { status: 'failed', reason });
      throw error;
    });
    this.#observer.observe('media_ready', { status: 'ok' });
    try {
      if (!this.#isCancelled) this.#events.onRecording();
      await this.#ended;
      if (this.#isCancelled) return;
      await capture.stop();
    } finally {
      capture.cancel();
    }
  }

  #listen(): () => void {
    const { sessionId } = this.#options;
    const ends = [
      this.#session.onDesktopEvent('onDictationProgress', (progress) => {
        if (progress.sessionId !== sessionId) return;
        this.#heard = progress.text;
        this.#events.onText(progress.text);
      }),
      this.#session.onDesktopEvent('onDictationFailed', (failed) => {
        if (failed.sessionId === sessionId) this.#end();
      }),
    ];
    return () => ends.forEach((end) => end());
  }
}

/** Collects short blocks of samples, and sends them one call after the other, so that they keep their order. */
class SampleSender {
  readonly #send: (bytes: Uint8Array<ArrayBuffer>) => Promise<void>;
  #waiting: Int16Array[] = [];
  #sending = Promise.resolve();
  #isSending = false;

  constructor(send: (bytes: Uint8Array<ArrayBuffer>) => Promise<void>) {
    this.#send = send;
  }

  async add(samples: Int16Array): Promise<void> {
    this.#waiting.push(samples);
    const count = this.#waiting.reduce((total, { length }) => total + length, 0);
    if (count >= samplesPerCall && !this.#isSending) await this.flush();
  }

  /** Resolves once everything has arrived. After a failure, the next call sends the same samples again. */
  flush(): Promise<void> {
    const sending = this.#sending.then(async () => {
      const { length } = this.#waiting;
      if (length === 0) return;
      this.#isSending = true;
      try {
        await this.#send(join(this.#waiting));
        this.#waiting.splice(0, length);
      } finally {
        this.#isSending = false;
      }
    });
    this.#sending = sending.catch(() => {});
    return sending;
  }
}

function join(blocks: readonly Int16Array[]): Uint8Array<ArrayBuffer> {
  const joined = new Int16Array(blocks.reduce((total, { length }) => total + length, 0));
  let start = 0;
  for (const block of blocks) {
    joined.set(block, start);
    start += block.length;
  }
  return new Uint8Array(joined.buffer);
}
