import {
  SESSION_METHOD,
  type SessionEvent,
  type SessionStatus,
} from '#shared/cloud-sessions/protocol.ts';
import { isRecord } from '#shared/json.ts';

/** Tells from a session's log what its last turn is doing. */
export class TurnState {
  /** The positions of the prompts in the log, by id. */
  readonly prompts = new Map<string, number>();
  /** The questions that wait for the user. */
  readonly questions = new Set<string>();
  /** The id of the prompt that has no response yet. */
  turnId: string | undefined;
  /** Whether the user has stopped the last turn. */
  isCancelled = false;
  #hasFailed = false;

  get status(): SessionStatus {
    if (this.turnId === undefined) return this.#hasFailed ? 'error' : 'idle';
    return this.questions.size > 0 ? 'action_required' : 'running';
  }

  note(event: SessionEvent): void {
    const { id, method, result, error } = event;
    if (method === SESSION_METHOD.prompt) {
      this.turnId = String(id);
      this.isCancelled = false;
      this.prompts.set(this.turnId, event._meta.seq_id);
    } else if (method === SESSION_METHOD.ask) this.questions.add(String(id));
    else if (method === SESSION_METHOD.update) this.questions.delete(closedQuestionOf(event) ?? '');
    else if (method === undefined && String(id) === this.turnId) {
      this.turnId = undefined;
      this.#hasFailed = error !== undefined;
      this.isCancelled = isRecord(result) && result.stopReason === 'cancelled';
      this.questions.clear();
    } else if (method === undefined) this.questions.delete(String(id));
  }
}

/** Selects the stored events that change a `TurnState`. Texts cannot match, because their quotation marks are escaped. */
export function isTurnEvent(line: string): boolean {
  return /"method":"session\/(?:prompt|request_permission)"|"(?:result|error|confirmationStatus)":/.test(
    line,
  );
}

function closedQuestionOf({ params }: SessionEvent): string | undefined {
  const update = isRecord(params?.update) ? params.update : {};
  const meta = isRecord(update._meta) ? update._meta.dovri : undefined;
  return isRecord(meta) && typeof meta.confirmationId === 'string'
    ? meta.confirmationId
    : undefined;
}
