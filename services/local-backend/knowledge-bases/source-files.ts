import { randomBytes } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { notebookServicePath } from '#shared/knowledge-bases/records.ts';
import type { Call, Route } from '../core/call.ts';
import { refusal } from '../file-store/file-catalogue.ts';

const linkLifetimeMs = 10 * 60_000;

/** Keeps the uploaded files under the ids of their sources, and serves them at addresses that expire. */
export class SourceFiles {
  readonly #folder: string;
  readonly #links = new Map<string, { sourceId: string; mimeType: string }>();

  constructor(folder: string) {
    this.#folder = path.join(folder, 'files');
  }

  get route(): Route {
    return {
      method: 'GET',
      path: `${notebookServicePath}/files/:token`,
      handle: (call) => this.#serve(call),
    };
  }

  pathOf(sourceId: string): string {
    return path.join(this.#folder, sourceId);
  }

  async save(sourceId: string, content: Uint8Array): Promise<void> {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    await writeFile(this.pathOf(sourceId), content, { mode: 0o600 });
  }

  async delete(sourceIds: readonly string[]): Promise<void> {
    await Promise.all(sourceIds.map((id) => rm(this.pathOf(id), { force: true })));
  }

  createLink(sourceId: string, mimeType: string, { url }: Call): string {
    const token = randomBytes(24).toString('base64url');
    this.#links.set(token, { sourceId, mimeType });
    setTimeout(() => this.#links.delete(token), linkLifetimeMs).unref();
    return `${url.origin}${notebookServicePath}/files/${token}`;
  }

  async #serve({ params, response }: Call): Promise<undefined> {
    const link = this.#links.get(params.token ?? '');
    const file = link && this.pathOf(link.sourceId);
    const stats = file && (await stat(file).catch(() => undefined));
    if (!link || !file || !stats) throw refusal(404, 'RESOURCE_NOT_FOUND');
    response.writeHead(200, {
      'content-type': link.mimeType,
      'content-length': stats.size,
      // An uploaded page must not run with the API's origin.
      'content-security-policy': 'sandbox',
      'x-content-type-options': 'nosniff',
    });
    await pipeline(createReadStream(file), response);
    return undefined;
  }
}
