import { createHash } from 'node:crypto';
import { createReadStream, mkdirSync } from 'node:fs';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import * as z from 'zod';
import { categoryFor, extensionOf } from '#shared/artifact-space/categories.ts';
import type { ArtifactRecord } from '#shared/artifact-space/records.ts';
import { LOCAL_AGENT_ID } from '#shared/cloud-sessions/protocol.ts';
import { parseJson } from '#shared/json.ts';
import { type Call, HttpError, json } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';

const storedFileSchema = z.object({
  id: z.string(),
  path: z.string(),
  /** Names the file that holds the content. It is the id of the upload session that wrote it. */
  blob: z.uuid(),
  size: z.number(),
  mime_type: z.string(),
  metadata: z.record(z.string(), z.string()),
  revision: z.int(),
  created_at: z.string(),
  updated_at: z.string(),
  last_accessed_at: z.string().nullable(),
  favorited_at: z.string().nullable(),
});

const personalStateSchema = storedFileSchema.pick({ last_accessed_at: true, favorited_at: true });

export type PersonalState = z.infer<typeof personalStateSchema>;
export type StoredFile = z.infer<typeof storedFileSchema>;

/** Holds the files of one identity. Contents are stored under random names, so no store path reaches the disk. */
export class FileCatalogue {
  readonly folder: string;
  /** Holds the personal states of published pages, by their id. */
  readonly pageStates: StateFile<Record<string, PersonalState>>;
  readonly #files: StateFile<StoredFile[]>;

  constructor(stateFolder: string, identityId: string) {
    this.folder = path.join(
      stateFolder,
      'files',
      createHash('sha256').update(identityId).digest('hex').slice(0, 16),
    );
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    this.pageStates = new StateFile({
      file: path.join(this.folder, 'pages.json'),
      schema: z.record(z.string(), personalStateSchema),
      initial: () => ({}),
    });
    this.#files = new StateFile({
      file: path.join(this.folder, 'catalogue.json'),
      schema: z.array(storedFileSchema),
      initial: () => [],
    });
  }

  list(): StoredFile[] {
    return this.#files.read();
  }

  require(field: 'id' | 'path', value: string | undefined): StoredFile {
    const file = this.list().find((candidate) => candidate[field] === value);
    if (!file) throw refusal(404, 'RESOURCE_NOT_FOUND');
    return file;
  }

  save(file: StoredFile): StoredFile {
    this.#files.update((files) => [...files.filter(({ id }) => id !== file.id), file]);
    return file;
  }

  delete(file: StoredFile): void {
    this.#files.update((files) => files.filter(({ id }) => id !== file.id));
  }

  pathOfBlob(blob: string): string {
    return path.join(this.folder, blob);
  }
}

export function toArtifactRecord(file: StoredFile): ArtifactRecord {
  const { id, blob: _blob, metadata: _metadata, revision, ...described } = file;
  // Tasks in the background have a folder each. Users upload to other folders.
  const [, agentId, taskId] = file.path.split('/');
  return {
    ...described,
    resource_type: 'duxo_file',
    resource_id: id,
    name: path.posix.basename(file.path),
    category: categoryFor(file.path, file.mime_type),
    extension: extensionOf(file.path),
    is_favorited: file.favorited_at !== null,
    content_revision: String(revision),
    origin: agentId === LOCAL_AGENT_ID && taskId ? { session_id: taskId } : null,
    capabilities: {
      can_preview: true,
      can_download: true,
      can_rename: false,
      can_delete: true,
      can_attach_to_chat: true,
    },
  };
}

export function toFileRecord({
  id,
  path: storePath,
  size,
  mime_type,
  metadata,
  created_at,
  updated_at: modified_at,
}: StoredFile) {
  const described = { id, path: storePath, size, mime_type, metadata, created_at, modified_at };
  return { ...described, is_directory: false };
}

export function refusal(status: number, code: string): HttpError {
  return new HttpError(code, json({ code }, status));
}

export function readJson<Input>(call: Call, schema: z.ZodType<Input>): Input {
  const parsed = schema.safeParse(parseJson(call.body.toString()));
  if (!parsed.success) throw refusal(400, 'INVALID_REQUEST');
  return parsed.data;
}

/** Returns whether the file is one that a task has only worked with, and no result. */
export function isWorkspaceFile({ metadata }: StoredFile): boolean {
  return metadata.workspace_of !== undefined;
}

export async function digestFile(file: string): Promise<string> {
  const hash = createHash('sha256');
  await pipeline(createReadStream(file), hash);
  return hash.digest('hex');
}
