import { expect } from 'vitest';
import type { CallerContext, CapabilityContext, CapabilityResult } from '../capability.ts';
import type { ConfirmationDecision } from '../action-confirmation.ts';
import { CapabilityRegistry } from '../registry.ts';

/** Registers capabilities as the connector does, and answers their questions to the user. */
export function createTestCapabilities(
  register: (context: CapabilityContext) => void,
  caller: CallerContext = { sourceChatId: 'chat', subChatId: 'sub-chat' },
) {
  const registry = new CapabilityRegistry();
  const questions: { action: string; name: string }[] = [];
  const user = {
    questions,
    /** Called while the user decides. By default the user agrees. */
    decide: async (): Promise<ConfirmationDecision> => ({ approved: true, reason: 'approved' }),
    refuse(reason = 'cancelled'): void {
      user.decide = async () => ({ approved: false, reason });
    },
  };
  const ask = (question: { action: string; name: string }): Promise<ConfirmationDecision> => {
    questions.push(question);
    return user.decide();
  };
  register({
    register: (descriptor) => registry.register(descriptor),
    confirmations: { requestMcpConfigConfirmation: ask, requestActionConfirmation: ask },
  });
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
    return descriptor.runtime.handle({
      action,
      params,
      pathParams,
      requestContext: caller,
      signal,
    });
  };
  /** Returns the name that an approval shows. */
  const findName = (key: string): string | undefined => {
    const match = registry.find(key);
    return match?.descriptor.findName?.(match.pathParams);
  };
  return { call, findName, user };
}
