import { isRecord, parseJson } from '../json.ts';

// Model servers share no error codes, so these functions read the wording that the common ones use.

const maxMessageLength = 1000;

const contextOverflow =
  /(?:prompt|input) is too long|(?:prompt|input) exceeds max|model token limit|range of input length|context[ _](?:window|length|limit|size)|too many tokens|input token count.{0,300}exceeds|maximum (?:prompt|model) length|`inputs` tokens/i;

const contextWindows = [
  /context (?:window|length|size) (?:is |of |\()(?:only )?(\d+)/i,
  /maximum (?:prompt|model) length (?:is|of) (\d+)/i,
  /(?:prompt is too long|exceed context limit).{0,300}> (\d+)/i,
  /number of tokens allowed \((\d+)\)/i,
  /`inputs` tokens.{0,300}<= (\d+)/,
  /model token limit: (\d+)/i,
  /range of input length should be \[\d+, (\d+)\]/i,
];

const imagesUnsupported = [
  /(?:not|n't|no endpoints found that) support (?:\w+ )?(?:images?|vision|multimodal)\b(?! (?:format|type|size))/i,
  /(?:image|image_url|vision|multimodal)(?: inputs?|s)? (?:is |are )?(?:not|only) supported/i,
  /not a (?:multimodal|vision) model|unknown variant `image_url`/i,
];

/** Returns the server's own message from an error body of any format. An HTML page yields an empty string. */
export function readErrorMessage(body: string): string {
  const text = body.trim();
  const message = findMessage(parseJson(text)) ?? (text.startsWith('<') ? '' : text);
  return message.slice(0, maxMessageLength);
}

function findMessage(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return findMessage(value[0]);
  if (!isRecord(value)) return undefined;
  if (isRecord(value.error)) return findMessage(value.error);
  return findMessage(value.message ?? value.error ?? value.detail);
}

/** Returns whether the message says that the request does not fit the model's context window. */
export function isContextOverflow(message: string): boolean {
  return contextOverflow.test(message);
}

/** Returns the size of the context window, if the overflow message states it. */
export function readContextWindow(message: string): number | undefined {
  const size = contextWindows.map((pattern) => pattern.exec(message)?.[1]).find(Boolean);
  return size === undefined ? undefined : Number(size);
}

/** Returns whether the message says that the model accepts no images at all. */
export function rejectsImages(message: string): boolean {
  return imagesUnsupported.some((pattern) => pattern.test(message));
}
