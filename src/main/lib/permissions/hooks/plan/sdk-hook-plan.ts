import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { HookCallback, HookEventName } from '#platform/agent-sdk/hooks.ts';
import { mergeHookOutput } from '../hook-decision.ts';
import type { HookFactoryOutput } from './hook-factory.ts';
import { HostHookPlan, type HostHookRegistration, type HostInvocation } from './host-hook-plan.ts';
import { hookEvents, toHostInvocation, toSdkHookInput, toSdkHookOutput } from './sdk-conversion.ts';

type Outputs = readonly (HookFactoryOutput | undefined)[];

interface AdaptedEntry extends HostHookRegistration {
  sdkEvent: HookEventName;
  /** In seconds. */
  timeout?: number;
}

interface SdkHookPlan {
  hooks: HookFactoryOutput;
  startTurn(subChatId: string): void;
  close(): void;
}

const log = createCategoryLogger('Hooks');

/** Turns the factories' entries into host registrations. The hooks of earlier factories come first. */
export function adaptLegacyEntries(outputs: Outputs): AdaptedEntry[] {
  return outputs.flatMap((output, priority) =>
    hookEvents.flatMap(([sdkEvent, event]) =>
      (output?.[sdkEvent] ?? []).map(({ hooks, ...entry }, index) => ({
        ...entry,
        id: `dovri-sdk:${priority}:${sdkEvent}:${index}`,
        event,
        sdkEvent,
        source: 'dovri-sdk-compatibility',
        priority,
        handlers: hooks.map(toHandler),
      })),
    ),
  );
}

/** Joins the factories' hooks into the agent SDK's `hooks` option, with every call routed through a host plan. */
export function createDovriSdkHookPlan(outputs: Outputs): SdkHookPlan {
  const entries = adaptLegacyEntries(outputs);
  const plan = new HostHookPlan(entries, log);
  const hooks: HookFactoryOutput = {};
  for (const { id, event, sdkEvent, matcher, timeout, handlers } of entries) {
    const callbacks = handlers.map(
      (_handler, index): HookCallback =>
        async (input, toolUseId, { signal }) =>
          toSdkHookOutput(
            await plan.dispatchHandler(
              id,
              index,
              toHostInvocation(event, input, toolUseId, signal),
            ),
          ),
    );
    (hooks[sdkEvent] ??= []).push({ matcher, timeout, hooks: callbacks });
  }
  return {
    hooks,
    startTurn: (subChatId) => plan.startTurn({ subChatId }),
    close: () => plan.close({ reason: 'completed' }),
  };
}

function toHandler(callback: HookCallback): HostHookRegistration['handlers'][number] {
  return async (invocation: HostInvocation) => {
    const { event, signal } = invocation;
    const input = toSdkHookInput(event, invocation);
    return mergeHookOutput({}, await callback(input, input.tool_use_id, { signal }), event);
  };
}
