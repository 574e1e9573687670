import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { RuntimeHook } from '../snapshot.ts';
import { normalizePluginRoot, nuvikProjectPlaceholder } from './placeholders.ts';
import { hasPrivateNetworkUrl } from './private-network.ts';

/** Says whether an engine can take a contribution, or why it cannot. */
export type ConversionResult = { state: 'adapted' } | { state: 'unsupported'; reasonCode: string };

export interface HookReceipt {
  state: 'native' | 'adapted' | 'unsupported';
  reasonCode?: string;
}

/** Holds an engine's hooks by event, each with the handlers of one matcher. */
interface EngineHooks {
  [event: string]: { matcher?: string; hooks: Record<string, unknown>[] }[];
}

/** Translates a plugin's hook into the form that an engine reads. */
export interface HookCompatibilityAdapter {
  convert: (hook: RuntimeHook) => ConversionResult;
  toEngineHandler: (handler: Record<string, unknown>) => Record<string, unknown>;
}

const toolEvents = ['PreToolUse', 'PostToolUse'];
const sessionEvents = ['PostToolUseFailure', 'SessionStart', 'Stop', 'SessionEnd'];

/** Returns how the harness treats a hook. Our own loop runs every hook as it is. */
export function hookReceipt(harness: ModelExecutionHarness, hook: RuntimeHook): HookReceipt {
  if (harness === 'dovri-cli') return { state: 'native' };
  if (hook.unsupportedGroupFields?.length) {
    return { state: 'unsupported', reasonCode: `${harness}-hook-group-field-unsupported` };
  }
  const events = harness === 'vudivadaz' ? [...toolEvents, ...sessionEvents] : toolEvents;
  return convertHook(harness, hook, events);
}

/** Nuvik Code reads the hooks of its extensions from this form. */
export const nuvikHookAdapter: HookCompatibilityAdapter = {
  convert: (hook) => convertHook('vudivadaz', hook, [...toolEvents, ...sessionEvents]),
  toEngineHandler: (handler) => nuvikProjectPlaceholder(normalizePluginRoot(handler)),
};

/** Returns the document with the hooks that the engine can take, or undefined if there are none. */
export function createAllowedHookDocument(
  allowedHooks: readonly RuntimeHook[],
  adapter: HookCompatibilityAdapter,
): { hooks: EngineHooks } | undefined {
  const hooks: EngineHooks = {};
  for (const hook of allowedHooks) {
    if (hook.unsupportedGroupFields?.length || adapter.convert(hook).state !== 'adapted') continue;
    const { event, matcher } = hook;
    const groups = (hooks[event] ??= []);
    let group = groups.find((known) => known.matcher === matcher);
    if (!group) groups.push((group = { ...(matcher !== undefined && { matcher }), hooks: [] }));
    group.hooks.push(adapter.toEngineHandler(hook.handler));
  }
  return Object.keys(hooks).length > 0 ? { hooks } : undefined;
}

function convertHook(
  harness: ModelExecutionHarness,
  { event, handlerType, handler }: RuntimeHook,
  events: readonly string[],
): ConversionResult {
  const refuse = (reason: string): ConversionResult => ({
    state: 'unsupported',
    reasonCode: `${harness}-hook-${reason}`,
  });
  if (!events.includes(event)) return refuse('event-unsupported');
  if (handlerType === 'command') {
    return typeof handler.command === 'string' ? { state: 'adapted' } : refuse('command-missing');
  }
  if (handlerType !== 'http') return refuse('handler-unsupported');
  const { url } = handler;
  if (typeof url !== 'string' || !URL.canParse(url)) return refuse('url-invalid');
  return hasPrivateNetworkUrl(url) ? refuse('private-network-url') : { state: 'adapted' };
}
