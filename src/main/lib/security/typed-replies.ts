import { pendingApprovals } from '#main/lib/permissions/interactions/pending-approvals.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { isRecord } from '#shared/json.ts';
import type { Sender } from './checks/submission-checks.ts';
import { submitWithSensitiveCheck } from './sensitive-data.ts';
import { listStrings, mapSensitiveStrings } from './vault/replace-strings.ts';

/**
 * Settles an approval or question with the user's response. What they have typed is checked for secrets first, like a
 * message. Returns false if the interaction is no longer pending.
 */
export async function respondWithSensitiveCheck(
  response: InteractionResponse,
  sender: Sender,
  approvals = pendingApprovals,
  check = submitWithSensitiveCheck,
): Promise<boolean> {
  if (response.kind !== 'approval') return approvals.respond(response);
  const { toolUseId, message, updatedInput } = response;
  const answers = isRecord(updatedInput?.answers) ? updatedInput.answers : {};
  const typed = listStrings([message, Object.values(answers)]).filter(Boolean);
  const subChatId = approvals.getPendingApprovalForDecision(toolUseId)?.subChatId;
  if (typed.length === 0 || subChatId === undefined) return approvals.respond(response);
  const userMessageParts = typed.map((text) => ({ type: 'text' as const, text }));
  return check({ subChatId, userMessageParts }, sender, async ({ userMessageParts: checked }) => {
    const texts = new Map(typed.map((text, index) => [text, checked[index]?.text ?? '']));
    const protect = <Value>(value: Value) =>
      mapSensitiveStrings(value, (text) => texts.get(text) ?? text);
    const protectedAnswers = Object.entries(answers).map(([key, answer]) => [key, protect(answer)]);
    return approvals.respond({
      ...response,
      message: protect(message),
      ...(updatedInput && {
        updatedInput: { ...updatedInput, answers: Object.fromEntries(protectedAnswers) },
      }),
    });
  });
}
