import path from 'node:path';
import * as z from 'zod';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { everybody } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { listFileNames } from '#shared/files/file-name.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ChannelMediaType } from '#shared/im-channels/channels.ts';
import { channelToolNames } from '#shared/im-channels/tool-names.ts';
import { mediaTypeOf } from '../platform-adapter/reply-media.ts';
import type { ReplyTarget } from '../plugins/reply-records.ts';
import type { ChannelAccess } from '../runtime/channel-manager.ts';
import type { ImChatTargets } from './im-chat-target.ts';

interface Deps {
  channels: Pick<ChannelAccess, 'sendFinal'>;
  targets: ImChatTargets;
  /** Returns the real path of a file that may be sent. Throws for any other file. */
  assertDeliverableFile: (
    file: string,
    source: { subChatId: string; channelId: string },
  ) => Promise<string>;
}

interface RequestedFile {
  path: string;
  mediaType: ChannelMediaType;
}

const filesSchema = z
  .array(z.object({ path: z.string().min(1).describe('Absolute path') }))
  .max(20)
  .default([]);
const inputSchema = z.object({
  images: filesSchema.describe('Images, which the chat app shows in the conversation'),
  files: filesSchema.describe('Other files, including audio and video'),
});

/** Creates the tool by which an agent sends files into the chat app's conversation. */
export function createSendMediaTool({
  channels,
  targets,
  assertDeliverableFile,
}: Deps): BuiltinTool {
  async function send(
    { path: file, mediaType }: RequestedFile,
    target: ReplyTarget,
    call: { subChatId: string; callId: string },
  ): Promise<{ path: string; status: string; error?: string }> {
    try {
      const { subChatId, callId } = call;
      const real = await assertDeliverableFile(file, { subChatId, channelId: target.channelId });
      const id = `${callId}:${file}`;
      const source = { kind: 'local-file', path: real } as const;
      const { status, error } = await channels.sendFinal({
        target,
        presentation: {
          kind: 'media',
          items: [{ id, mediaType, source, fileName: path.basename(file) }],
        },
        logicalMessageId: id,
        idempotencyKey: id,
        sourceSubChatId: subChatId,
      });
      return { path: file, status, ...(error && { error: error.message }) };
    } catch (error) {
      return { path: file, status: 'failed', error: errorMessage(error) };
    }
  }

  return defineBuiltinTool({
    name: channelToolNames.sendMedia,
    title: 'sendToChatApp',
    icon: 'chat',
    subject: ({ images = [], files = [] }) => listFileNames([images, files].flat()),
    findRecipient: ({ chatId }) => targets.nameTarget(chatId),
    audience: everybody,
    needsApproval: true,
    description:
      'Sends images and files from your folders to the chat app in which the user talks to you. The user cannot ' +
      'open paths of this computer there.',
    input: inputSchema,
    isVisible: ({ chatType, boundToIm, sourceChatId }) =>
      (chatType === 'im' || boundToIm) &&
      sourceChatId !== undefined &&
      targets.hasTarget(sourceChatId),
    async run({ images, files }, { chatId, subChatId, callId, signal }) {
      const { target } = targets.resolveBoundImChatTarget(chatId, true);
      const requested: RequestedFile[] = [
        ...images.map((image) => ({ ...image, mediaType: mediaTypeOf(image.path) })),
        ...files.map((file) => ({ ...file, mediaType: typeOfFile(file.path) })),
      ];
      const results = [];
      for (const file of requested) {
        signal.throwIfAborted();
        results.push(await send(file, target, { subChatId, callId }));
      }
      const success = results.length > 0 && results.every(({ status }) => status !== 'failed');
      return { ...textResult(JSON.stringify({ success, files: results })), isError: !success };
    },
  });
}

/** A picture among the files is meant to arrive unchanged, and chat apps reduce the images that they show. */
function typeOfFile(file: string): ChannelMediaType {
  const type = mediaTypeOf(file);
  return type === 'image' ? 'file' : type;
}
