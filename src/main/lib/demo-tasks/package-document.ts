import * as z from 'zod';
import type { MessageMetadata } from '#shared/messages/message.ts';
import { type MessagePart, messagePartSchema } from '#shared/messages/parts.ts';
import { TaskPackageArchiveError } from './errors.ts';

const key = z.string().min(1).max(200);
const name = z.string().max(500);
/** Milliseconds since the epoch, up to the latest time that a date can hold. */
const time = z.int().nonnegative().max(8.64e15);
/** More would only keep this computer busy. */
const maxTasks = 1000;
const times = { createdAt: time, updatedAt: time };

const chatSchema = z.object({
  sourceKey: key,
  name,
  /** The workspace in which the task works. Without one it gets an empty folder. */
  workspaceSourceKey: key.optional(),
  localProject: z.object({ name: name.min(1), ...times }).optional(),
  ...times,
  /** Null unless the task is in the trash. */
  deletedAt: time.nullable(),
});

const subChatSchema = z.object({
  sourceKey: key,
  chatSourceKey: key,
  name: name.nullable().default(null),
  mode: z.enum(['agent', 'plan']).default('agent'),
  ...times,
});

const workspaceSchema = z.object({
  sourceKey: key,
  /** The path under which the messages name the workspace. It becomes that of the new folder. */
  sourceRoot: z.string().min(2).max(1000),
  files: z.array(z.object({ path: z.string().min(1), size: z.int().nonnegative() })),
  totalBytes: z.int().nonnegative(),
  project: z.object({ name, ...times }),
});

/** Describes the content of a package. Its lists are numbered by the folders and files of the archive. */
export const taskPackageDocumentSchema = z.object({
  sourceInstanceFingerprint: key,
  chats: z.array(chatSchema).min(1).max(maxTasks),
  subChats: z.array(subChatSchema).max(maxTasks),
  workspaces: z.array(workspaceSchema).max(maxTasks),
  transcripts: z.array(z.object({ subChatSourceKey: key })),
  messageCount: z.int().nonnegative(),
});
export type DemoTaskPackage = z.infer<typeof taskPackageDocumentSchema>;

const count = z.int().nonnegative();

export const taskPackageManifestSchema = z.object({
  version: z.literal(1),
  counts: z.object({
    chats: count,
    subChats: count,
    messages: count,
    workspaces: count,
    files: count,
    totalBytes: count,
    transcripts: count,
  }),
});
export type TaskPackageManifest = z.infer<typeof taskPackageManifestSchema>;

/** What an answer's own metadata may say. Everything else belongs to the installation that wrote it. */
const metadataSchema = z.object({
  status: z.enum(['completed', 'cancelled', 'failed']).optional(),
  taskStatus: z.enum(['completed', 'cancelled', 'failed', 'interrupted']).optional(),
  sdkMessageUuid: z.string().optional(),
  sdkMessageUuids: z.array(z.string()).optional(),
}) satisfies z.ZodType<MessageMetadata>;

const transcriptFields = {
  uuid: z.string().min(1),
  parentUuid: z.string().nullable(),
  timestamp: z.string(),
};

export const taskPackageMessageSchema = z.object({
  sourceKey: key,
  chatSourceKey: key,
  subChatSourceKey: key,
  role: z.enum(['user', 'assistant']),
  parts: z.array(z.custom<MessagePart>((part) => messagePartSchema.safeParse(part).success)),
  metadata: metadataSchema.default({}),
  createdAt: time,
});
/** What the agent needs of a transcript to continue the conversation. */
export const transcriptEntrySchema = z.discriminatedUnion('type', [
  z.object({ ...transcriptFields, type: z.literal('system'), subtype: z.literal('compaction') }),
  z.object({
    ...transcriptFields,
    type: z.enum(['user', 'assistant']),
    message: z.looseObject({
      role: z.enum(['user', 'assistant']),
      content: z.union([z.string(), z.array(z.looseObject({ type: z.string() }))]),
    }),
    isSynthetic: z.boolean().optional(),
    origin: z.object({ kind: z.string() }).optional(),
  }),
]);

export type TaskPackageMessage = z.infer<typeof taskPackageMessageSchema>;

/** Throws at the first number in which the manifest and the document differ. */
export function assertManifestMatchesDocument(
  { counts }: Pick<TaskPackageManifest, 'counts'>,
  document: DemoTaskPackage,
): void {
  const { chats, subChats, messageCount, workspaces, transcripts } = document;
  const actual: TaskPackageManifest['counts'] = {
    chats: chats.length,
    subChats: subChats.length,
    messages: messageCount,
    workspaces: workspaces.length,
    files: workspaces.reduce((sum, { files }) => sum + files.length, 0),
    totalBytes: workspaces.reduce((sum, { totalBytes }) => sum + totalBytes, 0),
    transcripts: transcripts.length,
  };
  const names = Object.keys(actual) as (keyof typeof actual)[];
  const wrong = names.find((one) => counts[one] !== actual[one]);
  if (wrong) throw invalid(`Task package manifest count mismatch: ${wrong}`);
}

/** Throws if the document names something twice or something that it does not hold. */
export function assertDocumentIsConsistent(document: DemoTaskPackage): void {
  const { chats, subChats, workspaces, transcripts } = document;
  const chatKeys = toKeySet(chats);
  const subChatKeys = toKeySet(subChats);
  const workspaceKeys = toKeySet(workspaces);
  const transcriptKeys = toKeySet(
    transcripts.map(({ subChatSourceKey: sourceKey }) => ({ sourceKey })),
  );
  const withConversation = new Set(subChats.map(({ chatSourceKey }) => chatSourceKey));
  const isConsistent =
    subChats.every(({ chatSourceKey }) => chatKeys.has(chatSourceKey)) &&
    chats.every(
      ({ sourceKey, workspaceSourceKey }) =>
        withConversation.has(sourceKey) &&
        (workspaceSourceKey === undefined || workspaceKeys.has(workspaceSourceKey)),
    ) &&
    Array.from(transcriptKeys).every((one) => subChatKeys.has(one));
  if (!isConsistent) throw invalid('Task package document refers to missing content');
}

function toKeySet(items: readonly { sourceKey: string }[]): ReadonlySet<string> {
  const keys = new Set(items.map(({ sourceKey }) => sourceKey));
  if (keys.size !== items.length) throw invalid('Task package document has duplicate keys');
  return keys;
}

const timelineSchema = z.object({ startedAtMs: time, durationMs: time });
export type TaskPackageTimeline = z.infer<typeof timelineSchema>;

/** Makes the tasks look as if they had run from the start of the timeline to its end. */
export function rebaseTaskPackageTimeline(
  document: DemoTaskPackage,
  timeline: TaskPackageTimeline,
): DemoTaskPackage {
  const { startedAtMs: createdAt, durationMs } = timelineSchema.parse(timeline);
  const updatedAt = createdAt + durationMs;
  const moved = { createdAt, updatedAt };
  return {
    ...document,
    chats: document.chats.map((chat) => ({
      ...chat,
      ...moved,
      deletedAt: chat.deletedAt === null ? null : updatedAt,
      ...(chat.localProject && { localProject: { ...chat.localProject, ...moved } }),
    })),
    subChats: document.subChats.map((subChat) => ({ ...subChat, ...moved })),
    workspaces: document.workspaces.map((workspace) => ({
      ...workspace,
      project: { ...workspace.project, ...moved },
    })),
  };
}

function invalid(message: string): TaskPackageArchiveError {
  return new TaskPackageArchiveError('PACKAGE_INVALID', message);
}
