import { createHash, randomBytes } from 'node:crypto';
import {
  createReadStream,
  existsSync,
  mkdirSync,
  openAsBlob,
  readdirSync,
  statSync,
} from 'node:fs';
import { open, rm } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { parseEnv } from 'node:util';
import * as z from 'zod';
import {
  type FeedbackOpening,
  feedbackOpeningSchema,
  feedbackPath,
  type FeedbackProgress,
  isLastingRefusal,
} from '#shared/diagnostics/feedback-wire.ts';
import { feedbackIdSchema } from '#shared/diagnostics/feedback.ts';
import { errorMessage } from '#shared/errors.ts';
import { escapeHtml } from '#shared/escape-html.ts';
import { parseJson } from '#shared/json.ts';
import { type TextKey, translate } from '#shared/locale/translate.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { type Call, HttpError, json, languageOf, type Reply, type Route } from '../core/call.ts';
import { Connections } from '../core/connections.ts';
import { readFileIfExists, readJsonFile, writePrivateFile } from '../core/private-file.ts';
import type { ModelSettings } from '../models/model-server.ts';
import type { Accounts } from '../sign-in/accounts.ts';

const storagePath = `${feedbackPath}-storage`;
const forwardTimeoutMs = 10 * 60_000;
const unfinishedLifetimeMs = 30 * 24 * 60 * 60_000;

const storedSchema = z.object({
  opening: feedbackOpeningSchema,
  openedAt: z.string(),
  /** The permission to upload to the storage. */
  uploadToken: z.string(),
  /** The permission to read the page of the feedback. */
  pageToken: z.string(),
  /** When all files were there. */
  receivedAt: z.string().optional(),
  /** When the named recipient has confirmed the feedback. */
  forwardedAt: z.string().optional(),
});
type Stored = z.infer<typeof storedSchema>;

interface Options extends ModelSettings {
  accounts: Accounts;
  folder: string;
}

/**
 * Receives feedback and keeps it in the state folder. It is forwarded only to the address that somebody has named as
 * `NUVIKWORK_FEEDBACK_URL`, and has arrived once the recipient there has it.
 */
export class FeedbackService {
  readonly #options: Options;
  readonly #folder: string;
  readonly #connections = new Connections();
  /** The feedback that is being forwarded. */
  readonly #forwarding = new Set<string>();
  /** The status with which the recipient has refused a feedback, until the application asks for it. */
  readonly #refusals = new Map<string, number>();

  constructor(options: Options) {
    this.#options = options;
    this.#folder = path.join(options.folder, 'feedback');
  }

  /** True while nobody has named a recipient. */
  get isLocalOnly(): boolean {
    return this.#readTarget() === undefined;
  }

  get routes(): Route[] {
    const route = (
      method: Route['method'],
      suffix: string,
      handle: (call: Call, stored: Stored) => Reply | Promise<Reply>,
    ): Route => ({
      method,
      path: `${feedbackPath}/:id${suffix}`,
      handle: (call) => handle(call, this.#require(call)),
    });
    const page = (suffix: string, handle: Route['handle']): Route => ({
      method: 'GET',
      path: `/feedback/:token${suffix}`,
      isPage: true,
      handle,
    });
    return [
      {
        method: 'GET',
        path: feedbackPath,
        handle: () => json({ is_local_only: this.isLocalOnly }),
      },
      { method: 'POST', path: `${feedbackPath}/:id`, handle: (call) => this.#open(call) },
      route('GET', '', (call, stored) => this.#describe(call, stored)),
      route('DELETE', '', (call, stored) => this.#withdraw(call, stored)),
      route('PUT', '/files/:name', (call, stored) => this.#receive(call, stored)),
      route('POST', '/complete', (call, stored) => this.#complete(call, stored)),
      {
        method: 'PUT',
        path: `${storagePath}/:token/:name`,
        handle: (call) => this.#receive(call, this.#find('uploadToken', call.params.token)),
      },
      page('', (call) => this.#showPage(call, this.#find('pageToken', call.params.token))),
      page('/:name', (call) => this.#sendFile(call, this.#find('pageToken', call.params.token))),
    ];
  }

  /** Opens an upload, or continues the one with the same request id. */
  async #open(call: Call): Promise<Reply> {
    const { data: opening } = feedbackOpeningSchema.safeParse(parseJson(call.body.toString()));
    if (!opening || opening.request_id !== call.params.id) {
      return json({ code: 'INVALID_REQUEST', message: 'The feedback is incomplete' }, 400);
    }
    this.#checkSender(call, opening);
    const known = this.#read(opening.request_id);
    if (known) {
      const isSame = known.opening.file_sha256.toLowerCase() === opening.file_sha256.toLowerCase();
      if (isSame) return this.#describe(call, known);
      return json({ code: 'REQUEST_ID_TAKEN', message: 'Another feedback has this id' }, 409);
    }
    await this.#removeUnfinished();
    const stored = {
      opening,
      openedAt: new Date().toISOString(),
      uploadToken: randomBytes(24).toString('base64url'),
      pageToken: randomBytes(24).toString('base64url'),
    };
    mkdirSync(this.#directoryOf(opening.request_id), { recursive: true, mode: 0o700 });
    this.#write(stored);
    return this.#describe(call, stored);
  }

  async #receive({ params, url, body }: Call, stored: Stored): Promise<Reply> {
    const { name = '' } = params;
    const expected = filesOf(stored).find((file) => file.name === name);
    const offset = Number(url.searchParams.get('offset') ?? 0);
    const received = this.#sizeOf(stored, name);
    const isNext = Number.isSafeInteger(offset) && offset >= 0 && offset <= received;
    if (!expected || !isNext || offset + body.length > expected.size || stored.receivedAt) {
      return json({ code: 'INVALID_PIECE', message: 'The piece does not fit' }, 409);
    }
    const handle = await open(this.#fileOf(stored, name), received > 0 ? 'r+' : 'w', 0o600);
    try {
      const { bytesWritten } = await handle.write(body, 0, body.length, offset);
      if (bytesWritten < body.length) throw new Error('The disk is full');
      await handle.datasync();
    } finally {
      await handle.close();
    }
    return json(this.#progressOf(stored, url.origin));
  }

  async #complete(call: Call, stored: Stored): Promise<Reply> {
    if (!stored.receivedAt) {
      for (const { name, size, sha256 } of filesOf(stored)) {
        const file = this.#fileOf(stored, name);
        if (this.#sizeOf(stored, name) !== size) return this.#describe(call, stored);
        if ((await digestOf(file)) === sha256.toLowerCase()) continue;
        // The application uploads it again.
        await rm(file, { force: true });
        return this.#describe(call, stored);
      }
      stored.receivedAt = new Date().toISOString();
      this.#write(stored);
    }
    return this.#describe(call, stored);
  }

  async #withdraw(call: Call, stored: Stored): Promise<Reply> {
    if (stored.receivedAt) return this.#describe(call, stored);
    await rm(this.#directoryOf(stored.opening.request_id), { recursive: true, force: true });
    return json({ state: 'uploading', files: [] } satisfies FeedbackProgress);
  }

  /** Returns how far the feedback has come, and forwards it if that is still to be done. */
  #describe(call: Call, stored: Stored): Reply {
    const target = this.#readTarget();
    const { request_id: id } = stored.opening;
    const refusal = this.#refusals.get(id);
    if (this.#refusals.delete(id)) {
      const message = `The recipient of feedback has answered with status ${refusal}`;
      return json({ code: 'RECIPIENT_REFUSED', message }, 422);
    }
    if (target && stored.receivedAt && !stored.forwardedAt && !this.#forwarding.has(id)) {
      this.#forwarding.add(id);
      void this.#forward(call, stored, target)
        .catch((error: unknown) => {
          // The application asks again later, which starts the next attempt.
          console.error(`Local services: failed to forward feedback: ${errorMessage(error)}`);
        })
        .finally(() => this.#forwarding.delete(id));
    }
    return json(this.#progressOf(stored, call.url.origin));
  }

  #progressOf(stored: Stored, origin: string): FeedbackProgress {
    const { opening, uploadToken, pageToken, receivedAt, forwardedAt } = stored;
    const pageUrl = `${serviceOrigins.account}/feedback/${pageToken}`;
    const isWaiting = this.#readTarget() !== undefined && !forwardedAt;
    const files = filesOf(stored).map(({ name }) => ({
      name,
      received: this.#sizeOf(stored, name),
      ...(opening.chain === 'direct' && {
        upload_url: `${origin}${storagePath}/${uploadToken}/${name}`,
      }),
      ...(receivedAt && name !== opening.file_name && { url: `${pageUrl}/${name}` }),
    }));
    if (!receivedAt) return { state: 'uploading', files };
    if (isWaiting) return { state: 'processing', files };
    return { state: 'received', files, url: pageUrl, is_local_only: !forwardedAt };
  }

  /** Sends the feedback as a form. The recipient recognises a repetition by its key. */
  async #forward(call: Call, stored: Stored, target: string): Promise<void> {
    const { opening } = stored;
    const form = new FormData();
    form.set('feedback', JSON.stringify(opening));
    for (const { name } of filesOf(stored)) {
      form.set(name, await openAsBlob(this.#fileOf(stored, name)), name);
    }
    const response = await this.#connections.fetchBy(call)(target, {
      method: 'POST',
      headers: { 'idempotency-key': opening.request_id },
      body: form,
      redirect: 'manual',
      signal: AbortSignal.timeout(forwardTimeoutMs),
    });
    await response.body?.cancel();
    const { ok, status } = response;
    if (!ok) {
      if (isLastingRefusal(status)) this.#refusals.set(opening.request_id, status);
      throw new Error(`the recipient answered with status ${status}`);
    }
    stored.forwardedAt = new Date().toISOString();
    this.#write(stored);
  }

  /** Returns the address that somebody has named. The file is read each time, so an edit takes effect at once. */
  #readTarget(): string | undefined {
    const { environment, environmentFile } = this.#options;
    const variables = { ...parseEnv(readFileIfExists(environmentFile) ?? ''), ...environment };
    const address = variables.NUVIKWORK_FEEDBACK_URL?.trim() ?? '';
    return /^https?:/i.test(address) && URL.canParse(address) ? address : undefined;
  }

  #showPage(call: Call, stored: Stored): Reply {
    const language = languageOf(call).startsWith('zh') ? 'zh' : 'en';
    const text = (key: TextKey): string => escapeHtml(translate(language, key));
    const { opening, receivedAt, forwardedAt, pageToken } = stored;
    const files = filesOf(stored).map(
      ({ name, size }) =>
        `<li><a href="/feedback/${pageToken}/${name}">${name}</a> (${Math.ceil(size / 1024)} KB)</li>`,
    );
    const state = forwardedAt ? 'localFeedback.forwarded' : 'localFeedback.localOnly';
    const time = new Date(receivedAt ?? stored.openedAt).toLocaleString(language);
    return {
      headers: {
        'content-type': 'text/html; charset=utf-8',
        'cache-control': 'no-store',
        'referrer-policy': 'no-referrer',
        'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'",
      },
      body: `<!doctype html><html lang="${language}"><meta charset="utf-8">
<meta name="viewport" content="width=device-width"><title>${text('localFeedback.title')}</title>
<style>:root { color-scheme: light dark; font: 15px/1.6 system-ui } body { max-width: 640px; margin: 48px auto;
  padding: 0 24px } p { white-space: pre-wrap; overflow-wrap: anywhere }</style>
<h1>${text('localFeedback.title')}</h1><p role="status">${text(state)}</p>
<p><time>${escapeHtml(time)}</time></p><p>${escapeHtml(opening.description)}</p>
<ul>${files.join('')}</ul></html>`,
    };
  }

  async #sendFile({ params, response }: Call, stored: Stored): Promise<undefined> {
    const { name = '' } = params;
    const known = filesOf(stored).find((file) => file.name === name);
    if (!known || !stored.receivedAt) throw notFound();
    response.writeHead(200, {
      'content-type': 'application/octet-stream',
      'content-length': known.size,
      'content-disposition': `attachment; filename="${name}"`,
      'x-content-type-options': 'nosniff',
    });
    await pipeline(createReadStream(this.#fileOf(stored, name)), response);
    return undefined;
  }

  /** Refuses feedback in the name of somebody else. Without a name, no account is needed. */
  #checkSender({ headers }: Call, { user_id: userId }: FeedbackOpening): void {
    if (userId === undefined) return;
    const authorization = `Bearer ${String(headers['x-account-token'])}`;
    const { identity } = this.#options.accounts.requireAccess({ headers: { authorization } });
    if (identity.userId === userId) return;
    const reply = json({ code: 'WRONG_SENDER', message: 'The feedback is of another user' }, 403);
    throw new HttpError('WRONG_SENDER', reply);
  }

  #require(call: Call): Stored {
    const { data: id } = feedbackIdSchema.safeParse(call.params.id);
    const stored = id === undefined ? undefined : this.#read(id);
    if (!stored) throw notFound();
    this.#checkSender(call, stored.opening);
    return stored;
  }

  #find(field: 'uploadToken' | 'pageToken', token = ''): Stored {
    const stored = this.#list().find((one) => one[field] === token);
    if (!stored) throw notFound();
    return stored;
  }

  #list(): Stored[] {
    if (!existsSync(this.#folder)) return [];
    return readdirSync(this.#folder).flatMap((id) => this.#read(id) ?? []);
  }

  #read(id: string): Stored | undefined {
    return storedSchema.safeParse(readJsonFile(path.join(this.#directoryOf(id), 'feedback.json')))
      .data;
  }

  #write(stored: Stored): void {
    const file = path.join(this.#directoryOf(stored.opening.request_id), 'feedback.json');
    writePrivateFile(file, JSON.stringify(stored, null, 2));
  }

  /** Deletes what applications have begun to upload long ago. */
  async #removeUnfinished(): Promise<void> {
    const limit = new Date(Date.now() - unfinishedLifetimeMs).toISOString();
    for (const { opening, receivedAt, openedAt } of this.#list()) {
      if (receivedAt || openedAt > limit) continue;
      await rm(this.#directoryOf(opening.request_id), { recursive: true, force: true });
    }
  }

  #directoryOf(id: string): string {
    return path.join(this.#folder, id);
  }

  #fileOf({ opening }: Stored, name: string): string {
    return path.join(this.#directoryOf(opening.request_id), name);
  }

  #sizeOf(stored: Stored, name: string): number {
    return statSync(this.#fileOf(stored, name), { throwIfNoEntry: false })?.size ?? 0;
  }
}

function filesOf({ opening }: Stored): FeedbackOpening['images'] {
  const { file_name: name, file_size: size, file_sha256: sha256, images } = opening;
  return [{ name, size, sha256 }, ...images];
}

async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}

function notFound(): HttpError {
  return new HttpError('NOT_FOUND', json({ code: 'NOT_FOUND', message: 'Not found' }, 404));
}
