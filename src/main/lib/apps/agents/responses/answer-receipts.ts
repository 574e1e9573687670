import type { AppAgentDatabases } from '../database/database-manager.ts';

interface AnswerReceipt {
  readonly interactionId: string;
  readonly answerDigest: string;
}

interface AnswerKey {
  readonly appId: string;
  readonly responseId: string;
  readonly clientResponseId: string;
}

/** Remembers which answers to the questions of agents were accepted, so that a repeated one is not given again. */
export class AnswerReceipts {
  readonly #forApp: AppAgentDatabases['forApp'];

  constructor({ forApp }: AppAgentDatabases) {
    this.#forApp = forApp;
  }

  find({ appId, responseId, clientResponseId }: AnswerKey): AnswerReceipt | undefined {
    return this.#forApp(appId)
      .prepare<[string, string], AnswerReceipt>(
        `SELECT interaction_id AS interactionId, answer_digest AS answerDigest
         FROM agent_response_answers WHERE response_id = ? AND client_response_id = ?`,
      )
      .get(responseId, clientResponseId);
  }

  save(
    { appId, responseId, clientResponseId }: AnswerKey,
    { interactionId, answerDigest }: AnswerReceipt,
  ): void {
    this.#forApp(appId)
      .prepare(
        `INSERT OR IGNORE INTO agent_response_answers
           (response_id, client_response_id, interaction_id, answer_digest)
         VALUES (?, ?, ?, ?)`,
      )
      .run(responseId, clientResponseId, interactionId, answerDigest);
  }
}
