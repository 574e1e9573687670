import { isRecord } from '#shared/json.ts';
import type { TruncationEnvelope } from './clean-values.ts';
import { truncateForOutbound } from './outbound-text.ts';

/** The size of a frame as JSON. A message of the gateway has room for two of them. */
export const OUTBOUND_EVENT_BYTES = 256 * 1024;

/** Where a frame's `params` hold previews, and which of them can be left out first. */
const contentContainers = ['update'];
const previewFields = ['rawOutput', 'rawInput'];
/** Readers need these fields as they are. */
const protectedFields = new Set([
  'jsonrpc',
  'id',
  'method',
  'code',
  'stopReason',
  'sessionId',
  'sessionUpdate',
  'toolCallId',
  'status',
  'type',
  'uri',
  'optionId',
  '_meta',
]);
const maxShrinkSteps = 16;
const minKeptLength = 64;
/** Six characters of JSON stand for a control character. */
const worstBytesPerCharacter = 6;

/** Returns the frame, or a copy that was cut to fit. The frame keeps its kind and its ids. */
export function enforceFrameBudget<Frame extends object>(
  frame: Frame,
  limit = OUTBOUND_EVENT_BYTES,
): Frame {
  const size = frameBytes(frame);
  if (size <= limit) return frame;
  const copy = structuredClone(frame);
  const params = 'params' in copy && isRecord(copy.params) ? copy.params : {};
  for (const container of contentContainers.map((name) => params[name]).filter(isRecord)) {
    for (const name of previewFields) {
      if (!(name in container)) continue;
      delete container[name];
      if (frameBytes(copy) <= limit) return copy;
    }
  }
  for (let step = 0; step < maxShrinkSteps; step++) {
    const bytes = frameBytes(copy);
    if (bytes <= limit) return copy;
    const leaf = findLongestText(copy);
    if (!leaf) break;
    const length = Math.floor(leaf.text.length / (bytes / limit) / worstBytesPerCharacter);
    const kept = Math.max(minKeptLength, length);
    if (kept >= leaf.text.length) break;
    leaf.parent[leaf.key] = truncateForOutbound(leaf.text, kept);
  }
  return frameBytes(copy) <= limit ? copy : stripToIdentity(copy, size);
}

function frameBytes(frame: object): number {
  return Buffer.byteLength(JSON.stringify(frame));
}

interface Leaf {
  parent: Record<string, unknown>;
  key: string;
  text: string;
}

function findLongestText(value: object): Leaf | undefined {
  let longest: Leaf | undefined;
  const parent = value as Record<string, unknown>;
  for (const [key, item] of Object.entries(parent)) {
    if (!Array.isArray(value) && protectedFields.has(key)) continue;
    const isNested = typeof item === 'object' && item !== null;
    const leaf = isNested ? findLongestText(item) : { parent, key, text: item };
    if (typeof leaf?.text !== 'string' || leaf.text === '') continue;
    if (leaf.text.length > (longest?.text.length ?? 0)) longest = leaf as Leaf;
  }
  return longest;
}

/** Leaves only what says which frame it is, and how large it was. */
function stripToIdentity<Frame extends object>(frame: Frame, omittedBytes: number): Frame {
  const strip = (value: object): object =>
    Object.fromEntries(
      Object.entries(value).flatMap(([name, field]): [string, unknown][] => {
        if (isRecord(field) && name !== '_meta') return [[name, strip(field)]];
        return protectedFields.has(name) && typeof field !== 'object' ? [[name, field]] : [];
      }),
    );
  const envelope: TruncationEnvelope = { truncated: true, reason: 'event-budget', omittedBytes };
  const identity = strip(frame) as Frame & { params?: object };
  return identity.params ? { ...identity, params: { ...identity.params, ...envelope } } : identity;
}
