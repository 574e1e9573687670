import { isRecord } from '#shared/json.ts';

/** The methods that answer at once and report their result in an event. */
export const asyncBridgeMethods = [
  'skill.jorlKitInstall',
  'skill.update',
  'skill.installFromZip',
] as const;

export type AsyncBridgeMethod = (typeof asyncBridgeMethods)[number];

export interface AsyncCompletion {
  method: AsyncBridgeMethod;
  ok: boolean;
  objectId?: string;
  error?: string;
}

/** Reads the final event of a method. Returns null for other events and for questions back to the page. */
export function parseBridgeAsyncComplete(event: string, payload: unknown): AsyncCompletion | null {
  const method = asyncBridgeMethods.find((name) => event === `${name}:complete`);
  if (!method || !isRecord(payload)) return null;
  const ok = payload.success === true;
  if (!ok && (payload.requireOverwrite === true || payload.requireConfig === true)) return null;
  const data = isRecord(payload.data) ? payload.data : {};
  const objectId = [data.name, data.folder_name, data.folderName, payload.skillName].find(isText);
  return {
    method,
    ok,
    ...(objectId !== undefined && { objectId }),
    ...(!ok && { error: isText(payload.error) ? payload.error : 'failed' }),
  };
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
