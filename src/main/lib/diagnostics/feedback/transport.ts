import { open } from 'node:fs/promises';
import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { getNuvikWorkClientHeaders } from '#main/lib/config/product-api/api-config.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { signRequest } from '#main/lib/network/signing/request-signing.ts';
import { getMachineId } from '#main/lib/observability/machine-id.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import {
  type FeedbackOpening,
  feedbackPath,
  type FeedbackProgress,
  feedbackProgressSchema,
} from '#shared/diagnostics/feedback-wire.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { type FeedbackRecord, FeedbackServiceError } from './types.ts';

const requestTimeoutMs = 30_000;
const pieceTimeoutMs = 5 * 60_000;
const pieceBytes = 8 * 1024 * 1024;
const maxAnswerBytes = 1024 * 1024;
const jsonType = 'application/json';
const binaryType = 'application/octet-stream';

interface SignedRequest {
  requestId: string;
  /** The path of the address. */
  path: string;
  contentType: string;
  contentLength: number;
  method?: string;
  /** Throws once nobody wants the request any more. */
  assertActive?: () => void;
  version?: string;
  /** The account's token. Feedback from before the sign-in has none. */
  accountToken?: string | null;
}

/** Returns the headers of a request to the feedback service. */
export function buildSignedHeaders({
  requestId,
  path: requestPath,
  contentType,
  contentLength,
  method = 'PUT',
  assertActive,
  version = getApplicationVersion(),
  accountToken,
}: SignedRequest): Record<string, string> {
  assertActive?.();
  const productVersion = version.replaceAll(/[^\w.+-]/g, '') || 'dev';
  const machineToken = getMachineId();
  const length = String(contentLength);
  const { timestamp, signature } = signRequest({
    requestId,
    // The files are too large to be hashed for every request, and have their own digests.
    body: Buffer.from(length),
    productVersion,
    machineToken,
    method,
    path: requestPath,
  });
  return {
    'Content-Type': contentType,
    Accept: jsonType,
    'Accept-Encoding': 'identity',
    'X-Request-Id': requestId,
    'X-IDE-Platform': 'dovri_work',
    'X-Version': productVersion,
    'X-Machine-OS': process.platform,
    'X-Machine-Id': machineToken,
    'X-Machine-Type': 'desktop',
    'X-Machine-Code': '',
    'Content-Length': length,
    'X-Content-Length': length,
    'X-Client-Timestamp': timestamp,
    Authorization: `Signature ${signature}`,
    ...getNuvikWorkClientHeaders(),
    ...(accountToken && { 'X-Account-Token': accountToken }),
  };
}

/** Returns what the feedback service says about its refusal. */
export function parseFeedbackServerErrorBody(
  bodyText: string,
  status: number,
): { message: string; code?: string } {
  const body = parseJson(bodyText);
  const { message, code } = isRecord(body) ? body : {};
  const texts = (Array.isArray(message) ? message : [message]).flatMap((text: unknown) =>
    typeof text === 'string' && text.trim() ? [text.trim()] : [],
  );
  const ownCode = typeof code === 'string' ? code.trim() : '';
  return {
    message: texts.join('; ') || `Feedback upload failed with status ${status}`,
    ...(ownCode && { code: ownCode }),
  };
}

interface TransportOptions {
  record: Pick<FeedbackRecord, 'endpoint' | 'requestId' | 'initiate'>;
  /** Feedback from before the sign-in is sent without an account. */
  anonymous: boolean;
  assertCurrent: () => void;
  signal: AbortSignal;
  fetch?: NetworkFetch;
  accounts?: Pick<
    ReturnType<typeof getAuthManagerV2>,
    'ensureFreshAccessToken' | 'recoverAccessTokenFromUnauthorized'
  >;
}

/** Carries one feedback to the service. Every request can be repeated without a second feedback arriving. */
export class FeedbackNetworkTransport {
  readonly #options: TransportOptions;

  constructor(options: TransportOptions) {
    this.#options = options;
  }

  /** Opens the upload, or returns how far an earlier attempt has come. */
  open(opening: FeedbackOpening): Promise<FeedbackProgress> {
    return this.#call('POST', '', JSON.stringify(opening));
  }

  /** Tells the service that all files are there. */
  finalize(): Promise<FeedbackProgress> {
    return this.#call('POST', '/complete', '{}');
  }

  /** Returns how far the service has come. It waits for the files again if it does not know the feedback any more. */
  async readStatus(): Promise<FeedbackProgress> {
    try {
      return await this.#call('GET', '');
    } catch (error) {
      const isUnknown = error instanceof FeedbackServiceError && error.status === 404;
      if (!isUnknown) throw error;
      return { state: 'uploading', files: [] };
    }
  }

  /** Has the service delete what has arrived so far. Feedback that is complete stays. */
  withdraw(): Promise<FeedbackProgress> {
    return this.#call('DELETE', '');
  }

  /** Uploads a file, from where an earlier attempt has stopped. Returns the progress after the last piece. */
  async upload(file: string, { files }: FeedbackProgress): Promise<FeedbackProgress | undefined> {
    const name = path.basename(file);
    const { received = 0, upload_url: target } = files.find((known) => known.name === name) ?? {};
    const handle = await open(file);
    try {
      const { size } = await handle.stat();
      let progress: FeedbackProgress | undefined;
      for (let offset = received; offset < size; offset += pieceBytes) {
        const piece = Buffer.alloc(Math.min(pieceBytes, size - offset));
        await handle.read(piece, 0, piece.length, offset);
        progress = target
          ? await this.#store(target, piece, offset)
          : await this.#call('PUT', `/files/${name}?offset=${offset}`, piece);
      }
      return progress;
    } finally {
      await handle.close();
    }
  }

  /** Sends a piece straight to the storage, whose address is the permission. */
  async #store(target: string, piece: Buffer, offset: number): Promise<FeedbackProgress> {
    const url = new URL(target);
    if (url.protocol !== 'https:') throw new Error('The feedback storage has no safe address');
    url.searchParams.set('offset', String(offset));
    return this.#read(await this.#fetch(url, 'PUT', { 'Content-Type': binaryType }, piece));
  }

  async #call(
    method: 'GET' | 'POST' | 'PUT' | 'DELETE',
    suffix: string,
    body: string | Buffer = '',
  ): Promise<FeedbackProgress> {
    const { record, anonymous, assertCurrent, signal } = this.#options;
    const { endpoint, requestId, initiate } = record;
    const url = new URL(
      `${endpoint.replace(/(?<!\/)\/+$/, '')}${feedbackPath}/${requestId}${suffix}`,
    );
    const bytes = Buffer.from(body);
    const send = (accountToken: string | null): Promise<Response> => {
      const headers = buildSignedHeaders({
        requestId,
        path: url.pathname,
        contentType: typeof body === 'string' ? jsonType : binaryType,
        contentLength: bytes.length,
        method,
        assertActive: assertCurrent,
        version: initiate.ide_version,
        accountToken,
      });
      return this.#fetch(url, method, headers, bytes);
    };
    if (anonymous) return this.#read(await send(null));
    const { accounts = getAuthManagerV2() } = this.#options;
    const token = await accounts.ensureFreshAccessToken({ signal });
    assertCurrent();
    const response = await sendWithRenewal(token, send, async () =>
      token ? accounts.recoverAccessTokenFromUnauthorized({ rejectedToken: token, signal }) : null,
    );
    return this.#read(response);
  }

  #fetch(
    url: URL,
    method: string,
    // `fetch` sets the length itself, and would send it twice.
    { 'Content-Length': _length, ...headers }: Record<string, string>,
    body: Buffer,
  ): Promise<Response> {
    const { fetch = getNetworkRuntime().getFetch(), assertCurrent, signal } = this.#options;
    assertCurrent();
    const timeoutMs = body.length > pieceBytes / 16 ? pieceTimeoutMs : requestTimeoutMs;
    return fetch(url, {
      method,
      headers,
      body: body.length > 0 ? new Uint8Array(body) : undefined,
      redirect: 'error',
      signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
    });
  }

  async #read(response: Response): Promise<FeedbackProgress> {
    const text = Buffer.from(await readBoundedBody(response, maxAnswerBytes)).toString();
    this.#options.assertCurrent();
    const { ok, status } = response;
    if (!ok) throw new FeedbackServiceError(status, parseFeedbackServerErrorBody(text, status));
    const { data } = feedbackProgressSchema.safeParse(parseJson(text));
    // A proxy's page is no answer of the service.
    if (!data) throw new Error('The feedback service gave no valid answer');
    return data;
  }
}
