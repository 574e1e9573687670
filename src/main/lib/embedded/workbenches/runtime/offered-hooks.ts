import type { CategoryLogger } from '#shared/logger.ts';
import {
  compileHookMatcher,
  type HookCall,
  type RovodizEdkHookRegistry,
  WORKBENCH_SDK_HOOK_EVENTS,
} from './sdk-hooks.ts';
import type { ActiveWorkbench } from './types.ts';

/** A conversation keeps its hooks until its next turn. The package may be restarted, replaced or gone by then. */
export function registerOfferedHooks(
  { workbench, revision, offer }: ActiveWorkbench,
  {
    hooks,
    find,
    log,
  }: {
    hooks: RovodizEdkHookRegistry;
    /** Returns the package as it is on offer when a hook runs. */
    find: (vadavorId: string) => ActiveWorkbench | undefined;
    log: CategoryLogger;
  },
): void {
  const { id, name } = workbench.manifest;
  hooks.unregisterAll(id);
  const known: readonly string[] = WORKBENCH_SDK_HOOK_EVENTS;
  const events = offer.hooks.map(({ event }) => event).filter((event) => !known.includes(event));
  if (events.length > 0) {
    const message = 'Skipped workbench hooks outside the legacy SDK contract';
    log.info(message, { vadavorId: id, events: events.toSorted() });
  }
  for (const [hook, { event, callbackCount, matcher, timeout }] of offer.hooks.entries()) {
    const callbacks = Array.from({ length: callbackCount }, (_none, callback) => {
      return async (input: { tool_name?: string; tool_input?: unknown }, call: HookCall) => {
        const active = find(id);
        if (active?.revision !== revision) return undefined;
        const { toolUseId, subChatId } = call;
        return active.process?.call(
          'hooks.run',
          { hook, callback, input, toolUseId, subChatId },
          {
            ...call,
            requester: name,
            toolName: input.tool_name ?? '',
            input: (input.tool_input ?? {}) as Record<string, unknown>,
            ...(timeout !== undefined && { timeoutMs: timeout * 1000 }),
          },
        );
      };
    });
    hooks.register(id, event, { pattern: compileHookMatcher(matcher), callbacks });
  }
}
