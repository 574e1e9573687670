import * as z from 'zod';
import { cloudScopeSchema } from '#shared/cloud-tasks/cloud-scope.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

const filled = z.string().refine((value) => value.trim() !== '');

/** A task in the cloud or on another device, or the draft of a cloud task. */
export const taskSourceSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('cloud'), scope: cloudScopeSchema, taskId: filled }),
  z.strictObject({ kind: z.literal('cloud-draft'), scope: cloudScopeSchema, draftId: filled }),
  z.strictObject({
    kind: z.literal('remote'),
    scope: cloudScopeSchema,
    deviceId: filled,
    taskId: filled,
  }),
]);

export type BrowserCloudSource = z.infer<typeof taskSourceSchema>;

/** Names the conversation or cloud task beside which the pages of a browser session are shown. */
export type InAppBrowserSessionRef = { subChatId: string } | { cloudSource: BrowserCloudSource };

/** Reads a sub-chat id or a reference. Throws `BROWSER_SESSION_INVALID` if it names no session. */
export function getInAppBrowserSessionRef(input: unknown): InAppBrowserSessionRef {
  if (typeof input === 'string') return { subChatId: requireSubChatId(input) };
  if (!isRecord(input)) refuse('Browser source is unavailable');
  if (!('cloudSource' in input)) return { subChatId: requireSubChatId(input.subChatId) };
  if ('subChatId' in input) refuse('Browser source cannot contain a local conversation');
  const { data } = taskSourceSchema.safeParse(input.cloudSource);
  return { cloudSource: data ?? refuse('Browser task source is unavailable') };
}

export const sessionRefSchema = z.unknown().transform((input, context) => {
  try {
    return getInAppBrowserSessionRef(input);
  } catch (error) {
    context.addIssue({ code: 'custom', message: error instanceof Error ? error.message : '' });
    return z.NEVER;
  }
});

/** Returns the text under which a session's state is stored. */
export function getInAppBrowserSessionKey(input: unknown): string {
  const session = getInAppBrowserSessionRef(input);
  if ('subChatId' in session) return session.subChatId;
  const { cloudSource: source } = session;
  const { runtimeId, generation } = source.scope;
  switch (source.kind) {
    case 'cloud':
      return `cloud-browser:${JSON.stringify([runtimeId, generation, source.taskId])}`;
    case 'cloud-draft':
      return `cloud-draft-browser:${JSON.stringify([runtimeId, generation, source.draftId])}`;
    case 'remote': {
      const { deviceId, taskId } = source;
      return `remote-browser:${JSON.stringify([runtimeId, generation, deviceId, taskId])}`;
    }
  }
}

/** Returns what the log records about a session. Never throws. */
export function describeInAppBrowserSessionForLog(input: unknown): Record<string, unknown> {
  try {
    const session = getInAppBrowserSessionRef(input);
    if ('subChatId' in session) return { sourceKind: 'local', subChatId: session.subChatId };
    const { kind, scope, ...ids } = session.cloudSource;
    return { sourceKind: kind, ...scope, ...ids };
  } catch {
    return { sourceKind: 'invalid' };
  }
}

function requireSubChatId(value: unknown): string {
  if (typeof value === 'string' && value.trim() !== '') return value;
  return refuse('Browser local conversation is unavailable');
}

function refuse(message: string): never {
  throw new CodedError('BROWSER_SESSION_INVALID', { message });
}
