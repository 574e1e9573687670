import { createHash } from 'node:crypto';
import * as z from 'zod';
import { decodeUploadLogsRequest, type UploadLogsRequest } from '#shared/device-sync/push-pack.ts';
import { parseJson } from '#shared/json.ts';

const maxCommandBytes = 4096;
const maxIdBytes = 128;

const idSchema = z
  .string()
  .regex(/^[^\s\p{Cc}]+$/u)
  .refine((id) => Buffer.byteLength(id) <= maxIdBytes);

/** Asks the computers of a user, or those with one operating system, for their logs. */
export const uploadCommandSchema = z.object({
  commandId: idSchema,
  uid: idSchema,
  platform: z.enum(['all', 'Mac', 'Win', 'Linux', 'harmonyos_pc']),
});
export type UploadCommand = z.infer<typeof uploadCommandSchema>;

/** The form that older services send. */
const jsonCommandSchema = z.strictObject({
  command_id: z.string(),
  params: z.strictObject({ uid: z.string(), platform: z.string() }),
});

const platformNames: Partial<Record<string, UploadCommand['platform']>> = {
  darwin: 'Mac',
  win32: 'Win',
  linux: 'Linux',
  openharmony: 'harmonyos_pc',
};

/** Returns the command of a pushed event, or undefined for an invalid one. */
export function decodeDeviceLogUploadCommand(
  identifier: string,
  data: Uint8Array,
): (UploadCommand & { identifier: string }) | undefined {
  const isAcceptable = data.length > 0 && data.length <= maxCommandBytes;
  if (!isAcceptable || !idSchema.safeParse(identifier).success) return undefined;
  const command = uploadCommandSchema.safeParse(decodeMessage(data) ?? decodeJson(data)).data;
  return command && { ...command, identifier };
}

/** Returns whether the command is for computers with this operating system. */
export function isForPlatform(
  { platform }: Pick<UploadCommand, 'platform'>,
  own: string = process.platform,
): boolean {
  return platform === 'all' || platform === platformNames[own];
}

/** Returns the request id of a command, a UUID that is the same for each repetition. */
export function commandRequestId(
  { commandId, uid }: Pick<UploadCommand, 'commandId' | 'uid'>,
  scope: string,
): string {
  const name = ['nuvikwork.device/upload_logs_requested/v1', uid, scope, commandId];
  const bytes = createHash('sha256').update(JSON.stringify(name)).digest().subarray(0, 16);
  bytes[6] = (bytes[6]! & 0x0f) | 0x80;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return bytes.toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

function decodeMessage(data: Uint8Array): UploadLogsRequest | undefined {
  try {
    const request = decodeUploadLogsRequest(data);
    return request.commandId ? request : undefined;
  } catch {
    return undefined;
  }
}

function decodeJson(data: Uint8Array): UploadLogsRequest | undefined {
  const text = Buffer.from(data).toString();
  const command = text.trimStart().startsWith('{')
    ? jsonCommandSchema.safeParse(parseJson(text)).data
    : undefined;
  return command && { commandId: command.command_id, ...command.params };
}
