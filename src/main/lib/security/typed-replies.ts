import { pendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { isRecord } from '#shared/json.ts';
import type { Sender } from './checks/submission-checks.ts';
import { submitWithSensitiveCheck } from './sensitive-data.ts';
import { listStrings, mapSensitiveStrings } from './vault/replace-strings.ts';

/** Returns what somebody has typed as an answer, with its secrets protected like those of a message. */
export async function protectTyped<Value>(
  value: Value,
  subChatId: string,
  sender: Sender,
  check = submitWithSensitiveCheck,
): Promise<Value> {
  const typed = listStrings(value).filter(Boolean);
  if (typed.length === 0) return value;
  const userMessageParts = typed.map((text) => ({ type: 'text' as const, text }));
  return check({ subChatId, userMessageParts }, sender, async ({ userMessageParts: checked }) => {
    const texts = new Map(typed.map((text, index) => [text, checked[index]?.text ?? '']));
    return mapSensitiveStrings(value, (text) => texts.get(text) ?? text);
  });
}

interface Responder extends Sender {
  /** Where the answer was given. Defaults to the window. */
  surface?: string;
}

/**
 * Settles an approval or question with the user's response. What they have typed is checked for secrets first, like a
 * message. Returns false if the interaction is no longer pending.
 */
export async function respondWithSensitiveCheck(
  response: InteractionResponse,
  { surface, ...sender }: Responder,
  approvals = pendingApprovals,
  check = submitWithSensitiveCheck,
): Promise<boolean> {
  if (response.kind !== 'approval') return approvals.respond(response, surface);
  const { toolUseId, updatedInput } = response;
  const subChatId = approvals.getPendingApprovalForDecision(toolUseId)?.subChatId;
  if (subChatId === undefined) return approvals.respond(response, surface);
  const answers = isRecord(updatedInput?.answers) ? updatedInput.answers : undefined;
  const typed = [response.message, Object.values(answers ?? {})] as const;
  try {
    const [message, values] = await protectTyped(typed, subChatId, sender, check);
    const entries = Object.keys(answers ?? {}).map((key, index) => [key, values[index]]);
    const checked = {
      ...response,
      message,
      ...(answers && { updatedInput: { ...updatedInput, answers: Object.fromEntries(entries) } }),
    };
    return approvals.respond(checked, surface);
  } catch (error) {
    // Whoever answers from outside the window would not learn of the failure, and the agent would wait.
    if (!sender.isUnattended) throw error;
    const message = 'The answer may hold a secret that cannot be protected. It was not passed on.';
    return approvals.respond({ kind: 'approval', toolUseId, approved: false, message }, surface);
  }
}
