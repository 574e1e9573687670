import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { DICTATION_AUDIO } from '#shared/voice/dictation.ts';
import { ASR_PATH, ASR_QUERY } from '#shared/voice/recognition-socket.ts';
import {
  type SpeechServer,
  speechServerPath,
  speechServerSchema,
  type SpeechStatus,
} from '#shared/voice/speech-server.ts';
import { type Call, HttpError, json, type Reply, type Route } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { accessTokenOfSignedCall } from '../core/signed-requests.ts';
import type { SocketRoute } from '../core/sockets.ts';
import { StateFile } from '../core/state-file.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { Dictation } from './dictation.ts';
import { Recognition } from './recognition.ts';
import { SpeechServerError, transcribe, trySpeechServer, type Utterance } from './speech-server.ts';

const keepBrokenMs = 60_000;
const serverChangeSchema = z.object({ server: speechServerSchema.nullable() });
const languageSchema = z.string().regex(/^[a-z]{2}$/);

export interface RecognitionRequest {
  identityId: string;
  /** Two letters. */
  language?: string;
  hotwords?: readonly string[];
  /** Called with everything that was recognised so far. */
  onText?: (text: string) => void;
  /** Called at once, so that nobody goes on speaking in vain. */
  onFailed?: (error: unknown) => void;
  /** Leads to the speech server as the application's own requests do. */
  headers?: Call['headers'];
}

/** Sends the speech of each identity to the speech server that it has named. Keeps nothing of it. */
export class SpeechService {
  readonly #accounts: Pick<Accounts, 'route' | 'requireAccess'>;
  readonly #servers: StateFile<Record<string, SpeechServer | null>>;
  readonly #connections = new Connections();
  readonly #dictations = new Map<string, Dictation>();
  readonly #keepMs: number;

  constructor({
    accounts,
    folder,
    keepSpeechMs = keepBrokenMs,
  }: {
    accounts: Pick<Accounts, 'route' | 'requireAccess'>;
    folder: string;
    keepSpeechMs?: number;
  }) {
    this.#accounts = accounts;
    this.#keepMs = keepSpeechMs;
    this.#servers = new StateFile({
      file: path.join(folder, 'speech-servers.json'),
      schema: z.record(z.string(), speechServerSchema.nullable()),
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    const accounts = this.#accounts;
    return [
      accounts.route('GET', speechServerPath, (access) => json(this.#getStatus(access))),
      accounts.route('PUT', speechServerPath, (access, call) => this.#setServer(access, call)),
    ];
  }

  get socketRoutes(): SocketRoute[] {
    return [{ path: ASR_PATH, accept: (call) => this.#accept(call) }];
  }

  /** Recognises samples that reach the back end in another way than over the socket. */
  recognise(request: RecognitionRequest): Recognition {
    const { identityId, language, hotwords, onText, onFailed, headers = {} } = request;
    const recognition = new Recognition({
      transcribe: (samples, signal) =>
        this.#transcribe(identityId, { samples, language, hotwords }, { headers, signal }),
      onPassage: () => onText?.(recognition.text),
      onFailed,
    });
    return recognition;
  }

  close(): void {
    for (const dictation of this.#dictations.values()) dictation.end();
  }

  #getStatus({ identity }: Access): SpeechStatus {
    const server = this.#servers.read()[identity.id];
    if (!server) return { server: null };
    const { apiKey: _, ...shown } = server;
    return { server: shown };
  }

  async #setServer(access: Access, call: Call): Promise<Reply> {
    const { data } = serverChangeSchema.safeParse(parseJson(call.body.toString()));
    if (!data) return json({ error: 'invalid_request' }, 400);
    const { id } = access.identity;
    const server = data.server && withKeptKey(data.server, this.#servers.read()[id]);
    const fetch = this.#connections.fetchBy(call);
    const failure = server ? await trySpeechServer({ ...server, fetch }) : undefined;
    if (!failure) this.#servers.update((servers) => ({ ...servers, [id]: server }));
    return json({ ...this.#getStatus(access), failure });
  }

  #accept({
    url,
    headers,
  }: Parameters<SocketRoute['accept']>[0]): ReturnType<SocketRoute['accept']> {
    const token = accessTokenOfSignedCall({ url, headers, body: Buffer.alloc(0) });
    const signed = { headers: { authorization: `Bearer ${token ?? ''}` } };
    const { identity } = this.#accounts.requireAccess(signed);
    const { sampleRate, bitDepth, channels } = DICTATION_AUDIO;
    const format = [headers.samplerate, headers.bitdepth, headers.channels].map(Number);
    if (format.join() !== [sampleRate, bitDepth, channels].join())
      throw new HttpError('UNSUPPORTED_AUDIO', json({ error: 'unsupported_audio' }, 415));
    if (!this.#servers.read()[identity.id])
      throw new HttpError('SPEECH_SERVER_MISSING', json({ error: 'no_speech_server' }, 409));
    const session = url.searchParams.get(ASR_QUERY.session);
    if (!session) throw new HttpError('BAD_REQUEST', json({ error: 'no_session' }, 400));
    const { data: language } = languageSchema.safeParse(url.searchParams.get(ASR_QUERY.language));
    // Nobody can continue the dictation of another identity.
    const key = JSON.stringify([identity.id, session]);
    return (socket) => {
      const dictation =
        this.#dictations.get(key) ??
        new Dictation({
          transcribe: (samples, hotwords, signal) =>
            this.#transcribe(identity.id, { samples, language, hotwords }, { headers, signal }),
          keepMs: this.#keepMs,
          onEnded: () => this.#dictations.delete(key),
        });
      this.#dictations.set(key, dictation);
      dictation.attach(socket);
    };
  }

  async #transcribe(
    identityId: string,
    utterance: Utterance,
    { headers, signal }: { headers: Call['headers']; signal: AbortSignal },
  ): Promise<string> {
    const server = this.#servers.read()[identityId];
    if (!server) throw new SpeechServerError('SPEECH_SERVER_MISSING');
    const fetch = this.#connections.fetchBy({ headers });
    return transcribe({ ...server, fetch }, utterance, signal);
  }
}

/** A new address of the same server keeps the key, which the settings never show. */
function withKeptKey(server: SpeechServer, stored: SpeechServer | null | undefined): SpeechServer {
  const isSame = stored && new URL(stored.url).origin === new URL(server.url).origin;
  return { ...server, apiKey: server.apiKey || (isSame ? stored.apiKey : undefined) };
}
