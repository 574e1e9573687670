import { expect } from 'vitest';
import {
  type CallerContext,
  type CapabilityContext,
  type CapabilityResult,
  type ChangeDescription,
  fail,
  needsApproval,
} from '../capability.ts';
import { CapabilityRegistry } from '../registry.ts';

/** Registers capabilities as the connector does, and asks the user before a change as it does. */
export function createTestCapabilities(
  register: (context: CapabilityContext) => void,
  caller: CallerContext = { sourceChatId: 'chat', subChatId: 'sub-chat' },
) {
  const registry = new CapabilityRegistry();
  const questions: ({ action: string } & ChangeDescription)[] = [];
  const agree = async (): Promise<boolean> => true;
  const user = {
    questions,
    /** Called while the user decides. By default the user agrees. */
    decide: agree,
    agree: (): void => void (user.decide = agree),
    refuse: (): void => void (user.decide = async () => false),
  };
  register(registry);
  const call = async (
    key: string,
    action: string,
    params?: Record<string, unknown>,
  ): Promise<CapabilityResult> => {
    const match = registry.find(key);
    if (!match) throw new Error(`Nothing is registered for "${key}"`);
    const { descriptor, pathParams } = match;
    expect(descriptor.supportedActions).toContain(action);
    const { signal } = new AbortController();
    const request = { action, params, pathParams, requestContext: caller, signal };
    if (needsApproval(descriptor, request)) {
      const change = (await descriptor.describeChange?.(request)) ?? {};
      questions.push({ action, ...change });
      if (!(await user.decide())) return fail('The user refused');
      request.params = change.params ?? params;
    }
    return descriptor.runtime.handle(request);
  };
  return { call, user };
}
