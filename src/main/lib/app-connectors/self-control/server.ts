import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import {
  type CallerContext,
  type CapabilityResult,
  fail,
  needsApproval,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import type { CapabilityMatch, CapabilityRegistry } from '#main/lib/capabilities/registry.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { Envelopes } from './envelopes/envelopes.ts';
import type { CapabilityDeeplinks } from './navigation/deep-links.ts';
import type { CapabilityNavigator } from './navigation/navigator.ts';
import { rootKey } from './root-capability.ts';

interface Deps {
  registry: CapabilityRegistry;
  navigator: Pick<CapabilityNavigator, 'navigateToKey'>;
  deeplinks: Pick<CapabilityDeeplinks, 'resolveDeeplinkForKey'>;
  getWindow: () => ShellWindow | undefined;
  readThemeBrightness: () => Promise<'dark' | 'light'>;
  /** The language of the interface. */
  getLanguage: () => string;
  log: CategoryLogger;
}

const paramsSchema = z.record(z.string(), z.unknown()).optional();
const queryInputSchema = z.object({ key: z.string().default(rootKey), params: paramsSchema });
export const actionInputSchema = z.object({
  key: z.string(),
  action: z.string(),
  params: paramsSchema,
});

/** Serves the agents' tools that read and change the application itself. */
export class DevizOvevConnectorServer {
  readonly #deps: Deps;
  readonly #envelopes: Envelopes;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#envelopes = new Envelopes(deps.deeplinks);
  }

  async query(input: unknown, caller: CallerContext, signal: AbortSignal): Promise<CallToolResult> {
    const { key, params } = queryInputSchema.parse(input);
    const match = this.#deps.registry.find(key);
    const result = match
      ? await this.#handle(key, match, { action: 'query', params, caller, signal })
      : refuseKey(key);
    const { descriptor } = match ?? {};
    const language = this.#deps.getLanguage();
    const keyPattern = descriptor?.pattern;
    const found = { key, keyPattern, result, descriptor, language };
    return toToolResult(this.#envelopes.buildQueryEnvelope(found));
  }

  async act(input: unknown, caller: CallerContext, signal: AbortSignal): Promise<CallToolResult> {
    const { registry, getLanguage, readThemeBrightness } = this.#deps;
    const { key, action, params } = actionInputSchema.parse(input);
    const match = registry.find(key);
    const call = { action, params, caller, signal };
    const result = match ? await this.#carryOut(key, match, call) : refuseKey(key);
    const language = getLanguage();
    const done = { key, actionType: action, result, descriptor: match?.descriptor, language };
    const theme = await readThemeBrightness();
    const shown = { ...done, params, locale: language, theme };
    return {
      ...toToolResult(this.#envelopes.buildActionResultEnvelope(done)),
      structuredContent: { ...this.#envelopes.buildActionEnvelope(shown) },
    };
  }

  /** Returns the capability if the user has to approve the action in the conversation. */
  findUnapproved(input: unknown): CapabilityMatch | undefined {
    const { data } = actionInputSchema.safeParse(input);
    const match = data && this.#deps.registry.find(data.key);
    return match && needsApproval(match.descriptor, data) ? match : undefined;
  }

  async #carryOut(key: string, match: CapabilityMatch, call: Call): Promise<CapabilityResult> {
    const { navigation } = match.descriptor;
    const isNavigation = call.action === 'open' && navigation && navigation.type !== 'none';
    const isSupported = match.descriptor.supportedActions.some((known) => known === call.action);
    if (isNavigation && isSupported) {
      const { navigator, getWindow } = this.#deps;
      const isOpen = await navigator.navigateToKey(getWindow(), key, call.params, navigation);
      if (!isOpen) return fail(`"${key}" is not available at the moment.`);
    }
    return this.#handle(key, match, call);
  }

  async #handle(
    key: string,
    { descriptor, pathParams }: CapabilityMatch,
    { action, params, caller: requestContext, signal }: Call,
  ): Promise<CapabilityResult> {
    if (!descriptor.supportedActions.some((known) => known === action)) {
      return unsupportedAction(action);
    }
    const request = { action, params, pathParams, requestContext, signal };
    try {
      return await descriptor.runtime.handle(request);
    } catch (error) {
      signal.throwIfAborted();
      const message = errorMessage(error);
      this.#deps.log.warn('A capability failed', { key, action, error: message });
      return fail(message);
    }
  }
}

interface Call {
  action: string;
  params?: Record<string, unknown>;
  caller: CallerContext;
  signal: AbortSignal;
}

function refuseKey(key: string): CapabilityResult {
  return fail(`Unknown key: "${key}". Query "${rootKey}" for the list of keys.`);
}

function toToolResult(envelope: { ok: boolean }): CallToolResult {
  return {
    content: [{ type: 'text', text: JSON.stringify(envelope) }],
    ...(!envelope.ok && { isError: true }),
  };
}
