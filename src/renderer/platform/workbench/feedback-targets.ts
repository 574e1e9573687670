/** Names an answer on which the user can give feedback. */
export type AnswerTarget =
  | { chatId: string; subChatId: string; messageId: string }
  | { sessionId: string; turnId: string };

/** "RESULT" is feedback on a finished answer, and "INTERRUPTION" on one that was cut off. */
export type FeedbackScene = 'RESULT' | 'INTERRUPTION';

interface VerifiedTarget {
  kind: 'verified-backend-target';
  sessionId: string;
  turnId: string;
  scene: FeedbackScene;
}

/** A message of a conversation in the background, as far as feedback on it matters. */
export interface AnswerRecord {
  id: string;
  role: 'user' | 'assistant';
  phase?: 'running' | 'completed' | 'failed';
  stopReason?: 'cancelled';
  /** "synthetic" for an answer that only the window has made up. */
  terminalOrigin?: 'backend' | 'synthetic';
  backendTurnId?: string;
}

const backendId = /^[\w-]{1,128}$/;

/**
 * Finds the turns of a conversation on which feedback can be given, by "turn:" and the id of their question. All answers to a
 * question must be finished, and belong to one turn of the service.
 */
export function resolveTurnFeedbackTargets(
  sessionId: string,
  messages: readonly AnswerRecord[],
  scene: FeedbackScene = 'RESULT',
): Map<string, VerifiedTarget> {
  const targets = new Map<string, VerifiedTarget>();
  if (!backendId.test(sessionId)) return targets;
  const unusable = new Set<string>();
  let turnKey = `turn:${messages[0]?.id ?? ''}`;
  for (const message of messages) {
    if (message.role === 'user') {
      turnKey = `turn:${message.id}`;
      continue;
    }
    const turnId = findTurnId(message, scene);
    const known = targets.get(turnKey);
    if (turnId === undefined || (known && known.turnId !== turnId)) unusable.add(turnKey);
    else targets.set(turnKey, { kind: 'verified-backend-target', sessionId, turnId, scene });
  }
  for (const key of unusable) targets.delete(key);
  return targets;
}

function findTurnId(answer: AnswerRecord, scene: FeedbackScene): string | undefined {
  const { phase, stopReason, terminalOrigin, backendTurnId = '' } = answer;
  const fits = scene === 'RESULT' ? stopReason === undefined : stopReason === 'cancelled';
  const isValid = phase === 'completed' && fits && terminalOrigin !== 'synthetic';
  return isValid && backendId.test(backendTurnId) ? backendTurnId : undefined;
}
