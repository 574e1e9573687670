import { existsSync } from 'node:fs';
import { type ParseError, parse as parseJsonc, printParseErrorCode } from 'jsonc-parser';
import { isRecord } from '#shared/json.ts';
import { parseCommandLine } from '#shared/mcp/command-line.ts';
import { type McpServerConfig, mcpServerConfigSchema } from '#shared/mcp/server-config.ts';
import { ConnectorServiceError } from './service-error.ts';

export type ForeignEntries = Record<string, unknown>;

const missingServers = 'Invalid JSON structure: missing mcpServers object';

/** Maps the names that other clients give a transport to ours. */
const transports: Readonly<Record<string, 'stdio' | 'http' | 'sse'>> = {
  stdio: 'stdio',
  local: 'stdio',
  http: 'http',
  remote: 'http',
  'streamable-http': 'http',
  streamable_http: 'http',
  streamablehttp: 'http',
  sse: 'sse',
};

/** Other clients state times in seconds; no server is given less than a second. */
const largestSeconds = 999;

/**
 * Returns the entries of a configuration file as its client has written them. Besides `mcpServers` it knows the
 * names under which editors keep them, and it accepts comments and trailing commas.
 */
export function parseMcpConfigText(text: string): ForeignEntries {
  const errors: ParseError[] = [];
  const config: unknown = parseJsonc(text, errors, { allowTrailingComma: true });
  const [failure] = errors;
  if (failure) {
    const line = text.slice(0, failure.offset).split('\n').length;
    const message = `Invalid JSON: ${printParseErrorCode(failure.error)} in line ${line}`;
    throw new ConnectorServiceError('MCP_CONFIG_TEXT_INVALID', message);
  }
  const root = isRecord(config) ? config : {};
  const nested = isRecord(root.mcp) ? root.mcp : undefined;
  const servers =
    root.mcpServers ?? root.servers ?? root.context_servers ?? nested?.servers ?? nested;
  if (isRecord(servers)) return servers;
  throw new ConnectorServiceError('MCP_CONFIG_TEXT_INVALID', missingServers);
}

/** Returns the first server of a pasted configuration. Its name is ignored. */
export function parsePastedServerConfig(text: string): McpServerConfig {
  const [entry] = Object.values(parseMcpConfigText(text));
  if (entry === undefined) {
    throw new ConnectorServiceError(
      'MCP_CONFIG_TEXT_INVALID',
      'No server config found in mcpServers',
    );
  }
  const config = convertForeignEntry(entry);
  if (!config?.command && !config?.url) {
    throw new ConnectorServiceError(
      'MCP_CONFIG_TEXT_INVALID',
      "Pasted config must contain 'command' or 'url'",
    );
  }
  const { data, error } = mcpServerConfigSchema.safeParse(config);
  if (data) return data;
  throw new ConnectorServiceError('MCP_CONFIG_TEXT_INVALID', error.issues[0]?.message, error);
}

/** Converts another client's entry into our field names. Fields that are ours already are kept. */
export function convertForeignEntry(entry: unknown): Record<string, unknown> | undefined {
  if (!isRecord(entry)) return undefined;
  const { serverUrl, httpUrl, http_headers, environment, transport, disabled, ...rest } =
    withoutEmptyFields(entry);
  const url = rest.url ?? httpUrl ?? serverUrl;
  const type = readTransport(rest.type ?? transport);
  const program = splitProgram(rest);
  const env = toTexts(rest.env ?? environment ?? program.env);
  const headers = toTexts(rest.headers ?? http_headers);
  const { timeout } = rest;
  const converted: Record<string, unknown> = {
    ...rest,
    ...program,
    type: type ?? (httpUrl === undefined ? undefined : 'http'),
    url,
    env,
    headers,
    timeout: typeof timeout === 'number' && timeout <= largestSeconds ? timeout * 1000 : timeout,
    enabled: disabled === true ? false : rest.enabled,
  };
  return withoutEmptyFields(converted);
}

/** Some clients also write the fields that an entry does not use. */
function withoutEmptyFields(entry: Record<string, unknown>): Record<string, unknown> {
  const isFilled = (value: unknown): boolean => (value ?? '') !== '';
  return Object.fromEntries(Object.entries(entry).filter(([, value]) => isFilled(value)));
}

function readTransport(type: unknown): string | undefined {
  if (typeof type !== 'string') return undefined;
  const name = type.toLowerCase();
  return Object.hasOwn(transports, name) ? transports[name] : type;
}

/** Some clients write the command and its arguments as one text, as a list, or as an object. */
function splitProgram({
  command,
  args: ownArgs,
}: Record<string, unknown>): Record<string, unknown> {
  if (typeof command === 'string') {
    // The path of a program can have spaces too.
    const isLine = ownArgs === undefined && /\s/.test(command) && !existsSync(command);
    const [program, ...args] = (isLine && parseCommandLine(command)) || [];
    return args.length > 0 ? { command: program, args } : {};
  }
  if (Array.isArray(command)) {
    const [program, ...args] = command as unknown[];
    return { command: program, args };
  }
  if (!isRecord(command)) return {};
  const { path, args, env } = command;
  return { command: path, args, env };
}

function toTexts(values: unknown): unknown {
  if (!isRecord(values)) return values;
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) =>
      value === null || value === undefined || typeof value === 'object'
        ? []
        : [[name, String(value as string | number | boolean)]],
    ),
  );
}
