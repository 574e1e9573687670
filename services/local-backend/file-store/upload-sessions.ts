import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, mkdirSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { duxoFilePathSchema } from '#shared/artifact-space/records.ts';
import { errorCode } from '#shared/errors.ts';
import type { Call } from '../core/call.ts';
import { moveFile } from '../core/private-file.ts';
import {
  type FileCatalogue,
  readJson,
  refusal,
  type StoredFile,
  toFileRecord,
} from './file-catalogue.ts';

const sessionLifetimeMs = 24 * 60 * 60_000;

const contentSchema = z.object({
  size: z.int().nonnegative(),
  chunk_size: z.int().positive(),
  mime_type: z.string().regex(/^[\w.+-]+\/[\w.+-]+$/),
  metadata: z.record(z.string(), z.string()),
});
const requestSchema = z.discriminatedUnion('operation', [
  contentSchema.extend({ operation: z.literal('upload'), path: duxoFilePathSchema }),
  contentSchema.extend({
    operation: z.literal('replace'),
    target_file_id: z.string(),
    expected_revision: z.string(),
  }),
]);

type UploadRequest = z.infer<typeof requestSchema>;

interface Session {
  id: string;
  owner: string;
  request: UploadRequest;
  path: string;
  chunks: Set<number>;
  result?: object;
}

/** Receives files in chunks. An upload never overwrites a file; a replacement must name the current revision. */
export class UploadSessions {
  readonly #folder: string;
  readonly #sessions = new Map<string, Session>();

  constructor(stateFolder: string) {
    this.#folder = path.join(stateFolder, 'files', 'incoming');
    // Sessions do not outlive the process, so whatever is here was cut off.
    rmSync(this.#folder, { recursive: true, force: true });
  }

  create(catalogue: FileCatalogue, call: Call) {
    const request = readJson(call, requestSchema);
    const { path: target } = checkTarget(catalogue, request);
    const id = randomUUID();
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    writeFileSync(this.#pathOf(id), '', { mode: 0o600 });
    this.#sessions.set(id, {
      id,
      owner: catalogue.folder,
      request,
      path: target,
      chunks: new Set(),
    });
    setTimeout(() => void this.#forget(id), sessionLifetimeMs).unref();
    return { session_id: id };
  }

  describe(catalogue: FileCatalogue, call: Call) {
    const { id, path: target, request, chunks, result } = this.#require(catalogue, call);
    return {
      session_id: id,
      path: target,
      size: request.size,
      total_chunks: countChunks(request),
      uploaded_chunks: [...chunks],
      status: result ? 'completed' : 'uploading',
      result,
    };
  }

  async writeChunk(catalogue: FileCatalogue, call: Call) {
    const { id, request, chunks, result } = this.#require(catalogue, call);
    const index = Number(call.params.index);
    const position = index * request.chunk_size;
    const isKnown = Number.isInteger(index) && index >= 0 && index < countChunks(request);
    if (
      result ||
      !isKnown ||
      call.body.length !== Math.min(request.chunk_size, request.size - position)
    )
      throw refusal(400, 'INVALID_CHUNK');
    const handle = await open(this.#pathOf(id), 'r+');
    try {
      const { bytesWritten } = await handle.write(call.body, 0, call.body.length, position);
      if (bytesWritten < call.body.length) throw refusal(507, 'STORAGE_FULL');
    } catch (error) {
      throw errorCode(error) === 'ENOSPC' ? refusal(507, 'STORAGE_FULL') : error;
    } finally {
      await handle.close();
    }
    chunks.add(index);
    return {};
  }

  /** Synchronous, so that no other request can take the path between the check and the write. */
  complete(catalogue: FileCatalogue, call: Call): object {
    const session = this.#require(catalogue, call);
    const { id, request } = session;
    if (session.result) return session.result;
    if (session.chunks.size !== countChunks(request)) throw refusal(409, 'UPLOAD_INCOMPLETE');
    const { path: target, previous } = checkTarget(catalogue, request);
    const descriptor = openSync(this.#pathOf(id), 'r+');
    fsyncSync(descriptor);
    closeSync(descriptor);
    moveFile(this.#pathOf(id), catalogue.pathOfBlob(id));
    const now = new Date().toISOString();
    const file = catalogue.save({
      id: randomUUID(),
      created_at: now,
      last_accessed_at: null,
      favorited_at: null,
      ...previous,
      path: target,
      blob: id,
      size: request.size,
      mime_type: request.mime_type,
      metadata: request.metadata,
      revision: (previous?.revision ?? 0) + 1,
      updated_at: now,
    });
    if (previous) rmSync(catalogue.pathOfBlob(previous.blob), { force: true });
    session.result = {
      ...toFileRecord(file),
      operation: request.operation,
      resource_id: file.id,
      session_id: id,
      content_revision: String(file.revision),
    };
    return session.result;
  }

  /** Drops a session unless it has completed. Clients rely on that to settle an upload whose answer was lost. */
  async drop(catalogue: FileCatalogue, call: Call) {
    const { id = '' } = call.params;
    if (catalogue.list().some(({ blob }) => blob === id)) throw refusal(409, 'UPLOAD_COMPLETED');
    if (this.#sessions.get(id)?.owner === catalogue.folder) await this.#forget(id);
    return {};
  }

  async #forget(id: string): Promise<void> {
    this.#sessions.delete(id);
    await rm(this.#pathOf(id), { force: true });
  }

  #require(catalogue: FileCatalogue, { params }: Call): Session {
    const session = this.#sessions.get(params.id ?? '');
    if (session?.owner !== catalogue.folder) throw refusal(404, 'UPLOAD_NOT_FOUND');
    return session;
  }

  #pathOf(id: string): string {
    return path.join(this.#folder, id);
  }
}

function countChunks(request: UploadRequest): number {
  return Math.ceil(request.size / request.chunk_size);
}

function checkTarget(
  catalogue: FileCatalogue,
  request: UploadRequest,
): { path: string; previous?: StoredFile } {
  if (request.operation === 'upload') {
    if (catalogue.list().some((file) => file.path === request.path))
      throw refusal(409, 'PATH_EXISTS');
    return { path: request.path };
  }
  const previous = catalogue.require('id', request.target_file_id);
  if (String(previous.revision) !== request.expected_revision)
    throw refusal(409, 'VERSION_CONFLICT');
  return { path: previous.path, previous };
}
