import { expect, test } from 'vitest';
import { modelApiUrl } from './model-api-format.ts';
import {
  isContextOverflow,
  readContextWindow,
  readErrorMessage,
  rejectsImages,
} from './server-errors.ts';

test.for([
  ['http://localhost:11434', 'http://localhost:11434/v1/models'],
  ['https://a.example/v1/', 'https://a.example/v1/models'],
  ['https://a.example/anthropic', 'https://a.example/anthropic/v1/models'],
  ['https://a.example/api/paas/v4', 'https://a.example/api/paas/v4/models'],
  ['https://a.example/v1beta/openai/', 'https://a.example/v1beta/openai/models'],
  ['https://a.example/x/chat/completions?version=2', 'https://a.example/x/models?version=2'],
] as const)('the address %s is completed', ([address, url]) => {
  expect(modelApiUrl(address, 'models')).toBe(url);
});

test.for([
  '{"error":{"message":"No luck","code":"x"}}',
  '{"error":"No luck"}',
  '{"object":"error","message":"No luck"}',
  '{"statusCode":400,"error":"Bad Request","message":"No luck"}',
  '{"detail":"No luck"}',
  '[{"error":{"message":"No luck"}}]',
  'No luck\n',
])('the message is found in %s', (body) => {
  expect(readErrorMessage(body)).toBe('No luck');
});

test.for<[string, number | undefined]>([
  ['prompt is too long: 210000 tokens > 200000 maximum', 200_000],
  ['input length and `max_tokens` exceed context limit: 180000 + 32000 > 200000', 200_000],
  ["This model's maximum context length is 8192 tokens. However, you requested 9000", 8192],
  ['request (5000 tokens) exceeds the available context size (4096 tokens)', 4096],
  ['The input token count (9000) exceeds the maximum number of tokens allowed (8000).', 8000],
  ['Your input exceeds the context window of this model.', undefined],
])('"%s" is an overflow', ([message, contextWindow]) => {
  expect(isContextOverflow(message)).toBe(true);
  expect(readContextWindow(message)).toBe(contextWindow);
});

test.for<[string, boolean]>([
  ['Invalid content type. image_url is only supported by certain models.', true],
  ['image input is not supported - hint: you may need to provide the mmproj', true],
  ['No endpoints found that support image input', true],
  ['This model does not support images', true],
  ['You uploaded an unsupported image.', false],
  ['image exceeds 5 MB maximum', false],
])('"%s" means no vision: %s', ([message, expected]) => {
  expect(rejectsImages(message)).toBe(expected);
});
