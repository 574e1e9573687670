import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { open, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { duxoFilePathSchema } from '#shared/artifact-space/records.ts';
import { isDiskFull } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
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

const sessionSchema = z.object({
  id: z.uuid(),
  /** The name of the owner's catalogue. */
  owner: z.string(),
  request: requestSchema,
  path: z.string(),
  createdAt: z.number(),
});

interface Session extends z.infer<typeof sessionSchema> {
  chunks: Set<number>;
}

/**
 * Receives files in chunks, and continues after a restart. An upload never overwrites a file; a replacement must name
 * the current revision.
 */
export class UploadSessions {
  readonly #folder: string;
  readonly #sessions = new Map<string, Session>();

  constructor(stateFolder: string) {
    this.#folder = path.join(stateFolder, 'files', 'incoming');
    if (!existsSync(this.#folder)) return;
    for (const name of readdirSync(this.#folder)) {
      const id = path.parse(name).name;
      const session = this.#read(id);
      if (session) this.#keep(session);
      else rmSync(path.join(this.#folder, name), { force: true });
    }
  }

  create(catalogue: FileCatalogue, call: Call) {
    const request = readJson(call, requestSchema);
    const { path: target } = checkTarget(catalogue, request);
    const id = randomUUID();
    const owner = path.basename(catalogue.folder);
    const session = { id, owner, request, path: target, createdAt: Date.now() };
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    writeFileSync(this.#pathOf(id), '', { mode: 0o600 });
    writeFileSync(this.#journalOf(id), `${JSON.stringify(session)}\n`, { mode: 0o600 });
    this.#keep({ ...session, chunks: new Set() });
    return { session_id: id };
  }

  /** Reads a session's journal: the session, and a line for each chunk. */
  #read(id: string): Session | undefined {
    const journal = this.#journalOf(id);
    if (!existsSync(journal)) return undefined;
    const [first, ...lines] = readFileSync(journal, 'utf8').split('\n').map(parseJson);
    const session = sessionSchema.safeParse(first).data;
    if (!session || session.createdAt + sessionLifetimeMs < Date.now()) return undefined;
    // A torn line is no list, and its chunk is sent again.
    return {
      ...session,
      chunks: new Set(lines.flatMap((line) => (Array.isArray(line) ? line : []))),
    };
  }

  #keep(session: Session): void {
    const { id, createdAt } = session;
    this.#sessions.set(id, session);
    const remainingMs = createdAt + sessionLifetimeMs - Date.now();
    setTimeout(() => void this.#forget(id), remainingMs).unref();
  }

  describe(catalogue: FileCatalogue, call: Call) {
    const session = this.#require(catalogue, call);
    const { id, path: target, request, chunks } = session;
    const result = resultOf(catalogue, session);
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
    const session = this.#require(catalogue, call);
    const { id, request, chunks } = session;
    const index = Number(call.params.index);
    const position = index * request.chunk_size;
    const isKnown = Number.isInteger(index) && index >= 0 && index < countChunks(request);
    if (
      !isKnown ||
      !existsSync(this.#pathOf(id)) ||
      call.body.length !== Math.min(request.chunk_size, request.size - position)
    )
      throw refusal(400, 'INVALID_CHUNK');
    const handle = await open(this.#pathOf(id), 'r+');
    try {
      const { bytesWritten } = await handle.write(call.body, 0, call.body.length, position);
      if (bytesWritten < call.body.length) throw refusal(507, 'STORAGE_FULL');
      // The journal must not outlive what it names.
      await handle.datasync();
      // The first line feed ends a line that a crash has torn.
      appendFileSync(this.#journalOf(id), `\n[${index}]\n`);
    } catch (error) {
      throw isDiskFull(error) ? refusal(507, 'STORAGE_FULL') : error;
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
    const known = resultOf(catalogue, session);
    if (known) return known;
    if (session.chunks.size !== countChunks(request)) throw refusal(409, 'UPLOAD_INCOMPLETE');
    const { path: target, previous } = checkTarget(catalogue, request);
    // The file has moved already if the process ended before it was listed.
    if (existsSync(this.#pathOf(id))) {
      const descriptor = openSync(this.#pathOf(id), 'r+');
      fsyncSync(descriptor);
      closeSync(descriptor);
      moveFile(this.#pathOf(id), catalogue.pathOfBlob(id));
    } else if (!existsSync(catalogue.pathOfBlob(id))) {
      // The user has deleted the file since.
      throw refusal(404, 'UPLOAD_NOT_FOUND');
    }
    const now = new Date().toISOString();
    catalogue.save({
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
    return resultOf(catalogue, session)!;
  }

  /** Drops a session unless it has completed. Clients rely on that to settle an upload whose answer was lost. */
  async drop(catalogue: FileCatalogue, call: Call) {
    const { id = '' } = call.params;
    if (catalogue.list().some(({ blob }) => blob === id)) throw refusal(409, 'UPLOAD_COMPLETED');
    if (this.#sessions.get(id)?.owner !== path.basename(catalogue.folder)) return {};
    await this.#forget(id);
    await rm(catalogue.pathOfBlob(id), { force: true });
    return {};
  }

  async #forget(id: string): Promise<void> {
    this.#sessions.delete(id);
    await rm(this.#journalOf(id), { force: true });
    await rm(this.#pathOf(id), { force: true });
  }

  #require(catalogue: FileCatalogue, { params }: Call): Session {
    const session = this.#sessions.get(params.id ?? '');
    if (session?.owner !== path.basename(catalogue.folder)) throw refusal(404, 'UPLOAD_NOT_FOUND');
    return session;
  }

  #pathOf(id: string): string {
    return path.join(this.#folder, id);
  }

  #journalOf(id: string): string {
    return path.join(this.#folder, `${id}.jsonl`);
  }
}

/** Returns what a completed upload has become, as long as nobody has replaced or deleted it. */
function resultOf(catalogue: FileCatalogue, { id, request }: Session): object | undefined {
  const file = catalogue.list().find(({ blob }) => blob === id);
  return (
    file && {
      ...toFileRecord(file),
      operation: request.operation,
      resource_id: file.id,
      session_id: id,
      content_revision: String(file.revision),
    }
  );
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
