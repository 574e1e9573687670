import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { type UploadCommand, uploadCommandSchema } from './upload-command.ts';

const timeSchema = z.iso.datetime({ offset: true });
const countSchema = z.int().nonnegative();

export const logRequestSchema = z.object({
  requestId: z.string().regex(/^[\w-]{1,80}$/),
  /** The user whose logs are wanted. */
  targetUid: z.string().min(1).max(128),
  requestedAt: timeSchema,
  expiresAt: timeSchema,
});
export type LogRequest = z.infer<typeof logRequestSchema>;

const recordSchema = z
  .object({
    request: logRequestSchema,
    /** The digest of the request. A repeated one must have the same. */
    binding: z.string().regex(/^[\da-f]{64}$/),
    /** The account and the service for which the request was accepted. */
    owner: z.string(),
    endpoint: z.string(),
    failure: z.enum(['PREPARATION_FAILED', 'REQUEST_EXPIRED']).optional(),
    syncCommand: uploadCommandSchema.optional(),
    preparationAttempts: countSchema.optional(),
    preparationFailures: countSchema.optional(),
    handedOffAt: timeSchema.optional(),
  })
  .refine(validCommandMetadata);
export type LogRequestRecord = z.infer<typeof recordSchema>;

interface CommandMetadata {
  request: Pick<LogRequest, 'targetUid'>;
  syncCommand?: UploadCommand;
  preparationAttempts?: number;
  preparationFailures?: number;
  handedOffAt?: string;
}

const lifetimeMs = 30 * 24 * 60 * 60_000;

/** Returns whether the fields of a pushed command are complete, or all absent. */
export function validCommandMetadata({
  request,
  syncCommand,
  preparationAttempts,
  preparationFailures,
  handedOffAt,
}: CommandMetadata): boolean {
  if (syncCommand) {
    return syncCommand.uid === request.targetUid && preparationAttempts !== undefined;
  }
  return [preparationAttempts, preparationFailures, handedOffAt].every(
    (field) => field === undefined,
  );
}

/**
 * Keeps the requests for logs, one file for each. Writes are synchronous, so that a pushed command is on disk before
 * the gateway forgets it.
 */
export class LogRequestStore {
  readonly #directory: string;

  constructor(directory: string) {
    this.#directory = directory;
  }

  /** Returns undefined for an unknown request, and for one whose file is damaged. */
  get(requestId: string, owner: string): LogRequestRecord | undefined {
    return this.#read(this.#file(requestId, owner));
  }

  save(record: LogRequestRecord, assertActive: () => void): void {
    const content = JSON.stringify(recordSchema.parse(record));
    writeClaimFileSync(this.#file(record.request.requestId, record.owner), content, {
      assertCurrent: assertActive,
    });
  }

  /** Whether there is no request at all, whoever is signed in. */
  get isEmpty(): boolean {
    return this.#list().length === 0;
  }

  /** Returns the commands of an account that wait to be carried out, the oldest first. Deletes old records. */
  listWaitingCommands(owner: string, now: number): LogRequestRecord[] {
    const records = this.#list().flatMap((file) => {
      if (now - statSync(file).mtimeMs > lifetimeMs) rmSync(file, { force: true });
      return this.#read(file) ?? [];
    });
    return records
      .filter(({ syncCommand, handedOffAt }) => syncCommand && handedOffAt === undefined)
      .filter((record) => record.owner === owner)
      .toSorted((a, b) => (a.request.requestedAt < b.request.requestedAt ? -1 : 1));
  }

  #list(): string[] {
    try {
      const names = readdirSync(this.#directory).filter((name) => name.endsWith('.json'));
      return names.map((name) => path.join(this.#directory, name));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    }
  }

  #read(file: string): LogRequestRecord | undefined {
    try {
      return recordSchema.safeParse(parseJson(readFileSync(file, 'utf8'))).data;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }

  #file(requestId: string, owner: string): string {
    return path.join(this.#directory, `${sha256Hex(JSON.stringify([owner, requestId]))}.json`);
  }
}
