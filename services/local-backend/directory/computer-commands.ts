import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { HttpError, json } from '../core/call.ts';
import { DeviceRequestError } from '../devices/device-connection.ts';
import type { DeviceService } from '../devices/device-service.ts';

/** An operation of the computer, and its parameters. */
export type ComputerCommand = [operation: string, params: object];

interface Target {
  devices: Pick<DeviceService, 'request'>;
  identityId: string;
  deviceId: string;
  /** The computer recognises a repeat by it. */
  key: string;
}

const projectAnswerSchema = z.object({
  projectId: z.string(),
  updatedAt: z.string().optional(),
  archivedAt: z.string().optional(),
  archivedCount: z.number().optional(),
});
const sessionAnswerSchema = z.object({
  session: z.object({
    sessionId: z.string(),
    title: z.string().optional(),
    projectId: z.string().nullable(),
    pinned: z.boolean(),
    archived: z.boolean().optional(),
    createdAt: z.string(),
    updatedAt: z.string(),
  }),
});

const statusOfError: Record<string, number> = {
  INVALID_ARGUMENT: 400,
  PERMISSION_DENIED: 403,
  NOT_FOUND: 404,
  ABORTED: 409,
  ALREADY_EXISTS: 409,
  FAILED_PRECONDITION: 409,
  UNIMPLEMENTED: 501,
  UNAVAILABLE: 503,
};

/** Has the computer that owns an entry change it, and returns the receipt. Fails at once while the computer is off. */
export async function askComputer(
  { devices, identityId, deviceId, key: idempotencyKey }: Target,
  [operation, params]: ComputerCommand,
): Promise<object> {
  const context = { requestId: randomUUID(), runtimeId: deviceId, actorType: 'user' };
  const request = { context, idempotencyKey, ...params };
  let answer: unknown;
  try {
    answer = await devices.request(identityId, deviceId, operation, request);
  } catch (error) {
    if (!(error instanceof DeviceRequestError)) throw error;
    const { code, reason, message } = error;
    throw new HttpError(reason, json({ code: reason, message }, statusOfError[code] ?? 502));
  }
  const receipt = { device_id: deviceId, execution: 'completed' };
  if (operation === 'updateSession' || operation === 'archiveSession') {
    const { session } = sessionAnswerSchema.parse(answer);
    return {
      ...receipt,
      type: 'session',
      source: 'desktop',
      id: session.sessionId,
      session_id: session.sessionId,
      session_project_id: session.projectId,
      name: session.title ?? '',
      pinned: session.pinned,
      archived: session.archived === true,
      created_at: session.createdAt,
      updated_at: session.updatedAt,
    };
  }
  const { projectId, updatedAt, archivedAt, archivedCount } = projectAnswerSchema.parse(answer);
  return {
    ...receipt,
    session_project_id: projectId,
    updated_at: updatedAt ?? archivedAt ?? new Date().toISOString(),
    ...(archivedCount !== undefined && { archived_count: archivedCount }),
  };
}
