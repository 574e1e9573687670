import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { SharedPluginPreview } from '#shared/plugins/plugin-records.ts';

/** The record of a share as the skill market returns it. */
export const shareRecordSchema = z.object({
  shareId: z.string(),
  extensionType: z.string(),
  folderName: z.string().optional(),
  extensionName: z.string().optional(),
  extensionVersion: z.string().optional(),
  extensionId: z.string().optional(),
  description: z.string().optional(),
  sourceType: z.string().optional(),
  fileSize: z.number().optional(),
  sharerId: z.string().optional(),
  sharerName: z.string().optional(),
  status: z.string().optional(),
  /** An ISO text, or seconds or milliseconds since 1970. */
  expiresAt: z.union([z.string(), z.number()]).optional(),
  metadata: z.object({ preview_json: z.string().optional() }).optional(),
});

export type ShareRecord = z.infer<typeof shareRecordSchema>;

/** Later than any date in seconds, and earlier than any recent one in milliseconds. */
const firstMillisecondValue = 100_000_000_000;

/** Returns the card of a shared plugin. Throws `SHARE_EXTENSION_TYPE_MISMATCH` for a share of another kind. */
export function toSharedPluginPreview(record: ShareRecord): SharedPluginPreview {
  if (record.extensionType !== 'plugin') throw new CodedError('SHARE_EXTENSION_TYPE_MISMATCH');
  const parsed = parseJson(record.metadata?.preview_json ?? '');
  const preview = isRecord(parsed) ? parsed : {};
  const folderName = readText(preview.folderName) ?? record.folderName ?? '';
  return {
    shareId: record.shareId,
    folderName,
    pluginName: readText(preview.pluginName) ?? (record.extensionName || folderName),
    description: record.description,
    version: record.extensionVersion,
    sourceType: record.sourceType,
    pluginId: record.extensionId,
    fileSize: record.fileSize,
    sharerId: record.sharerId,
    sharerName: record.sharerName,
    connectors: readNamed(preview.connectors).map(({ name, requiresSetup }) => ({
      name,
      requiresSetup: requiresSetup === true,
    })),
    skills: readNamed(preview.skills).map(({ name }) => ({ name })),
    commands: readNamed(preview.commands).map(({ name }) => ({ name })),
    status: record.status,
    expiresAt: toIsoText(record.expiresAt),
  };
}

function toIsoText(value: string | number | undefined): string | undefined {
  const isSeconds = typeof value === 'number' && value < firstMillisecondValue;
  const date = new Date(isSeconds ? value * 1000 : (value ?? Number.NaN));
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}

function readNamed(list: unknown): { name: string; requiresSetup?: unknown }[] {
  if (!Array.isArray(list)) return [];
  return list.flatMap((item: unknown) => {
    const name = isRecord(item) ? readText(item.name) : undefined;
    return name === undefined ? [] : [{ ...(item as object), name }];
  });
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value : undefined;
}
