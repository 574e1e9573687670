import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';
import { cutStreamFailure } from '../event-stream.ts';
import {
  missingCallFailure,
  ModelFailure,
  failureOfStreamError,
  unreadableAnswerFailure,
} from '../model-failure.ts';
import { readFinishReason } from './finish-reasons.ts';
import { ThinkTags } from './think-tags.ts';
import { newId } from './to-events.ts';
import { toWireName } from './tool-names.ts';

const callDeltaSchema = z.looseObject({
  index: z.number().nullish(),
  id: z.string().nullish(),
  function: z
    .looseObject({ name: z.string().nullish(), arguments: z.unknown().optional() })
    .nullish(),
});

const chunkSchema = z.looseObject({
  choices: z
    .array(
      z.looseObject({
        delta: z
          .looseObject({
            content: z.unknown().optional(),
            tool_calls: z.array(callDeltaSchema).nullish(),
          })
          .nullish(),
        finish_reason: z.string().nullish(),
      }),
    )
    .nullish(),
});

type CallDelta = z.infer<typeof callDeltaSchema>;

interface Call {
  /** The index and id that the server gave the call, if any. */
  sent: Pick<CallDelta, 'index' | 'id'>;
  id: string;
  isNamed: boolean;
  json: string;
}

interface Conversation {
  usedCallIds?: readonly string[];
  toolNames?: readonly string[];
}

/** Repairs the chunks of one Chat Completions answer, in which real servers omit much of what the format requires. */
export class ChatChunks {
  /** The field in which this server sent its reasoning. It expects the reasoning back in the same one. */
  reasoningField: 'reasoning_content' | 'reasoning' = 'reasoning_content';
  readonly #calls: Call[] = [];
  readonly #thinkTags = new ThinkTags();
  readonly #usedCallIds: Set<string>;
  readonly #toolNames: readonly string[];

  /** No call gets one of `usedCallIds`, and a shortened name of one of `toolNames` is written out again. */
  constructor({ usedCallIds = [], toolNames = [] }: Conversation = {}) {
    this.#usedCallIds = new Set(usedCallIds);
    this.#toolNames = toolNames;
  }

  async *normalize(events: AsyncIterable<string>): AsyncGenerator<object, void> {
    let isFinished = false;
    let hasChoices = false;
    for await (const data of events) {
      if (data.trim() === '[DONE]') {
        if (!hasChoices) throw new ModelFailure('server-error', 'The server sent an empty answer');
        if (!isFinished) {
          yield { choices: [{ delta: this.#repairText({}, true), finish_reason: 'stop' }] };
        }
        return;
      }
      const chunk = readChunk(data);
      if (!chunk) continue;
      const choice = chunk.choices?.[0];
      hasChoices ||= Boolean(choice);
      const finishReason = choice?.finish_reason || undefined;
      isFinished ||= finishReason !== undefined;
      const delta = choice?.delta ?? {};
      if (delta.reasoning && !delta.reasoning_content) this.reasoningField = 'reasoning';
      const repaired = {
        ...this.#repairText(delta, finishReason !== undefined || Boolean(delta.tool_calls?.length)),
        tool_calls: delta.tool_calls?.map((call) => this.#repairCall(call)),
      };
      if (finishReason === 'tool_calls' && this.#calls.length === 0) throw missingCallFailure();
      yield { choices: [{ delta: repaired, finish_reason: finishReason }], usage: chunk.usage };
    }
    if (!isFinished) throw cutStreamFailure();
  }

  /** Moves the reasoning out of the text, in which some servers send it. */
  #repairText(delta: Record<string, unknown>, isLast: boolean): Record<string, unknown> {
    const sent = readContent(delta.content);
    const { reasoning, text } = this.#thinkTags.split(sent.text, isLast);
    const moved = sent.reasoning + reasoning;
    return {
      ...delta,
      content: text === '' && typeof delta.content !== 'string' ? undefined : text,
      reasoning_content: delta.reasoning_content || moved || undefined,
    };
  }

  /** Gives the delta the index and the unique id of the call to which it belongs. */
  #repairCall(delta: CallDelta): object {
    const sentName = delta.function?.name || undefined;
    const name =
      sentName && (this.#toolNames.find((full) => toWireName(full) === sentName) ?? sentName);
    const input = delta.function?.arguments ?? '';
    const json = typeof input === 'string' ? input : JSON.stringify(input);
    const call = this.#findCall(delta, json) ?? this.#addCall(delta);
    call.isNamed ||= name !== undefined;
    call.json += json;
    const index = this.#calls.indexOf(call);
    return { ...delta, index, id: call.id, function: { name, arguments: json } };
  }

  #findCall({ index, id, function: called }: CallDelta, json: string): Call | undefined {
    const hasIndex = typeof index === 'number';
    const call = this.#calls.findLast(({ sent }) =>
      hasIndex ? sent.index === index : !id || sent.id === id,
    );
    if (!call?.isNamed || !called?.name) return call;
    // A second name starts a new call, unless the server merely repeats the name in every delta of one call.
    if (id && call.sent.id && id !== call.sent.id) return undefined;
    const isComplete = isRecord(parseJson(call.json));
    const isIdentified = hasIndex || Boolean(id);
    if (isComplete) return isIdentified && json === '' ? call : undefined;
    return isIdentified || call.json !== '' ? call : undefined;
  }

  #addCall({ index, id }: CallDelta): Call {
    const isUsable = id && !this.#usedCallIds.has(id);
    const call = {
      sent: { index, id },
      id: isUsable ? id : newId('call'),
      isNamed: false,
      json: '',
    };
    this.#calls.push(call);
    this.#usedCallIds.add(call.id);
    return call;
  }
}

const contentPartSchema = z.looseObject({
  type: z.string(),
  text: z.string().optional(),
  thinking: z.unknown().optional(),
});

/** Reads a content that is a plain text or, as on Mistral's servers, a list of parts with the reasoning among them. */
function readContent(content: unknown): { reasoning: string; text: string } {
  if (typeof content === 'string') return { reasoning: '', text: content };
  const parts = z.array(contentPartSchema).catch([]).parse(content);
  return {
    text: parts.map(({ text = '' }) => text).join(''),
    reasoning: parts.map(({ thinking }) => readContent(thinking).text).join(''),
  };
}

function readChunk(data: string): z.infer<typeof chunkSchema> | undefined {
  const value = parseJson(data);
  if (!isRecord(value)) return undefined;
  if (value.error || value.object === 'error') throw failureOfStreamError(value.error ?? value);
  const { data: chunk } = chunkSchema.safeParse(value);
  if (!chunk) throw unreadableAnswerFailure(data);
  const choice = chunk.choices?.[0];
  if (!choice?.finish_reason) return chunk;
  choice.finish_reason = readFinishReason(choice.finish_reason);
  if (choice.finish_reason) return chunk;
  throw new ModelFailure('server-error', `The server broke off its answer: ${data.slice(0, 300)}`);
}
