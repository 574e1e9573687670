import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { Agent } from 'node:https';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import {
  speak,
  type SpeechAnswer,
  startSpeechServer,
} from '#services/local-backend/voice/test-speech.ts';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import type { Sender } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { speechServerPath } from '#shared/voice/speech-server.ts';
import type { DictationFailure } from '#shared/voice/window-events.ts';
import { eventually } from '#test/eventually.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { listVoiceInputHistory } from '../words/history.ts';
import { getUserForAsrAuth, QuotaUsageStrategy } from './asr-auth.ts';
import { AsrSessions, type asrLimits, textOf } from './asr-sessions.ts';
import { DictationService } from './dictation-service.ts';

let signOut: Dispose;
beforeEach(() => {
  signOut = installTestIdentity();
});
afterEach(() => signOut());

interface Options {
  origin: string;
  openSocket?: ConstructorParameters<typeof AsrSessions>[0]['openSocket'];
  token?: string;
  limits?: Partial<typeof asrLimits>;
  polish?: (text: string) => Promise<string>;
}

/** Reads the token and the way to connect anew for each connection. */
function dictate(options: Options) {
  const { origin, limits, polish } = options;
  const failures: DictationFailure[] = [];
  const events: unknown[] = [];
  const sessions = new AsrSessions({
    getOrigin: () => origin,
    getUser: async () => ({ uid: 'local', token: options.token ?? '', name: '', email: '' }),
    openSocket: (address, headers, timeoutMs) =>
      options.openSocket?.(address, headers, timeoutMs) ?? new WebSocket(address, { headers }),
    getHotwords: () => ['Harbour'],
    broadcastFailure: (failure) => failures.push(failure),
    track: (event) => events.push(event),
    version: '1.0.0',
    platform: 'linux',
    limits: { RECONNECT_DELAY_MS: 10, ...limits },
    log: silentLogger,
  });
  const session = sessions.open({
    options: { sessionId: randomUUID(), source: 'composer', language: 'de' },
    identityScope: testIdentityScope(),
    polishConfig: { source: 'composer', prepared: Promise.resolve(polish) },
    onProgress: () => {},
    processVoiceprintAudio: (frame) => frame,
  });
  onTestFinished(() => sessions.end(session));
  return { sessions, session, failures, events };
}

/** Sends the samples as a page does, and calls `between` before each frame. */
async function say(
  { sessions, session }: Pick<ReturnType<typeof dictate>, 'sessions' | 'session'>,
  text: string,
  between: (frame: number) => unknown = () => {},
): Promise<void> {
  const samples = speak(text);
  for (let at = 0; at < samples.length; at += 1600) {
    await between(at / 1600);
    sessions.sendAsrAudio(new Uint8Array(samples.slice(at, at + 1600).buffer), session.sessionId);
  }
}

async function startBackend(answer?: () => SpeechAnswer) {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken: token } = backend.signIn();
  const speech = await startSpeechServer(answer);
  await backend.fetch(new URL(speechServerPath, serviceOrigins.models), {
    method: 'PUT',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ server: speech.server }),
  });
  speech.heard.length = 0;
  const connection = { origin: serviceOrigins.models, token, openSocket: openMapped(backend) };
  return { backend, connection, heard: speech.heard };
}

const openMapped =
  ({ addressMap: map }: TestBackend) =>
  (address: string, headers: Record<string, string>): WebSocket => {
    const { hostname } = new URL(address);
    const identity = { cert: map.clientIdentity, key: map.clientIdentity };
    const target = { host: '127.0.0.1', port: map.hosts[hostname], servername: hostname };
    const agent = new Agent({ ca: map.certificateAuthority, ...identity, ...target });
    return new WebSocket(address, { headers, agent });
  };

const spoken = '1234567 89 87654321';
const written = '1 2 3 4 5 6 7 8 9 8 7 6 5 4 3 2 1';

test('recognises everything that is said, however often the connection breaks', async () => {
  const { backend, connection, heard } = await startBackend();
  const undisturbed = dictate(connection);
  await say(undisturbed, spoken);
  expect(await undisturbed.sessions.finish(undisturbed.session)).toBe('completed');
  expect(textOf(undisturbed.session)).toBe(written);
  expect(heard[0]?.fields).toMatchObject({ language: 'de', prompt: 'Harbour' });

  const cut = dictate(connection);
  let cuts = 0;
  await say(cut, spoken, async (frame) => {
    if (frame % 15 !== 5) return;
    await eventually(() => cut.session.generation).toBeGreaterThan(cuts);
    await eventually(() => cut.session.isAccepted).toBe(true);
    cuts = cut.session.generation;
    backend.sockets.cut();
  });
  const outcome = cut.sessions.finish(cut.session);
  backend.sockets.cut();
  expect(await outcome).toBe('completed');
  expect([textOf(cut.session), cut.session.isComplete]).toEqual([written, true]);
  expect(cuts).toBeGreaterThan(4);
  expect(cut.failures).toEqual([]);
}, 60_000);

test('goes on with a service that was restarted in the middle of the speech', async () => {
  const first = await startBackend();
  const second = await startBackend();
  const connection = { ...first.connection };
  const run = dictate(connection);
  await say(run, '123456789  45');
  await eventually(() => textOf(run.session)).toBe('1 2 3 4 5 6 7 8 9');
  Object.assign(connection, second.connection);
  first.backend.sockets.cut();
  await say(run, '67');
  expect(await run.sessions.finish(run.session)).toBe('completed');
  expect(textOf(run.session)).toBe('1 2 3 4 5 6 7 8 9 4 5 6 7');
}, 60_000);

/** Opens pages that dictate into a service whose speech server answers with `server.status`. */
async function openPages() {
  openTestDatabase();
  const server: { status: SpeechAnswer } = { status: 200 };
  const { connection } = await startBackend(() => server.status);
  const { sessions, session } = dictate(connection);
  await sessions.end(session);
  const service = new DictationService({
    sessions,
    hasSpeechServer: async () => true,
    prepareRecording: async () => {},
    preparePolish: async () => undefined,
    bindToIdentity: () => () => {},
    observations: { native: () => {} },
    log: silentLogger,
  });
  const openPage = (documentId: string) => {
    const unloaded = new Emitter<{ documentId: string }>();
    const page = { send: () => {}, onUnloaded: unloaded.on };
    const caller = { documentId, isCurrent: true, page };
    return {
      async dictate(text: string) {
        const sessionId = randomUUID();
        const options = { sessionId, source: 'composer', language: 'de' };
        await service.start(options, caller as unknown as Sender);
        await say({ sessions, session: sessions.activeSession! }, text);
        return sessionId;
      },
      close() {
        caller.isCurrent = false;
        unloaded.emit({ documentId });
      },
    };
  };
  return { server, sessions, service, openPage };
}

test('recognises later what the speech server has missed', () =>
  runWithTestIdentity(async () => {
    const { server, sessions, service, openPage } = await openPages();
    const page = openPage('a');
    const id = await page.dictate('123  ');
    await eventually(() => textOf(sessions.activeSession!)).toBe('1 2 3');
    server.status = 400;
    await say({ sessions, session: sessions.activeSession! }, '45  67');
    const missed = { status: 'closed', isComplete: false, errorCode: 'SPEECH_SERVER_FAILED' };
    expect(await service.finish(id)).toEqual({ ...missed, text: '1 2 3', rawText: '1 2 3' });
    expect(await service.retry(id)).toEqual({ ...missed, text: '', rawText: '' });
    server.status = 200;
    const other = await openPage('b').dictate('8');
    expect(await service.finish(other)).toMatchObject({ text: '8' });
    expect(await service.retry(id)).toMatchObject({ isComplete: true, text: '4 5 6 7' });
    expect(await service.retry(id)).toMatchObject({ status: 'closed', text: '' });
    expect(listVoiceInputHistory().map(({ rawText }) => rawText)).toEqual([
      '4 5 6 7',
      '8',
      '1 2 3',
    ]);
  }));

test('leaves no dictation running that its page has given up', () =>
  runWithTestIdentity(async () => {
    const { sessions, service, openPage } = await openPages();
    const [page, other] = [openPage('a'), openPage('b')];
    await page.dictate('');
    const id = await page.dictate('12  ');
    await expect(other.dictate('')).rejects.toThrow('VOICE_SESSION_BUSY');
    await eventually(() => textOf(sessions.activeSession!)).toBe('1 2');
    const cancelled = service.finish(id);
    service.cancel(id);
    expect(await cancelled).toMatchObject({ status: 'closed', text: '' });
    expect(listVoiceInputHistory()).toEqual([]);

    await page.dictate('34  ');
    await eventually(() => textOf(sessions.activeSession!)).toBe('3 4');
    page.close();
    expect(listVoiceInputHistory()).toMatchObject([{ rawText: '3 4', insertStatus: 'failed' }]);
    await other.dictate('');
  }));

/** Starts a recognition service that does only what the test says. */
async function startService() {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  onTestFinished(() => {
    for (const socket of server.clients) socket.terminate();
    server.close();
  });
  await once(server, 'listening');
  const sockets: WebSocket[] = [];
  const received: (string | number)[] = [];
  server.on('connection', (socket) => {
    sockets.push(socket);
    socket.on('message', (data: Buffer, isBinary) =>
      received.push(isBinary ? data.length : data.toString()),
    );
  });
  const { port } = server.address() as { port: number };
  const send = (...messages: object[]): void => {
    for (const message of messages) sockets.at(-1)?.send(JSON.stringify(message));
  };
  return { origin: `http://127.0.0.1:${port}`, server, sockets, received, send };
}

const accept = { type: 'session', position: null };
const result = { type: 'result', from: 0, text: 'one two', isFinal: true };

test('keeps what is said before the service answers, up to a limit', async () => {
  const { origin, received, sockets, send } = await startService();
  const limits = { MAX_BUFFERED_AUDIO_BYTES: 100 };
  const run = dictate({ origin, limits });
  expect(run.sessions.sendAsrAudio(new Uint8Array(60), run.session.sessionId)).toBe(true);
  expect(run.sessions.sendAsrAudio(new Uint8Array(2), randomUUID())).toBe(false);
  expect(run.sessions.sendAsrAudio(new Uint8Array(40), run.session.sessionId)).toBe(true);
  await eventually(() => sockets.length).toBe(1);
  send(accept);
  await eventually(() => received).toEqual(['{"type":"hotwords","hotwords":["Harbour"]}', 60, 40]);

  const silent = dictate({ origin, limits });
  for (const [length, isKept] of [
    [100, true],
    [2, false],
    [2, false],
  ] as const)
    expect(silent.sessions.sendAsrAudio(new Uint8Array(length))).toBe(isKept);
  const { sessionId } = silent.session;
  const error = 'ASR audio buffer overflow';
  expect(silent.failures).toEqual([{ sessionId, status: 'error', error }]);
  signOut();
  expect(() => run.sessions.sendAsrAudio(new Uint8Array(2))).toThrow('IDENTITY');
});

test('connects once for each loss, and gives up after the last attempt', async () => {
  const { origin, server, sockets, send } = await startService();
  const run = dictate({ origin, limits: { MAX_RECONNECT_ATTEMPTS: 2 } });
  await eventually(() => sockets.length).toBe(1);
  send(accept);
  await eventually(() => run.session.status).toBe('listening');
  for (const reason of ['one', 'two']) run.sessions.scheduleReconnect(run.session, 1, reason);
  run.sessions.scheduleReconnect(run.session, 0, 'an earlier connection');
  await eventually(() => sockets.length).toBe(2);
  expect([run.session.reconnectAttempts, run.session.generation]).toEqual([1, 2]);
  server.close();
  for (const socket of sockets) socket.terminate();
  await eventually(() => run.failures).toHaveLength(1);
  expect(run.failures[0]?.error).toContain('ECONNREFUSED');
  expect(await run.sessions.finish(run.session)).toBe('closed');
});

const done = { type: 'done' };
const refused = { type: 'error', code: 'SPEECH_SERVER_REFUSED', message: 'No' };
const polished = async (): Promise<string> => 'One, two.';
const failed = (): Promise<string> => Promise.reject(new Error('No model'));
const endless = (): Promise<string> => new Promise(() => {});

test.each([
  ['a polished text', polished, [accept, result, done], 'completed', 'One, two.'],
  ['a failed polishing', failed, [accept, result, done], 'completed', undefined],
  ['a late polishing', endless, [accept, result, done], 'timeout', undefined],
  ['the last passage, if nothing follows', undefined, [accept, result], 'completed', undefined],
  ['a long silence of the service', undefined, [accept], 'timeout', undefined],
  ['a failure of the speech server', undefined, [accept, refused], 'closed', undefined],
] as const)('ends after %s', async (_what, polish, messages, outcome, polishedText) => {
  const { origin, sockets, send } = await startService();
  const limits = {
    ASR_POLISH_RESULT_TIMEOUT_MS: 50,
    ASR_FINALIZE_SETTLE_MS: 50,
    ASR_FINALIZE_HARD_TIMEOUT_MS: 500,
  };
  const run = dictate({ origin, polish, limits });
  await eventually(() => sockets.length).toBe(1);
  const ends = [run.sessions.finish(run.session), run.sessions.finish(run.session)];
  expect(run.sessions.sendAsrAudio(new Uint8Array(2))).toBe(false);
  send(...messages);
  expect(await Promise.all(ends)).toEqual([outcome, outcome]);
  expect(run.session.finalText.polishedText).toBe(polishedText);
  expect(run.sessions.activeSession).toBeUndefined();
  const isPolishTimeout = polish !== undefined && outcome === 'timeout';
  expect(run.events).toEqual(
    isPolishTimeout
      ? [
          {
            event_type: 'voice_input_polish_timeout',
            source: 'composer',
            timeout_ms: 50,
            wait_point: 'speech_done',
          },
        ]
      : [],
  );
});

test('asks for the user id once for each token', async () => {
  const asked: string[] = [];
  const fetchQuotaUsage = async (token: string) => {
    asked.push(token);
    if (token === 'broken') throw new Error('No');
    return { userId: `user of ${token}` };
  };
  const strategy = new QuotaUsageStrategy({ fetchQuotaUsage, log: silentLogger });
  const ids = [];
  for (const token of ['a', 'a', 'broken', 'a', 'b'])
    ids.push(await strategy.resolveUserId({ token }));
  expect(ids).toEqual(['user of a', 'user of a', null, 'user of a', 'user of b']);
  expect(asked).toEqual(['a', 'broken', 'b']);
});

test('signs with a token that lasts', async () => {
  const getUser = (secondsLeft: number) =>
    getUserForAsrAuth({
      accounts: { getUser: () => ({ id: 'local', name: 'Alex' }) },
      tokens: {
        getToken: () => ({ accessToken: 'old', expireTime: Date.now() + secondsLeft * 1000 }),
        update: async () => ({ accessToken: 'new', expireTime: Date.now() + 900_000 }),
      },
      userIds: {
        resolve: () => ({ resolveUserId: async ({ getAuthenticatedUserId: id }) => id() }),
      },
      log: silentLogger,
    });
  expect(await getUser(310)).toEqual({ uid: 'local', token: 'old', name: 'Alex', email: '' });
  expect(await getUser(290)).toMatchObject({ token: 'new' });
});
