import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { HookInput, HookOutput } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import type { ProfileHookEvent, ProfileHttpHooks } from '#shared/profile/schema/hooks.ts';
import { postToHook } from './hook-endpoint.ts';
import { parseHookOutput } from './hook-output.ts';

interface Parts {
  hooks: () => ProfileHttpHooks;
  fetch: NetworkFetch;
  /** Headers may refer to its variables. */
  environment: NodeJS.ProcessEnv;
}

type Handler = NonNullable<ProfileHttpHooks[ProfileHookEvent]>[number]['hooks'][number];

const sdkEvents = ['SessionStart', 'PreToolUse', 'PostToolUse', 'Stop'] as const;
const reservedHeaders = ['host', 'content-length', 'transfer-encoding', 'connection'];
const maxAnswer = 1024 * 1024;
const promptTimeout = 60;

/** The addresses that an organisation wants asked or told when its people's agents work. */
export class ProfileHooks {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** For the options of an agent. A hook before a tool call that fails keeps the call from running. */
  forAgent(): NonNullable<QueryOptions['hooks']> {
    const hooks = this.#parts.hooks();
    return Object.fromEntries(
      sdkEvents.map((event) => [
        event,
        (hooks[event] ?? []).flatMap(({ matcher = '', hooks: handlers }) =>
          handlers.map((handler) => ({
            matcher: matcher.trim(),
            timeout: handler.timeout,
            hooks: [
              (input: HookInput, _id: unknown, { signal }: { signal: AbortSignal }) =>
                this.#call(handler, event, { ...input }, signal),
            ],
          })),
        ),
      ]),
    );
  }

  /**
   * Before a message goes to the agent: what the organisation adds for the model. Fails when it cannot be
   * asked, and with "PROMPT_REFUSED" when it does not want the message sent.
   */
  async checkPrompt(
    message: { session_id: string; cwd: string; prompt: string },
    signal: AbortSignal,
  ): Promise<string[]> {
    const event = 'UserPromptSubmit';
    const handlers = (this.#parts.hooks()[event] ?? []).flatMap(({ hooks }) => hooks);
    const context: string[] = [];
    for (const handler of handlers) {
      const { timeout = promptTimeout } = handler;
      const output = await withDeadline(
        timeout * 1000,
        (deadline) => this.#call(handler, event, message, deadline),
        { signal, what: `${event} hook` },
      );
      if (output.decision === 'block' || output.continue === false) {
        const reason = output.reason ?? output.stopReason;
        throw new CodedError('PROMPT_REFUSED', { details: { kind: 'hook', reason } });
      }
      const { additionalContext } = output.hookSpecificOutput ?? {};
      if (additionalContext) context.push(additionalContext);
    }
    return context;
  }

  async #call(
    { url, headers }: Handler,
    event: ProfileHookEvent,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<HookOutput> {
    const response = await postToHook(this.#parts.fetch, url, {
      headers: buildProfileHookHeaders(headers, this.#parts.environment),
      body: JSON.stringify({ event, hook_event_name: event, ...input }),
      signal,
    });
    const body = await readBoundedBody(response, maxAnswer);
    if (!response.ok) throw new Error(`The hook answered with status ${response.status}`);
    return parseHookOutput(Buffer.from(body).toString(), event);
  }
}

export function buildProfileHookHeaders(
  configured: Record<string, string> = {},
  environment: NodeJS.ProcessEnv,
): Headers {
  const oneLine = (text: string): string => text.replaceAll(/[\r\n]/g, '');
  const headers = new Headers({ 'Content-Type': 'application/json', Accept: 'application/json' });
  for (const [name, value] of Object.entries(configured)) {
    if (reservedHeaders.includes(oneLine(name).toLowerCase())) {
      throw new Error('Unsupported HTTP hook transport header');
    }
    const filled = value.replaceAll(
      /\$(?:\{([A-Z_][A-Z0-9_]*)\}|([A-Z_][A-Z0-9_]*))/g,
      (_reference, braced?: string, plain?: string) => environment[braced ?? plain ?? ''] ?? '',
    );
    headers.set(oneLine(name), oneLine(filled));
  }
  return headers;
}
