import * as z from 'zod';
import type { Dispose } from '#shared/async/disposable.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { MediaGenerationInputError } from '../errors.ts';
import type { MediaTask } from '../gateway/media-task.ts';
import type { MediaTaskRecord } from '../schema.ts';

const nameMessage = 'output_name must be a string of at most 120 characters';

export const deliverySchema = z.object({
  output_name: z
    .string(nameMessage)
    .max(120, nameMessage)
    .optional()
    .describe('The file name, without extension'),
  artifact_purpose: z
    .enum(['deliverable', 'intermediate'], 'Invalid artifact_purpose')
    .optional()
    .describe('"intermediate" for material that the user need not see'),
});

const positive = z.int().positive().optional().catch(undefined);
const audioSettingSchema = z.object({
  format: z.enum(['mp3', 'wav', 'pcm', 'flac']).optional().catch(undefined),
  sample_rate: positive,
  bitrate: positive,
});

export interface MediaAudioOutputSettings {
  format?: 'mp3' | 'wav' | 'pcm' | 'flac';
  sampleRate?: number;
  bitrate?: number;
}

const pcmNote =
  'Raw PCM has no container header. Output settings describe the submitted request; channel count and byte order ' +
  'require the provider contract. The file is not WAV and may require a compatible audio tool.';

export function validateDelivery(input: unknown): z.infer<typeof deliverySchema> {
  const { data, error } = deliverySchema.safeParse(input);
  if (error) throw new MediaGenerationInputError(error.issues[0]!.message);
  return data;
}

/** Returns the valid audio settings of a request, or undefined if it has none. */
export function mediaOutputSettings(
  body: Record<string, unknown>,
): MediaAudioOutputSettings | undefined {
  const {
    format,
    sample_rate: sampleRate,
    bitrate,
  } = audioSettingSchema.safeParse(body.audio_setting).data ?? {};
  return (format ?? sampleRate ?? bitrate) ? { format, sampleRate, bitrate } : undefined;
}

export function readOutputSettings({
  outputSettings,
}: MediaTaskRecord): MediaAudioOutputSettings | undefined {
  return parseJson(outputSettings ?? '') as MediaAudioOutputSettings | undefined;
}

/** Returns what the agent may know about a task besides its state. */
export function publicTaskMetadata(
  record: MediaTaskRecord,
  { raw }: MediaTask,
): Record<string, unknown> {
  const { description, created_at, updated_at } = raw;
  const output_settings = readOutputSettings(record);
  const audio_note = output_settings?.format === 'pcm' ? pcmNote : undefined;
  return { description, created_at, updated_at, output_settings, audio_note };
}

/** The chat-platform conversation of a running turn. */
interface ImTurnCapture {
  /** The turn's context, which says who has submitted it. */
  scope: Record<string, unknown>;
  channelId: string;
  conversationId: string;
  conversationType: 'group' | 'direct';
  replyContext: Record<string, unknown>;
  /** Returns whether the turn still runs. */
  isCurrent: () => boolean;
}

type DeliverResults = (subChatId: string, files: readonly string[]) => void;

let deliverResults: DeliverResults | undefined;

/** Adds results to the answers of turns that came from a chat platform, until disposed. */
export function provideImResultDelivery(deliver: DeliverResults): Dispose {
  deliverResults = deliver;
  return () => {
    if (deliverResults === deliver) deliverResults = undefined;
  };
}

/** Delivers the results of a turn, unless it is over. */
export function deliverToImTurn(
  turn: Pick<ImTurnCapture, 'isCurrent'> | null,
  subChatId: string,
  files: readonly string[],
): void {
  if (turn?.isCurrent()) deliverResults?.(subChatId, files);
}

/** Captures the chat-platform conversation of the running turn, so that results can be delivered to it. */
export function captureActiveImTurn(
  key: string | undefined,
  getActiveContext: (key: string) => Record<string, unknown> | undefined,
): ImTurnCapture | null {
  const scope = key ? getActiveContext(key) : undefined;
  const { source, channelId, conversationId, conversationType, replyContext } = scope ?? {};
  if (
    !key ||
    !scope ||
    source !== 'im' ||
    !isText(channelId) ||
    !isText(conversationId) ||
    !isRecord(replyContext)
  )
    return null;
  return {
    scope,
    channelId,
    conversationId,
    conversationType: conversationType === 'group' ? 'group' : 'direct',
    replyContext: { ...replyContext },
    isCurrent: () => getActiveContext(key) === scope,
  };
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
