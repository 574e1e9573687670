import type * as z from 'zod';
import {
  fieldsOf,
  metadataOf,
  readEach,
  textOf,
} from '#main/lib/agent-engines/events/wire-values.ts';
import { holdsTruncationMarker } from '#main/lib/device-sync/mobile-remote/frames/outbound-text.ts';
import {
  cloudConfirmationSchema,
  cloudConfirmationStateSchema,
  cloudIdSchema,
  cloudQuestionsSchema,
} from '#shared/cloud-tasks/cloud-records.ts';
import { isRecord, readDataEntry } from '#shared/json.ts';

type ConfirmationState = z.infer<typeof cloudConfirmationStateSchema>;

export interface CloudQuestion {
  key: string;
  toolCallId: string;
  questions: z.infer<typeof cloudQuestionsSchema>;
}

export type CloudConfirmation = z.infer<typeof cloudConfirmationSchema>;

export interface CloudPermission {
  toolCallId: string;
  toolName: string;
  command?: string;
  variant: 'danger' | 'info';
}

const maxToolCallIdLength = 256;
const maxDescriptionLength = 32_768;
const openStates: unknown[] = ['pending', 'submitting', 'submitted'];

/** Returns an id that is the same each time the session is read. */
export function cloudStableId(kind: string, ...parts: readonly string[]): string {
  return JSON.stringify([kind, ...parts]);
}

/** Returns our own extensions of a record from the session's log. */
export function dovriMetadataOf(record: unknown): Record<string, unknown> {
  return fieldsOf(metadataOf(record)?.dovri);
}

/** Reads the questions of a request to the user. Returns undefined for every other request. */
export function decodeCloudQuestion(request: unknown): CloudQuestion | undefined {
  const toolCall = fieldsOf(fieldsOf(request).toolCall);
  const toolName = fieldsOf(metadataOf(toolCall)?.TelkRunCC).toolName ?? toolCall.title;
  if (toolName !== 'AskUserQuestion' && toolName !== 'question') return undefined;
  const toolCallId = toolCallIdOf(toolCall);
  const given = fieldsOf(toolCall.rawInput).questions;
  if (toolCallId === undefined || !Array.isArray(given)) return undefined;
  const questions = given.map((item) => {
    const { question, header, options = [], ...flags } = fieldsOf(item);
    return {
      question,
      header,
      options: Array.isArray(options)
        ? options.map((option) => {
            const { label, description } = fieldsOf(option);
            return { label, description };
          })
        : options,
      multiSelect: flags.multiSelect ?? flags.multiple,
      allowCustomInput: flags.allowCustomInput ?? flags.custom,
    };
  });
  const { data } = cloudQuestionsSchema.safeParse(questions);
  return data && { key: cloudStableId('question', toolCallId), toolCallId, questions: data };
}

/**
 * Reads a request that the user can approve or refuse. Returns undefined if it offers no such choice, or if it cannot be
 * described completely.
 */
export function decodeCloudConfirmation(
  request: unknown,
  confirmationId: string,
): CloudConfirmation | undefined {
  const { toolCall, options } = fieldsOf(request);
  // The computer that asks shows more than this one can.
  if (dovriMetadataOf(request).answerSupported === false) return undefined;
  const { title, rawInput, content } = fieldsOf(toolCall);
  const optionOf = (...kinds: string[]): string | undefined => {
    const offered = readEach(options, (option) => (isRecord(option) ? option : undefined));
    const chosen = kinds.flatMap((kind) => offered.filter((option) => option.kind === kind))[0];
    return textOf(chosen?.optionId);
  };
  let described: PermissionDescription;
  try {
    described = permissionDescription(content) ?? {
      description: describeInput(fieldsOf(rawInput)),
    };
  } catch {
    return undefined;
  }
  const { presentation = 'default' } = dovriMetadataOf(toolCall);
  return cloudConfirmationSchema.safeParse({
    key: cloudStableId('confirmation', confirmationId),
    confirmationId,
    toolCallId: toolCallIdOf(toolCall),
    presentation,
    title,
    ...described,
    allowOptionId: optionOf('allow_once', 'allow_always'),
    denyOptionId: optionOf('reject_once', 'reject_always'),
  }).data;
}

/** Reads any other request for permission. The window can only show it. */
export function decodeCloudPermission(request: unknown): CloudPermission | undefined {
  const toolCall = fieldsOf(fieldsOf(request).toolCall);
  const toolCallId = toolCallIdOf(toolCall);
  const toolName = cloudIdSchema.safeParse(toolCall.title).data;
  if (toolCallId === undefined || toolName === undefined) return undefined;
  const { command } = fieldsOf(toolCall.rawInput);
  const hasCommand = typeof command === 'string';
  const { permissionKind: kind } = dovriMetadataOf(toolCall);
  const isDangerous = kind === 'permission' || (kind === undefined && hasCommand);
  return {
    toolCallId,
    toolName,
    ...(hasCommand && { command }),
    variant: isDangerous ? 'danger' : 'info',
  };
}

type PermissionDescription = Pick<CloudConfirmation, 'description' | 'notes'>;

/**
 * Returns what would happen and the notes about it, which stay apart, so that a long text cannot push them out of sight.
 * Returns undefined if there is nothing, and throws rather than leave out a part.
 */
export function permissionDescription(content: unknown): PermissionDescription | undefined {
  if (content === undefined) return undefined;
  if (!Array.isArray(content) || content.length > 32)
    throw new Error('Unsupported permission content');
  const texts = Array.from({ length: content.length }, (_, index) => {
    const item = readDataEntry(content, String(index));
    if (!item) throw new Error('Invalid permission content');
    const { type, content: block } = fieldsOf(item.value);
    const { type: blockType, text } = fieldsOf(block);
    if (type !== 'content' || blockType !== 'text' || typeof text !== 'string')
      throw new Error('Unsupported permission content');
    return text;
  });
  assertWhole(texts.join('\n'));
  const [description, ...notes] = texts.filter(Boolean);
  return description === undefined
    ? undefined
    : { description, ...(notes.length > 0 && { notes: notes.join('\n') }) };
}

/** Says what the user decides on if the request itself does not. Throws rather than leave out a part of it. */
function describeInput(input: Record<string, unknown>): string | undefined {
  const { command, host } = input;
  const stated = textOf(command) ?? textOf(host);
  if (stated !== undefined || Object.keys(input).length === 0) return stated;
  const text = JSON.stringify(input, null, 1);
  assertWhole(text);
  return text;
}

function assertWhole(description: string): void {
  if (description.length > maxDescriptionLength || holdsTruncationMarker(description))
    throw new Error('Permission content limit');
}

export interface ConfirmationClose {
  confirmationId: string;
  state: ConfirmationState;
  toolCallId?: string;
}

/** Reads the update with which the log closes a request to the user. */
export function decodeConfirmationClose(update: unknown): ConfirmationClose | undefined {
  if (fieldsOf(update).sessionUpdate !== 'session_info_update') return undefined;
  const { confirmationId, confirmationStatus, permission } = dovriMetadataOf(update);
  const id = textOf(confirmationId);
  const status = cloudConfirmationStateSchema.safeParse(confirmationStatus).data;
  if (id === undefined || status === undefined || openStates.includes(status)) return undefined;
  const { outcome, toolCallId } = fieldsOf(permission);
  const isDecided = ['approved', 'resolved', 'cancelled'].includes(status);
  const decision = (['approved', 'rejected', 'cancelled'] as const).find(
    (known) => known === outcome,
  );
  const callId = textOf(toolCallId);
  return {
    confirmationId: id,
    state: (isDecided && decision) || status,
    ...(callId !== undefined && { toolCallId: callId }),
  };
}

export function toolCallIdOf(toolCall: unknown): string | undefined {
  const id = cloudIdSchema.safeParse(fieldsOf(toolCall).toolCallId).data;
  return id !== undefined && id.length <= maxToolCallIdLength ? id : undefined;
}
