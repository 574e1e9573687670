import type { SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import type { SessionRecord } from './session-record.ts';

export { LOCAL_AGENT_ID as agentId } from '#shared/cloud-sessions/protocol.ts';

export interface SessionLog {
  /**
   * Stores a JSON-RPC message and delivers it to all readers. The turn defaults to the running one. A prompt that the
   * log already holds is not stored again. Throws if the disk is full or the user has deleted the session.
   */
  append(message: object, options?: { turnId?: string }): SessionEvent;
  readonly lastSeqId: number;
}

/**
 * Runs the turns of sessions. A turn begins with the request "session/prompt", which the session has logged under the
 * id `promptId` before it calls the runner, and ends with the response to that id, which the runner logs. While a
 * logged "session/request_permission" is open, the session waits for its user.
 */
export interface TaskRunner {
  /**
   * Starts or continues the task. The same promptId never runs twice. Everything that happens goes into the log. With
   * `isNewConversation`, the agent keeps its files, but not what was said before.
   */
  prompt(
    session: SessionRecord,
    log: SessionLog,
    prompt: {
      promptId: string;
      text: string;
      files?: readonly string[];
      isNewConversation?: boolean;
    },
  ): Promise<void>;
  /** Returns false if the question is no longer open. `answer` holds `outcome`, `optionId` and `answerTexts`. */
  answer(sessionId: string, answer: { questionId: string; answer: unknown }): boolean;
  /**
   * Asks the user whether a connector may do what the running turn wants of it. Throws an error whose message is for the
   * agent if they refuse, or if the turn ends before they have answered.
   */
  confirm(sessionId: string, action: { title: string; rawInput: object }): Promise<void>;
  cancel(sessionId: string): Promise<void>;
  /** Called at the start for sessions whose last turn has no end: closes them as "interrupted". */
  recover(session: SessionRecord, log: SessionLog): void;
  /** Deletes what the runner has stored for a session that the user has deleted. */
  remove?(session: SessionRecord): Promise<void>;
  dispose(): Promise<void>;
}
