import type { CapabilityRequest, CapabilityResult } from './capability.ts';
import type { ActionConfirmationRequest, ActionConfirmations } from './action-confirmation.ts';
import { buildConfirmationDeniedResult } from './denied-results.ts';

type Question = Pick<ActionConfirmationRequest, 'action' | 'subject' | 'name' | 'details'>;

const kinds: Readonly<Record<Question['subject'], string>> = {
  'mcp-server': 'MCP server',
  connector: 'connector',
  'channel-sender': 'sender',
};

/** Makes a change once the user has agreed to it. Otherwise returns a result that tells the agent not to insist. */
export async function changeIfConfirmed(
  confirmations: ActionConfirmations,
  { requestContext, signal }: Pick<CapabilityRequest, 'requestContext' | 'signal'>,
  question: Question,
  change: () => Promise<CapabilityResult> | CapabilityResult,
): Promise<CapabilityResult> {
  const decision = await confirmations.requestActionConfirmation(
    { ...requestContext, ...question },
    signal,
  );
  signal.throwIfAborted();
  if (decision.approved) return change();
  const { action, name, subject } = question;
  return buildConfirmationDeniedResult(decision, action, name, kinds[subject]);
}
