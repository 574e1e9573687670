import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError, type ErrorCode } from '#shared/errors.ts';
import type { DictationOptions } from '#shared/voice/dictation.ts';
import { joinPassages } from '#shared/voice/recognition-socket.ts';
import type { PageSession } from '../../identity/page-session.ts';
import type { VoiceObserver } from '../observation/voice-observer.ts';
import type { TaskEvent } from '../task/types.ts';
import type { AsrDevSessionManager } from './session-manager.ts';
import type { VoiceInputSession } from './voice-input-session.ts';
import type { VoiceRun, VoiceRunEvents, VoiceText } from './voice-run.ts';

/** A dictation whose speech the page encodes and sends to the recognition service in a task. */
export class TaskDictation implements VoiceRun {
  readonly result: Promise<VoiceText | undefined>;
  readonly #events: VoiceRunEvents;
  #run: VoiceInputSession | undefined;
  readonly #cancelled = new OneShot<undefined>();
  #isCancelled = false;
  #heard = '';

  constructor(parts: {
    manager: AsrDevSessionManager;
    session: PageSession;
    options: DictationOptions;
    events: VoiceRunEvents;
    observer: VoiceObserver;
  }) {
    this.#events = parts.events;
    // An earlier run may still wait for the system's answer about the microphone.
    this.result = Promise.race([this.#start(parts), this.#cancelled.promise]);
  }

  finish(): void {
    void this.#run?.finish();
  }

  cancel(): void {
    this.#isCancelled = true;
    this.#cancelled.resolve(undefined);
    this.#run?.cancel();
  }

  async #start({
    manager,
    session: { rpc, scope: identityScope },
    options: { source, subChatId, textBefore },
    events,
    observer,
  }: ConstructorParameters<typeof TaskDictation>[0]): Promise<VoiceText | undefined> {
    const [{ server }, { audioDeviceId }] = await Promise.all([
      rpc.voice.getServer.query(),
      rpc.voice.getSettings.query(),
    ]);
    if (!server) throw new CodedError('SPEECH_SERVER_MISSING');
    await manager.whenReleased();
    if (this.#isCancelled) return undefined;
    const run = manager.start({
      target: { source, subChatId, textBefore, identityScope },
      deviceId: audioDeviceId ?? undefined,
      observation: (kind, fields) => observer.observe(kind, fields),
      onTelemetry: (event) => observer.observeTask(event),
      onEvent: (event) => this.#follow(event),
      onMedia: ({ volume }) => events.onLevel(volume),
    });
    this.#run = run;
    const result = await run.final;
    if (result.status === 'cancelled' || this.#isCancelled) return undefined;
    if (result.status === 'succeeded') {
      const { text, textSource } = result;
      return { text, rawText: textSource === 'asr' ? text : this.#heard };
    }
    const { code, serverCode, message } = result.error;
    const known = code === 'SDK_EMPTY_AUDIO' ? 'SPEECH_NOT_HEARD' : (serverCode as ErrorCode);
    const failure = run.mediaError ?? new CodedError(known ?? code, { message: known ?? message });
    if (!this.#heard) throw failure;
    return { text: this.#heard, rawText: this.#heard, failure };
  }

  #follow(event: TaskEvent): void {
    if (event.type === 'state' && event.state === 'recording') this.#events.onRecording();
    if (event.type === 'finishing') this.#events.onFinishing();
    if (event.type !== 'text') return;
    this.#heard = joinPassages(event.sentences.map(({ text }) => text));
    this.#events.onText(this.#heard);
  }
}
