import { isRecord } from '#shared/json.ts';
import {
  AGENT_EVENT_FORMAT,
  type AgentEventErrorCode,
  type AgentEventFormat,
  isSourceAgentEventFormat,
} from './agent-event-records.ts';
import { appError } from './errors.ts';
import { hasExactKeys } from './json-data.ts';
import {
  AGENT_EVENTS_V1_EXTENSION,
  AGENT_EVENTS_V2_EXTENSION,
  type AgentEventProtocol,
} from './protocol.ts';

/** The part of either end's capabilities that holds the product's extensions. */
export interface ExtensionCapabilities {
  experimental?: Readonly<Record<string, unknown>>;
}

export interface AgentEventHostEntry {
  formats: AgentEventFormat[];
  source: 'web' | 'desktop';
}

const extensions = { v1: AGENT_EVENTS_V1_EXTENSION, v2: AGENT_EVENTS_V2_EXTENSION };
const builtInFormat: AgentEventFormat = AGENT_EVENT_FORMAT;

/**
 * Returns an application's capabilities with the agent event versions that it receives: both, or only version 1
 * if it declared that one alone. Throws a `ConfigurationError` if a declared entry has another shape.
 */
export function withAgentEventSelection<Capabilities extends ExtensionCapabilities>(
  capabilities: Capabilities,
): Capabilities {
  const declared = capabilities.experimental ?? {};
  const v1 = declared[extensions.v1];
  const v2 = declared[extensions.v2];
  if (v1 !== undefined && !isAppEntry(v1, 'v1')) {
    throw appError('ConfigurationError', 'Invalid Agent event format selection');
  }
  if (v2 !== undefined && !isAppEntry(v2, 'v2')) {
    throw appError('ConfigurationError', 'Invalid Agent event demand selection');
  }
  const experimental: Record<string, unknown> = {
    ...declared,
    [extensions.v1]: { receive: true, format: { ...builtInFormat } },
  };
  if (v1 === undefined || v2 !== undefined) {
    experimental[extensions.v2] = { receive: true, demand: true, format: { ...builtInFormat } };
  }
  return { ...capabilities, experimental };
}

function isAppEntry(
  entry: unknown,
  version: AgentEventProtocol,
): entry is { format: AgentEventFormat } {
  const keys = version === 'v2' ? ['receive', 'demand', 'format'] : ['receive', 'format'];
  return (
    hasExactKeys(entry, keys) &&
    entry.receive === true &&
    (version === 'v1' || entry.demand === true) &&
    isSourceAgentEventFormat(entry.format)
  );
}

/** Returns the event format that an application receives in a version, if it receives that version. */
export function getAppAgentEventFormat(
  app: ExtensionCapabilities | undefined,
  version: AgentEventProtocol,
): AgentEventFormat | undefined {
  const entry = app?.experimental?.[extensions[version]];
  return isAppEntry(entry, version) ? entry.format : undefined;
}

/** Returns what a host sends in a version, or undefined if its entry is missing or invalid. */
export function getHostAgentEvents(
  host: ExtensionCapabilities | undefined,
  version: AgentEventProtocol,
): AgentEventHostEntry | undefined {
  const entry = host?.experimental?.[extensions[version]];
  if (!isRecord(entry) || entry.send !== true || entry.sourceVersion !== 1) return undefined;
  if (version === 'v2' && entry.demand !== true) return undefined;
  const { formats, source } = entry;
  if (source !== 'web' && source !== 'desktop') return undefined;
  const isFormatList = Array.isArray(formats) && formats.length > 0 && formats.every(isFormat);
  return isFormatList ? { formats, source } : undefined;
}

function isFormat(value: unknown): value is AgentEventFormat {
  return isRecord(value) && typeof value.type === 'string' && typeof value.version === 'string';
}

/** Returns why a host cannot send events of a format, if it cannot. */
export function findAgentEventObstacle(
  host: ExtensionCapabilities | undefined,
  version: AgentEventProtocol,
  format: AgentEventFormat,
): AgentEventErrorCode | undefined {
  const entry = getHostAgentEvents(host, version);
  if (!entry) return 'CAPABILITY_UNSUPPORTED';
  return entry.formats.some((offered) => isSameFormat(offered, format))
    ? undefined
    : 'FORMAT_UNSUPPORTED';
}

export function isSameFormat(a: AgentEventFormat, b: AgentEventFormat): boolean {
  return a.type === b.type && a.version === b.version;
}

/** Chooses the newest version that both ends support. Both compute it from the same two capability sets. */
export function selectAgentEventProtocol(
  app: ExtensionCapabilities,
  host: ExtensionCapabilities | undefined,
): AgentEventProtocol | undefined {
  return (['v2', 'v1'] as const).find((version) => {
    const format = getAppAgentEventFormat(app, version);
    return format !== undefined && findAgentEventObstacle(host, version, format) === undefined;
  });
}
