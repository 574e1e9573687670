import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import type { ConfirmationDecision } from '#main/lib/capabilities/action-confirmation.ts';
import {
  type CallerContext,
  type CapabilityDescriptor,
  type CapabilityResult,
  fail,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import { buildNavigationDeniedMessage } from '#main/lib/capabilities/denied-results.ts';
import type { CapabilityMatch, CapabilityRegistry } from '#main/lib/capabilities/registry.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Confirmations } from './confirmations/confirmations.ts';
import { Envelopes } from './envelopes/envelopes.ts';
import { findDenialReason } from './envelopes/model-texts.ts';
import { type Breadcrumb, buildNavigationBreadcrumb } from './navigation/breadcrumb.ts';
import type { CapabilityDeeplinks } from './navigation/deep-links.ts';
import type { CapabilityNavigator } from './navigation/navigator.ts';
import { rootKey } from './root-capability.ts';

interface Deps {
  registry: CapabilityRegistry;
  confirmations: Pick<Confirmations, 'requestNavigation'>;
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
    if (!match) return undefined;
    const { supportedActions, unaskedActions = [], isFollowUp } = match.descriptor;
    const free: readonly string[] = ['query', 'open', ...unaskedActions];
    // An action that the capability does not support is refused without troubling the user.
    const needsApproval = supportedActions.some(
      (known) => known === data.action && !free.includes(known),
    );
    return needsApproval && !isFollowUp?.(data.params ?? {}) ? match : undefined;
  }

  buildNavigationBreadcrumb(
    descriptor: CapabilityDescriptor,
    pathParams: Record<string, string>,
    language: string,
  ): Breadcrumb {
    return buildNavigationBreadcrumb(descriptor, pathParams, createTranslator(language));
  }

  buildNavigationDeniedMessage(
    decision: ConfirmationDecision,
    breadcrumb: readonly string[],
  ): string {
    return buildNavigationDeniedMessage(decision, breadcrumb);
  }

  async #carryOut(key: string, match: CapabilityMatch, call: Call): Promise<CapabilityResult> {
    const { navigation } = match.descriptor;
    const isNavigation = call.action === 'open' && navigation && navigation.type !== 'none';
    const isSupported = match.descriptor.supportedActions.some((known) => known === call.action);
    if (isNavigation && isSupported) {
      const error = await this.#navigate(key, match, call);
      if (error) return fail(error);
    }
    return this.#handle(key, match, call);
  }

  /** Returns the reason if the place was not opened. */
  async #navigate(
    key: string,
    { descriptor, pathParams }: CapabilityMatch,
    { params, caller, signal }: Call,
  ): Promise<string | undefined> {
    const { confirmations, navigator, getWindow, getLanguage } = this.#deps;
    const { navigation } = descriptor;
    const path = this.buildNavigationBreadcrumb(descriptor, pathParams, getLanguage());
    if (!path.success) return path.error;
    const { breadcrumb } = path;
    const { type, settingsTab, mainView } = navigation!;
    const place = [type, settingsTab, mainView].join(':');
    const decision = await confirmations.requestNavigation(
      place,
      { ...caller, breadcrumb },
      signal,
    );
    if (!decision.approved) return this.buildNavigationDeniedMessage(decision, breadcrumb);
    signal.throwIfAborted();
    const isOpen = await navigator.navigateToKey(getWindow(), key, params, navigation);
    return isOpen ? undefined : `"${breadcrumb.join(' > ')}" is not available at the moment.`;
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

function toToolResult(envelope: { ok: boolean; error?: { message: string } }): CallToolResult {
  const reason = envelope.error && findDenialReason(envelope.error.message);
  // Pages read the reason code at the start of an error.
  const text = (reason ? `[${reason}] ` : '') + JSON.stringify(envelope);
  return {
    content: [{ type: 'text', text }],
    ...(!envelope.ok && { isError: true }),
  };
}
