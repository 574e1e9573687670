import { randomUUID } from 'node:crypto';
import { WebSocket } from 'ws';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  type AuthHeaderOptions,
  buildAsrAuthHeaders,
} from '#main/lib/network/signing/request-signing.ts';
import { CodedError, type ErrorCode, errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import {
  DICTATION_AUDIO,
  type DictationErrorCode,
  type DictationOptions,
} from '#shared/voice/dictation.ts';
import {
  ASR_PATH,
  ASR_QUERY,
  type DictationClientMessage,
  type DictationServiceMessage,
  dictationServiceMessageSchema,
  joinPassages,
} from '#shared/voice/recognition-socket.ts';
import type { DictationFailure, DictationProgress } from '#shared/voice/window-events.ts';
import type { AsrUser } from './asr-auth.ts';
import { FinalText, type FinalizeOutcome, type PolishConfig } from './final-text.ts';
import { SentAudio } from './sent-audio.ts';

const SAMPLE_RATE = DICTATION_AUDIO.sampleRate;
const FRAME_DURATION_MS = DICTATION_AUDIO.frameMs;
const BIT_DEPTH = DICTATION_AUDIO.bitDepth;
const CHANNELS = DICTATION_AUDIO.channels;
const BYTES_PER_SECOND = (SAMPLE_RATE * CHANNELS * BIT_DEPTH) / 8;

/** Together, the reconnections take a little less than the minute for which the service keeps a dictation. */
export const asrLimits = {
  MAX_BUFFERED_AUDIO_BYTES: 300 * BYTES_PER_SECOND,
  RECONNECT_DELAY_MS: 250,
  MAX_RECONNECT_ATTEMPTS: 20,
  /** Counts from the last passage, so that a slow speech server may finish its work. */
  ASR_FINALIZE_HARD_TIMEOUT_MS: 120_000,
  ASR_FINALIZE_SETTLE_MS: 1500,
  ASR_POLISH_RESULT_TIMEOUT_MS: 20_000,
  ASR_CLOSE_TIMEOUT_MS: 1000,
  /** A connection that has lasted so long was sound, and its loss starts a new count of attempts. */
  stableMs: 5000,
  heartbeatMs: 5000,
  handshakeTimeoutMs: 10_000,
};

const normalClosure = 1000;
/** The service refuses for good with these, unlike for an expired token or an overload. */
const isFinalRefusal = (status: number): boolean =>
  status >= 400 && status < 500 && ![401, 408, 429].includes(status);
const errorCodesByStatus: Partial<Record<number, DictationErrorCode>> = {
  409: 'SPEECH_SERVER_MISSING',
};

type OpenOutcome = 'open' | 'closed';

export interface AsrSession {
  readonly sessionId: string;
  readonly options: DictationOptions;
  readonly identityScope: LocalIdentityScope;
  readonly wsUrl: string;
  readonly xBusiness: string;
  /** Counts the connections. */
  generation: number;
  upstreamSessionId: string;
  userForAuth?: AsrUser;
  ws?: WebSocket;
  /** Whether the service has said from where on it needs the speech. */
  isAccepted: boolean;
  acceptedAt: number;
  status: DictationProgress['status'];
  queuedAudio: Buffer[];
  queuedBytes: number;
  readonly sentAudio: SentAudio;
  intentionalClose: boolean;
  reconnectAttempts: number;
  reconnectTimer?: NodeJS.Timeout;
  connectionLossGeneration: number;
  openWaiters: ((outcome: OpenOutcome) => void)[];
  readonly polishConfig: PolishConfig;
  readonly finalText: FinalText;
  /** The recognised passages by their positions in the speech. */
  readonly passages: Map<number, string>;
  /** Whether the service has recognised everything. */
  isComplete: boolean;
  /** Whether it has also said so, and needs no connection any more. */
  isDone: boolean;
  /** Why the session has failed, if the service has said so. */
  errorCode?: ErrorCode;
  readonly onProgress: (progress: DictationProgress) => void;
  /** Returns the bytes to send in place of the frame. */
  readonly processVoiceprintAudio: (frame: Buffer) => Buffer;
}

export type NewAsrSession = Pick<
  AsrSession,
  'options' | 'identityScope' | 'polishConfig' | 'onProgress' | 'processVoiceprintAudio'
> & {
  /** Recorded earlier, and sent first. */
  speech?: readonly Buffer[];
};

interface Loss {
  message?: string;
  errorCode?: ErrorCode;
}

interface Deps {
  /** Returns the origin of the recognition service. */
  getOrigin: () => string;
  getUser: () => Promise<AsrUser | undefined>;
  openSocket: (
    address: string,
    headers: Record<string, string>,
    handshakeTimeout: number,
  ) => WebSocket;
  getHotwords: () => string[];
  broadcastFailure: (failure: DictationFailure) => void;
  track: (event: { event_type: string } & Record<string, unknown>) => void;
  version: string;
  platform: string;
  limits?: Partial<typeof asrLimits>;
  log: CategoryLogger;
}

/** Sends the speech of one dictation at a time to the recognition service, and collects the text. */
export class AsrSessions {
  readonly #deps: Deps;
  readonly #limits: typeof asrLimits;
  #activeSession: AsrSession | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#limits = { ...asrLimits, ...deps.limits };
  }

  get activeSession(): AsrSession | undefined {
    return this.#activeSession;
  }

  /** Starts a dictation. What is said before the service answers is kept. */
  open({ speech = [], ...start }: NewAsrSession): AsrSession {
    const { sessionId, language } = start.options;
    const address = new URL(ASR_PATH, this.#deps.getOrigin());
    address.protocol = address.protocol.replace('http', 'ws');
    // The connection carries the user's token and speech.
    if (address.protocol !== 'wss:' && !isLoopbackHost(address.hostname))
      throw new Error('The recognition service needs an encrypted connection');
    // The same dictation may be sent again in another session.
    address.searchParams.set(ASR_QUERY.session, randomUUID());
    if (language) address.searchParams.set(ASR_QUERY.language, language);
    const session: AsrSession = {
      ...start,
      sessionId,
      wsUrl: address.href,
      xBusiness: 'voice-input',
      generation: 0,
      upstreamSessionId: sessionId,
      isAccepted: false,
      acceptedAt: 0,
      status: 'connecting',
      queuedAudio: [...speech],
      queuedBytes: speech.reduce((sum, { length }) => sum + length, 0),
      sentAudio: new SentAudio(),
      intentionalClose: false,
      reconnectAttempts: 0,
      connectionLossGeneration: 0,
      openWaiters: [],
      finalText: new FinalText({
        sessionId,
        identityScope: start.identityScope,
        polishConfig: start.polishConfig,
        limits: this.#limits,
        track: this.#deps.track,
        log: this.#deps.log,
      }),
      passages: new Map(),
      isComplete: false,
      isDone: false,
    };
    this.#activeSession = session;
    this.connectWebSocket(session);
    return session;
  }

  /** Returns whether the frame was sent or kept. Throws if its identity is no longer active. */
  sendAsrAudio(frame: Uint8Array, sessionId?: string): boolean {
    const { log } = this.#deps;
    const session = this.#activeSession;
    if (session) assertLocalIdentityScope(session.identityScope);
    if (!session || ['closed', 'error', 'finalizing'].includes(session.status)) {
      log.debug('No active ASR session to send audio to');
      return false;
    }
    if (sessionId !== undefined && sessionId !== session.sessionId) {
      const activeSessionId = session.sessionId;
      log.warn('Ignoring ASR audio for stale session', { sessionId, activeSessionId });
      return false;
    }
    const bytes = session.processVoiceprintAudio(Buffer.from(frame));
    if (!isWebSocketOpen(session)) {
      const isKept = this.bufferAsrAudio(session, bytes);
      if (isKept && session.status !== 'connecting' && session.status !== 'reconnecting')
        this.scheduleReconnect(session, session.generation, 'send_while_disconnected');
      return isKept;
    }
    try {
      transmit(session, bytes);
      return true;
    } catch (error) {
      log.warn('ASR WebSocket send failed, buffering audio', {
        sessionId: session.sessionId,
        error: errorMessage(error),
      });
      const isKept = this.bufferAsrAudio(session, bytes);
      this.scheduleReconnect(session, session.generation, 'send_failed');
      return isKept;
    }
  }

  /** Returns false, and ends the dictation, if the queue has no room for the frame. */
  bufferAsrAudio(session: AsrSession, frame: Buffer): boolean {
    const { MAX_BUFFERED_AUDIO_BYTES } = this.#limits;
    if (session.queuedBytes + frame.length > MAX_BUFFERED_AUDIO_BYTES) {
      const message = 'ASR audio buffer overflow';
      this.#deps.log.error(message, {
        sessionId: session.sessionId,
        queuedBytes: session.queuedBytes,
        frameBytes: frame.length,
        maxBytes: MAX_BUFFERED_AUDIO_BYTES,
        queuedMs: Math.round((session.queuedBytes / BYTES_PER_SECOND) * 1000),
      });
      this.failSession(session, message);
      return false;
    }
    session.queuedAudio.push(Buffer.from(frame));
    session.queuedBytes += frame.length;
    return true;
  }

  /** Returns whether the queue is empty. */
  flushQueuedAudio(session: AsrSession): boolean {
    if (!isWebSocketOpen(session)) return false;
    for (let frame = session.queuedAudio.shift(); frame; frame = session.queuedAudio.shift()) {
      session.queuedBytes -= frame.length;
      try {
        transmit(session, frame);
      } catch (error) {
        session.queuedAudio.unshift(frame);
        session.queuedBytes += frame.length;
        this.#deps.log.warn('Failed to flush ASR buffered audio', {
          sessionId: session.sessionId,
          error: errorMessage(error),
        });
        this.scheduleReconnect(session, session.generation, 'flush_failed');
        return false;
      }
    }
    return true;
  }

  /** Returns false only if the words could not be sent. */
  sendAsrHotwordsEvent({
    ws,
    hotwords,
    sessionId,
    generation,
  }: Pick<AsrSession, 'ws' | 'sessionId' | 'generation'> & { hotwords: string[] }): boolean {
    if (ws?.readyState !== WebSocket.OPEN || hotwords.length === 0) return true;
    const facts = { sessionId, count: hotwords.length, generation };
    try {
      sendMessage(ws, { type: 'hotwords', hotwords });
      this.#deps.log.info('ASR hotwords sent', facts);
      return true;
    } catch (error) {
      this.#deps.log.warn('ASR hotwords send failed', { ...facts, error: errorMessage(error) });
      return false;
    }
  }

  /** Connects again after the loss of the connection with this generation, which is handled once. */
  scheduleReconnect(session: AsrSession, generation: number, reason: string, failure?: Loss): void {
    const { RECONNECT_DELAY_MS, MAX_RECONNECT_ATTEMPTS, stableMs } = this.#limits;
    const { log } = this.#deps;
    if (session !== this.#activeSession || generation !== session.generation) return;
    const { status, intentionalClose, isDone } = session;
    if (intentionalClose || isDone || status === 'closed' || status === 'error') return;
    if (session.connectionLossGeneration === generation) return;
    session.connectionLossGeneration = generation;
    const wasStable = session.isAccepted && Date.now() - session.acceptedAt >= stableMs;
    if (wasStable) session.reconnectAttempts = 0;
    session.isAccepted = false;
    session.ws?.terminate();
    const { sessionId, reconnectAttempts: attempts } = session;
    if (attempts >= MAX_RECONNECT_ATTEMPTS) {
      log.error('ASR reconnect attempts exhausted', { sessionId, attempts, reason });
      const message = failure?.message ?? 'ASR WebSocket disconnected';
      this.failSession(session, message, failure?.errorCode);
      return;
    }
    session.reconnectAttempts += 1;
    const delayMs = RECONNECT_DELAY_MS * session.reconnectAttempts;
    // The end of the speech is still to come, so a dictation that is being finished connects again as well.
    if (session.status !== 'finalizing') this.setSessionStatus(session, 'reconnecting');
    log.warn('Scheduling ASR reconnect', {
      sessionId,
      attempt: session.reconnectAttempts,
      maxAttempts: MAX_RECONNECT_ATTEMPTS,
      delayMs,
      reason,
      queuedBytes: session.queuedBytes,
    });
    this.clearReconnectTimer(session);
    session.reconnectTimer = setTimeout(() => {
      session.reconnectTimer = undefined;
      if (session === this.#activeSession) this.connectWebSocket(session);
    }, delayMs);
    if (session.status === 'finalizing') void this.#askForEnd(session);
  }

  /** Ends the speech, and returns how its recognition has ended. */
  async finish(session: AsrSession): Promise<FinalizeOutcome> {
    if (session !== this.#activeSession) return 'closed';
    const isFirst = session.status !== 'finalizing';
    this.setSessionStatus(session, 'finalizing');
    const outcome = session.finalText.wait();
    if (isFirst) void this.#askForEnd(session);
    await outcome;
    if (isFirst) void this.end(session);
    return outcome;
  }

  /** Ends the session without waiting for the text. */
  async end(session: AsrSession): Promise<void> {
    if (this.#activeSession === session) this.#activeSession = undefined;
    this.resolveOpenWaiters(session, 'closed');
    session.finalText.close();
    if (session.status !== 'error') this.setSessionStatus(session, 'closed');
    await this.closeWebSocket(session);
  }

  resolveOpenWaiters(session: AsrSession, outcome: OpenOutcome): void {
    for (const resolve of session.openWaiters.splice(0)) resolve(outcome);
  }

  setSessionStatus(session: AsrSession, status: AsrSession['status']): void {
    session.status = status;
    this.#reportProgress(session);
  }

  clearReconnectTimer(session: AsrSession): void {
    clearTimeout(session.reconnectTimer);
    session.reconnectTimer = undefined;
  }

  /** Resolves once the socket is closed. */
  closeWebSocket(session: AsrSession): Promise<void> {
    session.intentionalClose = true;
    this.clearReconnectTimer(session);
    const { ws, sessionId } = session;
    if (!ws || ws.readyState === WebSocket.CLOSED) return Promise.resolve();
    const { log } = this.#deps;
    return new Promise((resolve) => {
      const settle = (): void => {
        clearTimeout(timer);
        ws.off('close', settle);
        ws.off('error', settle);
        resolve();
      };
      const timer = setTimeout(() => {
        if (isWebSocketClosable(ws)) {
          log.warn('ASR WebSocket close timed out, terminating', { sessionId });
          ws.terminate();
        }
        settle();
      }, this.#limits.ASR_CLOSE_TIMEOUT_MS);
      ws.on('close', settle);
      ws.on('error', settle);
      if (!isWebSocketClosable(ws)) return settle();
      log.info('ASR WebSocket close requested', { sessionId });
      try {
        ws.close(normalClosure);
      } catch {
        settle();
      }
    });
  }

  failSession(session: AsrSession, message: string, code?: ErrorCode): void {
    if (this.#activeSession === session) this.#activeSession = undefined;
    this.clearReconnectTimer(session);
    session.errorCode = code;
    this.resolveOpenWaiters(session, 'closed');
    session.finalText.close();
    this.setSessionStatus(session, 'error');
    const { sessionId } = session;
    this.#deps.broadcastFailure({
      sessionId,
      status: 'error',
      error: message,
      ...(code && { errorCode: code }),
    });
    void this.closeWebSocket(session);
  }

  /** Returns the headers of one connection. */
  buildWsHeaders(session: AsrSession): Record<string, string> {
    const { version, platform } = this.#deps;
    session.upstreamSessionId = session.generation === 1 ? session.sessionId : randomUUID();
    const request: AuthHeaderOptions = {
      url: session.wsUrl,
      path: ASR_PATH,
      idePlatform: 'dovri_work',
      ideVersion: version,
      osPlatform: platform,
      user: session.userForAuth,
    };
    return {
      ...buildAsrAuthHeaders(request),
      SampleRate: String(SAMPLE_RATE),
      FrameDurationMs: String(FRAME_DURATION_MS),
      BitDepth: String(BIT_DEPTH),
      Channels: String(CHANNELS),
      'X-Asr-Session-Id': session.upstreamSessionId,
      'X-Business': session.xBusiness,
    };
  }

  /** Opens the next generation. */
  connectWebSocket(session: AsrSession): void {
    session.generation += 1;
    const { generation } = session;
    const isStale = (): boolean =>
      session !== this.#activeSession ||
      session.intentionalClose ||
      generation !== session.generation;
    void runWithChatIdentityScope(session.identityScope, async () => {
      try {
        session.userForAuth = await this.#deps.getUser();
        if (!isStale()) this.#connect(session, generation);
      } catch (error) {
        const code = error instanceof CodedError ? error.code : undefined;
        if (!isStale()) this.failSession(session, errorMessage(error), code);
      }
    });
  }

  #connect(session: AsrSession, generation: number): void {
    const { openSocket, log } = this.#deps;
    const { sessionId } = session;
    const { handshakeTimeoutMs, heartbeatMs } = this.#limits;
    const ws = openSocket(session.wsUrl, this.buildWsHeaders(session), handshakeTimeoutMs);
    session.ws = ws;
    session.isAccepted = false;
    const failure: Loss = {};
    let isAlive = true;
    const heartbeat = setInterval(() => {
      if (ws.readyState !== WebSocket.OPEN) return;
      if (!isAlive) return ws.terminate();
      isAlive = false;
      ws.ping();
    }, heartbeatMs);
    ws.on('pong', () => (isAlive = true));
    ws.on('message', (data: Buffer, isBinary) => {
      isAlive = true;
      const isCurrent = session === this.#activeSession && generation === session.generation;
      if (!isCurrent || isBinary) return;
      const message = dictationServiceMessageSchema.safeParse(parseJson(data.toString()));
      if (message.data) this.#receive(session, message.data);
      else log.warn('Ignoring an unknown ASR message', { sessionId });
    });
    ws.on('unexpected-response', (_request, { statusCode = 0 }) => {
      failure.message = `The recognition service answered ${statusCode}`;
      failure.errorCode = errorCodesByStatus[statusCode];
      if (isFinalRefusal(statusCode) && session === this.#activeSession)
        this.failSession(session, failure.message, failure.errorCode);
      ws.terminate();
    });
    ws.on('error', (error) => {
      failure.message ??= errorMessage(error);
    });
    ws.on('close', () => {
      clearInterval(heartbeat);
      this.scheduleReconnect(session, generation, 'socket_closed', failure);
    });
  }

  #receive(session: AsrSession, message: DictationServiceMessage): void {
    switch (message.type) {
      case 'session':
        return this.#resume(session, message.position);
      case 'settled':
        return session.sentAudio.settle(message.position);
      case 'result':
        session.passages.set(message.from, message.text);
        session.isComplete = message.isFinal;
        this.#reportProgress(session);
        return session.finalText.notePassage(message.isFinal);
      case 'done':
        session.isComplete = session.isDone = true;
        return session.finalText.noteDone(textOf(session));
      case 'error':
        return this.failSession(session, message.message, message.code);
    }
  }

  /** Sends what the service has not received yet. A service that was restarted has nothing of the dictation. */
  #resume(session: AsrSession, position: number | null): void {
    const { ws, sentAudio, generation, passages } = session;
    if (!ws) return;
    try {
      if (position === null) {
        if (sentAudio.start > 0) sendMessage(ws, { type: 'resume', position: sentAudio.start });
        // These are recognised again, perhaps from other positions on.
        for (const from of passages.keys()) if (from >= sentAudio.start) passages.delete(from);
      }
      this.sendAsrHotwordsEvent({ ...session, hotwords: this.#readHotwords(session) });
      for (const frame of sentAudio.from(position ?? sentAudio.start)) ws.send(frame);
    } catch (error) {
      const failure = { message: errorMessage(error) };
      this.scheduleReconnect(session, generation, 'resume_failed', failure);
      return;
    }
    session.isAccepted = true;
    session.acceptedAt = Date.now();
    if (session.status !== 'finalizing') this.setSessionStatus(session, 'listening');
    if (this.flushQueuedAudio(session)) this.resolveOpenWaiters(session, 'open');
  }

  /** Speech is recognised without them as well. */
  #readHotwords({ sessionId, identityScope }: AsrSession): string[] {
    try {
      return runWithChatIdentityScope(identityScope, this.#deps.getHotwords);
    } catch (error) {
      this.#deps.log.warn('Failed to read the hot words', { sessionId, code: errorCode(error) });
      return [];
    }
  }

  async #askForEnd(session: AsrSession): Promise<void> {
    const outcome = isWebSocketOpen(session)
      ? 'open'
      : await new Promise<OpenOutcome>((resolve) => session.openWaiters.push(resolve));
    // A connection that is lost now is replaced, and then asked again.
    if (outcome === 'open' && session.ws && isWebSocketOpen(session))
      sendMessage(session.ws, { type: 'finish' });
  }

  #reportProgress(session: AsrSession): void {
    const { sessionId, status } = session;
    session.onProgress({ sessionId, status, text: textOf(session) });
  }
}

/** Returns everything that was recognised so far. */
export function textOf({ passages }: Pick<AsrSession, 'passages'>): string {
  const ordered = [...passages].toSorted(([one], [other]) => one - other);
  return joinPassages(ordered.map(([, text]) => text));
}

/** Returns the speech without a text so far. */
export function unrecognisedSpeech({ sentAudio, queuedAudio }: AsrSession): Buffer[] {
  return [...sentAudio.from(sentAudio.start), ...queuedAudio];
}

function isWebSocketOpen({ ws, isAccepted }: AsrSession): boolean {
  return isAccepted && ws?.readyState === WebSocket.OPEN;
}

function isWebSocketClosable(ws: WebSocket): boolean {
  return ws.readyState === WebSocket.OPEN || ws.readyState === WebSocket.CONNECTING;
}

function transmit(session: AsrSession, frame: Buffer): void {
  session.ws?.send(frame);
  session.sentAudio.add(frame);
}

function sendMessage(ws: WebSocket, message: DictationClientMessage): void {
  ws.send(JSON.stringify(message));
}
