import { isRecord } from '#shared/json.ts';

// Each summary names the fields that it keeps. None copies a value that a user, a model or a tool wrote.

export type Attributes = Record<string, unknown>;

const maxEventBytes = 16 * 1024;
const envelopeTypes = new Set<unknown>([
  'engine-projected-chat-session-events',
  'engine-projected-inline-media-asset',
]);

/** Drops the fields without a value, and replaces a record that is too large by its size. */
export function compactAttributes(attributes: Attributes): Attributes | undefined {
  const entries = Object.entries(attributes).filter(([, value]) => value != null);
  if (entries.length === 0) return undefined;
  const compacted = Object.fromEntries(entries);
  const originalBytes = Buffer.byteLength(JSON.stringify(compacted));
  if (originalBytes <= maxEventBytes / 2) return compacted;
  return { truncated: true, attributeCount: entries.length, originalBytes };
}

export function toDisplayLabel(label: string | undefined): string | undefined {
  return label?.replaceAll(/[^\w.:/@+-]+/g, '_').slice(0, 120);
}

export function summarizeSdkMessage(message: unknown): Attributes {
  if (!isRecord(message)) return { valueType: kindOf(message) };
  const { content, stop_reason } = isRecord(message.message) ? message.message : {};
  return {
    type: identifier(message.type),
    subtype: identifier(message.subtype),
    stopReason: identifier(stop_reason),
    isError: message.is_error === true || undefined,
    isFromSubAgent: typeof message.parent_tool_use_id === 'string' || undefined,
    textLength: textLength(content),
    blocks: Array.isArray(content) ? content.map(summarizeContentBlock) : undefined,
    event: summarizeStreamEvent(message.event),
    ...(envelopeTypes.has(message.type) && summarizeEnvelope(message)),
  };
}

export function summarizeSessionEvent(event: Attributes): Attributes {
  return {
    textLength: textLength(event.delta ?? event.text ?? event.inputTextDelta ?? event.errorText),
    inputKeyCount: keyCount(event.input),
    outputType: 'output' in event ? kindOf(event.output) : undefined,
    failureKind: identifier(event.failureKind),
    errorCode: count(event.errorCode),
    isFromSubAgent: typeof event.parentToolUseId === 'string' || undefined,
  };
}

function summarizeContentBlock(block: unknown): Attributes {
  if (!isRecord(block)) return { valueType: kindOf(block) };
  const source = isRecord(block.source) ? block.source : undefined;
  return {
    type: identifier(block.type),
    hasId: Boolean(block.id),
    hasName: Boolean(block.name),
    textLength: textLength(block.text),
    inputKeyCount: keyCount(block.input),
    contentLength: textLength(block.content),
    contentBlockCount: listLength(block.content),
    sourceType: identifier(source?.type),
    mediaType: identifier(source?.media_type),
    hasInlineData: source && Boolean(source.data),
  };
}

function summarizeStreamEvent(event: unknown): Attributes | undefined {
  if (!isRecord(event)) return undefined;
  const delta = isRecord(event.delta) ? event.delta : undefined;
  const block = isRecord(event.content_block) ? event.content_block : undefined;
  return {
    type: identifier(event.type),
    index: count(event.index),
    deltaType: identifier(delta?.type),
    deltaTextLength: textLength(delta?.text),
    partialJsonLength: textLength(delta?.partial_json),
    contentBlockType: identifier(block?.type),
    hasContentBlockId: block && Boolean(block.id),
    hasContentBlockName: block && Boolean(block.name),
  };
}

function summarizeEnvelope(envelope: Attributes): Attributes {
  return {
    schemaVersion: count(envelope.schemaVersion),
    sequence: count(envelope.sequence),
    source: identifier(envelope.source),
    eventType: identifier(envelope.eventType),
    projectedEventCount: listLength(envelope.events),
    hasInlineMediaAsset: envelope.type === 'engine-projected-inline-media-asset',
  };
}

function identifier(value: unknown): string | undefined {
  return typeof value === 'string' && /^[\w.:/+-]{1,64}$/.test(value) ? value : undefined;
}

function count(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

function textLength(value: unknown): number | undefined {
  return typeof value === 'string' ? value.length : undefined;
}

function listLength(value: unknown): number | undefined {
  return Array.isArray(value) ? value.length : undefined;
}

function keyCount(value: unknown): number | undefined {
  return isRecord(value) ? Object.keys(value).length : undefined;
}

function kindOf(value: unknown): string {
  return Array.isArray(value) ? 'array' : typeof value;
}
