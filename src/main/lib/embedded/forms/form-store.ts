import * as z from 'zod';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { formMetadataKeys, updateMessageMetadata } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import { findMessageOfToolCall } from '#main/lib/mcp/apps/presentation-fact.ts';
import type { FormJournal, FormState } from '#shared/embedded-apps/forms.ts';
import { isRecord } from '#shared/json.ts';

export interface FormKey {
  readonly subChatId: string;
  readonly toolCallId: string;
}

interface StoredForm {
  readonly journal: FormJournal;
  readonly state: FormState;
}

export const emptyState: FormState = { draftRevision: 0, drafts: [], operations: [] };

const text = z.string().min(1);
const journalSchema = z.looseObject({
  subChatId: text,
  toolCallId: text,
  serverName: text,
  appName: text.optional(),
  appOwner: z.object({ appId: text, installationId: text, packageRevision: text }),
  schemaVersion: z.literal(1),
  protocolVersion: text,
  resourceDigest: text,
  presentationMessages: z.array(z.record(z.string(), z.unknown())),
});
const stateSchema = z.object({
  draftRevision: z.int().min(0),
  drafts: z.array(z.object({ surfaceId: text, path: text, value: z.unknown() })),
  operations: z.array(
    z.object({
      requestId: text,
      status: z.enum(['pending', 'unknown', 'succeeded', 'failed', 'verified']),
      error: z.string().optional(),
    }),
  ),
});

/**
 * Reads a form from the message that holds its tool call. An operation that was running when the application ended has
 * the status "unknown".
 */
export function readStoredForm({ subChatId, toolCallId }: FormKey): StoredForm | null {
  const metadata = findMessage({ subChatId, toolCallId })?.metadata ?? {};
  const read = (key: string): unknown => {
    const forms = metadata[key];
    return isRecord(forms) && Object.hasOwn(forms, toolCallId) ? forms[toolCallId] : undefined;
  };
  const journal = journalSchema.safeParse(read(formMetadataKeys.journals)).data;
  if (!journal) return null;
  const state = stateSchema.safeParse(read(formMetadataKeys.states)).data ?? emptyState;
  const operations = state.operations.map((operation) =>
    operation.status === 'pending' ? { ...operation, status: 'unknown' as const } : operation,
  );
  return { journal: { ...journal, subChatId }, state: { ...state, operations } };
}

/**
 * Stores a form with the message that holds its tool call. `liveMessageId` names the message of the running turn if the
 * call is not stored yet. Throws if there is no such message.
 */
export function writeStoredForm(
  { journal, state }: StoredForm,
  liveMessageId: string | undefined,
): void {
  const { subChatId, toolCallId } = journal;
  identityTransaction(() => {
    const message =
      findMessage({ subChatId, toolCallId }) ??
      (liveMessageId === undefined ? undefined : getMessageById(subChatId, liveMessageId));
    if (!message) throw new Error('A2UI presentation is not persisted');
    const { metadata } = message;
    const add = (key: string, value: object) => ({
      [key]: { ...(isRecord(metadata[key]) && metadata[key]), [toolCallId]: value },
    });
    updateMessageMetadata({
      subChatId,
      messageId: message.id,
      metadata: {
        ...metadata,
        ...add(formMetadataKeys.journals, journal),
        ...add(formMetadataKeys.states, state),
      },
    });
  });
}

function findMessage({ subChatId, toolCallId }: FormKey): StoredMessage | undefined {
  assertSubChatIdentityAccess(subChatId);
  return findMessageOfToolCall(subChatId, toolCallId);
}
