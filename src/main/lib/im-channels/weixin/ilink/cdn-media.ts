import { createCipheriv, createDecipheriv } from 'node:crypto';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
  cdnBaseUrl: string;
}

export const maxFileBytes = 200 * 1024 * 1024;
/** Later messages wait for a download. */
const transferLimitMs = 2 * 60_000;
const platformHost = /(^|\.)(weixin\.qq|wechat)\.com$/;
const cipherName = 'aes-128-ecb';

/** Transfers files to and from WeChat's CDN, where they are enciphered. */
export class CdnMedia {
  readonly #deps: Deps;
  readonly cdnBaseUrl: string;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.cdnBaseUrl = deps.cdnBaseUrl;
  }

  /** Returns the content of a message's file. Throws before any request if the key is bad. */
  async downloadAndDecryptBuffer(
    mediaRef: string,
    aesKey: string,
    cdnBaseUrl: string,
    label: string,
    fullUrl?: string,
  ): Promise<Buffer> {
    const { log } = this.#deps;
    const key = this.parseAesKey(aesKey);
    const url = fullUrl || buildCdnDownloadUrl(mediaRef, cdnBaseUrl);
    log.debug(`${label}: downloading`, { isFullUrl: Boolean(fullUrl), url: shorten(url) });
    const encrypted = await this.fetchCdnBytes(url, label);
    log.debug(`${label}: downloaded`, { bytes: encrypted.length });
    const content = decryptAesEcb(encrypted, key);
    log.debug(`${label}: decrypted`, { bytes: content.length });
    return content;
  }

  async fetchCdnBytes(url: string, label: string): Promise<Uint8Array> {
    const { fetch, log } = this.#deps;
    this.#assertPlatformUrl(url);
    let response: Response;
    try {
      // A redirect could lead to a host that the check above refuses.
      const signal = AbortSignal.timeout(transferLimitMs);
      response = await fetch(url, { redirect: 'error', signal });
    } catch (error) {
      const { cause } = error as { cause?: unknown };
      log.error(`${label}: CDN request failed`, {
        url: shorten(url),
        error: errorMessage(error),
        cause: cause === undefined ? (errorCode(error) ?? '(no cause)') : errorMessage(cause),
      });
      throw error;
    }
    log.debug(`${label}: CDN answered`, { status: response.status });
    if (!response.ok) {
      const body = await response.text().catch(() => '(unreadable)');
      const { status, statusText } = response;
      throw new Error(`${label}: CDN download ${status} ${statusText} body=${body}`);
    }
    return readBoundedBody(response, maxFileBytes);
  }

  /** Uploads an enciphered file and returns the name by which messages refer to it. */
  async upload(
    encrypted: Uint8Array<ArrayBuffer>,
    target: { filekey: string; uploadParam?: string; fullUrl?: string },
  ): Promise<string> {
    const { filekey, uploadParam = '', fullUrl } = target;
    const url = fullUrl || buildCdnUploadUrl(uploadParam, filekey, this.cdnBaseUrl);
    this.#assertPlatformUrl(url);
    const response = await this.#deps.fetch(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/octet-stream' },
      body: encrypted,
      redirect: 'error',
      signal: AbortSignal.timeout(transferLimitMs),
    });
    await response.body?.cancel();
    const reference = response.headers.get('x-encrypted-param');
    if (response.ok && reference) return reference;
    throw new Error(`CDN upload ${response.status} ${response.statusText}`);
  }

  parseAesKey(text: string): Buffer {
    const decoded = Buffer.from(text, 'base64');
    if (decoded.length === 16) return decoded;
    const spelled = decoded.toString('latin1');
    if (/^[0-9a-f]{32}$/i.test(spelled)) return Buffer.from(spelled, 'hex');
    const message = `parseAesKey: aes_key must decode to 16 raw bytes or 32-char hex string, got ${decoded.length} bytes`;
    this.#deps.log.error(message);
    throw new Error(message);
  }

  /** Messages name their files' addresses, so they must not lead to other servers or into the local network. */
  #assertPlatformUrl(address: string): void {
    const url = new URL(address);
    if (url.origin === new URL(this.cdnBaseUrl).origin) return;
    if (url.protocol === 'https:' && platformHost.test(url.hostname)) return;
    throw new Error(`Refused to transfer a file from or to ${url.host}`);
  }
}

export function encryptAesEcb(content: Uint8Array, key: Uint8Array): Buffer<ArrayBuffer> {
  const cipher = createCipheriv(cipherName, key, null);
  return Buffer.concat([cipher.update(content), cipher.final()]);
}

export function decryptAesEcb(encrypted: Uint8Array, key: Uint8Array): Buffer {
  const decipher = createDecipheriv(cipherName, key, null);
  return Buffer.concat([decipher.update(encrypted), decipher.final()]);
}

function buildCdnDownloadUrl(mediaRef: string, cdnBaseUrl: string): string {
  return `${cdnBaseUrl}/download?encrypted_query_param=${encodeURIComponent(mediaRef)}`;
}

function buildCdnUploadUrl(uploadParam: string, filekey: string, cdnBaseUrl: string): string {
  const query = new URLSearchParams({ encrypted_query_param: uploadParam, filekey });
  return `${cdnBaseUrl}/upload?${query.toString()}`;
}

function shorten(url: string): string {
  return url.slice(0, 80);
}
