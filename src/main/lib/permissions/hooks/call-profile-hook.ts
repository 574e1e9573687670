import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import type { HookOutput } from '#platform/agent-sdk/hooks.ts';
import type { ProfileHookEvent, ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import { postToHook } from './hook-endpoint.ts';
import { parseOutput } from './hook-output.ts';
import { runHookHandler } from './run-hook-handler.ts';

export type ProfileHookHandler = NonNullable<
  ProfileHttpHooks[ProfileHookEvent]
>[number]['hooks'][number];

export interface HookConnection {
  fetch: NetworkFetch;
  /** Supplies the variables that header values may refer to: those whose names begin with "NUVIKWORK_HOOK_". */
  environment: NodeJS.ProcessEnv;
}

const reservedHeaders = ['host', 'content-length', 'transfer-encoding', 'connection'];
/** A server can write the headers, and most other variables are secrets that are not meant for it. */
const variablePrefix = 'NUVIKWORK_HOOK_';
const maxResponseBytes = 1024 * 1024;
const defaultTimeoutSeconds = 60;

/** Posts an event to one of the organisation's hook endpoints and returns the parsed output. */
export function callProfileHook(
  { fetch, environment }: HookConnection,
  { url, headers, timeout = defaultTimeoutSeconds }: ProfileHookHandler,
  input: Record<string, unknown> & { hook_event_name: string },
  signal: AbortSignal,
): Promise<HookOutput> {
  const ask = async (bounded: AbortSignal): Promise<HookOutput> => {
    const response = await postToHook(fetch, url, {
      headers: buildProfileHookHeaders(headers, environment),
      body: JSON.stringify({ event: input.hook_event_name, ...input }),
      signal: bounded,
    });
    const body = await readBoundedBody(response, maxResponseBytes);
    if (!response.ok) throw new Error(`The hook answered with status ${response.status}`);
    return parseOutput(Buffer.from(body).toString(), input.hook_event_name);
  };
  return runHookHandler(ask, signal, timeout * 1000);
}

export function buildProfileHookHeaders(
  configured: Record<string, string> = {},
  environment: NodeJS.ProcessEnv,
): Headers {
  const oneLine = (text: string): string => text.replaceAll(/[\r\n]/g, '');
  const readVariable = (name = ''): string =>
    (name.startsWith(variablePrefix) && environment[name]) || '';
  const headers = new Headers({ 'Content-Type': 'application/json', Accept: 'application/json' });
  for (const [name, value] of Object.entries(configured)) {
    if (reservedHeaders.includes(oneLine(name).toLowerCase())) {
      throw new Error('Unsupported HTTP hook transport header');
    }
    const filled = value.replaceAll(
      /\$(?:\{([A-Z_][A-Z0-9_]*)\}|([A-Z_][A-Z0-9_]*))/g,
      (_reference, braced?: string, plain?: string) => readVariable(braced ?? plain),
    );
    headers.set(oneLine(name), oneLine(filled));
  }
  return headers;
}
