import { randomUUID } from 'node:crypto';
import type * as z from 'zod/mini';
import { errorCode, isDiskFull } from '#shared/errors.ts';
import type { DriveEntry, DriveFailure } from '#shared/spaces/drive.ts';
import { type Call, json, type Reply } from '../core/call.ts';
import type { Identity } from '../sign-in/identities.ts';
import { readBody } from '../spaces/requests.ts';
import type { StoredEntry } from './drive-entries.ts';
import type { DriveLinks } from './drive-links.ts';
import { DriveRefusal } from './drive-refusal.ts';
import type { DriveState } from './space-drive.ts';

/** A request of a member to the drive of a space. */
export interface DriveCall extends DriveState {
  call: Call;
  identity: Identity;
  spaceId: string;
  requestId: string;
  links: DriveLinks;
  describe: (entry: StoredEntry) => DriveEntry;
}

/** Answers with the result of `work`, or with the reason for which the drive has refused it. */
export async function respond(work: (requestId: string) => unknown): Promise<Reply> {
  const requestId = randomUUID();
  const headers = { 'x-request-id': requestId };
  try {
    return json(await work(requestId), 200, headers);
  } catch (error) {
    const refusal = toRefusal(error);
    if (!refusal) throw error;
    const { code, message, status } = refusal;
    const failure: DriveFailure = { error: code, message, request_id: requestId };
    return json(failure, status, headers);
  }
}

function toRefusal(error: unknown): DriveRefusal | undefined {
  if (error instanceof DriveRefusal) return error;
  if (isDiskFull(error)) return new DriveRefusal('storage_full');
  // The space or the file has been deleted during the request.
  const isGone = ['ENOENT', 'SQLITE_CONSTRAINT_FOREIGNKEY'].includes(errorCode(error) ?? '');
  return isGone ? new DriveRefusal('not_found') : undefined;
}

export function requireBody<Schema extends z.core.$ZodType>(
  call: Call,
  schema: Schema,
): z.output<Schema> {
  const body = readBody(call, schema);
  if (body === undefined) throw new DriveRefusal('invalid_request');
  return body;
}
