import type { ContentBlock, MessagesRequest } from './messages.ts';

type Message = { role: string; content: ContentBlock[] };

const name = /^[\w-]{1,128}$/;
const imageTypes = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
const maxImageLength = 5 * 1024 * 1024;
const maxCacheMarks = 4;

const requestFields = [
  'model',
  'max_tokens',
  'messages',
  'system',
  'tools',
  'tool_choice',
  'thinking',
  'stream',
  'temperature',
  'top_k',
  'top_p',
  'stop_sequences',
  'metadata',
];
const blockFields: Record<ContentBlock['type'], string[]> = {
  text: ['text', 'cache_control'],
  image: ['source', 'cache_control'],
  document: ['source', 'title', 'cache_control'],
  thinking: ['thinking', 'signature'],
  redacted_thinking: ['data'],
  tool_use: ['id', 'name', 'input', 'cache_control'],
  tool_result: ['tool_use_id', 'content', 'is_error', 'cache_control'],
};

/**
 * Returns the reasons why a server could reject a well-formed request. Servers differ in what they tolerate, so
 * this applies the strictest rules.
 */
export function findRequestFaults(request: MessagesRequest): string[] {
  const messages = request.messages.map(({ role, content }) => ({
    role,
    content: typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content,
  }));
  const system = typeof request.system === 'string' ? [] : (request.system ?? []);
  const blocks = [...system, ...messages.flatMap(({ content }) => content.flatMap(withInner))];
  const callIds = blocks.flatMap((block) => (block.type === 'tool_use' ? [block.id] : []));
  const marks = [...blocks, ...(request.tools ?? [])].filter((block) => 'cache_control' in block);
  return [
    ...unknownFields('request', request, requestFields),
    ...(marks.length > maxCacheMarks ? [`${marks.length} blocks have cache_control`] : []),
    ...(new Set(callIds).size < callIds.length ? ['`tool_use` ids must be unique'] : []),
    ...blocks.flatMap(blockFaults),
    ...messages.flatMap((message, index) => messageFaults(message, messages[index - 1], index)),
    ...(messages.at(-1)?.role === 'user' ? [] : ['the last message is not the user’s']),
    ...thinkingFaults(request, messages),
    ...toolFaults(request),
  ];
}

function messageFaults({ role, content }: Message, before: Message | undefined, index: number) {
  const faults: string[] = [];
  if (content.length === 0) faults.push('is empty');
  if (role !== (before?.role === 'user' ? 'assistant' : 'user')) faults.push('is out of turn');
  const isAnswer = role === 'assistant';
  const misplaced = content.filter(({ type }) =>
    isAnswer ? ['image', 'document', 'tool_result'].includes(type) : /thinking|use$/.test(type),
  );
  faults.push(...misplaced.map(({ type }) => `holds ${type}`));
  if (content.at(-1)?.type.includes('thinking')) faults.push('ends with thinking');
  const calls = (before?.content ?? []).flatMap((block) =>
    block.type === 'tool_use' ? [block.id] : [],
  );
  const results = content.flatMap((block) =>
    block.type === 'tool_result' ? [block.tool_use_id] : [],
  );
  if (calls.toSorted().join() !== results.toSorted().join()) {
    faults.push(`has results for [${results.join()}] after calls [${calls.join()}]`);
  }
  const isLate = content.some((block, at) => block.type === 'tool_result' && at >= results.length);
  if (isLate) faults.push('has something before its results');
  return faults.map((fault) => `message ${index} ${fault}`);
}

function blockFaults(block: ContentBlock): string[] {
  const faults = unknownFields(block.type, block, ['type', ...blockFields[block.type]]);
  if (block.type === 'text' && block.text.trim() === '') faults.push('a text is blank');
  if (block.type === 'thinking' && !block.signature) faults.push('thinking is not signed');
  if (block.type === 'tool_use') {
    if (!name.test(block.name)) faults.push(`there is no tool called ${block.name}`);
    if (!name.test(block.id))
      faults.push(`tool_use.id: String should match pattern '${name.source}'`);
  }
  if (block.type === 'tool_result' && block.is_error && Array.isArray(block.content)) {
    const isText = block.content.every(({ type }) => type === 'text');
    if (!isText) faults.push('a failure holds more than text');
  }
  if (block.type === 'image' && block.source.type === 'base64') {
    const { media_type: type, data } = block.source;
    if (!imageTypes.has(type) || imageTypeOf(data) !== type) faults.push(`an image is no ${type}`);
    if (data.length > maxImageLength) faults.push('an image is too large');
  }
  return faults;
}

function thinkingFaults({ thinking, ...request }: MessagesRequest, messages: Message[]): string[] {
  if (thinking?.type !== 'enabled') return [];
  const faults: string[] = [];
  const { budget_tokens: budget } = thinking;
  if (budget < 1024 || budget >= request.max_tokens) faults.push(`thinks ${budget} tokens`);
  if (/any|tool/.test(request.tool_choice?.type ?? '')) faults.push('thinks before a forced call');
  // The API requires thinking only in the first answer of the running turn.
  const start = messages.findLastIndex(
    ({ role, content }) => role === 'user' && !content.some(({ type }) => type === 'tool_result'),
  );
  const firstAnswer = messages[start + 1];
  if (firstAnswer && !firstAnswer.content[0]?.type.includes('thinking')) {
    faults.push('thinks on after calls without thinking');
  }
  return faults;
}

function toolFaults({ tools = [] }: MessagesRequest): string[] {
  const names = tools.map((tool) => tool.name);
  const faults = names.flatMap((known, index) =>
    names.indexOf(known) < index ? [`two tools are called ${known}`] : [],
  );
  for (const { name: tool, input_schema: schema, ...rest } of tools) {
    faults.push(...unknownFields('tool', rest, ['description', 'cache_control']));
    if (!name.test(tool)) faults.push(`${tool} is no name for a tool`);
    const properties = Object.keys(schema.properties ?? {});
    const isPlain =
      schema.type === 'object' &&
      !['oneOf', 'anyOf', 'allOf'].some((key) => key in schema) &&
      properties.every((property) => /^[\w.-]{1,64}$/.test(property));
    if (!isPlain) faults.push(`the input of ${tool} is no plain object`);
  }
  return faults;
}

function unknownFields(what: string, record: object, known: readonly string[]): string[] {
  const unknown = Object.keys(record).filter((key) => !known.includes(key));
  return unknown.map((key) => `${what} has the unknown field ${key}`);
}

function withInner(block: ContentBlock): ContentBlock[] {
  const inner = block.type === 'tool_result' && Array.isArray(block.content) ? block.content : [];
  return [block, ...inner];
}

/** Detects the image type from the Base64 form of the first bytes. */
function imageTypeOf(data: string): string | undefined {
  if (data.startsWith('iVBORw0KGgo')) return 'image/png';
  if (data.startsWith('/9j/')) return 'image/jpeg';
  if (data.startsWith('R0lGOD')) return 'image/gif';
  return /^UklGR.{7}RUJQ/.test(data) ? 'image/webp' : undefined;
}
