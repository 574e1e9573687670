import type { Dispose } from '#shared/async/disposable.ts';
import type { readMentionableCapabilities } from '../policy/agent-policies.ts';
import type { AgentInputQueues } from './input-queues.ts';

/** What a window shows in conversations with the agents of applications, beside what it shows in every conversation. */
interface AgentConversationView {
  readonly watchInputs: AgentInputQueues['watch'];
  readonly changeInputs: AgentInputQueues['change'];
  readonly readMentionable: (
    conversation: Parameters<typeof readMentionableCapabilities>[0],
  ) => ReturnType<typeof readMentionableCapabilities>;
}

let provided: AgentConversationView | undefined;

/** Serves the windows of the signed-in identity. */
export function provideAgentConversationView(view: AgentConversationView): Dispose {
  provided = view;
  return () => {
    if (provided === view) provided = undefined;
  };
}

/** Returns undefined while the applications have not started. */
export function findAgentConversationView(): AgentConversationView | undefined {
  return provided;
}
