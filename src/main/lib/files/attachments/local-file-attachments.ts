import path from 'node:path';
import * as z from 'zod';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isInChatApp } from '#main/lib/data/chats/read-chats.ts';
import { prepared } from '#main/lib/data/db/database.ts';
import { partsSql } from '#main/lib/data/messages/message-content.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { assertChatIdentityAccess, assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import { CodedError } from '#shared/errors.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  attachmentPathPrefix,
  buildLocalFileAttachmentPath,
  parseLocalFileAttachmentPath,
} from './attachment-path.ts';

// A file is bound to a message when the stored message has a part with its resource path.

interface Conversation {
  chatId: string;
  subChatId: string;
}

interface AttachingMessage extends Conversation {
  messageId: string;
  parts: readonly MessagePart[];
}

const referenceSchema = z.object({
  resourcePath: z.string().startsWith(attachmentPathPrefix),
  filePath: z.string().optional(),
  mediaType: z.string().optional(),
});

type Reference = z.infer<typeof referenceSchema>;

const MAX_PENDING_LOCAL_FILE_ATTACHMENTS = 1000;

/**
 * Gives each of the user's own files the attachment path of its place in this message. Paths that the parts already
 * have are replaced, because they may come from a page or from the message that this one was copied from.
 */
export function bindLocalFileAttachments<Part extends MessagePart>(
  parts: readonly Part[],
  message: { subChatId: string; messageId: string },
): Part[] {
  return parts.map((part, partIndex) => {
    const media = mediaOf(part);
    if (!media?.filePath || !(media.source || referenceSchema.safeParse(media).success))
      return part;
    const place = { partIndex, referenceIndex: 0, sourceId: sha256Hex(media.filePath) };
    const resourcePath = buildLocalFileAttachmentPath({ ...message, ...place });
    return { ...part, data: { ...media, resourcePath } };
  });
}

function isLocalFileAttachmentTargetAvailable({ chatId, subChatId }: Conversation): boolean {
  const row = prepared(
    `SELECT 1 FROM sub_chats JOIN chats ON chats.id = sub_chats.chat_id
     WHERE sub_chats.id = $subChatId AND chats.id = $chatId AND chats.deleted_at IS NULL`,
  ).get({ chatId, subChatId });
  return row !== undefined;
}

/** Throws unless every reference is stored with this message. The error does not say which one differs. */
export function assertLocalFileAttachmentsCommitted(message: AttachingMessage): void {
  const references = collectReferences(message.parts);
  if (references.length === 0) return;
  const scope = requireChatIdentityScope();
  assertSubChatIdentityAccess(message.subChatId, scope, message.chatId);
  const bindings = collectReferences(
    getMessageById(message.subChatId, message.messageId)?.parts ?? [],
  );
  for (const { resourcePath, filePath, mediaType } of references) {
    const binding = bindings.find((stored) => stored.resourcePath === resourcePath);
    const isBound =
      binding && binding.filePath === filePath && (!mediaType || binding.mediaType === mediaType);
    if (!isBound || !belongsTo(resourcePath, message)) {
      throw new Error('Local file attachment references were not committed');
    }
  }
  assertLocalIdentityScope(scope);
}

/** Returns whether the user has attached this file to a stored message of the conversation. */
export function hasCommittedLocalFileAttachmentPath({
  subChatId,
  filePath,
  requester,
}: {
  subChatId: string;
  filePath: string;
  requester: TurnRequester;
}): boolean {
  assertSubChatIdentityAccess(subChatId, requireChatIdentityScope());
  return listCommittedLocalFileAttachmentPaths(subChatId, requester).includes(filePath);
}

/**
 * Returns the absolute paths of the files that the user has attached to stored messages of the conversation, as far as the
 * requester's agent may read them.
 */
export function listCommittedLocalFileAttachmentPaths(
  subChatId: string,
  requester: TurnRequester,
): string[] {
  if (requester === 'guest' && isInChatApp(subChatId)) return [];
  return prepared<{ messageId: string; filePath: string; resourcePath: unknown }>(
    `SELECT message_id AS messageId, field.atom AS filePath,
       ${partsSql} ->> (field.path || '.resourcePath') AS resourcePath
     FROM messages, json_tree(${partsSql}) AS field
     WHERE sub_chat_id = $subChatId AND role = 'user' AND field.key = 'filePath' AND field.type = 'text'`,
  )
    .all({ subChatId })
    .filter(({ messageId, resourcePath }) => belongsTo(resourcePath, { subChatId, messageId }))
    .flatMap(({ filePath }) => (path.isAbsolute(filePath) ? filePath : []));
}

/** Holds the attachments of messages that are being submitted and are not stored yet. */
export class PendingLocalFileAttachments {
  readonly #pending = new Map<string, { identityKey: string; references: Reference[] }>();
  #count = 0;

  /** Throws `ATTACHMENT_UNAVAILABLE` instead of queueing. The returned release may be called repeatedly. */
  registerPendingLocalFileAttachments(message: AttachingMessage): Dispose {
    const references = collectReferences(message.parts);
    if (references.length === 0) return () => {};
    const scope = requireChatIdentityScope();
    assertChatIdentityAccess(message.chatId, scope);
    const key = JSON.stringify([message.chatId, message.subChatId, message.messageId]);
    const isAccepted =
      references.every(({ resourcePath }) => belongsTo(resourcePath, message)) &&
      isLocalFileAttachmentTargetAvailable(message) &&
      !this.#pending.has(key) &&
      this.#count + references.length <= MAX_PENDING_LOCAL_FILE_ATTACHMENTS;
    if (!isAccepted) throw new CodedError('ATTACHMENT_UNAVAILABLE');
    const registration = { identityKey: scope.identityKey, references };
    this.#pending.set(key, registration);
    this.#count += references.length;
    return () => {
      if (this.#pending.get(key) !== registration) return;
      this.#pending.delete(key);
      this.#count -= references.length;
    };
  }
}

function collectReferences(parts: readonly MessagePart[]): Reference[] {
  return parts
    .flatMap((part): unknown => ('fileReferences' in part ? part.fileReferences : mediaOf(part)))
    .flatMap((candidate) => referenceSchema.safeParse(candidate).data ?? []);
}

function mediaOf(part: MessagePart) {
  return part.type === 'data-file' || part.type === 'data-image' ? part.data : undefined;
}

function belongsTo(
  resourcePath: unknown,
  message: { subChatId: string; messageId: string },
): boolean {
  const fields = parseLocalFileAttachmentPath(resourcePath);
  return fields?.subChatId === message.subChatId && fields.messageId === message.messageId;
}
