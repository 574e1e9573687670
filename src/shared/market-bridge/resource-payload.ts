import { isRecord } from '#shared/json.ts';
import { sanitizePrompt } from './prefill.ts';

const maxAttributes = 50;
const maxValueLength = 2000;
/** Names that belong to the application's own events, or to every object. */
const reservedKeys: ReadonlySet<string> = new Set([
  'event_type',
  'session_id',
  'user_id',
  '__proto__',
  'constructor',
  'prototype',
]);

/** Keeps what a page may attach to an event. Returns undefined if nothing is left. */
export function sanitizeAttributeBag(value: unknown): Record<string, unknown> | undefined {
  if (!isRecord(value)) return undefined;
  const kept: [string, unknown][] = [];
  for (const [name, attribute] of Object.entries(value)) {
    if (kept.length === maxAttributes) break;
    const key = name.trim();
    if (key && !reservedKeys.has(key) && isShortJson(attribute)) kept.push([key, attribute]);
  }
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

function isShortJson(value: unknown): boolean {
  try {
    // Undefined, functions and symbols have no JSON text.
    const text = JSON.stringify(value) as string | undefined;
    return text !== undefined && text.length <= maxValueLength;
  } catch {
    return false;
  }
}

const resourceTypes = ['skill', 'plugin', 'connector', 'file', 'link'] as const;

interface Resource {
  name: string;
  type?: (typeof resourceTypes)[number];
  url?: string;
  mcp?: { serverName: string; toolName?: string };
}

/** Reads a message with the resources to which it refers, as a page sends them. */
export function normalizeResourcePayload(value: unknown): {
  message: string;
  resources: Resource[];
} {
  const { message, resources } = isRecord(value) ? value : {};
  return {
    message: sanitizePrompt(message),
    resources: Array.isArray(resources) ? resources.flatMap(toResource) : [],
  };
}

function toResource(value: unknown): Resource[] {
  if (!isRecord(value) || typeof value.name !== 'string' || !value.name.trim()) return [];
  const kind = [value.type, value.kind].find((text) => typeof text === 'string') as
    | string
    | undefined;
  const type = resourceTypes.find((known) => known === kind?.trim().toLowerCase());
  const mcp = readMcpReference(value.mcp);
  return [
    {
      name: value.name.trim(),
      ...(type && { type }),
      ...(typeof value.url === 'string' && value.url && { url: value.url }),
      ...(mcp && { mcp }),
    },
  ];
}

function readMcpReference(value: unknown): Resource['mcp'] {
  if (!isRecord(value) || typeof value.serverName !== 'string' || !value.serverName.trim()) {
    return undefined;
  }
  const { toolName } = value;
  return {
    serverName: value.serverName.trim(),
    ...(typeof toolName === 'string' && toolName.trim() && { toolName: toolName.trim() }),
  };
}
