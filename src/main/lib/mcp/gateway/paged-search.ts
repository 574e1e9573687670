import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import * as z from 'zod';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  defaultDiscoveryLimits,
  type McpToolDiscoveryBudget,
} from '#shared/mcp/discovery-budget.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import type { CatalogEntry } from './tool-catalog.ts';
import { matchesAnyWord, searchTools } from './tool-search.ts';

const maxQueryLength = 256;
const CURSOR_MAX_CHARS = 512;
const cursorLifetimeMs = 30 * 60_000;
const maxDescriptionLength = 400;
const charactersPerToken = 3;

const cursorSchema = z.object({
  version: z.literal(1),
  offset: z.int().min(1),
  issuedAt: z.number(),
});

export class LazyMcpSearchError extends CodedError {
  declare readonly code: 'INVALID_QUERY' | 'INVALID_LIMIT' | 'INVALID_CURSOR';
}

export type SearchedServer = Pick<
  PoolClient,
  'name' | 'displayName' | 'status' | 'lazyLoadable' | 'runtimeOwner' | 'runtimePolicy' | 'tools'
>;

export interface SearchedCatalog {
  entries: readonly CatalogEntry[];
  servers: readonly SearchedServer[];
  /** Returns how much of a description to show, if the connector's market says so. */
  getToolDescriptionMaxChars?: (serverName: string) => number | undefined;
}

interface SearchPage {
  status: 'ok' | ReturnType<typeof inactiveConnectorSearchStatus>;
  tools: { toolName: string; description?: string }[];
  nextCursor?: string;
}

let cursorKey: Buffer | undefined;

/** Returns one page of ranked matches. Throws a `LazyMcpSearchError` for invalid arguments. */
export function searchPage(
  input: Record<string, unknown>,
  catalog: SearchedCatalog,
  budget?: McpToolDiscoveryBudget,
): SearchPage {
  const { query, limit, cursor } = parseLazyMcpSearchArgs(input, budget);
  const offset = cursor ? decodeCursor(cursor).offset : 0;
  const { maxCandidates } = budget ?? defaultDiscoveryLimits;
  const matches = searchTools(catalog.entries, query).slice(0, maxCandidates);
  if (matches.length === 0) {
    const toolNames = ({ tools }: SearchedServer) => tools.map(({ name }) => name).join(' ');
    return { status: inactiveConnectorSearchStatus(catalog.servers, query, toolNames), tools: [] };
  }
  const { getToolDescriptionMaxChars: getMaxLength } = catalog;
  const tools = matches.slice(offset, offset + limit).map((match) => ({
    toolName: match.adaptorToolName,
    description: match.tool.description?.slice(
      0,
      getMaxLength?.(match.upstreamName) ?? maxDescriptionLength,
    ),
  }));
  const maxLength = (budget?.resultTargetTokens ?? Infinity) * charactersPerToken;
  while (tools.length > 1 && JSON.stringify(tools).length > maxLength) tools.pop();
  const next = offset + tools.length;
  return { status: 'ok', tools, ...(next < matches.length && { nextCursor: encodeCursor(next) }) };
}

function parseLazyMcpSearchArgs(input: Record<string, unknown>, budget?: McpToolDiscoveryBudget) {
  const { pageSize, maxCandidates } = budget ?? defaultDiscoveryLimits;
  const query = z.string().max(maxQueryLength).regex(/\S/).safeParse(input.query);
  if (query.error) throw new LazyMcpSearchError('INVALID_QUERY');
  const limit = z.int().min(1).max(maxCandidates).default(pageSize).safeParse(input.limit);
  if (limit.error) throw new LazyMcpSearchError('INVALID_LIMIT');
  const cursor = z.string().min(1).max(CURSOR_MAX_CHARS).optional().safeParse(input.cursor);
  if (cursor.error) throw new LazyMcpSearchError('INVALID_CURSOR');
  return { query: query.data.normalize('NFKC').trim(), limit: limit.data, cursor: cursor.data };
}

function encodeCursor(offset: number): string {
  const json = JSON.stringify({ version: 1, offset, issuedAt: Date.now() });
  const payload = Buffer.from(json).toString('base64url');
  return `${payload}.${sign(payload)}`;
}

/** Throws `INVALID_CURSOR` for every fault, without saying which. */
function decodeCursor(cursor: string): z.infer<typeof cursorSchema> {
  const [payload = '', signature = '', ...rest] = cursor.split('.');
  const given = Buffer.from(signature);
  const expected = Buffer.from(sign(payload));
  const isSigned =
    rest.length === 0 && given.length === expected.length && timingSafeEqual(given, expected);
  const { data } = cursorSchema.safeParse(parseJson(Buffer.from(payload, 'base64url').toString()));
  if (isSigned && data && Date.now() - data.issuedAt <= cursorLifetimeMs) return data;
  throw new LazyMcpSearchError('INVALID_CURSOR');
}

function sign(payload: string): string {
  cursorKey ??= randomBytes(32);
  return createHmac('sha256', cursorKey).update(payload).digest('base64url');
}

/** Says why nothing matched: a fitting connector may be starting, or may not be connected. */
function inactiveConnectorSearchStatus(
  servers: readonly SearchedServer[],
  query: string,
  extraSearchText: (server: SearchedServer) => string,
): 'not_ready' | 'unavailable' | 'no_match' {
  const matching = servers.filter((server) => {
    const { name, displayName = '', status, lazyLoadable, runtimeOwner, runtimePolicy } = server;
    const isPublic = lazyLoadable !== false && !runtimeOwner && !runtimePolicy?.toolExposure;
    const text = `${name} ${displayName}\n${extraSearchText(server)}`;
    return status !== 'connected' && isPublic && matchesAnyWord(query, text);
  });
  const startingStates = ['pending', 'discovering', 'authenticating'];
  if (matching.some(({ status }) => startingStates.includes(status))) return 'not_ready';
  return matching.length > 0 ? 'unavailable' : 'no_match';
}
