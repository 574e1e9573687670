import { requireChatIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Sender } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DictationOptions, DictationResult } from '#shared/voice/dictation.ts';
import { getVoiceInputSettings } from '../input-settings.ts';
import type { VoiceObservationService } from '../observation/voice-observation-service.ts';
import type { preparePolish } from '../polish/prepare-polish.ts';
import { recordChatInputVoiceHistory, recordVoiceInputHistory } from '../words/history.ts';
import { recordVoiceInputHotwordUsage } from '../words/hotwords.ts';
import { type AsrSession, type AsrSessions, textOf, unrecognisedSpeech } from './asr-sessions.ts';
import type { bindToIdentity } from '#main/auth/bind-to-identity.ts';
import { createVoiceprintFilter } from './voiceprint.ts';

interface Deps {
  sessions: AsrSessions;
  hasSpeechServer: () => Promise<boolean>;
  /** Asks for the microphone where the browser does not. A page that is refused it says so when it records. */
  prepareRecording: () => Promise<void>;
  preparePolish: typeof preparePolish;
  bindToIdentity: typeof bindToIdentity;
  observations: Pick<VoiceObservationService, 'native'>;
  log: CategoryLogger;
}

interface Dictation {
  session: AsrSession;
  caller?: Sender;
  isCancelled: boolean;
  /** Stops watching the page and the identity. */
  release: Dispose;
}

const nothing: DictationResult = { status: 'closed', isComplete: false, text: '', rawText: '' };

/** Runs the dictations of pages, one at a time. */
export class DictationService {
  readonly #deps: Deps;
  #starting: { sessionId: string; isCancelled: boolean } | undefined;
  /** By session. The last one of each page stays after a failure, so that the rest can be recognised later. */
  readonly #dictations = new Map<string, Dictation>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Starts a dictation for the calling page, which receives its progress, and ends it with the page's document. Throws
   * if another one runs or if the user has named no speech server.
   */
  async start(options: DictationOptions, caller?: Sender): Promise<void> {
    const { sessions, hasSpeechServer, prepareRecording, log } = this.#deps;
    const identityScope = requireChatIdentityScope();
    // A page has one dictation at a time, so it has given up the earlier one.
    for (const earlier of this.#dictations.values())
      if (earlier.caller?.documentId === caller?.documentId) this.#end(earlier);
    this.#assertIdle();
    const start = { sessionId: options.sessionId, isCancelled: false };
    this.#starting = start;
    try {
      if (!(await hasSpeechServer())) throw new CodedError('SPEECH_SERVER_MISSING');
      await prepareRecording();
      if (start.isCancelled || caller?.isCurrent === false) return;
      const filter = getVoiceInputSettings().voiceprintEnabled
        ? createVoiceprintFilter(log)
        : undefined;
      const session = sessions.open({
        options,
        identityScope,
        polishConfig: { source: options.source, prepared: this.#deps.preparePolish(options) },
        onProgress: (progress) => caller?.page.send('asr:progress', progress),
        processVoiceprintAudio: (frame) => filter?.(frame) ?? frame,
      });
      this.#watch({ session, caller });
    } finally {
      this.#starting = undefined;
    }
  }

  /** Returns false once the dictation takes no more audio. */
  sendAsrAudio(frame: Uint8Array, sessionId: string): boolean {
    return this.#deps.sessions.sendAsrAudio(frame, sessionId);
  }

  /** Waits for the text. If a part of the speech is missing, `retry` can recognise it later. */
  async finish(sessionId: string): Promise<DictationResult> {
    const dictation = this.#dictations.get(sessionId);
    if (!dictation) return nothing;
    const { session, caller } = dictation;
    const finishedAt = performance.now();
    const status = await this.#deps.sessions.finish(session);
    if (dictation.isCancelled) return nothing;
    const { isComplete, errorCode: code } = session;
    if (isComplete) this.#end(dictation);
    const rawText = textOf(session);
    const text = session.finalText.polishedText ?? rawText;
    this.#record(dictation, rawText, text);
    this.#deps.observations.native(sessionId, caller?.documentId ?? '', 'gateway_response', {
      operation: 'finish',
      status,
      durationMs: performance.now() - finishedAt,
      characters: text.length,
      textPresent: text !== '',
    });
    return { status, isComplete, text, rawText, ...(code && { errorCode: code }) };
  }

  /** Recognises what a finished dictation has missed, and returns only that. */
  async retry(sessionId: string): Promise<DictationResult> {
    const dictation = this.#dictations.get(sessionId);
    if (dictation) {
      this.#assertIdle();
      const { session } = dictation;
      const { options, identityScope, polishConfig, onProgress, processVoiceprintAudio } = session;
      dictation.session = this.#deps.sessions.open({
        options,
        identityScope,
        polishConfig,
        onProgress,
        processVoiceprintAudio,
        speech: unrecognisedSpeech(session),
      });
    }
    return this.finish(sessionId);
  }

  /** Drops what was said. */
  cancel(sessionId: string): void {
    if (this.#starting?.sessionId === sessionId) this.#starting.isCancelled = true;
    const dictation = this.#dictations.get(sessionId);
    if (!dictation) return;
    dictation.isCancelled = true;
    this.#end(dictation);
  }

  #assertIdle(): void {
    if (this.#starting || this.#deps.sessions.activeSession)
      throw new CodedError('VOICE_SESSION_BUSY');
  }

  /** Keeps the dictation until its page or its identity has gone. */
  #watch({ session, caller }: Pick<Dictation, 'session' | 'caller'>): void {
    const subscriptions: Dispose[] = [];
    const release = (): void => disposeAll(subscriptions.splice(0));
    const dictation = { session, caller, isCancelled: false, release };
    const { identityScope, sessionId } = session;
    this.#dictations.set(sessionId, dictation);
    const stopWatching = caller?.page.onUnloaded(({ documentId }) => {
      if (documentId !== caller.documentId) return;
      const { session: last } = dictation;
      // The page can insert nothing any more, but the user finds the text in the history.
      if (last === this.#deps.sessions.activeSession && last.status !== 'finalizing')
        runWithChatIdentityScope(identityScope, () =>
          this.#record(dictation, textOf(last), textOf(last)),
        );
      this.#end(dictation);
    });
    if (stopWatching) subscriptions.push(stopWatching);
    subscriptions.push(this.#deps.bindToIdentity(identityScope, () => this.#end(dictation)));
  }

  #end(dictation: Dictation): void {
    const { sessions } = this.#deps;
    dictation.release();
    this.#dictations.delete(dictation.session.sessionId);
    if (sessions.activeSession === dictation.session) void sessions.end(dictation.session);
  }

  /** A failure must not cost the user the text. */
  #record({ session: { sessionId }, caller }: Dictation, rawText: string, finalText: string): void {
    if (!finalText) return;
    try {
      recordVoiceInputHotwordUsage(rawText, { sessionId });
      const texts = { rawText, finalText };
      if (caller?.isCurrent === false)
        recordVoiceInputHistory({
          ...texts,
          insertResult: { ok: false, reason: 'The page was closed' },
        });
      else recordChatInputVoiceHistory(texts);
    } catch (error) {
      const code = errorCode(error);
      this.#deps.log.warn('Failed to record a dictation', { sessionId, code });
    }
  }
}
