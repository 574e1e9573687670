import * as z from 'zod/mini';
import { parseJson } from '../json.ts';
import { dictationErrorCodes } from './dictation.ts';
import { createSdkError, SdkException } from './sdk-error.ts';

/** The largest text message of the recognition service, in UTF-8. */
export const MAX_SERVICE_MESSAGE_BYTES = 262_144;
export const MAX_TASK_ID_BYTES = 4096;
export const MAX_AUDIO_PAYLOAD_BYTES = 65_536;
/** The service returns the last sequence number as a signed integer. */
export const MAX_AUDIO_SEQUENCE = 2 ** 31 - 1;

/** Why the service ends a task. */
const serviceErrorCodes = [
  /** The computer has too many open tasks. */
  'BUSY',
  /** Not all audio has arrived. */
  'COMMIT_REJECTED',
  'AUDIO_INVALID',
  'REQUEST_INVALID',
  ...dictationErrorCodes,
] as const;
export type ServiceErrorCode = (typeof serviceErrorCodes)[number];

export function isServiceErrorCode(code: unknown): code is ServiceErrorCode {
  return (serviceErrorCodes as readonly unknown[]).includes(code);
}

const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

function isTaskId(value: string): boolean {
  const isShort = value.length > 0 && value.length <= MAX_TASK_ID_BYTES;
  return isShort && encoder.encode(value).length <= MAX_TASK_ID_BYTES;
}

const taskIdSchema = z.string().check(z.refine(isTaskId));
const payloadSchema = z.record(z.string(), z.unknown());

const serviceMessageSchema = z.discriminatedUnion('type', [
  z.object({
    version: z.literal(1),
    type: z.enum(['pre_ack', 'commit_ack', 'result', 'completed']),
    transactionId: taskIdSchema,
    payload: payloadSchema,
  }),
  z.object({
    version: z.literal(1),
    type: z.literal('error'),
    transactionId: z.optional(taskIdSchema),
    payload: payloadSchema,
  }),
]);

/** What the recognition service says about a task. */
export type AsrServiceMessage = z.infer<typeof serviceMessageSchema>;

export const completedPayloadSchema = z.object({
  lastSequence: z.int().check(z.minimum(0), z.maximum(MAX_AUDIO_SEQUENCE)),
  finalText: z.string(),
  finalTextSource: z.enum(['asr', 'tidy']),
  tidyStatus: z.nullable(z.enum(['succeeded', 'skipped', 'not_requested', 'failed', 'timeout'])),
});
export type CompletedPayload = z.infer<typeof completedPayloadSchema>;

export const errorPayloadSchema = z.object({
  code: z.string().check(z.regex(/^[A-Z][A-Z0-9_]{0,63}$/)),
  message: z.string(),
  fatal: z.literal(true),
  retryable: z.literal(false),
});

const sentenceSchema = z.object({
  /** The place of the sentence in the text. */
  index: z.int().check(z.minimum(0), z.maximum(100_000)),
  text: z.string(),
  /** Whether the text will not change any more. */
  isFinal: z.boolean(),
});
export type SentenceView = z.infer<typeof sentenceSchema>;

const resultPayloadSchema = z.object({ sentences: z.array(sentenceSchema) });

/** The sentences that were recognised so far. */
export class SentenceTable {
  readonly #sentences = new Map<number, SentenceView>();

  /** Takes the payload of a "result" message. Throws "SDK_PROTOCOL_ERROR" if it is malformed or changes a final sentence. */
  update(payload: unknown): void {
    const { data } = z.safeParse(resultPayloadSchema, payload);
    if (!data) throw protocolError();
    const { sentences } = data;
    for (const sentence of sentences) {
      const known = this.#sentences.get(sentence.index);
      if (known?.isFinal && known.text !== sentence.text) throw protocolError();
    }
    for (const sentence of sentences) this.#sentences.set(sentence.index, sentence);
  }

  list(): SentenceView[] {
    return [...this.#sentences.values()].toSorted((one, other) => one.index - other.index);
  }
}

function protocolError(): SdkException {
  const message = '服务消息格式、大小或字段不合法';
  return new SdkException(createSdkError('SDK_PROTOCOL_ERROR', 'client', message));
}

/** Reads a text message of the recognition service. Throws "SDK_PROTOCOL_ERROR" unless it is valid. */
export function parseAsrServiceMessage(text: unknown): AsrServiceMessage {
  const isShort = typeof text === 'string' && text.length <= MAX_SERVICE_MESSAGE_BYTES;
  if (!isShort || encoder.encode(text).length > MAX_SERVICE_MESSAGE_BYTES) throw protocolError();
  const { data: message } = z.safeParse(serviceMessageSchema, parseJson(text));
  const payloadRules = { completed: completedPayloadSchema, error: errorPayloadSchema };
  const rule = message && (payloadRules as Record<string, z.ZodMiniType>)[message.type];
  if (!message || (rule && !z.safeParse(rule, message.payload).success)) throw protocolError();
  return message;
}

/** Reads a message about the outcome of a task. Throws "SDK_PROTOCOL_ERROR" for others, such as acknowledgements. */
export function validateAsrResultMessage(
  text: unknown,
): AsrServiceMessage & { transactionId: string } {
  const message = parseAsrServiceMessage(text);
  const { type, transactionId, payload } = message;
  if (transactionId === undefined || type === 'pre_ack' || type === 'commit_ack')
    throw protocolError();
  if (type === 'result') new SentenceTable().update(payload);
  return { ...message, transactionId };
}

/** Decodes a service message that arrives as bytes. Throws "SDK_PROTOCOL_ERROR" unless they are valid UTF-8. */
export function decodeServiceText(bytes: unknown): string {
  if (!(bytes instanceof Uint8Array) || bytes.length > MAX_SERVICE_MESSAGE_BYTES)
    throw protocolError();
  try {
    return decoder.decode(bytes);
  } catch {
    throw protocolError();
  }
}

const openingSchema = z.object({
  version: z.literal(1),
  type: z.literal('open'),
  payload: z.object({
    audio: z.object({
      codec: z.enum(['opus', 'pcm_s16le']),
      sampleRate: z.union([z.literal(8000), z.literal(16_000)]),
      channels: z.literal(1),
      /** The id of an audio profile, for Opus. */
      profileId: z.optional(z.string()),
    }),
  }),
});
export type OpeningPayload = z.infer<typeof openingSchema>['payload'];

/** What a client says about its task: the opening message before the first frame, the commit after the last one. */
export const taskClientMessageSchema = z.discriminatedUnion('type', [
  openingSchema,
  z.object({
    version: z.literal(1),
    type: z.literal('commit'),
    transactionId: taskIdSchema,
    payload: z.object({
      lastSequence: z.int().check(z.minimum(0), z.maximum(MAX_AUDIO_SEQUENCE)),
    }),
  }),
]);
export type TaskClientMessage = z.infer<typeof taskClientMessageSchema>;

/** Builds the message that carries a piece of audio. Throws if a value is out of its range. */
export function encodeAsrAudioFrame(
  transactionId: string,
  sequence: number,
  audio: Uint8Array,
): Uint8Array<ArrayBuffer> {
  const refuse = (message: string): never => {
    throw new SdkException(createSdkError('SDK_PROTOCOL_ERROR', 'client', message));
  };
  if (typeof transactionId !== 'string' || !transactionId) refuse('任务 ID 必须非空');
  if (transactionId.length > MAX_TASK_ID_BYTES) refuse('任务 ID 超过 4096 字节');
  const id = encoder.encode(transactionId);
  if (id.length > MAX_TASK_ID_BYTES) refuse('任务 ID 超过 4096 字节');
  const isSequence = Number.isInteger(sequence) && sequence >= 0 && sequence <= MAX_AUDIO_SEQUENCE;
  if (!isSequence) refuse('音频序号超出范围');
  const isAudio = audio instanceof Uint8Array && audio.length > 0;
  if (!isAudio || audio.length > MAX_AUDIO_PAYLOAD_BYTES) refuse('音频内容必须为 1..65536 字节');

  const head = [0x0a, ...varint(id.length)];
  const middle = [0x12, ...varint(4 + audio.length)];
  const audioStart = head.length + id.length + middle.length + 4;
  const frame = new Uint8Array(audioStart + audio.length);
  frame.set(head);
  frame.set(id, head.length);
  frame.set(middle, head.length + id.length);
  new DataView(frame.buffer).setUint32(audioStart - 4, sequence);
  frame.set(audio, audioStart);
  return frame;
}

function varint(value: number): number[] {
  return value < 0x80 ? [value] : [(value & 0x7f) | 0x80, ...varint(value >>> 7)];
}
