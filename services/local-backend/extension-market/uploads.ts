import { randomBytes, randomUUID } from 'node:crypto';
import type { UploadCredentials } from '#shared/extension-market/market-wire.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { type Call, json, type Reply, type Route } from '../core/call.ts';
import { isSameSecret } from '#platform/system/same-secret.ts';
import type { Access } from '../sign-in/accounts.ts';

interface Upload {
  identityId: string;
  key: string;
  zip?: Buffer;
}

const lifetimeMs = 15 * 60_000;

/** Receives packages. An upload is forgotten unless a share or a submission takes it in time. */
export class Uploads {
  readonly #path: string;
  readonly #uploads = new Map<string, Upload>();

  /** Each market receives its uploads under a path of its own. */
  constructor(path: string) {
    this.#path = path;
  }

  get routes(): Route[] {
    return [
      {
        method: 'POST',
        path: `${this.#path}/:id`,
        handle: (call) => this.#receive(call),
      },
    ];
  }

  /** Returns what the client needs to upload one package without its token. */
  issue({ identity }: Access): UploadCredentials {
    const id = randomUUID();
    const key = randomBytes(24).toString('base64url');
    this.#uploads.set(id, { identityId: identity.id, key });
    setTimeout(() => this.#uploads.delete(id), lifetimeMs).unref();
    return {
      upload_id: id,
      bucket_endpoint: `${serviceOrigins.api}${this.#path}/${id}`,
      form_data: { key },
    };
  }

  /** Returns the package that the identity has uploaded, once. */
  take(id: string, { identity }: Access): Buffer | undefined {
    const upload = this.#uploads.get(id);
    if (!upload?.zip || upload.identityId !== identity.id) return undefined;
    this.#uploads.delete(id);
    return upload.zip;
  }

  async #receive({ params, headers, body }: Call): Promise<Reply> {
    const upload = this.#uploads.get(params.id ?? '');
    const contentType = headers['content-type'] ?? '';
    const form = await new Response(new Uint8Array(body), {
      headers: { 'content-type': contentType },
    })
      .formData()
      .catch(() => undefined);
    const key = form?.get('key');
    const file = form?.get('file');
    if (!upload || typeof key !== 'string' || !isSameSecret(key, upload.key)) {
      return json({ code: 'upload_refused' }, 403);
    }
    if (!(file instanceof Blob)) return json({ code: 'invalid_request' }, 400);
    upload.zip = Buffer.from(await file.arrayBuffer());
    return { status: 204 };
  }
}
