import { isRecord } from '../json.ts';
import type { ModelApiFormat } from './model-api-format.ts';

type ImageSource =
  | { type: 'url'; url: string }
  | { type: 'base64'; mediaType: string; data: string };
type Block = { type: 'text'; text: string } | { type: 'image'; source: ImageSource };

interface Usage {
  /** Includes the tokens that were read from or written to the cache. */
  inputTokens: number;
  outputTokens: number;
  cacheReadInputTokens?: number;
}

/** Returns a content block in the format of a model API. */
export function content(block: Block, format: ModelApiFormat): Record<string, unknown> {
  if (block.type === 'text') {
    return { type: format === 'openai_responses' ? 'input_text' : 'text', text: block.text };
  }
  const { source } = block;
  if (format === 'anthropic') {
    if (source.type === 'url') return { type: 'image', source };
    return {
      type: 'image',
      source: { type: 'base64', media_type: source.mediaType, data: source.data },
    };
  }
  const url = source.type === 'url' ? source.url : `data:${source.mediaType};base64,${source.data}`;
  return format === 'openai'
    ? { type: 'image_url', image_url: { url } }
    : { type: 'input_image', image_url: url };
}

/** Returns the token counts of a model's answer, or undefined if it reports none. */
export function usage(answer: Record<string, unknown>, format: ModelApiFormat): Usage | undefined {
  const counts = isRecord(answer.usage) ? answer.usage : {};
  const [input, output] = format === 'openai' ? ['prompt', 'completion'] : ['input', 'output'];
  const inputTokens = readCount(counts, `${input}_tokens`);
  const outputTokens = readCount(counts, `${output}_tokens`);
  if (inputTokens === undefined || outputTokens === undefined) return undefined;
  // Only the Messages format leaves cached tokens out of its input count.
  const isCacheSeparate = format === 'anthropic';
  const reads = isCacheSeparate
    ? readCount(counts, 'cache_read_input_tokens')
    : readCount(counts[`${input}_tokens_details`], 'cached_tokens');
  const cached = (reads ?? 0) + (readCount(counts, 'cache_creation_input_tokens') ?? 0);
  return {
    inputTokens: inputTokens + (isCacheSeparate ? cached : 0),
    outputTokens,
    ...(reads !== undefined && { cacheReadInputTokens: reads }),
  };
}

function readCount(record: unknown, name: string): number | undefined {
  const value = isRecord(record) ? record[name] : undefined;
  return typeof value === 'number' ? value : undefined;
}
