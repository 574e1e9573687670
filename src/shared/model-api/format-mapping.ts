import type { ModelApiFormat } from './model-api-format.ts';

type ImageSource =
  | { type: 'url'; url: string }
  | { type: 'base64'; mediaType: string; data: string };
type Block = { type: 'text'; text: string } | { type: 'image'; source: ImageSource };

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
