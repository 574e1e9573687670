import path from 'node:path';
import type { AgentAttachmentInput } from '#main/lib/chat-sessions/agent-input/attachment-input.ts';
import { createFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { AgentInputItem } from '../response-model.ts';
import type { OwnerCommand, ResourceHandle } from './agent-run.ts';

/** What the model is told of a resource, which only its provider can open. */
export interface RegisteredAgentResource {
  readonly ref: ResourceHandle;
  readonly value: {
    readonly type: 'opaque_registered_agent_resource';
    readonly providerId: string;
    readonly id: string;
  };
}

/** Throws unless an application's own agent runs exactly as it was accepted. */
export function assertRegisteredAgentCommand(command: OwnerCommand): void {
  const { ownerRunId, registeredAgent, executionScope, executionLease, input } = command;
  if (!registeredAgent) return;
  const isOwn =
    registeredAgent.responseId === ownerRunId && registeredAgent.appId === executionScope.appId;
  if (!isOwn || !executionLease) {
    const reason = 'registered Agent execution profile does not match the Owner command';
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', reason);
  }
  const requested = new Set(
    input.flatMap((item) => (item.type === 'resource' ? [toHandleText(item.resource)] : [])),
  );
  const handles = command.resourceHandles.map(toHandleText);
  if (JSON.stringify([...requested]) !== JSON.stringify(handles)) {
    const reason = 'registered Agent resource handles do not match the accepted input';
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', reason, { param: 'input' });
  }
}

export function mapRegisteredAgentResources(
  resources: readonly ResourceHandle[],
): readonly RegisteredAgentResource[] {
  const mapped = resources.map(({ providerId, id, kind }) => {
    if (kind !== 'resource') {
      const reason = 'registered Agent image and file resources require a Host provider';
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', reason, { param: 'input' });
    }
    return Object.freeze({
      ref: Object.freeze({ providerId, id, kind }),
      value: Object.freeze({ type: 'opaque_registered_agent_resource', providerId, id } as const),
    });
  });
  return Object.freeze(mapped);
}

interface TurnMessage {
  prompt: string;
  userMessageParts: UserMessagePart[];
}

/**
 * Returns the user message of a run, which is the same each time. Its text is literal, so that an application can neither
 * select skills with it nor pose as the host. Throws `INVALID_REQUEST` if the message would be empty.
 */
export async function toTurnMessage(
  { input, registeredAgent, resourceHandles }: OwnerCommand,
  getUploadsDirectory: () => Promise<string>,
): Promise<TurnMessage> {
  const content = input.flatMap((item) => (item.type === 'message' ? item.content : []));
  const references = registeredAgent ? mapRegisteredAgentResources(resourceHandles) : [];
  const texts = [
    ...content.flatMap(readText),
    ...references.map(({ ref }) => `Registered Agent resource reference: ${JSON.stringify(ref)}`),
  ];
  const prompt = texts.join('\n\n').trim();
  const media: UserMessagePart[] = [];
  for (const part of content) {
    if (part.type === 'image_url') media.push(part);
    else if (part.type !== 'input_text') {
      media.push(...(await toMessageParts(part, getUploadsDirectory)));
    }
  }
  if (prompt === '' && media.length === 0) {
    const reason = 'Agent Response input must contain text';
    throw new AgentCapabilityError('INVALID_REQUEST', reason, { param: 'input' });
  }
  const text: UserMessagePart[] = prompt ? [{ type: 'text', text: prompt, literal: true }] : [];
  return { prompt, userMessageParts: [...text, ...media] };
}

export function textInput(text: string): AgentInputItem {
  return { type: 'message', role: 'user', content: [{ type: 'input_text', text }] };
}

type InputPart = Extract<AgentInputItem, { type: 'message' }>['content'][number];

function readText(part: InputPart): string[] {
  if (part.type === 'input_text') return part.text.trim() === '' ? [] : [part.text];
  // Only images can be sent to a model by their address.
  if (part.type !== 'input_file' || part.source.type === 'path' || isData(part.source)) return [];
  const { url } = part.source;
  return [part.filename ? `${part.filename}: ${url}` : url];
}

async function toMessageParts(
  { type, source, filename }: AgentAttachmentInput,
  getUploadsDirectory: () => Promise<string>,
): Promise<UserMessagePart[]> {
  // The agent reads local files itself, with the rights that the user has given it.
  if (source.type === 'path') {
    return [{ type: 'data-file', data: { filePath: source.path, filename } }];
  }
  if (!isData(source)) {
    return type === 'input_image' ? [{ type: 'image_url', image_url: { url: source.url } }] : [];
  }
  const [, mediaType = ''] = /^data:([^;,]+)/i.exec(source.url) ?? [];
  const bytes = Buffer.from(source.url.slice(source.url.indexOf(',') + 1), 'base64');
  const [extension = ''] = /\.[a-z\d]{1,16}$/i.exec(filename ?? '') ?? [];
  // The name follows from the content, so a repeated start finds the file.
  const name = `attachment-${sha256Hex(bytes).slice(0, 16)}${extension}`;
  const filePath = path.join(await getUploadsDirectory(), name);
  await createFileAtomic(filePath, bytes);
  const data = { filePath, filename: filename ?? name, mediaType };
  return [type === 'input_image' ? { type: 'data-image', data } : { type: 'data-file', data }];
}

function isData({ url }: { url: string }): boolean {
  return /^data:/i.test(url);
}

function toHandleText({ providerId, id, kind }: ResourceHandle): string {
  return JSON.stringify({ providerId, id, kind });
}
