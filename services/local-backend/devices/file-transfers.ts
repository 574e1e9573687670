import { randomUUID } from 'node:crypto';
import { createReadStream, mkdirSync, rmSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import * as z from 'zod';
import {
  ARTIFACT_TRANSFERS_PATH,
  type TransferStatus,
} from '#shared/device-sync/artifact-transfers.ts';
import { parseJson } from '#shared/json.ts';
import { type Call, HttpError, json, type Reply, type Route } from '../core/call.ts';
import { digestFile } from '../file-store/file-catalogue.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { DeviceRequestError } from './device-connection.ts';
import type { DeviceService } from './device-service.ts';

interface Transfer {
  id: string;
  identityId: string;
  /** The computer that has the file. */
  deviceId: string;
  sessionId: string;
  state: TransferStatus['state'];
  file: string;
  sizeBytes: number;
  sha256: string;
  expiry: NodeJS.Timeout;
}

export interface SentFile {
  file: string;
  sizeBytes: number;
}

/** A file that lies here until it expires. */
export interface TransferredFile extends SentFile {
  id: string;
  sha256: string;
}

interface Options {
  folder: string;
  accounts: Accounts;
  devices: DeviceService;
}

const partSizeBytes = 8 * 1024 * 1024;
const uploadTimeoutMs = 10 * 60_000;
const lifetimeMs = 15 * 60_000;

const requestSchema = z.object({
  session_id: z.string().min(1),
  path: z.string().min(1).max(4096),
});

/** What a computer answers to "inspectArtifact". */
const descriptionSchema = z.object({
  sizeBytes: z.int().nonnegative(),
  fileVersion: z.string(),
  sha256: z.string(),
});

/** Fetches files from the user's computers for their other devices, and keeps them for a few minutes. */
export class FileTransfers {
  readonly #folder: string;
  readonly #accounts: Accounts;
  readonly #devices: DeviceService;
  readonly #transfers = new Map<string, Transfer>();

  constructor({ folder, accounts, devices }: Options) {
    this.#folder = path.join(folder, 'transfers');
    this.#accounts = accounts;
    this.#devices = devices;
    // Nobody can ask for what an earlier process has left.
    rmSync(this.#folder, { recursive: true, force: true });
  }

  get routes(): Route[] {
    const route = (
      method: Route['method'],
      target: string,
      work: (transfer: Transfer, call: Call) => Promise<unknown> | undefined,
    ): Route =>
      this.#accounts.route(
        method,
        `${ARTIFACT_TRANSFERS_PATH}/:id${target}`,
        async (access, call): Promise<Reply> => {
          const transfer = this.#require(access, call.params.id);
          await work(transfer, call);
          return json(describe(transfer));
        },
      );
    return [
      this.#accounts.route('POST', ARTIFACT_TRANSFERS_PATH, async ({ identity }, call) => {
        const request = requestSchema.safeParse(parseJson(call.body.toString()));
        if (!request.success) throw refusal(400, 'INVALID_REQUEST');
        const { session_id: sessionId, path: file } = request.data;
        try {
          const { id, sizeBytes, sha256 } = await this.fetch(
            identity.id,
            sessionId,
            file,
            call.signal,
          );
          return json({ id, size_bytes: sizeBytes, sha256 });
        } catch (error) {
          if (!(error instanceof DeviceRequestError)) throw error;
          throw refusal(error.code === 'UNAVAILABLE' ? 503 : 409, error.reason);
        }
      }),
      {
        method: 'GET',
        path: `${ARTIFACT_TRANSFERS_PATH}/:id/content`,
        handle: async (call) => {
          // Only those who have asked for the file know the id.
          const transfer = this.#transfers.get(call.params.id ?? '');
          if (transfer?.state !== 'SUCCEEDED') return json({ code: 'FILE_NOT_FOUND' }, 404);
          await sendFile(transfer, call);
          return undefined;
        },
      },
      route('GET', '', () => undefined),
      route('PUT', '/parts/:part', (transfer, call) => receivePart(transfer, call)),
      route('POST', '/complete', (transfer) => complete(transfer)),
    ];
  }

  /** Has the computer send a file of the session. Throws a `DeviceRequestError` if it cannot. */
  async fetch(
    identityId: string,
    sessionId: string,
    relativePath: string,
    signal: AbortSignal,
  ): Promise<TransferredFile> {
    const { sessions } = this.#devices;
    const asked = { relativePath };
    const { sizeBytes, fileVersion, sha256 } = descriptionSchema.parse(
      await sessions.request(identityId, sessionId, 'inspectArtifact', asked, { signal }),
    );
    const { deviceId } = sessions.find(identityId, sessionId) ?? { deviceId: '' };
    const id = randomUUID();
    const expiry = setTimeout(() => this.#delete(id), lifetimeMs);
    expiry.unref();
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    const file = path.join(this.#folder, id);
    const owner = { identityId, deviceId, sessionId };
    const transfer: Transfer = {
      id,
      ...owner,
      state: 'PREPARING',
      file,
      sizeBytes,
      sha256,
      expiry,
    };
    this.#transfers.set(id, transfer);
    try {
      await (await open(file, 'wx', 0o600)).close();
      const expected = {
        expectedSizeBytes: sizeBytes,
        expectedFileVersion: fileVersion,
        expectedSha256: sha256,
      };
      const request = { transferId: id, relativePath, ...expected };
      const options = { signal, timeoutMs: uploadTimeoutMs };
      await sessions.request(identityId, sessionId, 'uploadArtifact', request, options);
      if (transfer.state === 'SUCCEEDED') return transfer;
      const message = 'The computer has not sent the file';
      throw new DeviceRequestError({ code: 'ABORTED', reason: 'TRANSFER_INTERRUPTED', message });
    } catch (error) {
      this.#delete(id);
      throw error;
    }
  }

  /** Returns a file that has been fetched for the identity. */
  find(identityId: string, id: string): TransferredFile | undefined {
    const transfer = this.#transfers.get(id);
    const isReady = transfer?.identityId === identityId && transfer.state === 'SUCCEEDED';
    return isReady ? transfer : undefined;
  }

  close(): void {
    for (const { expiry } of this.#transfers.values()) clearTimeout(expiry);
    this.#transfers.clear();
    rmSync(this.#folder, { recursive: true, force: true });
  }

  #require({ identity, sessionId }: Access, id = ''): Transfer {
    const transfer = this.#transfers.get(id);
    const isOwn =
      transfer?.identityId === identity.id &&
      this.#devices.isSignedInAs(identity.id, transfer.deviceId, sessionId);
    if (!transfer || !isOwn) throw refusal(404, 'TRANSFER_NOT_FOUND');
    return transfer;
  }

  #delete(id: string): void {
    const transfer = this.#transfers.get(id);
    if (!transfer) return;
    clearTimeout(transfer.expiry);
    this.#transfers.delete(id);
    rm(transfer.file, { force: true }).catch((error: unknown) =>
      console.error('Local services: Failed to delete a transferred file.', error),
    );
  }
}

/** Sends the file for the browser to save. Nothing in it may run on this origin. */
export async function sendFile(
  { file, sizeBytes }: SentFile,
  { response }: Call,
  signal?: AbortSignal,
): Promise<void> {
  response.writeHead(200, {
    'content-type': 'application/octet-stream',
    'content-length': sizeBytes,
    'content-disposition': 'attachment',
    'content-security-policy': "default-src 'none'; sandbox",
    'x-content-type-options': 'nosniff',
    'cache-control': 'no-store',
  });
  // The device has lost its connection or its access.
  await pipeline(createReadStream(file), response, { signal }).catch(() => response.destroy());
}

function describe({ id: transferId, sessionId, state }: Transfer): TransferStatus {
  return { transferId, sessionId, state, partSizeBytes };
}

/** Writes a part to its place, so that a repeated one changes nothing. */
async function receivePart(transfer: Transfer, { params, body }: Call): Promise<void> {
  const start = Number(params.part) * partSizeBytes;
  const length = Math.min(partSizeBytes, transfer.sizeBytes - start);
  if (!/^\d{1,4}$/.test(params.part ?? '') || length <= 0 || body.length !== length)
    throw refusal(400, 'INVALID_PART');
  if (transfer.state === 'SUCCEEDED') return;
  const file = await open(transfer.file, 'r+');
  try {
    await file.write(body, 0, length, start);
  } finally {
    await file.close();
  }
  transfer.state = 'UPLOADING';
}

async function complete(transfer: Transfer): Promise<void> {
  if (transfer.state === 'SUCCEEDED') return;
  const isComplete = (await digestFile(transfer.file)) === transfer.sha256;
  transfer.state = isComplete ? 'SUCCEEDED' : 'FAILED';
}

function refusal(status: number, code: string): HttpError {
  return new HttpError(code, json({ code }, status));
}
