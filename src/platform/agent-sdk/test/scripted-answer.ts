/** Describes one answer of the scripted model. */
export interface Answer {
  thinking?: string;
  text?: string;
  /** An input that is a text is sent as it is, in place of JSON. */
  calls?: { name: string; input: unknown }[];
  /** A stop reason of the Messages API. The other formats send their equivalent. */
  stopReason?: string;
  /** Ends a Chat Completions answer with this reason in place of the equivalent of `stopReason`. */
  finishReason?: string;
  inputTokens?: number;
  status?: number;
  error?: string;
  /** Replaces the usual error body that goes with `status`. */
  body?: string;
  headers?: Record<string, string>;
  /** Breaks the connection in the middle of the answer. */
  isCut?: boolean;
  /** Closes the response normally in the middle of the answer. */
  endsEarly?: boolean;
  /** Sends nothing more after the content, and keeps the connection open. */
  isSilent?: boolean;
  /** Goes on sending pings after the content. */
  onlyPings?: boolean;
  /** Ends the stream with this error after the content. */
  streamError?: { type: string; message: string };
}

/** The ways in which real servers differ from the formats. */
export interface Quirks {
  /** Deviates from the formats like this program or provider. */
  like?: 'llama.cpp' | 'Mistral' | 'Kimi';
  /** Accepts the Responses requests of Codex, which have many more fields than ours. */
  client?: 'Codex';
  /** Sends the reasoning in tags at the start of the text. */
  thinksInText?: boolean;
  omitsCallIndex?: boolean;
  omitsCallId?: boolean;
  /** Gives every call the index 0 and the id "call_0". */
  repeatsCallId?: boolean;
  omitsUsage?: boolean;
  omitsFinishReason?: boolean;
  reasoningField?: 'reasoning' | 'reasoning_content';
  /** Rejects a tool call that comes back without its reasoning. */
  wantsReasoningBack?: boolean;
  /** Rejects requests that hold one of these fields, at the top or in a message. */
  rejectedFields?: string[];
}

export interface AnswerContext {
  /** The position of the request among all requests, from 1. */
  number: number;
  inputTokens: number;
  quirks: Quirks;
}

/** The events of an answer: its content, the regular end, and the error that may replace that end. */
export interface AnswerEvents {
  content: object[];
  end: (object | string)[];
  error: object;
}

export function wordsOf(text = ''): string[] {
  return text === '' ? [] : text.split(/(?<= )/);
}

export function argumentsOf(input: unknown): string {
  return typeof input === 'string' ? input : JSON.stringify(input);
}

export function halvesOf(input: unknown): [string, string] {
  const json = argumentsOf(input);
  const middle = Math.floor(json.length / 2);
  return [json.slice(0, middle), json.slice(middle)];
}
